#include "LogRecorder.h"

#include <qo/base/version/Version.h>

#include <gmock/gmock.h>

namespace qo::base::version {

TEST(Version, IsPrintedWhileItsTagLives) {
    LogRecorder log;
    {
        const Tag tag({Version::Kind::application, "navigation", "", ""});
        printVersions();
    }
    const std::string base = " | Jun 23 2020 00:00:00 | Revision:57275fb Tag:other/palu/release/1915.1a_dev_talmora";
    EXPECT_THAT(log.takeTexts(),
                testing::ElementsAre("VERSION [1/3] LIBRARY: qobase" + base, "VERSION [2/3] LIBRARY: qo_logging" + base,
                                     "VERSION [3/3] APPLICATION: navigation | Jun 23 2020 00:00:00"));
    EXPECT_EQ(getVersions().size(), 2u);
}

}  // namespace qo::base::version

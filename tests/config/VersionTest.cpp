/*
 * Checks that a version is listed just as long as its Tag lives, and how a version is turned into
 * text. Two library versions are there without any Tag of the test.
 */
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
    // With the Tag gone at the end of its scope, the count falls from three back to two.
    EXPECT_EQ(getVersions().size(), 2u);
}

TEST(Version, ShowsItsKindAndWhatItHas) {
    const std::string stamp = " | Jun 23 2020 00:00:00";
    // Index 2 is past the two entries and still yields a printable version.
    EXPECT_EQ(toString(getVersion(2)), "UNDEFINED: " + stamp);
    EXPECT_EQ(getVersion(1).name, "qo_logging");
    EXPECT_EQ(toString({Version::Kind::funit, "a", "", "t", "note"}), "FUNIT: a" + stamp + " | Tag:t | note");
    // A kind without a name is shown by its number, and empty fields are left out along with their
    // labels.
    EXPECT_EQ(toString({Version::Kind{12}, "a", "r"}), "UNKNOWN<12>: a" + stamp + " | Revision:r");
}

}  // namespace qo::base::version

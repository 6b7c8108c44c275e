#include "RecordingLogger.h"

#include <qo/base/log/Context.h>

#include <cstdlib>
#include <thread>

namespace qo::base::log {

extern const Context lateContext;

namespace {

struct LogsAtExit {
    ~LogsAtExit() { lateContext.error("destroyed, but not dangerous"); }
};
const LogsAtExit logsAtExit;  // built before the context, so destroyed after it

const bool isEnabledBeforeConstruction = [] {
    lateContext.error("not built yet");
    return lateContext.isErrorEnabled();
}();

}  // namespace

const Context lateContext("late", flag::error);

namespace {

TEST(ExitDeathTest, AStaticContextCanBeUsedAtAnyTime) {
    EXPECT_FALSE(isEnabledBeforeConstruction);
    EXPECT_TRUE(lateContext.isErrorEnabled());

    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto exitWhileLogging = [] {
        setOutputFlags(flag::dlt);
        const auto logger = std::make_shared<RecordingLogger>();
        installLogger(logger);
        for (int i = 0; i < 4; ++i) {
            std::thread([] {
                while (true) {
                    lateContext.error("still here");
                }
            }).detach();
        }
        logger->waitFor("still here");
        std::exit(0);
    };
    EXPECT_EXIT(exitWhileLogging(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace qo::base::log

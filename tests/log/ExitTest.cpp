#include "RecordingLogger.h"

#include <qo/base/log/Context.h>

#include <unistd.h>

#include <cstdlib>
#include <thread>

namespace qo::base::log {
namespace {

// Constructed before the library's static objects, whose sources are linked later, and destroyed after them.
const struct Static {
    Static() { say("constructed"); }
    ~Static() { say("destroyed"); }

    static void say(const char* text) {
        if (std::getenv("STATIC_OBJECT_LOGS")) {
            dup2(STDERR_FILENO, STDOUT_FILENO);
            contextOf<Static>().error("%s", text);
        }
    }
} staticObject;

TEST(ExitDeathTest, StaticObjectsCanLog) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";  // the child is a new process
    setenv("STATIC_OBJECT_LOGS", "", true);
    EXPECT_EXIT(std::exit(0), testing::ExitedWithCode(0), "Static::ERROR \"constructed\".*Static::ERROR \"destroyed\"");
    unsetenv("STATIC_OBJECT_LOGS");
}

TEST(ExitDeathTest, ThreadsMayLogWhileTheProcessExits) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto exitWhileLogging = [] {
        setOutputFlags(flag::dlt);
        const auto logger = std::make_shared<RecordingLogger>();
        installLogger(logger);
        for (int i = 0; i < 4; ++i) {
            std::thread([] {
                while (true) {
                    contextOf<Static>().error("still here");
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

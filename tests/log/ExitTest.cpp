/*
 * Checks logging at the edges of a process's life: from static constructors and destructors, from
 * threads that go on during exit, and in a child forked while a lock of the log is held. Each case
 * runs in a death test's child, which has to exit with code 0.
 */
#include "RecordingLogger.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/Logger.h>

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
        // Silent unless the variable is set. The re-executed child inherits it, so its static
        // object logs while that of the test program stays quiet.
        if (std::getenv("STATIC_OBJECT_LOGS")) {
            dup2(STDERR_FILENO, STDOUT_FILENO);
            contextOf<Static>().error("%s", text);
        }
    }
} staticObject;

TEST(ExitDeathTest, StaticObjectsCanLog) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";  // the child is a new process
    setenv("STATIC_OBJECT_LOGS", "", true);
    // std::exit() runs the destructors of static objects, which the second half of the pattern
    // depends on; _exit() would skip them.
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
        // Makes sure that at least one thread is logging before the exit begins. The detached
        // threads never end by themselves.
        logger->waitFor("still here");
        std::exit(0);
    };
    EXPECT_EXIT(exitWhileLogging(), testing::ExitedWithCode(0), "");
}

TEST(ExitDeathTest, AForkedChildDoesNotWaitForItsParentsLocks) {
    testing::FLAGS_gtest_death_test_style = "fast";  // forks
    // Static, so that the callback can use it without a capture. The assignment below resets it
    // when the test is repeated in one process.
    static bool hasForked;
    hasForked = false;
    Logger::create({});
    // The callback runs with the lock of the log's queue.
    Logger::setLogCallback([](const char*, std::size_t) {
        // Set before the fork, so that only the first record forks and the child starts with true.
        if (!std::exchange(hasForked, true)) {
            // If the child got stuck on an inherited lock, the alarm would kill it after 20
            // seconds, and a death by signal fails the expectation.
            EXPECT_EXIT((alarm(20), std::exit(0)), testing::ExitedWithCode(0), "");
        }
    });
    contextOf<Static>().error("a record");
    Logger::release();
    EXPECT_TRUE(hasForked);
}

}  // namespace
}  // namespace qo::base::log

/*
 * Checks a thread that calls its function again and again until this returns false or a stop is
 * requested. The tests pass words between the two threads through Events, and read from the log
 * what the worker did and which exceptions it caught.
 */
#include "Events.h"
#include "LogRecorder.h"

#include <qo/base/os/BoostThread.h>
#include <qo/base/os/ThreadName.h>

#include <gmock/gmock.h>

#include <stdexcept>

using testing::ElementsAre;

namespace qo::base::os {
namespace {

TEST(BoostThread, CallsItsFunctionUnderItsNameUntilThatReturnsFalse) {
    BoostThread thread("reader");
    std::vector<std::string> names;
    std::uint32_t id = 0;
    thread.start([&] {
        id = currentThreadId();
        findThreadName(id, names.emplace_back());
        // The name is added first, so the size is 1 and then 2, which ends the thread after two
        // calls. The test reads the variables only after join(), so they need no lock.
        return names.size() < 2;
    });
    thread.join();
    EXPECT_THAT(names, ElementsAre("reader", "reader"));
    EXPECT_FALSE(findThreadName(id, names[0]));
}

TEST(BoostThread, IsWokenByItsStopFunctionAndCanStartAgain) {
    LogRecorder log;
    BoostThread thread("sleeper");
    for (int run = 0; run < 2; ++run) {
        Events asleep;
        Events alarm;
        thread.start(
            [&] {
                asleep.add("asleep");
                // Blocks the worker until the stop function adds the word. As the result is true,
                // only the request to stop can end the loop.
                alarm.waitFor("alarm");
                return true;
            },
            [&] { alarm.add("alarm"); });
        asleep.waitFor("asleep");
        EXPECT_FALSE(thread.isStopRequested());
        thread.stop();
        EXPECT_FALSE(thread.isRunning());
        EXPECT_THAT(log.takeTexts(), ElementsAre("start()", "worker()", "stop()", "worker() ends"));
    }
}

TEST(BoostThread, MayStopItself) {
    BoostThread thread("quitter");
    int calls = 0;
    thread.start([&] {
        thread.stop();
        // The result is still true after the first call, so a count of 1 shows that the request
        // has ended the loop. The limit of 100 keeps a failing test from running forever.
        return ++calls < 100;
    });
    thread.join();
    EXPECT_EQ(calls, 1);
}

TEST(BoostThread, LogsExceptionsAndGoesOn) {
    LogRecorder log;
    BoostThread thread("thrower");
    // The first call throws a standard exception and each later one an int, which has no text to
    // log.
    thread.start([calls = 0]() mutable -> bool { ++calls == 1 ? throw std::runtime_error("first") : throw 2; },
                 [] { throw std::runtime_error("last"); });
    log.waitFor("m_ThreadFunction(): first");
    log.waitFor("m_ThreadFunction(): unknown exception");
    thread.stop();
    log.waitFor("m_StopFunction(): last");
}

}  // namespace
}  // namespace qo::base::os

/*
 * Checks the names of threads, both as the system sees them and as the registry keeps them, and
 * the stopwatches for elapsed and processor time. The registry tests use a logger that records
 * what it is given.
 */
#include "RecordingLogger.h"

#include <qo/base/os/Stopwatch.h>
#include <qo/base/os/ThreadName.h>

#include <chrono>
#include <string>
#include <type_traits>
#include <utility>

namespace qo::base::os {
namespace {

TEST(ThreadNameTest, TheSystemSeesTheShortName) {
    const std::pair<const char*, const char*> cases[] = {
        {"qo::app::deploy::Deploy", "Deploy"},
        {"SystemInformationWorker", "SystemInformati"},
        {"Main Worker *", "Main Worker"},
        {"a:b", "b"},
        {"abc#2", "abc#2"},
        {"", ""},
    };
    for (const auto& [name, systemName] : cases) {
        EXPECT_EQ(systemThreadName(name), systemName);
    }
}

class ThreadRegistryTest : public log::LogTest {};

TEST_F(ThreadRegistryTest, RemembersTheLastNameAndTellsTheLog) {
    log::installLogger(m_Logger);
    registerThreadName(7, "first");
    registerThreadName(7, "second");
    EXPECT_THAT(m_Logger->takeBinaries(), testing::ElementsAre(testing::Pair(0, "NThreadName.ThreadName")));

    std::string name;
    EXPECT_TRUE(findThreadName(7, name));
    EXPECT_EQ(name, "second");
    removeThreadName(7);
    EXPECT_FALSE(findThreadName(7, name));
    // A search that fails also clears the string, which still held "second".
    EXPECT_EQ(name, "");
}

// Keeps the processor busy on purpose: a stopwatch for processor time would stand still if the
// thread slept. A failed assertion only leaves this function, and the calling test goes on.
void spinUntil(const Stopwatch& watch, std::uint64_t ticks) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (watch.getTicks() < ticks) {
        ASSERT_LT(std::chrono::steady_clock::now(), deadline) << "the stopwatch doesn't run";
    }
}

TEST(StopwatchTest, AddsUpWhatItMeasures) {
    Stopwatch watch;
    spinUntil(watch, 10);
    watch.stop();
    const std::uint64_t first = watch.getTicks();
    EXPECT_EQ(watch.getTicks(), first);
    watch.stop();
    EXPECT_EQ(watch.getTicks(), first);
    // A tick is a hundredth of a millisecond, and the result is rounded: 149 ticks give 1 and 150
    // give 2.
    EXPECT_EQ(watch.getMilliseconds(), (first + 50) / 100);
    EXPECT_DOUBLE_EQ(watch.getSeconds(), first / 100000.0);
    watch.start();
    EXPECT_GE(watch.getTicks(), first);
    watch.reset();
    EXPECT_EQ(watch.getTicks(), 0);
}

// The return type names the call itself, so an argument that the stopwatch doesn't accept makes
// this lambda not invocable instead of breaking the build. The assertion below relies on that to
// show that the library's own thread ids are refused.
constexpr auto ofThread = [](auto thread) -> decltype(Stopwatch::ofThread(thread)) {
    return Stopwatch::ofThread(thread);
};
static_assert(!std::is_invocable_v<decltype(ofThread), decltype(currentThreadId())>);

TEST(StopwatchTest, MeasuresTheProcessorTimeOfAThread) {
    spinUntil(ofThread(pthread_self()), 1);
    spinUntil(ofThread(0), 1);
    constexpr pid_t beyondAll = 1 << 22;  // the system's own limit
    // A process that can't exist measures as zero.
    EXPECT_EQ(Stopwatch::ofProcess(beyondAll).getTicks(), 0);
}

}  // namespace
}  // namespace qo::base::os

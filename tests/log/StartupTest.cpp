/*
 * Follows records that are logged before a message logger exists: they wait in a bounded queue and
 * are replayed when one is installed. Each installation adds a summary line with the numbers saved
 * and lost. The tests cover a full queue, records that arrive during the replay, structured
 * messages, repeated stops and starts, and threads that log while the logger is being installed. A
 * context built before all this logs on both sides of the change, and its records must keep their
 * order.
 */
#include "Events.h"
#include "RecordingLogger.h"

#include <qo/base/log/Context.h>
#include <qo/base/strings/Hash.h>

#include <PerfLog.pb.h>
#include <ThreadName.pb.h>

#include <string>
#include <thread>
#include <vector>

namespace qo::base::log {
namespace {

using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

// The line that the logging library itself writes after taking over the queue; both counts are
// part of the text.
std::string summary(int saved, int lost) {
    return "DEBUG qo::base::log::StartupLogger: Queue saved:" + std::to_string(saved) +
           " lost:" + std::to_string(lost) + " (startup)";
}

class StartupTest : public LogTest {
protected:
    const Context m_Log{"early", 0xD0F};
};

TEST_F(StartupTest, TheFirstThousandRecordsWaitForTheLogger) {
    // The queue keeps the first 1000 records and drops the later 200, so texts 0 to 999 are
    // expected behind the summary line.
    for (int i = 0; i < 1200; ++i) {
        m_Log.error("%d", i);
    }
    installLogger(m_Logger);

    const auto texts = m_Logger->takeTexts();
    // An assertion that stops the test, because the loop below indexes up to 1000.
    ASSERT_EQ(texts.size(), 1001);
    EXPECT_EQ(texts[0], summary(1000, 200));
    for (int i = 0; i < 1000; ++i) {
        EXPECT_EQ(texts[i + 1], "ERROR early: " + std::to_string(i));
    }
    EXPECT_THAT(m_Logger->takeAnnouncements(), UnorderedElementsAre("early d0f ", "qo::base::log::StartupLogger d0f "));

    installLogger(m_Logger);
    // Nothing was waiting this time, but the number of lost records is a running total and stays
    // at 200.
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre(summary(0, 200)));
}

TEST_F(StartupTest, TheReplayEndsThoughRecordsComeFasterThanTheyAreTaken) {
    // Logs twice for each record that it takes, as busy threads would.
    struct SlowLogger final : RecordingLogger {
        void logText(const RecordHead& head, std::string_view text, std::string_view summary) override {
            RecordingLogger::logText(head, text, summary);
            // Only records of "early" count, so the summary line causes no further ones. The limit
            // of 5000 makes a replay that would never end stop and fail the test instead of
            // hanging it.
            if (head.anchor->name == context.getName() && ++taken < 5000) {
                context.error("more");
                context.error("more");
            }
        }
        const Context context{"early", 0xD0F};
        int taken = 0;
    };
    const auto logger = std::make_shared<SlowLogger>();
    m_Log.error("first");
    installLogger(logger);
    EXPECT_EQ(logger->taken, 1000);
    // One first record and two for each of the 1000 taken make 2001; 1000 were replayed, so 1001
    // are lost.
    EXPECT_EQ(logger->takeTexts().back(), summary(0, 1001));
}

TEST_F(StartupTest, StartsAndStopsWithoutAnOutputLeaveNothingBehind) {
    // With a full queue, the records of the loop below find no room.
    for (int i = 0; i < 1000; ++i) {
        m_Log.error("fills the queue");
    }
    for (int start = 0; start < 50; ++start) {
        // Each pass drops the registry, and the next record needs a new one. The fifty rounds must
        // not leave fifty announcements behind.
        setContextLogging({});
        m_Log.error("lost");
    }
    installLogger(m_Logger);
    // Of the kept records, and as it is now.
    EXPECT_THAT(m_Logger->takeAnnouncements(), testing::Contains("early d0f ").Times(2));
}

TEST_F(StartupTest, StructuredRecordsWaitAsBytes) {
    NThreadName::ThreadName small;
    small.set_name("main");
    NPerfLog::StringLookup large;
    // Comes to 2003 bytes, 2000 of text and 3 for field tag and length, which is over the 1024 set
    // by the fixture.
    large.set_text(std::string(2000, 'x'));
    m_Log.debug(small);
    m_Log.debug(large);
    // The refusal is reported at the record's own level when that is an error, but as a warning
    // for the debug record before it.
    m_Log.error(large);
    const std::string bytes = small.SerializeAsString();
    // Changed after logging, to show that the queue holds the bytes of that moment and no
    // reference to the message.
    small.set_name("changed");

    installLogger(m_Logger);
    EXPECT_THAT(m_Logger->takeBinaries(), ElementsAre(Pair(strings::hashString("NThreadName.ThreadName"), bytes)));
    const std::string error = "Can't serialize message of type \"NPerfLog.StringLookup\", size error:2003";
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre(summary(3, 0), "WARN early: " + error, "ERROR early: " + error));
}

TEST_F(StartupTest, AfterAStopANewStartLogsAsTheFirstDid) {
    // The second round must look just like the first, although m_Log has lived through the stop.
    // Its announcement again says d0f without a pattern, so the definition of the first round is
    // gone.
    for (int start = 0; start < 2; ++start) {
        m_Log.error("before");
        installLogger(m_Logger);
        LogBag::apply({"early 1f"});
        m_Log.verbose("after");
        EXPECT_THAT(m_Logger->takeTexts(), ElementsAre(summary(1, 0), "ERROR early: before", "VERBOSE early: after"));
        EXPECT_THAT(m_Logger->takeAnnouncements(),
                    UnorderedElementsAre("early d0f ", "qo::base::log::StartupLogger d0f "));

        setContextLogging({});
        removeLogger();
        // Only the fixture may still hold the logger after the stop.
        EXPECT_EQ(m_Logger.use_count(), 1);
    }
}

TEST_F(StartupTest, NoRecordIsLostOrOvertakenWhileTheLoggerIsInstalled) {
    constexpr int threadCount = 4;
    // Four times 200 stays below the 1000 places of the queue, so a full queue cannot be the cause
    // of a missing record.
    constexpr int recordCount = 200;
    Events events;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < threadCount; ++thread) {
        threads.emplace_back([thread, &events] {
            // One name for each thread, since order is promised within a thread but not between
            // them.
            const Context log("thread" + std::to_string(thread), 0xD0F);
            for (int i = 0; i < recordCount; ++i) {
                log.error("%d", i);
                // Reported after eleven records, so that the logger arrives when there is already
                // something to replay and the threads may still be writing.
                if (i == 10) {
                    events.add("logging");
                }
            }
        });
    }
    for (int thread = 0; thread < threadCount; ++thread) {
        events.waitFor("logging");
    }
    installLogger(m_Logger);
    for (std::thread& thread : threads) {
        thread.join();
    }

    const auto texts = m_Logger->takeTexts();
    for (int thread = 0; thread < threadCount; ++thread) {
        const std::string start = "ERROR thread" + std::to_string(thread) + ": ";
        int next = 0;
        for (const std::string& text : texts) {
            if (text.compare(0, start.size(), start) == 0) {
                // The number goes up with each line of the thread, so a gap, a repeat or a swap
                // shows as a mismatch. Lines missing at the end are caught by the count below.
                EXPECT_EQ(text, start + std::to_string(next++));
            }
        }
        EXPECT_EQ(next, recordCount);
    }
}

}  // namespace
}  // namespace qo::base::log

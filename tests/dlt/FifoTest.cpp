// What enters the daemon's FIFO, with the test in the daemon's place.

#include "Logging.h"
#include "dlt/DltDaemonLogger.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/DltMessage.h>
#include <qo/base/os/Environment.h>

#include <dlt/dlt.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <climits>
#include <cstdlib>

using namespace std::string_literals;

namespace qo::base::log {
namespace {

const Context testLog("test::Fifo", flag::standardMask & ~flag::console);

class FifoTest : public LoggingTest {
protected:
    // The logger looks for the FIFO in this directory, so the variable is set before a test can
    // start logging.
    FifoTest() { os::Environment::set("DLT_PIPE_DIR", m_Directory); }
    // Tests that don't open the FIFO leave m_Fifo at -1, for which close merely fails.
    ~FifoTest() override { close(m_Fifo); }

    void openFifo() {
        ASSERT_EQ(mkfifo(m_Temporary.path("dlt").c_str(), 0600), 0);
        // Opened for both directions, a FIFO doesn't wait for a peer on Linux, and it has a reader
        // from then on. Without O_NONBLOCK, takeTexts would hang on an empty FIFO.
        m_Fifo = open(m_Temporary.path("dlt").c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    }

    // The first argument of each message that the FIFO holds. All must be whole, and small enough to be written so.
    std::vector<std::string> takeTexts() {
        std::string bytes(1 << 20, '\0');
        // An empty FIFO makes read return -1, which becomes a size of 0 and so an empty list.
        bytes.resize(static_cast<std::size_t>(std::max<ssize_t>(read(m_Fifo, bytes.data(), bytes.size()), 0)));
        std::vector<std::string> texts;
        for (std::string_view rest = bytes; !rest.empty();) {
            const std::size_t before = rest.size();
            // Eight bytes precede each message in the FIFO. They count towards the size checked
            // below, because header and message have to enter in one write.
            EXPECT_EQ(rest.substr(0, 8), "DUH\x01\x01\0\0\0"s);
            rest = rest.substr(8);
            texts.push_back(DltMessage::read(rest).value().arguments.at(0).toString());
            // A write of up to PIPE_BUF bytes to a pipe is atomic, so messages of several writers
            // can't mix.
            EXPECT_LE(before - rest.size(), PIPE_BUF);
        }
        return texts;
    }

    int m_Fifo = -1;
};

TEST_F(FifoTest, ALongTextEntersInPiecesThatStayWhole) {
    openFifo();
    startLogging({"--DLT.Logger=daemon", "--DLT.Output=400"});
    testLog.error("announced");
    // Empties the FIFO, so that only the pieces of the long text are joined below.
    takeTexts();

    // These 9003 characters need at least three pieces where PIPE_BUF is 4096, as on Linux.
    const std::string text = std::string(9000, 'x') + "end";
    testLog.logText(text, nullptr, level::error);
    std::string joined;
    for (const std::string& piece : takeTexts()) {
        joined += piece;
    }
    EXPECT_EQ(joined, text);

    // Nobody reads during the loop, so the logger must neither block nor leave half a message
    // behind. takeTexts checks each message it finds.
    for (int i = 0; i < 100; ++i) {  // more than the FIFO holds
        testLog.logText(text, nullptr, level::error);
    }
    EXPECT_THAT(takeTexts(), testing::Not(testing::IsEmpty()));
}

TEST_F(FifoTest, ALongRecordOfAnotherProcessIsShortened) {
    openFifo();
    startLogging({});
    DltDaemonLogger daemon("");
    const std::string head = "ECU2\0\0\0\0\x41\x01"s + "APP2CTX2";
    // The length \x88\x13 is 0x1388, or 5000. With 18 bytes of head, 4 of type and 2 of length the
    // record has 5024 bytes, the size that the shortened one reports. A text keeps its beginning,
    // while the raw bytes of the second record are dropped altogether.
    daemon.write(head + "\0\x02\0\0\x88\x13"s + std::string(5000, 'x'));
    daemon.write(head + "\0\x04\0\0\x88\x13"s + std::string(5000, 'x'));
    EXPECT_THAT(takeTexts(),
                testing::ElementsAre(testing::MatchesRegex("x+\\.\\.\\.size error:5024"), "...size error:5024"));
}

// These fork, and so run before any test has started the DLT library's threads.
class LibraryExitDeathTest : public FifoTest {
protected:
    static void logBurst() {
        startLogging({"--DLT.Logger=genivi", "--DLT.Output=400"});
        for (int i = 0; i < 1500; ++i) {  // about twice what a FIFO holds
            testLog.error("a record of the burst");
        }
        testLog.error("the last record");
    }

    template <class Run>
    static std::chrono::steady_clock::duration timeUntilExit(Run run) {
        const auto start = std::chrono::steady_clock::now();
        // The run and the exit take place in a child process. The measured time includes its exit
        // handlers, which is where the DLT library waits for its daemon.
        EXPECT_EXIT((run(), std::exit(0)), testing::ExitedWithCode(0), "");
        return std::chrono::steady_clock::now() - start;
    }
};

TEST_F(LibraryExitDeathTest, AMissingDaemonHoldsNobodyUpForLong) {
    // No FIFO has been opened here, so the burst can't be delivered.
    EXPECT_LT(timeUntilExit(logBurst), std::chrono::seconds(8)) << "the DLT library by itself waits for ten";
}

TEST_F(LibraryExitDeathTest, AnApplicationKeepsItsOwnPatience) {
    const auto run = [] {
        dlt_register_app("APP", "uses the library itself");
        // The application sets its own two seconds before logging starts, and the logger must not
        // replace them. The expectation leaves 100 ms of tolerance.
        dlt_set_resend_timeout_atexit(2000);
        logBurst();
    };
    EXPECT_GT(timeUntilExit(run), std::chrono::milliseconds(1900));
}

TEST_F(LibraryExitDeathTest, TheEndOfABurstArrives) {
    openFifo();
    int progress[2];
    ASSERT_EQ(pipe(progress), 0);
    // A plain fork, because the parent has to read the FIFO while the child is still exiting.
    const pid_t child = fork();
    if (child == 0) {
        logBurst();
        std::exit(write(progress[1], "exits", 5) != 5);
    }
    std::string arrived;
    // The FIFO isn't read until the child has logged everything. It is full by then, so the last
    // record can only arrive if the exit waits for the rest to be sent.
    EXPECT_TRUE(readUntil(progress[0], arrived, "exits"));
    EXPECT_TRUE(readUntil(m_Fifo, arrived, "the last record"));
    waitpid(child, nullptr, 0);
    close(progress[0]);
    close(progress[1]);
}

}  // namespace
}  // namespace qo::base::log

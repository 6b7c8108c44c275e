/*
 * Checks how logging is set up and taken down, both through the static functions of Logger and
 * through the start and shutdown functions that applications call. The effects are read from a
 * RecordingLogger put in as the output, from a log file or from the captured standard output.
 * Logger, configuration and output flags belong to the whole process, so what one test or round
 * leaves behind would change the next. That is why the fixture releases the Logger and some tests
 * clear or reset settings themselves.
 */
#include "Console.h"
#include "Logging.h"
#include "RecordingLogger.h"

#include <qo/base/log/Assertion.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/Logger.h>
#include <qo/base/log/TextLine.h>
#include <qo/base/os/File.h>

#include <gmock/gmock.h>

#include <cstdio>
#include <memory>
#include <thread>

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

namespace qo::base::log {
namespace {

const Context testLog("test::Logger", flag::standardMask);

class LoggerTest : public LoggingTest {
protected:
    // Some tests create the Logger directly, and it is static, so it would outlive them.
    ~LoggerTest() override { Logger::release(); }

    // A missing file gives a text of its own, so that a failed expectation shows the difference
    // from an empty file.
    std::string logged() const { return os::File::read(m_File).value_or("no file"); }

    const std::string m_File = m_Temporary.path("log.dlt");
};

TEST_F(LoggerTest, IsSetUpStepByStep) {
    const auto recorder = std::make_shared<RecordingLogger>();
    EXPECT_FALSE(Logger::setMessageLogger(recorder)) << "there is no logger yet";
    EXPECT_FALSE(Logger::addFileStream(m_File, true));

    EXPECT_TRUE(Logger::create({"APP", "", "ECU1", {"test::Logger 410"}, flag::dlt}));
    // A second creation succeeds but changes nothing: the application id stays "APP".
    EXPECT_TRUE(Logger::create({"LATE"}));
    EXPECT_EQ(getIdentity().applicationId, "APP");
    EXPECT_EQ(Logger::getMessageLogger(), nullptr);
    EXPECT_FALSE(Logger::isOutputConnected());

    EXPECT_TRUE(Logger::setMessageLogger(recorder));
    EXPECT_EQ(Logger::getMessageLogger(), recorder);
    testLog.verbose("first");
    EXPECT_THAT(recorder->takeTexts(), Contains("VERBOSE test::Logger: first"));

    // The file is added when "first" has already been logged, and it gets only what comes later.
    EXPECT_TRUE(Logger::addFileStream(m_File, true));
    EXPECT_TRUE(Logger::isOutputConnected());
    shutdownLogging();  // leaves alone what it hasn't created
    testLog.verbose("second");
    EXPECT_THAT(logged(), AllOf(HasSubstr("second"), Not(HasSubstr("first"))));

    Logger::release();
    EXPECT_EQ(Logger::getMessageLogger(), nullptr);
}

TEST_F(LoggerTest, StartsFromAFileOrAText) {
    initializeLoggingFromText("[DLT]\nApplication=TEXT\nLogger=file " + m_File, "main");
    EXPECT_THAT(logged(), HasSubstr("TEXT"));
    // Without this shutdown, the next call would meet logging that is already running.
    shutdownLogging();

    // This configuration names no output. The record reaches m_File because the Logger setting of
    // the first start outlives the shutdown.
    initializeLoggingFromFile(m_Temporary.write("log.cfg", "DLT.Application=FILE"), "main");
    EXPECT_THAT(logged(), HasSubstr("FILE"));
}

TEST_F(LoggerTest, CountsTheRecordsThatWaitForAPeer) {
    // No peer ever connects, so records collect in a buffer for three. Of the five logged below,
    // no more than three can wait, and the shutdown discards them.
    startLogging({"--DLT.Logger=server 0", "--DLT.Buffer=3"});
    for (int i = 0; i < 5; ++i) {
        testLog.error("waits");
    }
    EXPECT_EQ(pendingLogCount(), 3);
    EXPECT_FALSE(Logger::isOutputConnected());
    shutdownLogging();
    EXPECT_EQ(pendingLogCount(), 0);
}

TEST_F(LoggerTest, TheConsoleShowsTheStartOnlyIfItIsOn) {
    const auto printedBy = [](std::vector<std::string> arguments) {
        // Settings of the previous call would otherwise still apply, as a shutdown doesn't clear
        // the configuration.
        config::Configuration::clear();
        setOutputFlags(flag::standardMask);  // as in a new process
        // Text that is still buffered from before would otherwise end up in the captured output.
        std::fflush(stdout);
        testing::internal::CaptureStdout();
        startLogging(std::move(arguments));
        shutdownLogging();
        return testing::internal::GetCapturedStdout();
    };
    const std::string configuration = "--config+=" + m_Temporary.write("log.cfg", "key=value");
    EXPECT_EQ(printedBy({configuration}), "");
    EXPECT_THAT(printedBy({configuration, "--DLT.Output=100"}), HasSubstr("::KPI NPerfLog.PerfLog"));
    // The console is on again, but the mask for all contexts now keeps the lines of the start from
    // it.
    EXPECT_EQ(printedBy({configuration, "--DLT.Output=100", "--DLT.Context=.* d0e"}), "");
    // A configuration file that can't be read is reported even though nothing has turned the
    // console on.
    EXPECT_THAT(printedBy({"--config+=" + m_Temporary.path("missing.cfg")}), HasSubstr("missing.cfg"));
}

TEST_F(LoggerTest, ConsoleLinesStayInOrderWhenTheStartReleasesThem) {
    constexpr int half = 100;
    setOutputFlags(flag::console);
    LogBag::apply({".*.*.*.*#|.* d0f"});  // takes a while for each line
    const auto logNumbers = [](int first) {
        for (int number = first; number < first + half; ++number) {
            testLog.debug("%d", number);
        }
    };
    std::string expected;
    testing::internal::CaptureStdout();
    // Each of the ten rounds logs 200 numbers. In the first, this thread logs 0 to 99 while the
    // console is held, and the other thread logs 100 to 199 while the hold is released. The held
    // lines have to come out before any of the other thread's.
    for (int first = 0; first < 20 * half; first += 2 * half) {
        auto hold = std::make_unique<ConsoleHold>();
        logNumbers(first);
        std::thread other(logNumbers, first + half);
        hold.reset();
        other.join();
    }
    for (int number = 0; number < 20 * half; ++number) {
        expected += formatTextLine(testLog.getName(), level::debug, std::to_string(number), nullptr);
    }
    EXPECT_EQ(testing::internal::GetCapturedStdout(), expected);
    // The patterns were applied directly rather than by a start, so the test takes them back
    // itself.
    resetContextLogging();
}

TEST_F(LoggerTest, TheSettingsSayWhichDebugAssertionsAreReported) {
    for (const auto& [mode, count] : {std::pair("ALL", 7), {"false", 0}}) {
        startLogging({std::string("--DLT.DebugAssertions=") + mode});
        const auto recorder = std::make_shared<RecordingLogger>();
        Logger::setMessageLogger(recorder);
        for (int i = 0; i < 7; ++i) {
            // The condition is false for each i from 0 to 6, so the assertion fails seven times.
            // With "ALL" each failure is logged and the loop goes on; with "false" none is.
            QO_DEBUG_ASSERT(i < 0);
        }
        EXPECT_THAT(recorder->takeTexts(), Contains(HasSubstr("i < 0")).Times(count));
        shutdownLogging();
    }
}

}  // namespace
}  // namespace qo::base::log

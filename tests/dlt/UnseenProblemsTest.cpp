/*
 * Checks when problems from the log also reach standard error. Each row of a table pairs logger
 * settings with whether the messages are expected there. A row starts logging anew, logs at three
 * levels, and compares what the report prints with the expected text.
 */
#include "Logging.h"
#include "TcpPeer.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/UnseenProblems.h>

#include <gmock/gmock.h>

#include <cstdlib>
#include <thread>

namespace qo::base::log {
namespace {

using UnseenProblemsTest = LoggingTest;

TEST_F(UnseenProblemsTest, ReachStandardErrorOnlyIfTheLogGoesNowhere) {
    unsetenv("DLT_PIPE_DIR");  // other tests set it
    const ipc::Listener listener;
    const ipc::ReservedPort nobody;
    const struct {
        std::vector<std::string> settings;
        bool isReported;
    } cases[] = {
        {{}, true},
        {{"--DLT.Output=100"}, false},
        {{"--DLT.Output=100", "--DLT.Context=test::.* 1f"}, true},
        {{"--DLT.Logger=genivi"}, true},
        {{"--DLT.Logger=daemon /nowhere/dlt", "--DLT.Output=400"}, true},
        {{"--DLT.Logger=daemon /dev/null", "--DLT.Output=400"}, false},
        {{"--DLT.Logger=file " + m_Directory + "/log.dlt"}, false},
        {{"--DLT.Logger=file /nowhere/log.dlt"}, true},
        {{"--DLT.Logger=file /dev/full"}, true},
        {{"--DLT.Logger=server 0"}, true},
        {{"--DLT.Logger=client 127.0.0.1:" + std::to_string(listener.getPort())}, false},
        {{"--DLT.Logger=client 127.0.0.1:" + std::to_string(nobody.get())}, true},
    };
    // One context serves the whole table, so it has to follow each restart of logging.
    const Context context("test::Unseen", flag::standardMask);
    for (const auto& [settings, isReported] : cases) {
        config::Configuration::clear();
        startLogging(settings);
        UnseenProblems problems;
        context.debug("a detail");
        context.warn("a hint");
        // Joined at once, so this error precedes the report. The expected text still lacks it,
        // because a report covers only the thread that owns the object.
        std::thread([&] { context.error("another thread's"); }).join();
        context.error("the reason");
        // Capturing starts here, so output from starting the logger isn't compared.
        testing::internal::CaptureStderr();
        problems.report("test");
        EXPECT_EQ(testing::internal::GetCapturedStderr(),
                  isReported ? "test: WARN: a hint\ntest: ERROR: the reason\n" : "")
            << testing::PrintToString(settings);
        shutdownLogging();
    }
}

}  // namespace
}  // namespace qo::base::log

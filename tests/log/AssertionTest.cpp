/*
 * Checks both kinds of assertion: the debug one logs a fatal record and lets the program go on,
 * the other ends the process with SIGABRT after its message has been written.
 */
#include "RecordingLogger.h"

#include <qo/base/log/Assertion.h>
#include <qo/base/log/Context.h>

#include <csignal>
#include <cstdio>

namespace qo::base::log {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

using AssertionTest = LogTest;
using AssertionDeathTest = LogTest;

TEST_F(AssertionTest, ADebugAssertionReportsAndGoesOn) {
    installLogger(m_Logger);
    int calls = 0;
    QO_DEBUG_ASSERT(++calls == 1);
    // Fails, as `calls` is 2 by now. The total of 2 also shows that the expression is evaluated
    // once per assertion, even when its text is reported.
    QO_DEBUG_ASSERT(++calls == 1);
    EXPECT_EQ(calls, 2);
    debugAssertionFailed("file", 12, "x > 0", "reason");
    EXPECT_THAT(m_Logger->takeTexts(),
                ElementsAre(MatchesRegex("FATAL qo::base::log::ASSERTION: ASSERTION FAILED in .*AssertionTest.cpp"
                                         "\\([0-9]+\\) expression: \\+\\+calls == 1 "),
                            "FATAL qo::base::log::ASSERTION: ASSERTION FAILED in file(12) expression: x > 0 (reason)"));
}

TEST_F(AssertionDeathTest, AFailedAssertionIsTheLastThingInTheLog) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    QO_ASSERT(true);
    const auto fail = [] {
        setOutputFlags(flag::console);
        // Death tests match what the child writes to stderr, while the console log goes to stdout.
        dup2(STDERR_FILENO, STDOUT_FILENO);
        assertionFailed("file", 12, "x > 0");
    };
    EXPECT_EXIT(fail(), testing::KilledBySignal(SIGABRT),
                "qo::base::log::FATAL::FATAL \"ASSERTION FAILED in file\\(12\\) expression: x > 0 \"");
}

}  // namespace
}  // namespace qo::base::log

/*
 * Checks what Agents writes to the log: watchdog reports, long jobs, statistics, external agents
 * and the progress of a stop. The fixture installs a recording logger and owns a registry with one
 * agent, "Worker". Several jobs wait for a log text themselves, so they last just until the code
 * under test has reported them, and the tests need no guessed delays. Such jobs depend on the
 * order of calls, because a stop waits for running jobs.
 */
#include "Events.h"
#include "RecordingLogger.h"

#include <qo/core/Agents.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <optional>
#include <string>

namespace qo::core {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Matcher;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;
using std::chrono_literals::operator""h;
using std::chrono_literals::operator""ms;

namespace {

// Posted as a function pointer, so the log shows its type as void (*)(), which a test can match;
// the type name of a lambda is up to the compiler.
void nothing() {}

}  // namespace

class AgentsLogTest : public base::log::LogTest {
protected:
    AgentsLogTest() { base::log::installLogger(m_Logger); }

    // Declared before the agents and so destroyed after them, as jobs use it.
    Events m_Events;
    Agents m_Agents;
    const Agent m_Agent = m_Agents.getOrCreate("Worker");
};

TEST_F(AgentsLogTest, TheWatchdogReportsJobsThatHaveReachedTheirTimeout) {
    const Agent patient = m_Agents.getOrCreate("Patient", 1h);
    m_Agents.start();
    m_Agents.openStartGate();
    // Both jobs run until Worker is reported. Patient's job starts first and is still running at
    // that moment, so the missing report about it must come from its timeout of an hour.
    const auto runUntilReported = [this] {
        m_Events.add("runs");
        m_Logger->waitFor("(0) agent:Worker ");
    };
    patient.post(runUntilReported);
    m_Events.waitFor("runs");
    m_Agent.post(runUntilReported);
    m_Agents.startWatchdog(1ms);
    // The watchdog has to be running during stop(): the jobs that stop() waits for end only after
    // its report.
    m_Agents.stop();
    m_Agents.stopWatchdog();
    const auto texts = m_Logger->takeTexts();
    EXPECT_THAT(texts,
                Contains(MatchesRegex("WARN qo::core::Agents::Watchdog: time:[0-9]+\\(0\\) agent:Worker proc:.+")));
    EXPECT_THAT(texts, Not(Contains(HasSubstr(") agent:Patient"))));
}

TEST_F(AgentsLogTest, StatisticsAndLongJobs) {
    // With a threshold of 0 even the shortest job counts as long and is logged.
    EXPECT_TRUE(m_Agents.setLogThreshold("Worker", 0ms));
    EXPECT_FALSE(m_Agents.setLogThreshold("Nobody", 0ms));
    EXPECT_FALSE(m_Agents.setWatchdogTimeout("Nobody", 0ms));
    m_Agents.getOrCreate("Idle", {}, 2);
    // Nothing has been started yet. The refused job still counts as scheduled, which is why the
    // statistics below show scheduled:3 but done:2.
    m_Agent.post([] {});  // refused
    m_Agents.start();
    m_Agents.openStartGate();
    m_Agent.post(nothing);
    m_Agent.post(nothing);
    m_Agents.stop();
    const std::string seconds = "[0-9.e-]+s";
    EXPECT_THAT(
        m_Logger->takeTexts(),
        IsSupersetOf(
            {Matcher<std::string>("DEBUG qo::core::Agents: set LogThresholdTime:=0 for agent 'Worker'"),
             Matcher<std::string>("WARN qo::core::Agents: can't set log threshold time for unknown agent 'Nobody'"),
             Matcher<std::string>("WARN qo::core::Agents: can't set watchdog for unknown agent 'Nobody'"),
             Matcher<std::string>(MatchesRegex("DEBUG qo::core::Agents::Recorder:  time:" + seconds +
                                               " agent:Worker proc:void \\(\\*\\)\\(\\)"))}));
    // The texts so far have been taken, so the exact list below holds just the statistics. Idle
    // has done no job and therefore shows no average.
    m_Agents.printStatistics();
    EXPECT_THAT(
        m_Logger->takeTexts(),
        ElementsAre(
            "DEBUG qo::core::Agents: Agent count: 2",
            MatchesRegex(
                "DEBUG qo::core::Agents: 1/2 agent:Idle id:[0-9]+ scheduled:0 waiting:0 done:0 time:0s max:0s"),
            MatchesRegex("DEBUG qo::core::Agents: 2/2 agent:Worker id:[0-9]+ scheduled:3 waiting:0 done:2 time:" +
                         seconds + " max:" + seconds + " average:" + seconds)));
}

TEST_F(AgentsLogTest, AnExternalAgentIsUsedButNotManaged) {
    Agents others;
    others.start();
    others.openStartGate();
    // Notes each question, so the test sees when the source is asked. Worker exists already and is
    // never asked for. Own is asked for once, then made locally because of the nullopt. Foreign is
    // asked for both times, and by the second time it is known as external.
    m_Agents.setExternalSource([&](const std::string& name) -> std::optional<Agent> {
        m_Events.add(name + (m_Agents.isExternal(name) ? " again" : ""));
        return name == "Own" ? std::nullopt : std::optional(others.getOrCreate(name));
    });
    for (const char* name : {"Worker", "Own", "Own", "Foreign", "Foreign"}) {
        m_Agents.getOrCreate(name);
    }
    EXPECT_THAT(m_Events.take(), ElementsAre("Own", "Foreign", "Foreign again"));
    EXPECT_FALSE(m_Agents.isExternal("Own"));

    EXPECT_FALSE(m_Agents.setLogThreshold("Foreign", 0ms));
    EXPECT_FALSE(m_Agents.setWatchdogTimeout("Foreign", 0ms));
    EXPECT_THAT(m_Logger->takeTexts(),
                ElementsAre("WARN qo::core::Agents: can't set log threshold time for external agent 'Foreign'",
                            "WARN qo::core::Agents: can't set watchdog for external agent 'Foreign'"));

    m_Agents.stop();
    // Stopping m_Agents leaves the external agent running, so it still accepts jobs.
    EXPECT_TRUE(m_Agents.getOrCreate("Foreign").post(nothing));
}

TEST_F(AgentsLogTest, AStopTellsWhatItWaitsFor) {
    m_Agents.start();
    m_Agents.openStartGate();
    m_Agent.post([this] {
        m_Events.add("runs");
        // Only stop() brings this text about, so the job can't end before stop() has warned of it.
        m_Logger->waitFor("checkReady#1");
    });
    // The job must be running before the stop begins, or there would be no active job to find.
    m_Events.waitFor("runs");
    const auto begin = std::chrono::steady_clock::now();
    m_Agents.stop();
    // The job ends on the first warning, so the length of the stop is at least the time before
    // that warning.
    EXPECT_GE(std::chrono::steady_clock::now() - begin, 250ms) << "warned of a job that may just have been ending";
    EXPECT_THAT(
        m_Logger->takeTexts(),
        IsSupersetOf({StartsWith("WARN qo::core::Agents: checkReady#1: Active job found: agent:Worker proc:qo::core::"),
                      StartsWith("DEBUG qo::core::Agents: checkReady done: OK after "),
                      StartsWith("DEBUG qo::core::Agents: stop() done")}));
}

}  // namespace qo::core

#include "RecordingLogger.h"

#include <qo/core/Agents.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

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

/// A job that runs until a text has been logged, and keeps all texts until then.
struct Witness {
    base::log::RecordingLogger& log;
    std::string text;
    std::vector<std::string>* seen;

    void operator()() const {
        do {
            std::this_thread::yield();
            for (std::string& line : log.takeTexts()) {
                seen->push_back(std::move(line));
            }
        } while (!testing::Value(*seen, Contains(HasSubstr(text))));
    }
};

void nothing() {}

}  // namespace

class AgentsLogTest : public base::log::LogTest {
protected:
    AgentsLogTest() { base::log::installLogger(m_Logger); }

    Witness witness(const std::string& text) { return {*m_Logger, text, &m_Seen}; }

    std::vector<std::string> m_Seen;
    Agents m_Agents;
    const Agent m_Agent = m_Agents.getOrCreate("Worker");
};

TEST_F(AgentsLogTest, TheWatchdogReportsJobsThatHaveReachedTheirTimeout) {
    const Agent patient = m_Agents.getOrCreate("Patient", 1h);
    m_Agents.start();
    m_Agents.openStartGate();
    std::promise<void> patientRuns;
    std::promise<void> reported;
    patient.post([&] {
        patientRuns.set_value();
        reported.get_future().wait();
    });
    patientRuns.get_future().wait();
    m_Agent.post([&, witness = witness("(0) agent:Worker ")] {
        witness();
        reported.set_value();
    });
    m_Agents.startWatchdog(1ms);
    m_Agents.stop();
    m_Agents.stopWatchdog();
    EXPECT_THAT(m_Seen,
                Contains(MatchesRegex("WARN qo::core::Agents::Watchdog: time:[0-9]+\\(0\\) agent:Worker proc:.+")));
    EXPECT_THAT(m_Seen, Not(Contains(HasSubstr(") agent:Patient"))));
}

TEST_F(AgentsLogTest, StatisticsAndLongJobs) {
    EXPECT_TRUE(m_Agents.setLogThreshold("Worker", 0ms));
    EXPECT_FALSE(m_Agents.setLogThreshold("Nobody", 0ms));
    EXPECT_FALSE(m_Agents.setWatchdogTimeout("Nobody", 0ms));
    m_Agents.getOrCreate("Idle", {}, 2);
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

TEST_F(AgentsLogTest, AStopTellsWhatItWaitsFor) {
    m_Agents.start();
    m_Agents.openStartGate();
    std::promise<void> runs;
    m_Agent.post([&, witness = witness("checkReady#1")] {
        runs.set_value();
        witness();
    });
    runs.get_future().wait();
    m_Agents.stop();
    EXPECT_THAT(
        m_Seen,
        ElementsAre(StartsWith("WARN qo::core::Agents: checkReady#1: Active job found: agent:Worker proc:qo::core::")));
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre("DEBUG qo::core::Agents: checkReady done: OK after 1 loops",
                                                   "DEBUG qo::core::Agents: stop() done"));
}

}  // namespace qo::core

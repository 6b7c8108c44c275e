/*
 * Runs whole deployments from JSON texts and compares the components' story and the log with what
 * is expected. The fixture registers the test managers, starts a Deploy and offers hooks through
 * Components. Hooks, events and log texts hold components at a chosen point, so that timeouts,
 * late jobs and stops from an agent's own thread are met reliably. A second fixture hands the
 * deployment an agent from another registry, whose gate and end the test controls itself.
 */
#include "Awaited.h"
#include "Components.h"
#include "Events.h"
#include "LogRecorder.h"

#include <qo/app/manager/SystemInformationInterface.h>
#include <qo/base/config/Configuration.h>
#include <qo/comm/Call.h>

#include <DeployLog.pb.h>
#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <thread>

namespace {

using namespace qo;
using app::manager::Conjunctions;
using app::manager::Desires;
using app::manager::SystemInformationInterface;
using testing::ElementsAre;

class DeployTest : public testing::Test {
protected:
    DeployTest() { Components::registerOnce(); }
    // The configuration is global, so a setting such as a startup delay would otherwise reach the
    // next test.
    ~DeployTest() override { base::config::Configuration::clear(); }

    // Puts the settings in front of the instances as they are, so they have to end with a comma,
    // as in "FinishTimeout": 0, for the JSON to be valid.
    bool start(const std::string& instances, const std::string& settings = "") {
        return m_Deployer.start("deploy.json", "{" + settings + "\"Instances\": [" + instances + "]}");
    }

    Components m_Components;
    LogRecorder m_Log{"qo::app::deploy::"};
    app::deploy::Deploy m_Deployer;  // ends first
};

TEST_F(DeployTest, LeadsComponentsThroughTheirLife) {
    EXPECT_TRUE(start(R"({"Names": ["A", "B", "Alone"], "ServiceAgent": "Shared"})"));
    m_Deployer.savePersistency(false);
    m_Deployer.stop();
    // Sharing one agent fixes the order of the two components' events. Alone has no agent, so it
    // is neither booted, saved nor finished. Deletion goes backwards through the instances.
    EXPECT_THAT(m_Components.story(), ElementsAre("A booted", "B booted", "A saved", "B saved", "A finished",
                                                  "B finished", "Alone deleted", "B deleted", "A deleted"));
    EXPECT_TRUE(m_Log.messages<NDeployLog::DeployLog>().back().success());
}

// Components that share an agent wait for the shortest delay, and nobody waits when the deployment ends.
TEST_F(DeployTest, EndsStartupDelaysWhenItStops) {
    // The delay of B comes from the configuration, that of A from the JSON. The agent takes the
    // smaller, 1800000 instead of 3600000, and C, which has none, waits along with them.
    base::config::Configuration::loadString("main.startup_delay_B=1800000");
    EXPECT_TRUE(start(R"({"Name": "A", "ServiceAgent": "Shared", "StartupDelay": 3600000},
                         {"Name": "B", "ServiceAgent": "Shared"}, {"Name": "C", "ServiceAgent": "Shared"})"));
    // Nothing has booted, so the delay is still running. The stop below ends it, and the
    // components boot before they are finished.
    EXPECT_TRUE(m_Components.story().empty());
    m_Deployer.stop();
    EXPECT_TRUE(m_Log.has("WARN Startup delay ambiguous 'instance:B' reduce 3600000 to 1800000 for agent 'Shared'"));
    EXPECT_TRUE(m_Log.has("DEBUG Shared StartupDelay 1800000 over"));
    EXPECT_EQ(m_Components.story().front(), "A booted");
}

TEST_F(DeployTest, WaitsUntilComponentsAreDrained) {
    int questions = 0;
    // Says yes to the third question. A count of exactly 3 shows that the stop went on asking
    // until then and not after.
    m_Components["A"].isDrained = [&] { return ++questions == 3; };
    EXPECT_TRUE(start(R"({"Name": "A"})"));
    m_Deployer.stop();
    EXPECT_EQ(questions, 3);
}

TEST_F(DeployTest, GivesUpOnComponentsThatDontEnd) {
    Events events;
    // A stays in boot() until the draining has been given up. Its finish can't run by then, so
    // with a FinishTimeout of 0 it is the one named in the finish error.
    m_Components["A"].boot = [&] { m_Log.waitFor("abort drain() after timeout"); };
    m_Components["B"].isDrained = [] { return false; };
    core::Agent agent;  // of B: what boot() posts runs when B has booted
    m_Components["B"].desires = [](Desires& desires) { desires.addAgent("B"); };
    // Keeps the agent for boot() and accepts the wiring only if there is one.
    m_Components["B"].assign = [&](const Conjunctions& wired) {
        return static_cast<bool>(agent = wired.getAgent("B"));
    };
    m_Components["B"].boot = [&] { agent.post([&] { events.add("B booted"); }); };
    EXPECT_TRUE(start(R"({"Name": "A"}, {"Name": "B"})", R"("FinishTimeout": 0, "DrainTimeout": 1,)"));
    // B must be past its boot before the stop, or it could be listed with A as not finished.
    events.waitFor("B booted");
    m_Deployer.stop();  // the jobs of the agents are always waited for
    EXPECT_TRUE(m_Log.has("ERROR abort drain() after timeout: [ {B}]"));
    EXPECT_TRUE(m_Log.has("ERROR abort finish() after timeout: [ {A}]"));
}

TEST_F(DeployTest, ExecutesRuntimeCommands) {
    EXPECT_TRUE(start(R"({"Name": "A"})"));
    // The first command is written in lower case and still recognised, and the second does without
    // a time. An empty error stands for success.
    const struct {
        const char* request;
        const char* error;  // as JSON has it
    } cases[] = {
        {R"({"Command": "agentlogthreshold", "Params": {"Agent": "A", "Time": 5}})", ""},
        {R"({"Command": "WatchdogTimeout", "Params": {"Agent": "A"}})", ""},
        {R"({"Command": "WatchdogTimeout", "Params": {"Agent": "Nobody"}})", "failure"},
        {R"({"Command": "Explode", "Params": {}})", R"(unknown command 'Explode'\n)"},
        {R"({"Command": "WatchdogTimeout"})", R"(\"Params\" does not denote an object)"},
        {"{}", R"(\"Command\" does not denote a string)"},
        {"[1]", "wrong json"},
        {"", "wrong json"},
    };
    for (const auto& test : cases) {
        // The quotes around the error are part of the text sought, so an empty error matches only
        // an answer that has none.
        EXPECT_THAT(m_Deployer.runtimeCommand(test.request),
                    testing::HasSubstr("\t\t\"Error\" : \"" + std::string(test.error) +
                                       "\",\n\t\t\"Success\" : " + (*test.error ? "false" : "true") + "\n"));
    }
    // Checks the complete layout once; the loop above looks only at the middle lines.
    EXPECT_EQ(m_Deployer.runtimeCommand("[1]"),
              "{\n\t\"Result\" : \n\t{\n\t\t\"Error\" : \"wrong json\",\n\t\t\"Success\" : false\n\t}\n}\n");
}

// Sends calls as a client on a given agent and lets the test thread wait for the end. The promise
// can be set once and its future fetched once, so a Caller serves a single call and a single
// wait().
class Caller final : public comm::ICaller {
public:
    explicit Caller(core::Agent agent) : m_Resources(std::move(agent)) {}
    const core::ResourcesBinder& resources() const override { return m_Resources; }
    void callEnded(core::RefCountedPtr<const comm::PendingCall> call) override { m_Ended.set_value(std::move(call)); }
    core::RefCountedPtr<const comm::PendingCall> wait() { return awaited(m_Ended.get_future(), "the end of the call"); }

private:
    const core::ResourcesBinder m_Resources;
    std::promise<core::RefCountedPtr<const comm::PendingCall>> m_Ended;
};

TEST_F(DeployTest, OffersItsOperationsToComponents) {
    // Filled in while A is wired, so that the test can call the server from outside the component.
    comm::DynamicProxy server;
    core::Agent worker;
    m_Components["A"].desires = [](Desires& desires) {
        desires.addProxy(typeid(SystemInformationInterface));
        desires.addAgent("Worker");
    };
    m_Components["A"].assign = [&](const Conjunctions& wired) {
        server = wired.getProxy(typeid(SystemInformationInterface)).value();
        worker = wired.getAgent("Worker");
        return true;
    };
    EXPECT_TRUE(start(R"({"Name": "A"}, {"Name": "SystemInformationServer"})"));

    const auto saver = std::make_shared<Caller>(worker);
    ASSERT_TRUE(comm::PendingCall::send<SystemInformationInterface::SavePersistencyArg>(
        server, SystemInformationInterface::SavePersistency, saver, nullptr));
    EXPECT_EQ(saver->wait()->status(), comm::CallStatus::Answered);
    // The answer came only after A had saved, so the story already holds it.
    EXPECT_THAT(m_Components.story(), ElementsAre("A booted", "A saved"));

    const auto commander = std::make_shared<Caller>(worker);
    ASSERT_TRUE(comm::PendingCall::send<SystemInformationInterface::RuntimeCommandArg>(
        server, SystemInformationInterface::RuntimeCommand, commander, nullptr, "{}"));
    const auto command = commander->wait();
    // Must hold before the cast below, which takes the outcome for the result of a runtime
    // command.
    ASSERT_EQ(command->status(), comm::CallStatus::Answered);
    // The call has to give the same answer as the deployment does when asked directly, here an
    // error, since "{}" has no command.
    EXPECT_EQ(static_cast<const SystemInformationInterface::RuntimeCommandResult*>(command->outcome())->answer,
              m_Deployer.runtimeCommand("{}"));
}

TEST(NamedDeployTest, LogsInAContextOfItsOwn) {
    const LogRecorder log("qo::app::deploy::Deploy::Second");
    // The deployment ends with this statement, and the recorder still has what it logged.
    EXPECT_TRUE(app::deploy::Deploy::create("Second", nullptr)->start("deploy.json", R"({"Instances": []})"));
    EXPECT_TRUE(log.has("DEBUG start finish"));
}

/// The agents "Main" and "SystemInformationWorker" are the same external agent. It accepts jobs, and runs them once
/// its gate is open.
class ExternalAgentTest : public DeployTest {
protected:
    ExternalAgentTest() {
        m_Others.start();
        m_Deployer.setExternalAgentSource([this](const std::string& name) {
            // For other names the nullopt makes the deployment create an agent of its own.
            return name == "Main" || name == "SystemInformationWorker" ? std::optional(m_Main) : std::nullopt;
        });
    }

    Events m_Events;
    core::Agents m_Others;
    const core::Agent m_Main = m_Others.getOrCreate("Main");
};

TEST_F(ExternalAgentTest, TheDeploymentCanBeStoppedFromThatAgent) {
    m_Others.openStartGate();
    EXPECT_TRUE(start(R"({"Name": "A", "ServiceAgent": "Main"})"));
    // While this job runs, the agent can't take up a job that finishes A. The stop therefore
    // finishes it directly, as the warning shows, instead of waiting for itself.
    m_Main.post([this] {
        m_Deployer.stop();
        m_Events.add("stopped");
    });
    m_Events.waitFor("stopped");
    EXPECT_THAT(m_Components.story(), ElementsAre("A booted", "A finished", "A deleted"));
    EXPECT_TRUE(m_Log.has("WARN direct call_finish() for A"));
}

// Left in the queue are two delays, a boot, the deploy log, a save, and the system information server's work.
TEST_F(ExternalAgentTest, JobsThatRunAfterTheStopDoNothing) {
    comm::DynamicProxy server;
    const auto saver = std::make_shared<Caller>(m_Main);
    m_Components["B"].desires = [](Desires& desires) { desires.addProxy(typeid(SystemInformationInterface)); };
    m_Components["B"].assign = [&](const Conjunctions& wired) {
        server = wired.getProxy(typeid(SystemInformationInterface)).value();
        return true;
    };
    m_Components["B"].boot = [&] {
        // The caller belongs to the agent with the closed gate, so the end of the call can't reach
        // it before the gate opens.
        EXPECT_TRUE(comm::PendingCall::send<SystemInformationInterface::SavePersistencyArg>(
            server, SystemInformationInterface::SavePersistency, saver, nullptr));
        m_Events.add("called");
    };
    m_Components["B"].isDrained = [&] {
        m_Deployer.savePersistency(false);  // too late to be waited for
        return true;
    };
    EXPECT_TRUE(start(R"({"Name": "A", "ServiceAgent": "Main", "StartupDelay": 3600000},
                         {"Names": ["SystemInformationServer", "B"], "ServiceAgent": "Own"})",
                      R"("FinishTimeout": 100,)"));
    // B must have booted and called before the stop, or there would be no call left over.
    m_Events.waitFor("called");
    m_Deployer.stop();
    // Empties the recorder, so the last check sees only what the late jobs log.
    m_Log.takeTexts();

    // Now the queued jobs run, after the deployment has stopped. The call ends as Released instead
    // of answered.
    m_Others.openStartGate();
    EXPECT_EQ(saver->wait()->status(), comm::CallStatus::Released);
    // Waits for the remaining jobs, so the story and the log are final when they are checked.
    m_Others.stop();
    // The one event of A is its deletion; its boot was still queued at the stop and must not
    // happen afterwards.
    EXPECT_THAT(m_Components.story(), testing::Contains(testing::StartsWith("A ")).Times(1));
    EXPECT_THAT(m_Log.lines(), testing::IsEmpty());
}

TEST_F(ExternalAgentTest, TheStopWaitsForABootThatHasBegun) {
    m_Others.openStartGate();
    m_Components["A"].boot = [this] {
        m_Events.add("boots");
        // Holds the boot until the deployment has reported its stop, so the stop gives up on the
        // finish, with its timeout of 0, while the boot is still running.
        m_Log.waitFor("stop() done");
        std::this_thread::sleep_for(std::chrono::milliseconds(50));  // gives the stop the chance to delete A too early
        m_Components.tell("boot ends");
    };
    EXPECT_TRUE(start(R"({"Name": "A", "ServiceAgent": "Main"})", R"("FinishTimeout": 0,)"));
    m_Events.waitFor("boots");
    m_Deployer.stop();
    // A is never finished, but its deletion comes after the end of its boot.
    EXPECT_THAT(m_Components.story(), ElementsAre("A booted", "boot ends", "A deleted"));
}

TEST_F(ExternalAgentTest, AComponentWhoseAgentRefusesJobsIsNeitherFinishedNorWaitedFor) {
    // From here on the external agent refuses jobs, so A can be neither booted nor finished.
    m_Others.stop();
    EXPECT_TRUE(start(R"({"Name": "A", "ServiceAgent": "Main"})", R"("FinishTimeout": 0,)"));
    m_Deployer.stop();
    EXPECT_THAT(m_Components.story(), ElementsAre("A deleted"));
    // Even a timeout of 0 leads to no error, because a job that was refused isn't waited for.
    EXPECT_FALSE(m_Log.has("ERROR abort finish() after timeout: [ {A}]"));
}

TEST_F(DeployTest, ListsTheManagerTypes) {
    // A isn't an instance of this deployment, yet its hooks are asked, since the list covers the
    // registered types.
    m_Components["A"].desires = [](Desires& desires) { desires.add({app::manager::Kind::Proxy, "Map", "bright"}); };
    m_Components["A"].publish = [](Conjunctions& published) {
        published.add({"Radio", core::Agent()});
        published.add({"Colour", std::string("red")});
    };
    EXPECT_TRUE(start(R"({"Name": "LogFactories"})"));
    // The six are A, B, C and Alone plus the two built-in types. The positions below follow the
    // order of registration, with Alone fourth.
    EXPECT_TRUE(m_Log.has("DEBUG manager factories in current binary:6"));
    EXPECT_TRUE(
        m_Log.has("DEBUG full instance[1/6] \"A\" \ndesire(1):{1:PROXY \"Map#bright\"} "
                  "\npublish(2):{1:AGENT \"Radio\", 2:STRING \"Colour\"}"));
    EXPECT_TRUE(m_Log.has("DEBUG simple instance[4/6] \"Alone\""));
    EXPECT_TRUE(m_Log.has("DEBUG simple instance[6/6] \"LogFactories\""));
}

}  // namespace

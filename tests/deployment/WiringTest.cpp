/*
 * Checks how a deployer hands the things that components publish to the components that desire
 * them. A test sets the publish, desires and assign functions of named components, then deploys a
 * script that lists them. The deployer collects the offers, matches them by kind, type and role,
 * and passes the result to assign. What was given, missing or ambiguous is read from the record of
 * the last instance, so the component under test comes last in the script.
 */
#include "Components.h"
#include "LogRecorder.h"
#include "TestService.h"

#include <DeployLog.pb.h>
#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <vector>

namespace {

using namespace qo;
using app::manager::Conjunctions;
using app::manager::Desires;
using testing::ElementsAre;

// Empty, since only the type's identity matters. The unnamed namespace shows up in the readable
// name that the log gives for a missing Map.
struct Map {};
struct Radio {};

class WiringTest : public testing::Test {
protected:
    WiringTest() { Components::registerOnce(); }

    /// Deploys and gives the record of the last instance.
    NDeployLog::Deployable deploy(const std::string& instances) {
        app::deploy::Deploy deployer;
        m_Success = deployer.start("deploy.json", "{\"Instances\": [\n" + instances + "]}");
        deployer.stop();
        const auto log = m_Log.messages<NDeployLog::DeployLog>().back();
        // Needs at least one instance in the script, otherwise the index would be -1.
        return log.deployables(log.deployables_size() - 1);
    }

    /// "1 name<-provider": kind, name and provider of what a component was given.
    static std::vector<std::string> wired(const NDeployLog::Deployable& info) {
        std::vector<std::string> wired;
        for (const auto& resource : info.wired()) {
            // The expected strings show the numbers: 1 is a proxy, 2 a pointer, 3 an agent and 4 a
            // string.
            wired.push_back(std::to_string(resource.kind()) + " " + resource.name() + "<-" + resource.provider());
        }
        return wired;
    }

    void publishMap(const std::string& component, const std::string& defaultRole = "") {
        // Captures by copy, because the function runs during a later deploy(), when the argument
        // for the role may be gone.
        m_Components[component].publish = [=](Conjunctions& published) {
            published.addProxy(typeid(Map), {}, defaultRole);
        };
    }

    const std::string m_Map = typeid(Map).name();
    Components m_Components;
    LogRecorder m_Log{"qo::app::deploy::"};
    bool m_Success = false;
};

TEST_F(WiringTest, GivesEachKindOfThing) {
    const auto radio = std::make_shared<Radio>();
    m_Components["A"].publish = [&](Conjunctions& published) {
        published.addProxy(typeid(Map), {});
        published.addPointer(radio);
    };
    m_Components["B"].desires = [](Desires& desires) {
        desires.addProxy(typeid(Map));
        desires.addPointer<Radio>();
        desires.addPointer<app::deploy::Deploy>();
        desires.addAgent("Worker");
        desires.addString("Alias");
        desires.addString("Colour");
    };
    m_Components["B"].assign = [&](const Conjunctions& wired) {
        EXPECT_TRUE(wired.getProxy(typeid(Map)));
        // Kinds are kept apart: Radio was given as a pointer, so there is no proxy for it, just as
        // Map is no agent.
        EXPECT_FALSE(wired.getProxy(typeid(Radio)));
        EXPECT_EQ(wired.getPointer<Radio>(), radio);
        EXPECT_TRUE(wired.getPointer<app::deploy::Deploy>());
        EXPECT_TRUE(wired.getAgent("Worker"));
        EXPECT_FALSE(wired.getAgent("Map"));
        // The script holds the number 7, which arrives as text.
        EXPECT_EQ(wired.getString("Colour"), "7");
        return true;
    };

    const auto info = deploy(R"({"Name": "A"}, {"Name": "B", "Alias": "second", "Colour": 7})");
    EXPECT_TRUE(m_Success);
    const std::string deployer = typeid(app::deploy::Deploy).name();
    // The deployer offers itself as a pointer, under its own type name as provider. Strings come
    // from the members of the component's entry in the script.
    EXPECT_THAT(wired(info), ElementsAre("1 " + m_Map + "<-A", "2 " + std::string(typeid(Radio).name()) + "<-A",
                                         "2 " + deployer + "<-" + deployer, "3 Worker<-AgentProvider",
                                         "4 Alias<-Deployment", "4 Colour<-Deployment"));
    EXPECT_EQ(info.missing_size(), 0);
}

// Neither a component itself nor another one of its type gives it what it needs.
TEST_F(WiringTest, ReportsWhatIsMissing) {
    publishMap("A");
    m_Components["A"].desires = [](Desires& desires) {
        desires.addProxy(typeid(Map));
        // The last member says whether the desire is required. Colour isn't, so its absence is a
        // warning where that of Map is an error.
        desires.add({app::manager::Kind::String, "Colour", {}, false});
    };
    // Nothing could be given, so this returns false and the start fails.
    m_Components["A"].assign = [](const Conjunctions& wired) { return !wired.empty(); };

    const auto info = deploy(R"({"Name": "A"}, {"Name": "A", "Alias": "other"})");
    EXPECT_FALSE(m_Success);
    EXPECT_FALSE(info.assigned());
    ASSERT_EQ(info.missing_size(), 2);
    EXPECT_EQ(info.missing(0).name(), m_Map);
    EXPECT_TRUE(info.missing(0).required());
    EXPECT_FALSE(info.missing(1).required());
    EXPECT_TRUE(m_Log.has("ERROR Desired 'instance:A [ alias:other ]' PROXY '" + m_Map + "' not available"));
    EXPECT_TRUE(
        m_Log.has("ERROR deploy.json:2: 'A' needs '(anonymous namespace)::Map', which no other enabled component "
                  "provides in the same role"));
    EXPECT_TRUE(m_Log.has("WARN Desired 'instance:A' STRING 'Colour' not available"));
    EXPECT_TRUE(m_Log.has("WARN deploy.json:2: 'A' needs 'Colour', which this entry doesn't have"));
    EXPECT_TRUE(m_Log.has("ERROR assign incomplete: instance:A"));
    // The failed start has taken down what it had created.
    EXPECT_TRUE(m_Components.story().back() == "A deleted");
}

TEST_F(WiringTest, GivesTheFirstOfSeveralAndReportsThem) {
    publishMap("A");
    publishMap("B");
    m_Components["C"].desires = [](Desires& desires) { desires.addProxy(typeid(Map)); };

    // B stands before A in the script and therefore wins, although A was set up first. Ambiguity
    // is logged as an error but doesn't fail the start, and the count of 2 covers both offers.
    const auto info = deploy(R"({"Name": "B"}, {"Name": "A"}, {"Name": "C"})");
    EXPECT_TRUE(m_Success);
    EXPECT_THAT(wired(info), ElementsAre("1 " + m_Map + "<-B"));
    EXPECT_EQ(info.ambiguities(), 2);
    EXPECT_TRUE(m_Log.has("ERROR Desired 'instance:C' PROXY '" + m_Map + "' ambiguous 'instance:A'"));
}

TEST_F(WiringTest, AComponentFetchesEachOfTwoTastesByItsDefaultRole) {
    // Gives the bright proxy a target, which the dark one lacks, so hasTarget() tells the two
    // apart.
    const auto brightMap = std::make_shared<TestService>(core::Agent());
    const auto fm = std::make_shared<Radio>();
    const auto am = std::make_shared<Radio>();
    m_Components["A"].publish = [&](Conjunctions& published) {
        published.addProxy(typeid(Map), {}, "dark");
        published.addProxy(typeid(Map), brightMap->proxy(), "bright");
        published.addPointer(fm, "fm");
        published.addPointer(am, "am");
    };
    m_Components["B"].desires = [](Desires& desires) {
        desires.addProxy(typeid(Map), "dark");
        desires.addProxy(typeid(Map), "bright");
        desires.addPointer<Radio>("fm");
        desires.addPointer<Radio>("am");
    };
    m_Components["B"].assign = [&](const Conjunctions& wired) {
        EXPECT_TRUE(wired.getProxy(typeid(Map), "bright").value().hasTarget());
        EXPECT_FALSE(wired.getProxy(typeid(Map)).value().hasTarget()) << "the first, whatever its role";
        // A role counts only together with its type: "fm" exists for Radio, not for Map.
        EXPECT_FALSE(wired.getProxy(typeid(Map), "fm"));
        EXPECT_EQ(wired.getPointer<Radio>("am"), am);
        EXPECT_EQ(wired.getPointer<Radio>(), fm);
        EXPECT_FALSE(wired.getPointer<Radio>("dark"));
        return true;
    };

    EXPECT_EQ(deploy(R"({"Name": "A"}, {"Name": "B"})").wired_size(), 4);
}

TEST_F(WiringTest, SearchesItsOwnComponentsAndThenThoseOfItsAncestors) {
    using app::deploy::Deploy;
    for (const std::string name : {"A", "B", "Alone"}) {
        // Each component publishes its own name as a string, so the receiver can tell who provided
        // it. The name is copied, as the loop variable is gone when the function runs.
        m_Components[name].publish = [name](Conjunctions& published) {
            published.addPointer(std::make_shared<std::string>(name));
        };
    }
    std::string provider;
    m_Components["C"].desires = [](Desires& desires) { desires.addPointer<std::string>(); };
    m_Components["C"].assign = [&](const Conjunctions& wired) {
        // Copies the string, so it can be read after the child has stopped. Returning true even
        // with nothing wired lets the start succeed in the last step, where nobody provides a
        // string.
        provider = wired.empty() ? "nobody" : *wired.getPointer<std::string>();
        return true;
    };
    const auto grandparent = Deploy::create(nullptr, nullptr);
    // The second argument is the deployer to search next, which makes a chain from child to parent
    // to grandparent.
    const auto parent = Deploy::create(nullptr, grandparent);
    const auto child = Deploy::create(nullptr, parent);
    const auto start = [](Deploy& deployer, const std::string& names) {
        EXPECT_TRUE(deployer.start("deploy.json", R"({"Instances": [{"Names": [)" + names + "]}]}"));
    };
    const auto providerInChild = [&](const std::string& names) {
        start(*child, names);
        child->stop();
        return provider;
    };

    start(*grandparent, R"("A")");
    EXPECT_EQ(providerInChild(R"("C")"), "A");
    start(*parent, R"("B")");
    // The nearer B now wins over A, but A is still found and reported as ambiguous.
    EXPECT_EQ(providerInChild(R"("C")"), "B");
    EXPECT_TRUE(m_Log.has("ERROR Desired 'instance:C' POINTER '" + std::string(typeid(std::string).name()) +
                          "' ambiguous 'instance:A'"));
    // Alone is listed after C and still provides for it, so the order within a script doesn't hide
    // an offer. The child's own component goes before those of both ancestors.
    EXPECT_EQ(providerInChild(R"("C", "Alone")"), "Alone");
    // Stopping the child three times has not finished the components of its ancestors.
    EXPECT_THAT(m_Components.story(),
                testing::Each(testing::AllOf(testing::Ne("A finished"), testing::Ne("B finished"))));
    parent->stop();
    grandparent->stop();
    EXPECT_EQ(providerInChild(R"("C")"), "nobody");
}

TEST_F(WiringTest, ComparesRolesOfTheScript) {
    // An offer fits when both role name and taste agree. A "Taste" in the script replaces the
    // default role on its side, and " none" removes it. With the role name alone, "dark" and
    // "bright" remain and don't fit. "Interfaces" limits an entry to matching things: in the last
    // case neither entry for "S" applies to the Map, so both sides reach "R" and meet at "bright".
    const struct {
        const char* exported;  // by A, whose offer has the default role "dark"
        const char* imported;  // by B, which asks for "bright"
        std::string role;      // of A's offer
        bool isWired;
    } cases[] = {
        {"[]", "[]", "#dark", false},
        {R"([{"Rolename": "R"}])", R"([{"Rolename": "R"}])", "#dark", false},
        {R"([{"Rolename": "R", "Taste": "t"}])", R"([{"Rolename": "R", "Taste": "t"}])", "#t", true},
        {R"([{"Rolename": "R", "Taste": " none"}])", R"([{"Rolename": "R", "Taste": " none"}])", "", true},
        {R"([{"Taste": "t"}])", R"([{"Rolename": "R", "Taste": "t"}])", "#t", false},
        {R"([{"Rolename": "S", "Interfaces": ["("]}, {"Rolename": "R", "Taste": "bright"}])",
         R"([{"Rolename": "S", "Interfaces": ["Radio", ".*#dark"]}, {"Rolename": "R"}])", "#bright", true},
    };
    publishMap("A", "dark");
    m_Components["B"].desires = [](Desires& desires) { desires.addProxy(typeid(Map), "bright"); };
    for (const auto& test : cases) {
        const auto info = deploy(std::string(R"({"Name": "A", "Export": )") + test.exported +
                                 R"(}, {"Name": "B", "Import": )" + test.imported + "}");
        EXPECT_EQ(info.wired_size(), test.isWired ? 1 : 0) << test.exported;
        // The published name ends in the type's name and then "#" with the taste, or in the bare
        // type name when there is none.
        EXPECT_THAT(m_Log.messages<NDeployLog::DeployLog>().back().deployables(0).published(0).name(),
                    testing::EndsWith(m_Map + test.role));
    }
}

}  // namespace

/*
 * Feeds scripts to a deployer and checks how they are read: which are refused, which instances
 * they yield, which of these are created and which times are taken over. The fixture registers the
 * components, starts a deployer with the script and records what it logs. The tests then judge the
 * text lines or the last deployment log. The configuration is cleared after each test, so settings
 * loaded by one don't reach the next.
 */
#include "Components.h"
#include "LogRecorder.h"

#include <qo/base/config/Configuration.h>

#include <DeployLog.pb.h>
#include <gmock/gmock.h>

#include <string>
#include <vector>

namespace {

using namespace qo;
using testing::ElementsAre;
using testing::IsSupersetOf;

class ScriptTest : public testing::Test {
protected:
    ScriptTest() { Components::registerOnce(); }
    ~ScriptTest() override { base::config::Configuration::clear(); }

    // The deployer lives only for this call, so what a test checks afterwards comes from the
    // recorder.
    bool start(const std::string& script) {
        app::deploy::Deploy deployer;
        return deployer.start("deploy.json", script);
    }

    // What became of each instance: "name alias agent created".
    std::vector<std::string> instances(const std::string& script) {
        // The result is ignored, as the record counts even when the start fails. The script must
        // be readable, though: one that is refused while parsing leaves no deployment log, and
        // back() would have nothing to return.
        start(script);
        const NDeployLog::DeployLog log = m_Log.messages<NDeployLog::DeployLog>().back();
        std::vector<std::string> instances;
        for (const auto& info : log.deployables()) {
            instances.push_back(info.name() + " " + (info.has_alias() ? info.alias() : info.name()) + " " +
                                info.serviceagent() + (info.created() ? " created" : ""));
        }
        return instances;
    }

    Components m_Components;
    LogRecorder m_Log{"qo::app::deploy::"};
};

// Whatever a script holds, its start fails with a line that says where to look.
TEST_F(ScriptTest, RefusesWhatIsNoScript) {
    const struct {
        std::string script;
        std::string error;
        std::string explanation;
    } cases[] = {
        {"{\n  \"Instances\": [,]\n}", "can't parse script", "deploy.json: * Line 2, Column 17"},
        {std::string(100000, '['), "can't parse script", "deploy.json: Exceeded stackLimit"},
        {"", "can't parse script", "deploy.json: "},
        {"[]", "exception while parse script", "deploy.json:1: this has no \"Watchdog\""},
        {"null", "missing any instance in script", "deploy.json: there is no array \"Instances\""},
        {"{\"Instances\": {}}", "missing any instance in script", "deploy.json: there is no array \"Instances\""},
        {"{\"Instances\": [\n{\"Name\": \"A\"},\n7]}", "exception while parse script",
         "deploy.json:3: this has no \"Name\""},
        {"{\"Instances\": [\n{\"Regex\": \"(\"}]}", "exception while parse script", "deploy.json:2: \"Regex\": "},
    };
    for (const auto& test : cases) {
        // A new recorder for each script, so that lines of an earlier case can't satisfy this one.
        LogRecorder log{"qo::app::deploy::"};
        EXPECT_FALSE(start(test.script));
        EXPECT_THAT(log.lines(), IsSupersetOf({testing::StartsWith("ERROR " + test.error),
                                               testing::StartsWith("ERROR " + test.explanation)}))
            << test.script.substr(0, 80);
        EXPECT_TRUE(log.messages<NDeployLog::DeployLog>().empty());
    }
}

// Each script goes past one limit. The first has over 600000 characters. In the second, 400
// patterns that fit A, B and C ask for 1200 instances. In the next two the product counts: 101
// names times 5001 interfaces, then a role name of 5000 characters times as many interfaces. An
// expression of 10001 characters is too long, while one of 8001 passes that check and fails for
// its work. The last shows that work adds up over entries that are cheap one by one.
TEST_F(ScriptTest, RefusesWhatWouldTakeTooMuchTimeOrMemory) {
    // The pieces end in a comma, so callers append a last element such as null to keep the JSON
    // valid.
    const auto repeat = [](const std::string& text, int count) {
        std::string result;
        while (count-- > 0) {
            result += text;
        }
        return result;
    };
    const std::string manyPatterns = R"("Interfaces": [)" + repeat(R"("",)", 5000) + R"(""])";
    const struct {
        std::string instances;
        const char* error;
    } cases[] = {
        {repeat("0,", 300000) + "0", "the script is longer than"},
        {repeat(R"({"Regex": "[ABC]"},)", 400) + "null", "too many instances"},
        {R"({"Names": [)" + repeat(R"("A",)", 100) + R"("A"], "Import": [{)" + manyPatterns + "}]}",
         "too many instances"},
        {R"({"Name": "A", "Export": [{"Rolename": ")" + repeat("r", 5000) + R"(", )" + manyPatterns + "}]}",
         "too many instances"},
        {R"({"Regex": ")" + repeat(".*", 5000) + R"(#"})", "the expression is too long"},
        {R"({"Regex": ")" + repeat(".*", 4000) + R"(#"})", "too much work"},
        {repeat(R"({"Regex": ".*.*.*.*#"},)", 10000) + "null", "too much work"},
    };
    for (const auto& test : cases) {
        EXPECT_FALSE(start(R"({"Instances": [)" + test.instances + "]}"));
        EXPECT_THAT(m_Log.takeTexts(), testing::Contains(testing::HasSubstr(test.error)))
            << test.instances.substr(0, 40);
    }
}

TEST_F(ScriptTest, AnotherResolverHoldsForAllLaterStarts) {
    // The resolver's "n" completes the value to "on", so the instance is created. Any other
    // reference would make it "off".
    const std::string script = R"({"Instances": [{"Name": "A", "Enabled": "o${a.b}"}]})";
    app::deploy::Deploy deployer;
    deployer.setVariableResolver([](const std::string& reference) { return reference == "a.b" ? "n" : "ff"; });
    deployer.start("first", script);
    deployer.start("second", script);
    // An empty function takes the resolver away. Nothing gives a.b a value then, and the third
    // start doesn't create the instance.
    deployer.setVariableResolver({});
    deployer.start("third", script);
    deployer.stop();
    std::vector<bool> created;
    for (const auto& log : m_Log.messages<NDeployLog::DeployLog>()) {
        created.push_back(log.deployables(0).created());
    }
    EXPECT_THAT(created, ElementsAre(true, true, false));
}

TEST_F(ScriptTest, MakesInstancesOfNamesAndPatterns) {
    // The six records follow the order of the script. "Name" wins over "Regex", the 7 among the
    // names is skipped, and an alias beside a pattern becomes a prefix, as in "myA" and "myB". An
    // empty or absent "ServiceAgent" gives way to the component's own name. The optional Nobody is
    // recorded but not created, while the misspelt entry and null leave no record.
    EXPECT_THAT(instances(R"({"Instances": [
                    {"Name": "A", "Alias": "first", "Regex": "ignored"},
                    {"Names": ["B", 7, "C"], "ServiceAgent": "Shared"},
                    {"Regex": "[AB]", "Alias": "my", "ServiceAgent": ""},
                    {"Name": "Nobody", "Optional": true},
                    {"names": ["A"], "Alias": "misspelt"},
                    null
                ]})"),
                ElementsAre("A first A created", "B B Shared created", "C C Shared created", "A myA A created",
                            "B myB B created", "Nobody Nobody Nobody"));
    EXPECT_TRUE(m_Log.has("WARN Regex expression 'ignored' useless"));
    EXPECT_TRUE(m_Log.has("DEBUG Create using regex '[AB]' to '|A|B|'"));
    EXPECT_TRUE(m_Log.has("WARN instance(s) 'Nobody' not found"));
    EXPECT_TRUE(m_Log.has("WARN deploy.json:5: this program has no manager type 'Nobody'"));
    EXPECT_TRUE(m_Log.has("DEBUG Missing 'Name', 'Names' or 'Regex'"));
    EXPECT_TRUE(
        m_Log.has("WARN deploy.json:6: this entry is ignored: it has \"Alias\", \"names\", "
                  "but no \"Name\", \"Regex\" or array \"Names\""));
    // One A comes from the first entry by name, the other from the pattern.
    EXPECT_TRUE(m_Log.has("DEBUG instance:A count:2"));
}

TEST_F(ScriptTest, CreatesWhatIsEnabled) {
    // The keys end in an alias. In the last two cases they overrule what the script says in
    // "Enabled".
    base::config::Configuration::loadString("feature.map=on\nmanager.enable_forced=yes\nmanager.enable_forbidden=no");
    const struct {
        const char* members;
        bool isCreated;
    } cases[] = {
        {R"("Alias": "x")", true},
        {R"("Enabled": "YES")", true},
        {R"("Enabled": "off")", false},
        {R"("Enabled": "1 and more")", true},
        {R"("Enabled": "00")", false},
        {R"("Enabled": 0)", false},
        {R"("Enabled": true)", true},
        {R"("Enabled": [])", true},
        {R"("Enabled": "${feature.map}")", true},
        {R"("Enabled": "${feature.radio}")", false},
        {R"("Enabled": "${true}")", true},
        {R"("Enabled": false, "Alias": "forced")", true},
        {R"("Enabled": true, "Alias": "forbidden")", false},
    };
    for (const auto& test : cases) {
        start(std::string(R"({"Instances": [{"Name": "A", )") + test.members + "}]}");
        // An instance that isn't enabled still has its record, so deployables(0) exists in every
        // case.
        EXPECT_EQ(m_Log.messages<NDeployLog::DeployLog>().back().deployables(0).created(), test.isCreated)
            << test.members;
    }
    EXPECT_TRUE(m_Log.has("WARN deploy.json:1: ${feature.radio} is empty or not set"));
}

TEST_F(ScriptTest, FailsWithoutARequiredType) {
    // Only the JSON value true makes an entry optional. The string "true" doesn't, so a missing
    // type fails the start here too.
    for (const char* optional : {"false", "\"true\"", "0"}) {
        EXPECT_FALSE(start(R"({"Instances": [{"Name": "Nobody", "Optional": )" + std::string(optional) + "}]}"));
    }
    EXPECT_TRUE(m_Log.has("ERROR create Nobody not existing"));
    EXPECT_TRUE(m_Log.has("ERROR create instances failed"));
    // Unlike a script that can't be parsed, one whose instances can't be created does leave a
    // deployment log.
    EXPECT_FALSE(m_Log.messages<NDeployLog::DeployLog>().back().success());
}

TEST_F(ScriptTest, ReadsTimes) {
    // Fractions are cut off, so 2.7 becomes 2, and true counts as 1. The negative value and
    // 4294967296, which is one more than 32 unsigned bits can hold, are passed over without a
    // "set" line. Neither of the agents' entries yields one either.
    start(
        R"({"Watchdog": {"CycleTime": 2.7, "WorkerAgentTimeout": -1}, "FinishTimeout": true, "DrainTimeout": 4294967296,
              "Agents": [{"Name": "Quick", "LogThresholdTime": 5}, {"AgentTimeout": 6}], "Instances": []})");
    std::vector<std::string> settings;
    for (const std::string& line : m_Log.lines()) {
        if (line.rfind("DEBUG set ", 0) == 0) {
            settings.push_back(line);
        }
    }
    EXPECT_THAT(settings, ElementsAre("DEBUG set WatchdogCycleTime:=2", "DEBUG set FinishTimeout:=1"));
}

}  // namespace

// Holds the definitions against the business logic's protocol files, which were written apart from them. For each
// interface, first the names, types and order of everything are compared. Then every function of the SDK is used once
// or more, through the shared library with the sample's configuration and a real socket, and what arrives at the far
// side is compared member by member with what was sent.

#include "Side.h"

#include <qo/sdk/createDuvodarUD.h>

#include <BusinessLogic.h>
#include <Examples.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <set>

namespace walk {
namespace {

using sample::Answer;
using sample::Attribute;
using sample::BusinessLogic;
using sample::Operation;
using sample::Type;
using testing::AssertionResult;

AssertionResult isNothing(const Differences& differences) {
    if (differences.empty()) {
        return testing::AssertionSuccess();
    }
    auto failure = testing::AssertionFailure();
    for (const std::string& line : differences) {
        failure << '\n' << line;
    }
    return failure;
}

/// Both values have to be of the type.
void compareValues(const Type& type, const Json::Value& sent, const Json::Value& arrived, const std::string& place,
                   Differences& differences) {
    const bool isChoice = type.kind == Type::Variant && sent.getMemberNames() == arrived.getMemberNames();
    if (type.kind == Type::Record || isChoice) {
        for (const auto& [name, memberType] : type.members) {
            if (sent.isMember(name)) {
                compareValues(*memberType, sent[name], arrived[name], place + '.' + name, differences);
            }
        }
    } else if (type.kind == Type::List && sent.size() == arrived.size()) {
        for (Json::ArrayIndex index = 0; index < sent.size(); ++index) {
            compareValues(*type.members[0].type, sent[index], arrived[index], place + '[' + std::to_string(index) + ']',
                          differences);
        }
    } else if (type.kind == Type::Map && sent.size() == arrived.size()) {
        for (const Json::Value& pair : sent) {
            const std::string there = place + '[' + pair[0].asString() + ']';
            const auto found = std::find_if(arrived.begin(), arrived.end(),
                                            [&](const Json::Value& other) { return other[0] == pair[0]; });
            if (found == arrived.end()) {
                differences.push_back(there + ": didn't arrive");
            } else {
                compareValues(*type.members[1].type, pair[1], (*found)[1], there, differences);
            }
        }
    } else if (sent != arrived && sent.toStyledString() != arrived.toStyledString()) {  // 1 may be signed or not
        differences.push_back(place + ": sent " + sent.toStyledString() + "arrived " + arrived.toStyledString());
    }
}

AssertionResult isSame(const Type& type, const Json::Value& sent, const Json::Value& arrived,
                       const std::string& place) {
    Differences differences = sample::check(type, arrived, place);
    if (differences.empty()) {
        compareValues(type, sent, arrived, place, differences);
    }
    return isNothing(differences);
}

/// What the callback of a refusal carries, as a record like the parameters of any other function.
Type refusalOf(const Operation& operation) {
    Type refusal;
    if (operation.error) {
        refusal.members.push_back({"error", operation.error});
    }
    return refusal;
}

template <class Named>
std::vector<std::string> namesOf(const std::vector<Named>& all) {
    std::vector<std::string> names;
    std::transform(all.begin(), all.end(), std::back_inserter(names), [](const Named& one) { return one.name; });
    return names;
}

std::string toText(const Function& function) {
    const char* const roles[] = {"call",    "subscribe", "unsubscribe", "answered",
                                 "refused", "released",  "changed",     "closed"};
    return std::string(function.member) + ' ' + roles[static_cast<int>(function.role)];
}

class WalkTest : public testing::TestWithParam<std::string> {
protected:
    static void SetUpTestSuite() {
        BusinessLogic& peer = s_Peer.emplace();
        peer.serveAll();
        ASSERT_TRUE(peer.listen());
        qo_sdk_createDuvodarUDClient()->addArguments({
            "--config+=" SAMPLE "navigation.cfg", "--bl_client.deploy=" SAMPLE "deploy.json", "--interface.json_port=0",
            "--interface.json_remotes=ws://127.0.0.1:" + std::to_string(peer.port()),
            "--interface.private_json_dynamic_subscriptions=on",  // an implementation hears of each registration
            "--DLT.Context=qo::.* d0c",                           // errors only: each refusal is a warning
        });
        s_IsStarted = qo_sdk_createDuvodarUDClient()->start() == 0;
    }

    static void TearDownTestSuite() {
        qo_sdk_createDuvodarUDClient()->stop();
        s_Peer.reset();
    }

    void SetUp() override {
        ASSERT_TRUE(s_IsStarted);
        const auto found = std::find_if(definitions().begin(), definitions().end(),
                                        [](const Definition& one) { return one.name == GetParam(); });
        ASSERT_NE(found, definitions().end()) << "only the protocol has " << GetParam();
        ASSERT_TRUE(m_Interface) << "only the definitions have " << GetParam();
        m_Definition = &*found;
        ASSERT_EQ(m_Definition->isServedByApplication, m_Interface->isServedByApplication);
        ASSERT_TRUE(isNothing(compareWithProtocol()));
        connect();
    }

    void TearDown() override {
        if (m_Side) {
            m_Side->disconnect(m_Sdk);
        }
        EXPECT_TRUE(isNothing(m_Peer.takeComplaints()));
    }

    /// The application calls: with all examples of arguments and results, then to be refused, then to be released.
    void call(const Operation& operation) {
        const std::string method = wireName(operation.name);
        m_Peer.onRequest(method, [](const sample::Message&) {});
        forEachOutcome(operation,
                       [&](const Json::Value& args, Role role, const Type& type, const Json::Value& outcome) {
                           void* const context = reinterpret_cast<void*>(++m_LastContext);
                           m_Side->say(function(Role::Call, operation.name), args, context);
                           const auto request = m_Peer.waitForMessage("request", method);
                           ASSERT_TRUE(request) << "no request came for " << method;
                           ASSERT_TRUE(isSame(operation.args, args, request->json["args"], method));

                           if (role == Role::Answered) {
                               m_Peer.answer(*request, outcome);
                           } else if (role == Role::Refused) {
                               m_Peer.refuse(*request, outcome["error"]);
                           } else {
                               m_Peer.fail(*request, "NotProcessed");
                           }
                           ASSERT_TRUE(hears(role, operation.name, type, outcome));
                           ASSERT_EQ(m_HeardContext, context) << method;
                       });
    }

    /// The business logic calls, in the same way.
    void serve(const Operation& operation) {
        const std::string method = wireName(operation.name);
        forEachOutcome(operation, [&](const Json::Value& args, Role role, const Type& type,
                                      const Json::Value& outcome) {
            std::future<Answer> future = m_Peer.call(m_Connection, method, args);
            ASSERT_TRUE(hears(Role::Call, operation.name, operation.args, args));

            m_Side->say(function(role, operation.name), outcome, m_HeardContext);
            ASSERT_EQ(future.wait_for(BusinessLogic::Patience), std::future_status::ready) << "no answer to " << method;
            const Answer answer = future.get();
            if (role == Role::Answered) {
                ASSERT_EQ(answer.kind, Answer::Result) << method;
                ASSERT_TRUE(isSame(type, outcome, answer.value, method));
            } else if (role == Role::Refused) {
                ASSERT_EQ(answer.kind, Answer::CustomError) << method;
                ASSERT_EQ(answer.value, outcome["error"]) << method;
            } else {
                ASSERT_EQ(answer.kind, Answer::BuiltinError) << method;
                ASSERT_EQ(answer.value, "NotProcessed") << method;
            }
        });
    }

    /// The application subscribes and hears all examples; then each side ends a subscription.
    void follow(const Attribute& attribute) {
        const std::string signal = wireName(attribute.name);
        const auto says = [&](Role role, const char* type) {
            m_Side->say(function(role, attribute.name));
            return m_Peer.waitForMessage(type, signal).has_value();
        };
        ASSERT_TRUE(says(Role::Subscribe, "register")) << signal;
        for (const Json::Value& status : m_ToApplication.enough(attribute.status)) {
            m_Peer.emitSignal(signal, status);
            ASSERT_TRUE(hears(Role::Changed, attribute.name, attribute.status, status));
        }
        m_Peer.cancelSignal(signal);
        ASSERT_TRUE(hears(Role::Closed, attribute.name));

        ASSERT_TRUE(says(Role::Subscribe, "register")) << signal;
        ASSERT_TRUE(says(Role::Unsubscribe, "unregister")) << signal;
    }

    /// The business logic subscribes, gets all examples, and unsubscribes. An implementation can't end a subscription.
    void report(const Attribute& attribute) {
        const std::string signal = wireName(attribute.name);
        m_Peer.registerSignal(m_Connection, signal);
        ASSERT_TRUE(hears(Role::Subscribe, attribute.name));
        for (const Json::Value& status : m_ToPeer.enough(attribute.status)) {
            m_Side->say(function(Role::Changed, attribute.name), status);
            const auto message = m_Peer.waitForMessage("signal", signal);
            ASSERT_TRUE(message) << "no signal came for " << signal;
            ASSERT_TRUE(isSame(attribute.status, status, message->json["args"], signal));
        }
        m_Peer.unregisterSignal(m_Connection, signal);
        ASSERT_TRUE(hears(Role::Unsubscribe, attribute.name));
    }

    const sample::Interface* const m_Interface = sample::findInterface(GetParam());

private:
    Differences compareWithProtocol() const {
        Differences differences;
        std::vector<std::string> operations;
        std::vector<std::string> attributes;
        std::for_each(m_Definition->begin, m_Definition->end, [&](const Function& function) {
            const std::string name = wireName(function.member);
            const Operation* operation = sample::findOperation(name);
            const Attribute* attribute = sample::findAttribute(name);
            if (function.role == Role::Call) {
                operations.emplace_back(function.member);
            } else if (function.role == Role::Changed) {
                attributes.emplace_back(function.member);
            }
            if (function.role == Role::Call && operation) {
                compare(function.parameters, operation->args, name + ".args", differences);
            } else if (function.role == Role::Answered && operation) {
                compare(function.parameters, operation->result, name + ".result", differences);
            } else if (function.role == Role::Refused && operation) {
                compare(function.parameters, refusalOf(*operation), name, differences);
            } else if (function.role == Role::Changed && attribute) {
                compare(function.parameters, attribute->status, name, differences);
            }
        });
        compareNames(operations, namesOf(m_Interface->operations), "operations", differences);
        compareNames(attributes, namesOf(m_Interface->attributes), "attributes", differences);
        return differences;
    }

    void connect() {
        m_Side.reset(m_Definition->createSide());
        ASSERT_TRUE(m_Side->connect(m_Sdk) && m_Side->waitUntilUsable()) << "does deploy.json list its managers?";
        if (m_Interface->isServedByApplication) {
            m_Connection = m_Peer.waitForInterface(GetParam());
            ASSERT_NE(m_Connection, 0u) << "it isn't offered; does deploy.json list its managers?";
        }
    }

    /// Calls `exchange` with arguments, and with the role, the type and the value of the outcome that they shall have.
    template <class Exchange>
    void forEachOutcome(const Operation& operation, const Exchange& exchange) {
        sample::Examples& ofCaller = m_Interface->isServedByApplication ? m_ToApplication : m_ToPeer;
        sample::Examples& ofServer = m_Interface->isServedByApplication ? m_ToPeer : m_ToApplication;
        const std::vector<Json::Value> args = ofCaller.enough(operation.args);
        std::size_t calls = 0;
        const auto exchangeAll = [&](Role role, const Type& type) {
            for (const Json::Value& outcome : ofServer.enough(type)) {
                if (!HasFatalFailure()) {
                    exchange(args[calls++ % args.size()], role, type, outcome);
                }
            }
        };
        exchangeAll(Role::Refused, refusalOf(operation));
        exchangeAll(Role::Released, {});
        do {
            exchangeAll(Role::Answered, operation.result);
        } while (calls < args.size() && !HasFatalFailure());
    }

    /// Whether the next thing that the library tells the application is this function, with these arguments.
    AssertionResult hears(Role role, const std::string& member, const Type& type = {}, const Json::Value& sent = {}) {
        const Function& expected = function(role, member);
        const std::optional<Heard> heard = m_Side->next();
        if (!heard || heard->function != &expected) {
            return testing::AssertionFailure()
                   << "waited for " << toText(expected) << ", heard " << (heard ? toText(*heard->function) : "nothing");
        }
        m_HeardContext = heard->context;
        return isSame(type, sent, heard->arguments, toText(expected));
    }

    const Function& function(Role role, const std::string& member) const {
        return *std::find_if(m_Definition->begin, m_Definition->end,
                             [&](const Function& one) { return one.role == role && one.member == member; });
    }

    static std::string wireName(const std::string& member) { return GetParam() + '.' + member; }

    static inline std::optional<BusinessLogic> s_Peer;
    static inline bool s_IsStarted = false;

    qo::sdk::DuvodarUDImpl& m_Sdk = *qo_sdk_createDuvodarUDClient();
    const Definition* m_Definition = nullptr;
    std::unique_ptr<Side> m_Side;
    BusinessLogic& m_Peer = *s_Peer;
    sample::Connection m_Connection = 0;

    // One for each direction, so that all enumerators and alternatives are both written and read.
    sample::Examples m_ToPeer;
    sample::Examples m_ToApplication;

    std::uintptr_t m_LastContext = 0;
    void* m_HeardContext = nullptr;
};

TEST_P(WalkTest, EverythingArrivesAsItWasSent) {
    for (const Operation& operation : m_Interface->operations) {
        ASSERT_NO_FATAL_FAILURE(m_Interface->isServedByApplication ? serve(operation) : call(operation));
    }
    for (const Attribute& attribute : m_Interface->attributes) {
        ASSERT_NO_FATAL_FAILURE(m_Interface->isServedByApplication ? report(attribute) : follow(attribute));
    }
}

/// The interfaces that either side knows.
std::set<std::string> allInterfaces() {
    const std::vector<std::string> defined = namesOf(definitions());
    const std::vector<std::string> described = namesOf(sample::protocol());
    std::set<std::string> names(defined.begin(), defined.end());
    names.insert(described.begin(), described.end());
    return names;
}

INSTANTIATE_TEST_SUITE_P(All, WalkTest, testing::ValuesIn(allInterfaces()),
                         [](const auto& interface) { return sample::memberOf(interface.param); });

// The walk itself shows that the sample's deploy script lists all managers.
TEST(SampleConfigurationTest, NamesTheTargetOfEveryCalledInterface) {
    std::ifstream file(SAMPLE "navigation.cfg");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    for (const Definition& definition : definitions()) {
        const std::string key = "json_facade_BL" + sample::memberOf(definition.name) + "_target";
        EXPECT_EQ(text.find(key) != std::string::npos, !definition.isServedByApplication) << key;
    }
}

}  // namespace
}  // namespace walk

// Holds the definitions against the business logic's protocol files, which were written apart from them. For each
// interface, first the names, types and order of everything are compared. Then every function of the SDK is used once
// or more, through the shared library with the sample's configuration and a real socket, and what arrives at the far
// side is compared member by member with what was sent.

#include "Exchange.h"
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

// Any kind other than a result or a custom error counts as a release, so a new kind of answer
// would end up there too.
Role callbackOf(const Exchange& exchange) {
    return exchange.kind == Answer::Result        ? Role::Answered
           : exchange.kind == Answer::CustomError ? Role::Refused
                                                  : Role::Released;
}

// Keeps the order of `all`, because `compareNames` also reports names that stand in a different
// order.
template <class Named>
std::vector<std::string> namesOf(const std::vector<Named>& all) {
    std::vector<std::string> names;
    std::transform(all.begin(), all.end(), std::back_inserter(names), [](const Named& one) { return one.name; });
    return names;
}

std::string toText(const Function& function) {
    // The texts have to follow the order of the enumerators in `Role`, whose number is the index:
    // `Role::Refused` is 4 and gives "refused".
    const char* const roles[] = {"call",    "subscribe", "unsubscribe", "answered",
                                 "refused", "released",  "changed",     "closed"};
    return std::string(function.member) + ' ' + roles[static_cast<int>(function.role)];
}

// Walks one interface per test, over a peer and a started library that all tests share. The side,
// the connection and the example values belong to a single test. Calls and signals go strictly one
// at a time: each step waits until the far side has got the last one, so the next thing heard can
// only be the one expected.
class WalkTest : public testing::TestWithParam<std::string> {
protected:
    static void SetUpTestSuite() {
        BusinessLogic& peer = s_Peer.emplace();
        peer.serveAll();
        // Listening comes before the library is configured, since the port in its arguments is
        // read from the listening peer. If this fails, `s_IsStarted` stays false and each test
        // stops at the start of `SetUp`.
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
        // The library stops first, while the peer at the other end of its socket still exists.
        qo_sdk_createDuvodarUDClient()->stop();
        s_Peer.reset();
    }

    void SetUp() override {
        ASSERT_TRUE(s_IsStarted);
        // The test names come from both sides together, so either lookup may find nothing. Each
        // failure then tells which side lacks the interface.
        const auto found = std::find_if(definitions().begin(), definitions().end(),
                                        [](const Definition& one) { return one.name == GetParam(); });
        ASSERT_NE(found, definitions().end()) << "only the protocol has " << GetParam();
        ASSERT_TRUE(m_Interface) << "only the definitions have " << GetParam();
        m_Definition = &*found;
        ASSERT_EQ(m_Definition->isServedByApplication, m_Interface->isServedByApplication);
        // Has to pass before any value is sent: `Mirror::fill` may only be given JSON of a type in
        // which `compare` found no difference.
        ASSERT_TRUE(isNothing(compareWithProtocol()));
        connect();
    }

    void TearDown() override {
        // There is no side yet when `SetUp` failed before `connect`, as this runs even then.
        // Otherwise the library has to let go of the side before the fixture deletes it.
        if (m_Side) {
            m_Side->disconnect(m_Sdk);
        }
        EXPECT_TRUE(isNothing(m_Peer.takeComplaints()));
    }

    /// The application calls: with all examples of arguments and results, then to be refused, then to be released.
    void call(const Operation& operation) {
        const std::string method = wireName(operation.name);
        m_Peer.onRequest(method, [](const sample::Message&) {});
        for (const Exchange& exchange : exchangesOf(operation, m_ToPeer, m_ToApplication)) {
            // Contexts are just the numbers 1, 2, 3 and so on, never dereferenced. Since each call
            // has its own and none is null, an answer that comes with the context of an earlier
            // call is noticed below.
            void* const context = reinterpret_cast<void*>(++m_LastContext);
            m_Side->say(function(Role::Call, operation.name), exchange.args, context);
            ASSERT_TRUE(servesRequest(m_Peer, method, exchange));
            ASSERT_TRUE(hears(callbackOf(exchange), operation.name, exchange.type, exchange.outcome));
            ASSERT_EQ(m_HeardContext, context) << method;
        }
    }

    /// The business logic calls, in the same way.
    void serve(const Operation& operation) {
        const std::string method = wireName(operation.name);
        // The examples are swapped compared with `call`: here the arguments travel to the
        // application and the outcome to the peer.
        for (const Exchange& exchange : exchangesOf(operation, m_ToApplication, m_ToPeer)) {
            std::future<Answer> answer = m_Peer.call(m_Connection, method, exchange.args);
            ASSERT_TRUE(hears(Role::Call, operation.name, operation.args, exchange.args));
            // `hears` has just stored the context that came with the request. Handing it back ties
            // the answer to that request, so this can't come before the line above.
            m_Side->say(function(callbackOf(exchange), operation.name), exchange.outcome, m_HeardContext);
            ASSERT_TRUE(getsAnswer(answer, method, exchange));
        }
    }

    /// The application subscribes and hears all examples; then each side ends a subscription.
    void follow(const Attribute& attribute) {
        const std::string signal = wireName(attribute.name);
        // Waits for the peer to get the message, so that a signal isn't emitted before its
        // registration has arrived.
        const auto says = [&](Role role, const char* type) {
            m_Side->say(function(role, attribute.name));
            return m_Peer.waitForMessage(type, signal).has_value();
        };
        ASSERT_TRUE(says(Role::Subscribe, "register")) << signal;
        for (const Json::Value& status : m_ToApplication.enough(attribute.status)) {
            m_Peer.emitSignal(signal, status);
            ASSERT_TRUE(hears(Role::Changed, attribute.name, attribute.status, status));
        }
        // The peer ends this subscription, so the application has to subscribe again below before
        // it can show an unsubscription of its own.
        m_Peer.cancelSignal(signal);
        ASSERT_TRUE(hears(Role::Closed, attribute.name));

        ASSERT_TRUE(says(Role::Subscribe, "register")) << signal;
        ASSERT_TRUE(says(Role::Unsubscribe, "unregister")) << signal;
    }

    /// The business logic subscribes, gets all examples, and unsubscribes. An implementation can't end a subscription.
    void report(const Attribute& attribute) {
        const std::string signal = wireName(attribute.name);
        m_Peer.registerSignal(m_Connection, signal);
        // The status may only be reported once the implementation has heard of the registration.
        // That it hears of it at all depends on the dynamic subscriptions switched on in
        // `SetUpTestSuite`.
        ASSERT_TRUE(hears(Role::Subscribe, attribute.name));
        for (const Json::Value& status : m_ToPeer.enough(attribute.status)) {
            m_Side->say(function(Role::Changed, attribute.name), status);
            ASSERT_TRUE(getsSignal(m_Peer, signal, status));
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
        // Goes through the table once, comparing parameters and collecting names. Subscribe,
        // Unsubscribe, Released and Closed have no parameters compared here.
        std::for_each(m_Definition->begin, m_Definition->end, [&](const Function& function) {
            const std::string name = wireName(function.member);
            const Operation* operation = sample::findOperation(name);
            const Attribute* attribute = sample::findAttribute(name);
            // Only one role per member adds its name, since an operation or attribute has several
            // functions: one with Call, Answered, Refused and Released is listed once. The names
            // keep the table's order for the comparison below.
            if (function.role == Role::Call) {
                operations.emplace_back(function.member);
            } else if (function.role == Role::Changed) {
                attributes.emplace_back(function.member);
            }
            // A member that the protocol lacks has no type to compare with. It is passed over here
            // and reported by `compareNames` instead.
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
        // Stored before connecting, so that `TearDown` also disconnects a side whose connection
        // failed halfway.
        m_Side.reset(m_Definition->createSide());
        ASSERT_TRUE(m_Side->connect(m_Sdk) && m_Side->waitUntilUsable()) << "does deploy.json list its managers?";
        // Only a served interface needs a connection number, for the peer's calls and
        // registrations. For a called one it stays 0 and isn't used.
        if (m_Interface->isServedByApplication) {
            m_Connection = m_Peer.waitForInterface(GetParam());
            ASSERT_NE(m_Connection, 0u) << "it isn't offered; does deploy.json list its managers?";
        }
    }

    /// Whether the next thing that the library tells the application is this function, with these arguments.
    AssertionResult hears(Role role, const std::string& member, const Type& type = {}, const Json::Value& sent = {}) {
        const Function& expected = function(role, member);
        const std::optional<Heard> heard = m_Side->next();
        // Compares addresses, not contents: `Side::hear` and `function` both point into the same
        // constant table. The entry is taken from the queue even if it is the wrong one, so a test
        // can't go on after a mismatch.
        if (!heard || heard->function != &expected) {
            return testing::AssertionFailure()
                   << "waited for " << toText(expected) << ", heard " << (heard ? toText(*heard->function) : "nothing");
        }
        // Kept for the caller: `call` compares it with the context it sent, and `serve` answers
        // with it.
        m_HeardContext = heard->context;
        return isSame(type, sent, heard->arguments, toText(expected));
    }

    // The table has to contain the pair, since the result of the search is dereferenced directly.
    // It returns a reference because `say` and `hears` rely on the element's own address.
    const Function& function(Role role, const std::string& member) const {
        return *std::find_if(m_Definition->begin, m_Definition->end,
                             [&](const Function& one) { return one.role == role && one.member == member; });
    }

    static std::string wireName(const std::string& member) { return GetParam() + '.' + member; }

    // Empty outside the suite's run. Each fixture binds `m_Peer` to its content when constructed,
    // which works because `SetUpTestSuite` fills it before the first fixture exists.
    static inline std::optional<BusinessLogic> s_Peer;
    static inline bool s_IsStarted = false;

    qo::sdk::DuvodarUDImpl& m_Sdk = *qo_sdk_createDuvodarUDClient();
    const Definition* m_Definition = nullptr;
    // Owns what `createSide` returns.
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
        // A failed assertion in a helper only leaves that helper. Without this check the loop
        // would go on with calls of the failed operation still in the queue, and report later ones
        // wrongly.
        ASSERT_NO_FATAL_FAILURE(m_Interface->isServedByApplication ? serve(operation) : call(operation));
    }
    for (const Attribute& attribute : m_Interface->attributes) {
        ASSERT_NO_FATAL_FAILURE(m_Interface->isServedByApplication ? report(attribute) : follow(attribute));
    }
}

/// The interfaces that either side knows.
std::set<std::string> allInterfaces() {
    // Joins both lists, so an interface that one side lacks still gets a test, which then fails in
    // `SetUp`. With A and B defined and B and C described, the tests are A, B and C; the set keeps
    // B from appearing twice, as test names have to be unique.
    const std::vector<std::string> defined = namesOf(definitions());
    const std::vector<std::string> described = namesOf(sample::protocol());
    std::set<std::string> names(defined.begin(), defined.end());
    names.insert(described.begin(), described.end());
    return names;
}

// The full name has dots, which a test name can't contain, so only a part of it is used.
INSTANTIATE_TEST_SUITE_P(All, WalkTest, testing::ValuesIn(allInterfaces()),
                         [](const auto& interface) { return sample::memberOf(interface.param); });

// The walk itself shows that the sample's deploy script lists all managers.
TEST(SampleConfigurationTest, NamesTheTargetOfEveryCalledInterface) {
    std::ifstream file(SAMPLE "navigation.cfg");
    // A file that can't be opened gives an empty text, and the test then fails for each interface
    // that the application calls.
    const std::string text(std::istreambuf_iterator<char>(file), {});
    for (const Definition& definition : definitions()) {
        const std::string key = "json_facade_BL" + sample::memberOf(definition.name) + "_target";
        // Comparing two truth values checks both directions: a called interface without its key
        // fails, and so does a served one that has it.
        EXPECT_EQ(text.find(key) != std::string::npos, !definition.isServedByApplication)
            << "examples/application/navigation.cfg has a line for each interface that the application calls, and for "
               "no other: #"
            << key << " = DuvodarUD";
    }
}

}  // namespace
}  // namespace walk

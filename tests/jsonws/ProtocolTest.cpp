/*
 * Checks the message protocol against a sample business logic: malformed and unexpected texts,
 * lists of interfaces, and secrets in the log. A test first sets up facades and the peer's
 * replies, then connects, then sends raw texts or signals. Since the messages of a connection are
 * handled in order, a call of GetAvailableInterfaces sent behind a text serves as a barrier: once
 * its answer is there, the text has been dealt with. Effects on the application are read as short
 * event texts from a user that watches a facade.
 */
#include "LogRecorder.h"
#include "Transport.h"

#include <qo/base/log/Level.h>
#include <qo/base/log/Settings.h>
#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/InterfaceTables.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/Lifecycle.h>

#include <sys/resource.h>

namespace qo::iface::adaptor::jsonws {
namespace {

const std::string GetAvailableInterfaces = "qo.iface.adaptor.jsonws.Interface.GetAvailableInterfaces";

class ProtocolTest : public Transport {
protected:
    // Facades and handlers of the peer have to be in place before this call, because the
    // interfaces are asked for as soon as there is a connection.
    void connect() {
        m_Task->addWebsocketServer(0);
        boot();
        m_Peer.connectTo(urlOfTask());
        // Stores the connection and checks it in one step; 0 stands for no connection.
        ASSERT_NE(0u, m_Connection = m_Peer.waitForConnection());
    }

    // Sets up the application's side of the Lifecycle interface. The user turns changes of
    // availability and answers into texts, such as "available", which a test fetches in order with
    // next().
    std::shared_ptr<User> watchLifecycle() {
        using com::corvane::navigation::LifecycleFacade;
        using com::corvane::navigation::LifecycleProvider;
        const auto facade = Facade::create(m_Task->resources().model, LifecycleFacade, sample::Component);
        m_Task->registerFacade(facade);
        auto user = std::make_shared<User>(agent("User"), LifecycleProvider, facade->proxy());
        user->watch();
        return user;
    }

    sample::BusinessLogic m_Peer;
    sample::Connection m_Connection = 0;
};

TEST_F(ProtocolTest, SurvivesEveryTextAndAnswersAsAgreed) {
    const std::string malformed = R"({"builtinError":"MalformedMessage","type":"error"})";
    // Marks the rows for which no error may come back, such as texts that are errors themselves.
    const std::string nothing;
    // Exactly MaxNameSize characters: two for "a." and the rest for the second part. It is still
    // accepted, while tooLong has one character more and must be refused.
    const std::string longest = "a." + std::string(message::MaxNameSize - 2, 'b');
    // Includes its quotation marks, so that it can be put into the rows as a complete JSON string,
    // also as the key of an object.
    const std::string tooLong = '"' + longest + "b\"";
    const struct {
        std::string text;
        // Errors that quote a method or signal are found by it. For texts too broken to take a
        // name from, it is empty.
        std::string name;  // under which the answer comes
        std::string answer;
    } messages[] = {
        {"no JSON", "", malformed},
        {"[1]", "", malformed},
        {std::string(5000, '['), "", malformed},
        {R"({"token":)" + std::string(5000, '[') + std::string(5000, ']') + '}', "", malformed},
        {std::string(1024 * 1024, ' '), "", malformed},
        {R"({"type":["request"]})", "", malformed},
        {R"({"type":"request","component":{},"method":"a.b"})", "", malformed},
        {R"({"type":"request","method":["a.b"]})", "", malformed},
        {R"({"type":"result","method":"a.b","token":"1"})", "", malformed},
        {R"({"type":"result","method":"a.b","token":-1})", "", malformed},
        {R"({"type":"result","method":"a.b","token":4294967296})", "", malformed},
        {R"({"type":)" + tooLong + '}', "", malformed},
        {R"({"type":"request","method":)" + tooLong + '}', "", malformed},
        {R"({"type":"register","signal":)" + tooLong + '}', "", malformed},
        {R"({"type":"request","method":"a.b","component":)" + tooLong + '}', "", malformed},
        {R"({"type":"request","method":"a.b","token":[{"x":0},{)" + tooLong + ":0}]}", "", malformed},
        {R"({"type":"error","method":)" + tooLong + '}', "", nothing},
        {R"({"type":"signal","signal":")" + longest + "\"}", "", nothing},
        {"{}", "",
         R"({"builtinError":"UnsupportedMessageType","description":"unsupported message type: ''","type":"error"})"},
        {R"({"type":5,"component":"C","token":1})", "",
         R"({"builtinError":"UnsupportedMessageType","component":"C","description":"unsupported message type: '5'","type":"error"})"},
        {R"({"type":"request","method":"GetVersion","component":"C","token":7})", "GetVersion",
         R"({"builtinError":"InvalidMethod","component":"C","description":"malformed method name: 'GetVersion'","method":"GetVersion","token":7,"type":"error"})"},
        {R"({"type":"request","method":"a.b.c","component":"C","token":{"x":[]}})", "a.b.c",
         R"({"builtinError":"InvalidMethod","component":"C","description":"method 'a.b.c' not found in component 'C'","method":"a.b.c","token":{"x":[]},"type":"error"})"},
        {R"({"type":"register","signal":"a.b","component":"C"})", "a.b",
         R"({"builtinError":"InvalidSignal","component":"C","description":"signal not found: 'C.a.b'","signal":"a.b","type":"error"})"},
        {R"({"type":"unregister","signal":"ab","token":7})", "ab",
         R"({"builtinError":"InvalidSignal","description":"malformed method name","signal":"ab","type":"error"})"},
        {R"({"type":"result","method":"ab"})", "ab",
         R"({"builtinError":"InvalidSignal","description":"malformed method name","signal":"ab","type":"error"})"},
        {R"({"type":"signal","signal":"ab"})", "ab",
         R"({"builtinError":"InvalidSignal","description":"malformed method name","signal":"ab","type":"error"})"},
        {R"({"type":"result","method":"a.b"})", "a.b", nothing},
        {R"({"type":"signal","signal":"a.b"})", "a.b", nothing},
        {R"({"type":"error"})", "", nothing},
        {R"({"type":"error","component":[]})", "", nothing},
        {R"({"type":"error","method":[1]})", "", nothing},
        {R"({"type":"error","method":"ab"})", "ab", nothing},
        {R"({"type":"error","signal":"ab"})", "ab", nothing},
        {R"({"type":"error","method":"a.b","token":"x"})", "a.b", nothing},
    };
    connect();
    for (const auto& [text, name, answer] : messages) {
        m_Peer.sendText(m_Connection, text);
        // The answer to this call follows the error for the text before it. It also shows that the
        // connection has survived the text.
        const auto interfaces = awaited(m_Peer.call(m_Connection, GetAvailableInterfaces, {}, ""), "the answer");
        EXPECT_EQ(toText(interfaces.value),
                  R"({"list":[{"component":"","interfaces":["qo.iface.adaptor.jsonws.Interface"]}]})");
        // No waiting is needed here: an error would have arrived ahead of the answer above.
        const auto error = m_Peer.waitForMessage("error", name, std::chrono::milliseconds(0));
        // A missing error compares as an empty text. The failure message shows just the first 100
        // characters, because some texts have a megabyte.
        EXPECT_EQ(error ? error->text : nothing, answer.empty() ? nothing : answer + '\n') << text.substr(0, 100);
    }
}

TEST_F(ProtocolTest, TakesWhatIsWellFormedFromAListOfInterfaces) {
    const auto user = watchLifecycle();
    // Replaces the peer's own answer by a list that mixes a number, a component of the wrong type
    // and an empty object with the one valid name, given twice.
    m_Peer.onRequest(GetAvailableInterfaces, [this](const sample::Message& request) {
        m_Peer.answer(request, sample::parse(R"({"list": [5, {"component": []}, {"component": "DuvodarUD", "interfaces":
            [{}, "com.corvane.navigation.Lifecycle", "com.corvane.navigation.Lifecycle"]}]})"));
    });
    connect();
    EXPECT_EQ(user->next(), "available");

    const std::string update = "qo.iface.adaptor.jsonws.Interface.UpdateInterface";
    ASSERT_TRUE(m_Peer.waitForMessage("register", update));
    // The arguments are a plain number instead of an object with a list, and must have no effect.
    m_Peer.emitSignal(update, 7, "");
    // Of these entries just the last is a pair of name and state, and its 0 counts as withdrawn.
    // The name without a state and the number are passed over.
    m_Peer.emitSignal(update, sample::parse(R"({"list": [null, {"component": "DuvodarUD", "interfaces":
        [["com.corvane.navigation.Lifecycle"], 5, ["com.corvane.navigation.Lifecycle", 0]]}]})"),
                      "");
    // Since this is the next event after the first "available", neither the repeated name nor the
    // malformed update has caused one of its own.
    EXPECT_EQ(user->next(), "unavailable");
}

TEST_F(ProtocolTest, KeepsNothingForEachEntryOfAListOfInterfaces) {
    const auto user = watchLifecycle();
    connect();
    ASSERT_EQ(user->next(), "available");
    // Sends one signal with the given changes repeated, and returns when it has been handled.
    const auto update = [this](const std::string& component, const std::string& changes, int repetitions) {
        std::string text = R"({"type":"signal","signal":"qo.iface.adaptor.jsonws.Interface.UpdateInterface",)"
                           R"("args":{"list":[{"component":")" +
                           component + R"(","interfaces":[)" + changes;
        // The first copy is already in the text, so the loop adds one less: for 100 repetitions it
        // runs 99 times.
        while (--repetitions > 0) {
            text += ',' + changes;
        }
        m_Peer.sendText(m_Connection, text + "]}]}}");
        awaited(m_Peer.call(m_Connection, GetAvailableInterfaces, {}, ""), "the answer that follows the update");
    };
    // On Linux ru_maxrss is given in kilobytes, hence the division. It is a peak that never falls,
    // so the difference of two readings shows growth beyond everything used before.
    const auto peakMegabytes = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss / 1024;
    };

    const long before = peakMegabytes();
    // The text itself is small, about 600 KB for 100,000 entries of "[0,1]" with commas. A large
    // growth could therefore come only from what is kept for the entries.
    update(std::string(message::MaxNameSize, 'c'), "[0,1]", 100'000);
    EXPECT_LT(peakMegabytes() - before, 150) << "a copy of the component for each entry takes 400";

    const std::string withdrawal = "[\"" + sample::Lifecycle + "\",false]";
    // One signal with 200 changes, withdrawn and offered in turn. It ends as offered, so the
    // interface is usable afterwards.
    update(sample::Component, withdrawal + ",[\"" + sample::Lifecycle + "\",true]", 100);
    EXPECT_EQ(user->next(), "unavailable");
    EXPECT_EQ(user->next(), "available");
    // The answer has to be the very next event. If the user were told of more than one withdrawal
    // and return, another "unavailable" would come first.
    ASSERT_TRUE(user->call("Stop"));
    EXPECT_EQ(user->next(), "Stop answered null");
}

// An interface with a password in its arguments.
struct LogInArg {
    std::string password;
};
struct LogInRes {};
struct TokenStatus {
    std::string token;
};
constexpr comm::OperationType secretOperations[] = {
    {"LogIn", &comm::recordType<LogInArg>, &comm::recordType<LogInRes>, nullptr}};
constexpr comm::AttributeType secretAttributes[] = {{"Token", &comm::recordType<TokenStatus>}};
// The numbers are the lengths of the two arrays before them and have to grow with them.
const comm::InterfaceType secretType{"test.Secrets", secretOperations, 1, secretAttributes, 1};

}  // namespace
}  // namespace qo::iface::adaptor::jsonws

namespace qo::iface {

// Describes the record's fields for the conversion from and to JSON; the field's name is the key
// in the message. It stands in qo::iface, which is why the unnamed namespace is closed and opened
// again around it.
QO_RECORD_SHAPE(adaptor::jsonws::LogInArg, QO_FIELD(password));
QO_RECORD_SHAPE(adaptor::jsonws::TokenStatus, QO_FIELD(token));

}  // namespace qo::iface

namespace qo::iface::adaptor::jsonws {
namespace {

// The facade's tables mark both the operation and the attribute as secret. The messages of this
// test pass through the facade, so this mark decides what the log may show of them.
constexpr CalledOperation calledOperations[] = {secret(calledOperation<LogInArg, LogInRes>())};
constexpr CalledAttribute calledAttributes[] = {secret(calledAttribute<TokenStatus>())};
constexpr ServedOperation servedOperations[] = {servedOperation<LogInArg, LogInRes>()};
constexpr ServedAttribute servedAttributes[] = {servedAttribute<TokenStatus>()};
const CalledInterface secretFacade{secretType, calledOperations, calledAttributes};
const ServedInterface secretProvider{secretType, servedOperations, servedAttributes};

TEST_F(ProtocolTest, ShowsNoSecretInTheLog) {
    // The log has to be at its most talkative here, because the absence of the password means
    // little if messages are not logged at all.
    base::log::LogBag::apply({"qo::iface::adaptor::jsonws::.* fff"});
    LogRecorder recorder;
    const auto facade = Facade::create(m_Task->resources().model, secretFacade, sample::Component);
    m_Task->registerFacade(facade);
    const auto user = std::make_shared<User>(agent("User"), secretProvider, facade->proxy());
    user->watch();
    m_Peer.serve("test.Secrets", sample::parse(R"({"operations": {"LogIn": {}}, "attributes": {"Token": {}}})"));
    connect();
    EXPECT_EQ(user->next(), "available");
    EXPECT_TRUE(user->call("LogIn", R"({"password": "sesame"})"));
    EXPECT_EQ(user->next(), "LogIn answered null");
    // The secret is kept from the log alone; the peer must still receive the real password.
    EXPECT_EQ(m_Peer.waitForMessage("request", "test.Secrets.LogIn").value().json["args"]["password"], "sesame");
    auto subscription = user->subscribe("Token");
    ASSERT_TRUE(m_Peer.waitForMessage("register", "test.Secrets.Token"));
    m_Peer.emitSignal("test.Secrets.Token", sample::parse(R"({"token": "sesame"})"));
    EXPECT_EQ(user->next(), R"(Token {"token":"sesame"})");
    subscription.signOut();
    // After this the signal below has no subscription and takes the path of unexpected messages,
    // which are logged too.
    ASSERT_TRUE(m_Peer.waitForMessage("unregister", "test.Secrets.Token"));
    // Breaks off after "type", so it is no valid JSON, and the secret must not show in the
    // complaint about it either.
    m_Peer.sendText(m_Connection, R"({"args": {"token": "sesame"}, "signal": "test.Secrets.Token", "type")");
    m_Peer.sendText(m_Connection, R"({"args": {"token": "sesame"}, "signal": "test.Secrets.Token", "type": "signal"})");
    // The call with token 2 has been answered already, so these errors are unexpected. Their free
    // text repeats the password, once in a description and once in a custom error.
    for (const std::string quote : {R"("description": "bad password sesame")", R"("customError": ["sesame"])"}) {
        m_Peer.sendText(m_Connection,
                        R"({"method": "test.Secrets.LogIn", "token": 2, "type": "error", )" + quote + '}');
    }
    // Makes sure that the texts above have been handled, so that their log lines exist before the
    // task is finished.
    awaited(m_Peer.call(m_Connection, GetAvailableInterfaces, {}, ""), "the answer");
    finish();
    std::string log;
    for (const auto& line : recorder.lines()) {
        log += line + '\n';
    }
    base::log::LogBag::apply({"qo::iface::adaptor::jsonws::.* d0f"});
    // First the lines that must be there: the request without its arguments, the stray signal and
    // the stray error without its quotation. They show that the search for the password below
    // looks at a log that covers these cases.
    EXPECT_NE(log.find(R"({"component":"DuvodarUD","method":"test.Secrets.LogIn","token":2,"type":"request"})"),
              std::string::npos)
        << log;
    EXPECT_NE(log.find("unexpected signal"), std::string::npos);
    EXPECT_NE(log.find(R"(unexpected result message: "{"method":"test.Secrets.LogIn","token":2,"type":"error"})"),
              std::string::npos);
    EXPECT_EQ(log.find("sesame"), std::string::npos) << log;
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws

#include "LogRecorder.h"
#include "Transport.h"

#include <qo/base/log/Level.h>
#include <qo/base/log/Settings.h>
#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/InterfaceTables.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/Lifecycle.h>

namespace qo::iface::adaptor::jsonws {
namespace {

const std::string GetAvailableInterfaces = "qo.iface.adaptor.jsonws.Interface.GetAvailableInterfaces";

class ProtocolTest : public Transport {
protected:
    void connect() {
        m_Task->addWebsocketServer(0);
        boot();
        m_Peer.connectTo(urlOfTask());
        ASSERT_NE(0u, m_Connection = m_Peer.waitForConnection());
    }

    sample::BusinessLogic m_Peer;
    sample::Connection m_Connection = 0;
};

TEST_F(ProtocolTest, SurvivesEveryTextAndAnswersAsAgreed) {
    const std::string malformed = R"({"builtinError":"MalformedMessage","type":"error"})";
    const std::string nothing;
    const struct {
        std::string text;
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
        const auto interfaces = awaited(m_Peer.call(m_Connection, GetAvailableInterfaces, {}, ""), "the answer");
        EXPECT_EQ(toText(interfaces.value),
                  R"({"list":[{"component":"","interfaces":["qo.iface.adaptor.jsonws.Interface"]}]})");
        const auto error = m_Peer.waitForMessage("error", name, std::chrono::milliseconds(0));
        EXPECT_EQ(error ? error->text : nothing, answer.empty() ? nothing : answer + '\n') << text.substr(0, 100);
    }
}

TEST_F(ProtocolTest, TakesWhatIsWellFormedFromAListOfInterfaces) {
    using com::corvane::navigation::LifecycleFacade;
    using com::corvane::navigation::LifecycleProvider;
    const auto facade = Facade::create(m_Task->resources().model, LifecycleFacade, sample::Component);
    m_Task->registerFacade(facade);
    const auto user = std::make_shared<User>(agent("User"), LifecycleProvider, facade->proxy());
    user->watch();
    m_Peer.onRequest(GetAvailableInterfaces, [this](const sample::Message& request) {
        m_Peer.answer(request, sample::parse(R"({"list": [5, {"component": []}, {"component": "DuvodarUD", "interfaces":
            [{}, "com.corvane.navigation.Lifecycle", "com.corvane.navigation.Lifecycle"]}]})"));
    });
    connect();
    EXPECT_EQ(user->next(), "available");

    const std::string update = "qo.iface.adaptor.jsonws.Interface.UpdateInterface";
    ASSERT_TRUE(m_Peer.waitForMessage("register", update));
    m_Peer.emitSignal(update, 7, "");
    m_Peer.emitSignal(update, sample::parse(R"({"list": [null, {"component": "DuvodarUD", "interfaces":
        [["com.corvane.navigation.Lifecycle"], 5, ["com.corvane.navigation.Lifecycle", 0]]}]})"),
                      "");
    EXPECT_EQ(user->next(), "unavailable");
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
const comm::InterfaceType secretType{"test.Secrets", secretOperations, 1, secretAttributes, 1};

}  // namespace
}  // namespace qo::iface::adaptor::jsonws

namespace qo::iface {

QO_RECORD_SHAPE(adaptor::jsonws::LogInArg, QO_FIELD(password));
QO_RECORD_SHAPE(adaptor::jsonws::TokenStatus, QO_FIELD(token));

}  // namespace qo::iface

namespace qo::iface::adaptor::jsonws {
namespace {

constexpr CalledOperation calledOperations[] = {secret(calledOperation<LogInArg, LogInRes>())};
constexpr CalledAttribute calledAttributes[] = {secret(calledAttribute<TokenStatus>())};
constexpr ServedOperation servedOperations[] = {servedOperation<LogInArg, LogInRes>()};
constexpr ServedAttribute servedAttributes[] = {servedAttribute<TokenStatus>()};
const CalledInterface secretFacade{secretType, calledOperations, calledAttributes};
const ServedInterface secretProvider{secretType, servedOperations, servedAttributes};

TEST_F(ProtocolTest, ShowsNoSecretInTheLog) {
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
    EXPECT_EQ(m_Peer.waitForMessage("request", "test.Secrets.LogIn").value().json["args"]["password"], "sesame");
    auto subscription = user->subscribe("Token");
    ASSERT_TRUE(m_Peer.waitForMessage("register", "test.Secrets.Token"));
    m_Peer.emitSignal("test.Secrets.Token", sample::parse(R"({"token": "sesame"})"));
    EXPECT_EQ(user->next(), R"(Token {"token":"sesame"})");
    subscription.signOut();
    ASSERT_TRUE(m_Peer.waitForMessage("unregister", "test.Secrets.Token"));
    m_Peer.sendText(m_Connection, R"({"args": {"token": "sesame"}, "signal": "test.Secrets.Token", "type")");
    m_Peer.sendText(m_Connection, R"({"args": {"token": "sesame"}, "signal": "test.Secrets.Token", "type": "signal"})");
    awaited(m_Peer.call(m_Connection, GetAvailableInterfaces, {}, ""), "the answer");
    finish();
    std::string log;
    for (const auto& line : recorder.lines()) {
        log += line + '\n';
    }
    base::log::LogBag::apply({"qo::iface::adaptor::jsonws::.* d0f"});
    EXPECT_NE(log.find(R"({"component":"DuvodarUD","method":"test.Secrets.LogIn","token":2,"type":"request"})"),
              std::string::npos)
        << log;
    EXPECT_NE(log.find("unexpected signal"), std::string::npos);
    EXPECT_EQ(log.find("sesame"), std::string::npos) << log;
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws

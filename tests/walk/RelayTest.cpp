// The library uses two of each interface's four adaptors, and the walk covers those. Here all four are in a row, which
// needs no code for any operation, since a client object is itself an implementation of its interface:
//
//     peer -> JSON provider -> function-call facade -> client object -> JSON facade -> peer
//
// The peer calls one component and serves another, and has to get from one what it gave to the other.

#include "Exchange.h"
#include "LogRecorder.h"
#include "Relay.h"
#include "Transport.h"

#include <qo/base/config/Configuration.h>
#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/Provider.h>

#include <gmock/gmock.h>

namespace walk {
namespace {

using qo::base::config::Configuration;
using qo::core::ResourcesBinder;

const std::string RelayComponent = "Relay";

class RelayTest : public jsonws::Transport, public testing::WithParamInterface<Relay> {
protected:
    void SetUp() override {
        ASSERT_TRUE(m_Interface) << "only the definitions have " << m_Name;
        Json::Value behaviour;  // the peer serves the application's interfaces only if it is told their attributes
        for (const sample::Attribute& attribute : m_Interface->attributes) {
            behaviour["attributes"][attribute.name] = sample::blank(attribute.status);
        }
        m_Peer.serve(m_Name, behaviour);
        ASSERT_TRUE(m_Peer.listen());

        // Each registration then goes all the way, and shows which attribute it reaches.
        Configuration::loadString("[interface]\nprivate_json_dynamic_subscriptions=on");
        const auto facade = jsonws::Facade::create(m_Task->resources().model, GetParam().facade, sample::Component);
        m_Calls =
            GetParam().joinCalls(facade->proxy(), ResourcesBinder(agent("Facade")), ResourcesBinder(agent("Client")));
        m_Task->registerFacade(facade);
        m_Task->registerProvider(jsonws::Provider::create(m_Task, GetParam().provider, m_Calls.proxy, RelayComponent));
        m_Task->addWebsocketClient(urlOf(m_Peer));
        boot();
        m_Connection = m_Peer.waitForInterface(m_Name, sample::BusinessLogic::Patience, RelayComponent);
        ASSERT_NE(m_Connection, 0u) << "the interface's availability didn't get through";
    }

    void TearDown() override {
        if (m_Calls.end) {
            m_Calls.end();
        }
        Configuration::clear();
        EXPECT_TRUE(isNothing(m_Peer.takeComplaints()));
        EXPECT_THAT(m_Log.lines(), testing::Each(testing::Not(testing::StartsWith("ERROR"))));
    }

    void relay(const sample::Operation& operation) {
        const std::string method = m_Name + '.' + operation.name;
        m_Peer.onRequest(method, [](const sample::Message&) {});
        for (const Exchange& exchange : exchangesOf(operation, m_OfCaller, m_OfServer)) {
            auto answer = m_Peer.call(m_Connection, method, exchange.args, RelayComponent);
            ASSERT_TRUE(servesRequest(m_Peer, method, exchange));
            ASSERT_TRUE(getsAnswer(answer, method, exchange));
        }
    }

    void relay(const sample::Attribute& attribute) {
        const std::string signal = m_Name + '.' + attribute.name;
        m_Peer.registerSignal(m_Connection, signal, false, RelayComponent);
        ASSERT_TRUE(m_Peer.waitForMessage("register", signal)) << signal;
        for (const Json::Value& status : m_OfServer.enough(attribute.status)) {
            m_Peer.emitSignal(signal, status);
            ASSERT_TRUE(getsSignal(m_Peer, signal, status));
        }
        m_Peer.unregisterSignal(m_Connection, signal, RelayComponent);
        ASSERT_TRUE(m_Peer.waitForMessage("unregister", signal)) << signal;
    }

    const std::string m_Name = GetParam().facade.interface.name;
    const sample::Interface* const m_Interface = sample::findInterface(m_Name);

private:
    const LogRecorder m_Log;
    sample::BusinessLogic m_Peer;
    sample::Connection m_Connection = 0;
    JoinedCalls m_Calls;
    sample::Examples m_OfCaller;
    sample::Examples m_OfServer;
};

TEST_P(RelayTest, EverythingComesBackAsItWasSent) {
    for (const sample::Operation& operation : m_Interface->operations) {
        ASSERT_NO_FATAL_FAILURE(relay(operation));
    }
    for (const sample::Attribute& attribute : m_Interface->attributes) {
        ASSERT_NO_FATAL_FAILURE(relay(attribute));
    }
}

INSTANTIATE_TEST_SUITE_P(All, RelayTest, testing::ValuesIn(relays()),
                         [](const auto& relay) { return sample::memberOf(relay.param.facade.interface.name); });

}  // namespace
}  // namespace walk

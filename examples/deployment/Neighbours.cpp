#include "Neighbours.h"

#include <qo/app/manager/Common.h>
#include <qo/app/manager/ManagerFactories.h>
#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/Subscription.h>

#include <atomic>
#include <memory>
#include <utility>

namespace example {

namespace {

using namespace qo;

struct Question {
    std::string text;
};
struct Answer {
    std::string text;
};

// An interface consists of a type that identifies it and a table of operations. These two share one operation.
struct RoutingInterface {};
struct TrafficInterface {};
const comm::OperationType ask{"Ask", &comm::recordType<Question>, &comm::recordType<Answer>, nullptr};

struct Character {
    const std::type_info& interface;  // the interface that this component serves
    const std::type_info& neighbour;  // the interface that it uses
    std::string question;
    std::string answer;
};

class Neighbour final : public app::manager::Common,
                        public comm::IService,
                        public comm::ICaller,
                        public comm::IAvailabilityObserver,
                        public std::enable_shared_from_this<Neighbour> {
public:
    Neighbour(const core::ResourcesBinder& resources, const Character& character, Listener listener)
        : Common(resources),
          m_Character(character),
          m_Listener(std::move(listener)),
          m_ProxyMaster(getAgent()) {}

    // Wiring: declares what this component offers and needs, and receives what the deployer found for it.
    void publish(app::manager::Conjunctions& published) override {
        published.addProxy(m_Character.interface, m_ProxyMaster.proxyTo(shared_from_this()));
    }
    void desires(app::manager::Desires& desires) override { desires.addProxy(m_Character.neighbour); }
    bool assign(const app::manager::Conjunctions& wired) override {
        m_Neighbour = wired.getProxy(m_Character.neighbour).value_or(comm::DynamicProxy());
        return m_Neighbour.hasTarget();
    }

    void boot() override {
        m_ProxyMaster.setAvailable(true);
        m_Neighbour.subscribe(weak_from_this(), getAgent());
    }

    // The deployment doesn't end before the neighbour has answered.
    bool isDrained() override { return m_Answered; }

    // The calling side.
    void availabilityChanged(bool available) override {
        if (available) {
            comm::PendingCall::send<Question>(m_Neighbour, ask, shared_from_this(), nullptr, m_Character.question);
        }
    }
    const core::ResourcesBinder& resources() const override { return getResources(); }
    void callEnded(core::RefCountedPtr<const comm::PendingCall> call) override {
        if (call->status() == comm::CallStatus::Answered) {
            m_Listener(m_Character.question + " " + static_cast<const Answer*>(call->outcome())->text);
        }
        m_Answered = true;
    }

    // The serving side.
    void call(comm::Call call) override {
        call.result<Answer>().text = m_Character.answer;
        call.answer();
    }
    void signIn(comm::Registration /*registration*/) override {}
    void signOut(const comm::SubscriptionLink& /*link*/) override {}

private:
    const Character m_Character;
    const Listener m_Listener;
    comm::ProxyMaster m_ProxyMaster;
    comm::DynamicProxy m_Neighbour;
    std::atomic<bool> m_Answered{false};  // read by the thread that stops the deployment
};

}  // namespace

void registerNeighbours(Listener listener) {
    const auto add = [&listener](const char* name, const Character& character) {
        app::manager::ManagerFactories::add({name, [character, listener](const core::ResourcesBinder& resources) {
                                                 return std::make_shared<Neighbour>(resources, character, listener);
                                             }});
    };
    add("Routing", {typeid(RoutingInterface), typeid(TrafficInterface), "Is the A9 free?", "We take the A9."});
    add("Traffic", {typeid(TrafficInterface), typeid(RoutingInterface), "Which way do we take?", "10 minutes' delay."});
}

}  // namespace example

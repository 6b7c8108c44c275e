/*
 * Drives a JSON-over-WebSocket communication task and the interfaces behind it from member names
 * and JSON texts. A User places calls and subscriptions through a proxy and turns what comes back
 * into lines of text, which the test takes one by one with next(). Transport starts the agents
 * before the test's body runs, and runs the task's boot and finish as jobs on the task's own
 * agent. The test calls boot() itself, while the destructor sees to finish().
 */
#pragma once

#include "Awaited.h"
#include "Events.h"

#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/IService.h>
#include <qo/comm/Subscription.h>
#include <qo/core/Agents.h>
#include <qo/core/ResourcesBinder.h>
#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/adaptor/jsonws/JsonDocument.h>
#include <qo/iface/adaptor/jsonws/JsonWsCommunicationTask.h>
#include <qo/iface/adaptor/jsonws/ServedInterface.h>

#include <BusinessLogic.h>
#include <gtest/gtest.h>
#include <json/writer.h>

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace qo::iface::adaptor::jsonws {

inline std::string toText(const Json::Value& value) {
    Json::FastWriter writer;
    // The writer would end the text with a line feed, and a comparison with a plain literal would
    // fail.
    writer.omitEndingLineFeed();
    return writer.write(value);
}

/// A member of an interface, by its name.
template <class Line>
std::size_t indexOf(const Line* lines, std::size_t count, const std::string& name) {
    for (std::size_t index = 0; index < count; ++index) {
        if (name == lines[index].name) {
            return index;
        }
    }
    // Doesn't stop the test: it is marked as failed and goes on with the first member.
    ADD_FAILURE() << "no " << name;
    return 0;
}

/// Uses any interface, with its records written as JSON.
class User final : public comm::ICaller,
                   public comm::ISubscriber,
                   public comm::IAvailabilityObserver,
                   public std::enable_shared_from_this<User> {
public:
    User(core::Agent agent, const ServedInterface& type, comm::DynamicProxy proxy)
        : m_Resources(std::move(agent)),
          m_Type(type),
          m_Proxy(std::move(proxy)) {}

    // Only a weak pointer is handed over, so it doesn't keep the user alive. It is empty unless a
    // shared_ptr owns the user.
    void watch() { EXPECT_TRUE(m_Proxy.subscribe(weak_from_this(), m_Resources.agent)); }

    bool call(const std::string& name, const std::string& args = "null") {
        const std::size_t index = indexOf(m_Type.interface.operations, m_Type.interface.operationCount, name);
        std::size_t memory = 0;
        // The index found by name serves two tables, which must have the same order: the
        // interface's operations and the codecs beside them. The temporary document lives until
        // this statement ends, so its root stays valid while place() runs.
        return m_Type.operations[index].place(JsonDocument(args).root(), m_Proxy, m_Type.interface.operations[index],
                                              shared_from_this(), memory) == Placement::Placed;
    }

    comm::Subscription subscribe(const std::string& name) {
        const std::size_t index = indexOf(m_Type.interface.attributes, m_Type.interface.attributeCount, name);
        return comm::Subscription::signIn(m_Proxy, m_Type.interface.attributes[index], weak_from_this(), m_Resources);
    }

    std::string next() { return m_Events.next(); }

    const core::ResourcesBinder& resources() const override { return m_Resources; }

    void callEnded(core::RefCountedPtr<const comm::PendingCall> call) override {
        // Indexed by the number of the status, so the order has to follow comm::CallStatus. Only
        // the first text has no space at its end, because a released call has no outcome to
        // append.
        static constexpr const char* outcomes[] = {" released", " answered ", " refused "};
        const auto& operation = m_Type.operations[m_Type.interface.indexOf(call->operation())];
        std::string event = call->operation().name + std::string(outcomes[static_cast<int>(call->status())]);
        if (call->status() != comm::CallStatus::Released) {
            const bool isError = call->status() == comm::CallStatus::Refused;
            const Shape* const shape = isError ? operation.error : operation.result;
            // An outcome that is null becomes the text "null", so an operation Stop without a
            // result gives "Stop answered null". The result of toJson lives until the end of this
            // statement, which is long enough for += to copy the text.
            event += call->outcome() ? toJson(*shape, call->outcome()).view() : "null";
        }
        m_Events.add(event);
    }
    void valueArrived(const comm::SubscriptionLink& link,
                      const core::RefCountedPtr<const comm::Value>& value) override {
        const Shape& shape = *m_Type.attributes[m_Type.interface.indexOf(link.attribute())].status;
        m_Events.add(link.attribute().name + (' ' + std::string(toJson(shape, value->record()).view())));
    }
    void subscriptionEnded(const comm::SubscriptionLink& link) override {
        m_Events.add(link.attribute().name + std::string(" ended"));
    }
    void availabilityChanged(bool available) override { m_Events.add(available ? "available" : "unavailable"); }

private:
    const core::ResourcesBinder m_Resources;
    // Only a reference, so the described interface must outlive the user.
    const ServedInterface& m_Type;
    const comm::DynamicProxy m_Proxy;
    Events m_Events;
};

/// A communication task with its agents. Peers are sample::BusinessLogic, over real sockets.
class Transport : public testing::Test {
protected:
    Transport() {
        // The members are initialised before this body, so the task and its agent exist already
        // when the agents start.
        m_Agents.start();
        m_Agents.openStartGate();
    }
    ~Transport() override {
        // Has to come before stop(), as it waits for a job on the task's agent. It also runs after
        // a test that called finish() itself or never called boot(), so the task must bear both.
        finish();
        m_Agents.stop();
    }

    core::Agent agent(const char* name) { return m_Agents.getOrCreate(name); }

    /// Runs the callable on the agent, behind all that waits there, and returns after it.
    static void runOn(const core::Agent& agent, const std::function<void()>& callable) {
        // Not to be called on the same agent: the job would wait behind its caller, which waits
        // for the job. If the agent refuses the job, ASSERT_TRUE returns at once, without the
        // wait; it can do so only in a function that returns void.
        std::packaged_task<void()> job(callable);
        auto done = job.get_future();
        ASSERT_TRUE(agent.post(std::move(job)));
        awaited(done, "a job on an agent");
    }

    void boot() {
        runOn(m_Task->resources().agent, [this] { m_Task->boot(); });
    }
    void finish() {
        runOn(m_Task->resources().agent, [this] { m_Task->finish(); });
    }

    std::string urlOfTask() const { return "ws://127.0.0.1:" + std::to_string(m_Task->port()); }
    static std::string urlOf(const sample::BusinessLogic& peer) {
        return "ws://127.0.0.1:" + std::to_string(peer.port());
    }

    core::Agents m_Agents;
    // Declared after m_Agents, because its initialiser takes an agent from there, and so destroyed
    // before it.
    std::shared_ptr<JsonWsCommunicationTask> m_Task =
        JsonWsCommunicationTask::create(core::ResourcesBinder(agent("Task")));
};

}  // namespace qo::iface::adaptor::jsonws

/*
 * Kills a peer again and again while a user keeps calling and subscribing through a facade's
 * proxy, and checks that each call ends exactly once. Four threads issue calls as long as the peer
 * is available; callbacks count the ends and renew the subscription. Each life of the peer lasts
 * until the subscription has reached it and a new answer has arrived, then its connection is
 * dropped. At the end the peer has to be stopped before the user, whose stop() waits until no call
 * and no subscription is left.
 */
#include "Transport.h"

#include <qo/iface/adaptor/jsonws/Facade.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/Lifecycle.h>
#include <qo/iface/mgr/com/corvane/navigation/Lifecycle.h>

#include <thread>

namespace qo::iface::adaptor::jsonws {
namespace {

using Records = mgr::com::corvane::navigation::Lifecycle;

const std::string DbVersion = sample::Lifecycle + ".DBVersion";

/// Calls from several threads whenever it can, subscribes again whenever it has to, and counts how all of that ends.
class RestlessUser final : public comm::ICaller,
                           public comm::ISubscriber,
                           public comm::IAvailabilityObserver,
                           public std::enable_shared_from_this<RestlessUser> {
public:
    RestlessUser(core::Agent agent, comm::DynamicProxy proxy)
        : m_Resources(std::move(agent)),
          m_Proxy(std::move(proxy)) {}

    // Not part of the constructor, because weak_from_this() only works once a shared_ptr owns the
    // object.
    void start() {
        m_Proxy.subscribe(weak_from_this(), m_Resources.agent);
        for (int thread = 0; thread < 4; ++thread) {
            m_Threads.emplace_back([this] { callOnAndOn(); });
        }
    }

    /// Returns when everything has ended.
    void stop() {
        {
            // Under the lock, or a thread that has just found m_Stopped false could miss the
            // notification and sleep on.
            const std::lock_guard lock(m_Mutex);
            m_Stopped = true;
        }
        m_Changed.notify_all();
        // Joined before the wait below, so that no new call begins and m_Pending can only fall.
        // The mutex must be free meanwhile, as the threads need it to finish.
        for (auto& thread : m_Threads) {
            thread.join();
        }
        std::unique_lock lock(m_Mutex);
        // The subscription stays empty only if the user has also been told that the peer is
        // unavailable; otherwise subscriptionEnded() signs in again.
        EXPECT_TRUE(m_Changed.wait_for(lock, std::chrono::seconds(30), [this] {
            return m_Pending == 0 && !m_Subscription;
        })) << "waited in vain for the end of all calls and of the subscription";
        for (const auto& end : m_Ends) {
            // 0 would be a call that got lost, 2 one that was reported twice.
            EXPECT_EQ(end, 1);
        }
    }

    /// Returns when a call has been answered that hadn't been when this was called the last time.
    void waitForAnswer() {
        std::unique_lock lock(m_Mutex);
        EXPECT_TRUE(m_Changed.wait_for(lock, std::chrono::seconds(30), [this] { return m_Answered > m_Seen; }))
            << "waited in vain for an answer";
        // All answers so far count as seen, so the next wait needs one that comes after this
        // point. With 5 answered, it returns at the sixth.
        m_Seen = m_Answered;
    }

    const core::ResourcesBinder& resources() const override { return m_Resources; }

    void callEnded(core::RefCountedPtr<const comm::PendingCall> call) override {
        const std::lock_guard lock(m_Mutex);
        // The context isn't a pointer but the call's index in m_Ends, as callOnAndOn() passed it.
        ++m_Ends[reinterpret_cast<std::uintptr_t>(call->context())];
        // Adds 1 for an answer and 0 for any other end, which still counts as an end.
        m_Answered += call->status() == comm::CallStatus::Answered;
        --m_Pending;
        m_Changed.notify_all();
    }
    void valueArrived(const comm::SubscriptionLink&, const core::RefCountedPtr<const comm::Value>&) override {}
    void subscriptionEnded(const comm::SubscriptionLink& link) override {
        const std::lock_guard lock(m_Mutex);
        EXPECT_TRUE(m_Subscription.is(link));
        // Cleared first, because subscribe() does nothing while a subscription is held.
        m_Subscription = {};
        subscribe();
        m_Changed.notify_all();
    }
    void availabilityChanged(bool available) override {
        const std::lock_guard lock(m_Mutex);
        m_Available = available;
        subscribe();
        m_Changed.notify_all();
    }

private:
    // The caller holds m_Mutex. Both callbacks come here, since either the end of the old
    // subscription or the new availability may arrive first.
    void subscribe() {
        if (m_Available && !m_Subscription) {
            m_Subscription = comm::Subscription::signIn(
                m_Proxy, Records::type.attributes[Records::Attribute::DBVersion], weak_from_this(), m_Resources);
        }
    }

    void callOnAndOn() {
        std::unique_lock lock(m_Mutex);
        for (;;) {
            // The limit holds for the four threads together: the check and the increment below
            // happen under one lock, so at most 64 calls are pending.
            m_Changed.wait(lock, [this] { return m_Stopped || (m_Available && m_Pending < 64); });
            if (m_Stopped) {
                return;
            }
            // The call is entered before it is sent, because callEnded() may run on another thread
            // before send() returns.
            const std::size_t number = m_Ends.size();
            m_Ends.push_back(0);
            ++m_Pending;
            // callEnded() takes the same mutex, so it must be free while sending.
            lock.unlock();
            const bool sent = comm::PendingCall::send<Records::GetVersionArg>(
                m_Proxy, Records::type.operations[Records::Operation::GetVersion], shared_from_this(),
                reinterpret_cast<void*>(number));
            lock.lock();
            // A call that wasn't sent is ended here. If callEnded() came for it as well, its count
            // would be 2 and stop() would report it.
            if (!sent) {
                ++m_Ends[number];
                --m_Pending;
                // Lets the threads sleep until availabilityChanged() if the peer is gone, instead
                // of failing in a tight loop.
                m_Available = m_Proxy.isReachable();
            }
        }
    }

    // The proxy and the resources are constant and m_Threads is used by start() and stop() only,
    // so these need no lock.
    const core::ResourcesBinder m_Resources;
    const comm::DynamicProxy m_Proxy;
    std::vector<std::thread> m_Threads;

    std::mutex m_Mutex;  // guards what follows
    std::condition_variable m_Changed;
    bool m_Stopped = false;
    bool m_Available = false;
    int m_Pending = 0;
    int m_Answered = 0;
    int m_Seen = 0;
    std::vector<int> m_Ends;  // how often each call has ended
    comm::Subscription m_Subscription;
};

class SurvivalTest : public Transport {
protected:
    void startUser() {
        const auto facade =
            Facade::create(m_Task->resources().model, com::corvane::navigation::LifecycleFacade, sample::Component);
        m_Task->registerFacade(facade);
        m_User = std::make_shared<RestlessUser>(agent("User"), facade->proxy());
        m_User->start();
    }

    /// The peer is here, and calls and subscriptions work; then it is gone without a word.
    void liveAndDie() {
        const auto connection = m_Peer.waitForConnection();
        ASSERT_NE(0u, connection);
        // Shows that the user's subscription has reached this life of the peer, before the signal
        // is sent and the connection is dropped.
        ASSERT_TRUE(m_Peer.waitForMessage("register", DbVersion));
        m_Peer.emitSignal(DbVersion, sample::parse(R"({"DBVersion": "1"})"));
        m_User->waitForAnswer();
        m_Peer.drop(connection);
    }

    sample::BusinessLogic m_Peer;
    std::shared_ptr<RestlessUser> m_User;
};

TEST_F(SurvivalTest, APeerThatConnectsMayDieAHundredTimes) {
    startUser();
    m_Task->addWebsocketServer(0);
    boot();
    for (int life = 0; life < 100; ++life) {
        m_Peer.connectTo(urlOfTask());
        liveAndDie();
    }
    // In this order, because the user's subscription can't end for good while the peer is still
    // there.
    m_Peer.stop();
    m_User->stop();
}

TEST_F(SurvivalTest, APeerThatListensIsFoundAgain) {
    startUser();
    ASSERT_TRUE(m_Peer.listen());
    // Kept for the later lives: the task's client is given one URL, so the peer must come back on
    // the same port.
    const auto port = m_Peer.port();
    m_Task->addWebsocketClient(urlOf(m_Peer));
    boot();
    // Three lives that are each followed by listening again, and a fourth below after which the
    // peer stays away.
    for (int life = 0; life < 3; ++life) {
        liveAndDie();
        ASSERT_TRUE(m_Peer.listen(port));
    }
    liveAndDie();
    m_Peer.stop();
    m_User->stop();
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws

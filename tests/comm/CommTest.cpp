/*
 * Exercises calls, subscriptions and availability between a provider and a reader that run on two
 * separate sets of agents. The fixture starts both sides, gives the service an echo handler and
 * makes it available; the reader then sends calls or signs in through a proxy and records its
 * callbacks as short lines in an Events queue. The tests take these lines one by one with next(),
 * or stop a side first and then look at what is left. Where a test claims that nothing more
 * arrived, stopping the reader's side beforehand gives that claim its weight.
 */
#include "CountingModel.h"
#include "Events.h"
#include "TestService.h"

#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/Subscription.h>
#include <qo/core/Agents.h>
#include <qo/core/ResourcesBinder.h>

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <string>
#include <thread>

namespace {

using namespace qo;

struct EchoArg {
    std::string text;
};
struct EchoRes {
    std::string text;
};
// The underlying type matters: Reader::callEnded reads the error of a refused call through a
// pointer to std::int32_t.
enum class EchoErr : std::int32_t { None = 0, TooLong = 7 };
struct NewsStatus {
    std::vector<std::string> lines;
};

const comm::OperationType operations[] = {
    {"Echo", &comm::recordType<EchoArg>, &comm::recordType<EchoRes>, &comm::recordType<EchoErr>}};
const comm::AttributeType attributes[] = {{"News", &comm::recordType<NewsStatus>}};

// The handler gets the call by value, so the call ends with the handler unless it is moved
// elsewhere, as the late answer in the table further down does.
void answerEcho(comm::Call call) {
    call.result<EchoRes>().text = call.argument<EchoArg>().text;
    call.answer();
}

// Has to be owned by a shared_ptr, because echo() uses shared_from_this(), which throws without an
// owner. A call is given a strong reference to the reader, a subscription only a weak one.
class Reader final : public comm::ICaller,
                     public comm::ISubscriber,
                     public comm::IAvailabilityObserver,
                     public std::enable_shared_from_this<Reader> {
public:
    explicit Reader(core::ResourcesBinder resources) : m_Resources(std::move(resources)) {}

    bool echo(const comm::DynamicProxy& proxy, const std::string& text) {
        // The plain this pointer travels along as the context of the call, and callEnded checks
        // that it comes back unchanged.
        return comm::PendingCall::send<EchoArg>(proxy, operations[0], shared_from_this(), this, text);
    }
    comm::Subscription subscribe(const comm::DynamicProxy& proxy) {
        return comm::Subscription::signIn(proxy, attributes[0], weak_from_this(), m_Resources);
    }
    const core::ResourcesBinder& resources() const override { return m_Resources; }

    Events events;
    // Written in a callback and read by the test's thread, hence atomic. It is an address for
    // comparison only and keeps no value alive, so it must not be dereferenced.
    std::atomic<const void*> lastValue{nullptr};

private:
    void callEnded(core::RefCountedPtr<const comm::PendingCall> call) override {
        EXPECT_TRUE(core::Agent::isAgentThread());
        EXPECT_EQ(this, call->context());
        // outcome() is untyped and the status decides what it points to: the result record after
        // an answer, the error number after a refusal. A released call has its outcome left alone.
        switch (call->status()) {
            case comm::CallStatus::Answered:
                events.add("answered " + static_cast<const EchoRes*>(call->outcome())->text);
                break;
            case comm::CallStatus::Refused:
                events.add("refused " + std::to_string(*static_cast<const std::int32_t*>(call->outcome())));
                break;
            case comm::CallStatus::Released:
                events.add("released");
                break;
        }
    }
    void valueArrived(const comm::SubscriptionLink&, const core::RefCountedPtr<const comm::Value>& value) override {
        // Stored before the event is added, so a test that has taken the event from the queue
        // finds the matching address here.
        lastValue = value->record();
        events.add(value->as<NewsStatus>().lines.at(0));
    }
    void subscriptionEnded(const comm::SubscriptionLink&) override { events.add("ended"); }
    void availabilityChanged(bool available) override { events.add(available ? "available" : "unavailable"); }

    const core::ResourcesBinder m_Resources;
};

class CommTest : public testing::Test {
protected:
    CommTest() {
        for (auto* side : {&m_ProviderSide, &m_ReaderSide}) {
            side->start();
            side->openStartGate();
        }
        m_Newspaper->onCall = answerEcho;
        m_Newspaper->setAvailable(true);
    }

    void print(const std::string& line) { m_Newspaper->publish(attributes[0], NewsStatus{{line}}); }

    // The order of these members matters. The service and the reader take agents from the two
    // sides, and the reader's resources point to the model, so model and sides are built first
    // and, in reverse order, destroyed last.
    CountingModel m_Model;
    core::Agents m_ProviderSide;
    core::Agents m_ReaderSide;
    std::shared_ptr<TestService> m_Newspaper = std::make_shared<TestService>(m_ProviderSide.getOrCreate("newspaper"));
    comm::DynamicProxy m_Proxy = m_Newspaper->proxy();
    std::shared_ptr<Reader> m_Reader =
        std::make_shared<Reader>(core::ResourcesBinder(&m_Model, m_ReaderSide.getOrCreate("reader")));
};

TEST_F(CommTest, EveryWayToEndACallReachesTheCallerOnce) {
    // Each row pairs a handler with the one event it must cause. Answering with an untouched
    // result gives an empty text, refusing with an untouched error gives 0, and a handler that
    // simply lets go of the call has the same effect as release().
    const struct {
        const char* expected;
        std::function<void(comm::Call)> end;
    } table[] = {
        {"answered hello", m_Newspaper->onCall},
        {"answered ", [](comm::Call call) { call.answer(); }},
        {"refused 7",
         [](comm::Call call) {
             // This text must not reach the caller: after refuse() the outcome is the error, so
             // the event shows the 7 of TooLong.
             call.result<EchoRes>().text = "half an answer";
             *static_cast<EchoErr*>(call.error()) = EchoErr::TooLong;
             call.refuse();
         }},
        {"refused 0", [](comm::Call call) { call.refuse(); }},
        {"released", [](comm::Call call) { call.release(); }},
        {"released", [](comm::Call call) { call.result<EchoRes>().text = "forgotten"; }},
        {"answered late",
         [](comm::Call call) {
             // The call moves into a thread of its own, so the handler can return before the
             // answer is given. Nobody joins the thread; the test waits for the event it causes.
             std::thread([call = std::move(call)]() mutable {
                 call.result<EchoRes>().text = "late";
                 call.answer();
             }).detach();
         }},
    };
    for (const auto& row : table) {
        m_Newspaper->onCall = row.end;
        ASSERT_TRUE(m_Reader->echo(m_Proxy, "hello"));
        EXPECT_EQ(row.expected, m_Reader->events.next());
        EXPECT_TRUE(m_Reader->events.empty());
    }
}

TEST_F(CommTest, ACallThatCannotBeCarriedIsDroppedWithoutAnOutcome) {
    EXPECT_FALSE(m_Reader->echo(comm::DynamicProxy(), "nobody"));
    m_Newspaper->setAvailable(false);
    EXPECT_FALSE(m_Reader->echo(m_Proxy, "unavailable"));
    m_Newspaper->setAvailable(true);
    m_ProviderSide.stop();
    EXPECT_FALSE(m_Reader->echo(m_Proxy, "stopped"));
    // The proxy does not keep the service alive: once the last shared_ptr is gone it has no
    // target, and calls and sign-ins through it fail at once.
    m_Newspaper.reset();
    EXPECT_FALSE(m_Proxy.hasTarget());
    EXPECT_FALSE(m_Reader->echo(m_Proxy, "gone"));
    EXPECT_FALSE(m_Reader->subscribe(m_Proxy));
    m_ReaderSide.stop();
    EXPECT_TRUE(m_Reader->events.empty());
}

TEST_F(CommTest, CallsAndSignInsLeftInAStoppedQueueEndAtTheirClients) {
    core::Agents neverReleased;
    const auto newspaper = std::make_shared<TestService>(neverReleased.getOrCreate("newspaper"));
    newspaper->setAvailable(true);
    // The start gate is not opened here, unlike in the fixture, so both calls and the sign-in are
    // still waiting in the queue when stop() ends them.
    neverReleased.start();
    ASSERT_TRUE(m_Reader->echo(newspaper->proxy(), "one"));
    ASSERT_TRUE(m_Reader->echo(newspaper->proxy(), "two"));
    const auto subscription = m_Reader->subscribe(newspaper->proxy());
    ASSERT_TRUE(subscription);
    neverReleased.stop();
    EXPECT_EQ("released", m_Reader->events.next());
    EXPECT_EQ("released", m_Reader->events.next());
    EXPECT_EQ("ended", m_Reader->events.next());
}

TEST_F(CommTest, OneValueServesAllSubscribers) {
    const auto second = std::make_shared<Reader>(core::ResourcesBinder(m_ReaderSide.getOrCreate("second reader")));
    auto first = m_Reader->subscribe(m_Proxy);
    const auto other = second->subscribe(m_Proxy);
    // Both sign-ins must have reached the service before anything is printed, or "monday" might be
    // published with a subscriber missing.
    EXPECT_EQ("sign-in News", m_Newspaper->events.next());
    EXPECT_EQ("sign-in News", m_Newspaper->events.next());

    print("monday");
    EXPECT_EQ("monday", m_Reader->events.next());
    EXPECT_EQ("monday", second->events.next());
    // Equal addresses show that both readers were handed the same record and not a copy each.
    EXPECT_EQ(m_Reader->lastValue, second->lastValue);

    first.signOut();
    EXPECT_EQ("sign-out News", m_Newspaper->events.next());
    print("tuesday");
    EXPECT_EQ("tuesday", second->events.next());
    m_Newspaper->endSubscriptions(attributes[0]);
    EXPECT_EQ("ended", second->events.next());
    m_ReaderSide.stop();
    EXPECT_TRUE(m_Reader->events.empty());
}

TEST_F(CommTest, ACallAndASubscriptionAreOneBlockEachOfTheCallersModel) {
    m_Model.isExhausted = true;
    EXPECT_FALSE(m_Reader->echo(m_Proxy, "lost"));
    EXPECT_FALSE(m_Reader->subscribe(m_Proxy));

    m_Model.isExhausted = false;
    EXPECT_TRUE(m_Reader->echo(m_Proxy, "hello"));
    EXPECT_EQ("answered hello", m_Reader->events.next());
    // The returned subscription is a temporary, so it is destroyed at the end of this statement
    // and can't keep its block in use.
    EXPECT_TRUE(m_Reader->subscribe(m_Proxy));
    m_ProviderSide.stop();
    m_ReaderSide.stop();
    // One block for the call that went through and one for the subscription; the two attempts on
    // the exhausted model add nothing. Both sides are stopped first, so that no queued work still
    // holds a block when live is read.
    EXPECT_EQ(2, m_Model.allocations);
    EXPECT_EQ(0, m_Model.live);
}

TEST_F(CommTest, SigningOutDetachesAtOnceAndTellsAnUnavailableProvider) {
    auto subscription = m_Reader->subscribe(m_Proxy);
    EXPECT_EQ("sign-in News", m_Newspaper->events.next());

    Events busy;
    Events goOn;
    // Keeps the reader's agent busy: the job reports that it is running and then waits, so a value
    // printed meanwhile stays queued behind it. It refers to the two local queues, which therefore
    // have to outlive it.
    m_Reader->resources().agent.post([&] {
        busy.add("busy");
        goOn.waitFor("go on");
    });
    busy.waitFor("busy");
    print("queued before the sign-out");
    m_Newspaper->setAvailable(false);
    subscription.signOut();
    // The agent may go on only after signOut() has returned. The queued value then meets a
    // subscription that is already detached and must leave no event.
    goOn.add("go on");
    EXPECT_EQ("sign-out News", m_Newspaper->events.next());
    m_ReaderSide.stop();
    EXPECT_TRUE(m_Reader->events.empty());
}

TEST_F(CommTest, AnObserverIsNotifiedOfEachChangeOnce) {
    m_Proxy.subscribe(m_Reader, m_Reader->resources().agent);
    EXPECT_EQ("available", m_Reader->events.next());
    // Setting the same state again must stay silent; otherwise the next event taken would be a
    // second "available" instead of "unavailable".
    m_Newspaper->setAvailable(true);
    m_Newspaper->setAvailable(false);
    EXPECT_EQ("unavailable", m_Reader->events.next());
    m_Newspaper->setAvailable(true);
    EXPECT_EQ("available", m_Reader->events.next());
    // Destroying the service counts as a change too, so observers learn of it without a call to
    // setAvailable(false).
    m_Newspaper.reset();
    EXPECT_EQ("unavailable", m_Reader->events.next());
}

TEST_F(CommTest, AnObserverHasOneSubscriptionUntilItUnsubscribes) {
    const auto other = std::make_shared<Reader>(m_Reader->resources());
    m_Newspaper->setAvailable(false);
    // m_Reader subscribes twice and must still get one event per change. Subscribing while the
    // service is unavailable reports nothing, which is why both expected lists begin with
    // "available".
    for (const auto& observer : {m_Reader, other, m_Reader}) {
        m_Proxy.subscribe(observer, observer->resources().agent);
    }
    m_Newspaper->setAvailable(true);
    // One call is enough to end what two subscriptions began, so the change to unavailable reaches
    // only the other reader.
    m_Proxy.unsubscribe(m_Reader);
    m_Newspaper->setAvailable(false);
    m_ReaderSide.stop();
    EXPECT_EQ(m_Reader->events.take(), std::vector<std::string>{"available"});
    EXPECT_EQ(other->events.take(), (std::vector<std::string>{"available", "unavailable"}));
}

TEST(ProxyMaster, IsUnavailableAtFirst) {
    comm::ProxyMaster master;
    EXPECT_FALSE(master.isAvailable());
    master.setAvailable(true);
    EXPECT_TRUE(master.isAvailable());
}

TEST_F(CommTest, EverythingEndsOnceWhileProvidersComeAndGo) {
    constexpr int rounds = 200;
    std::atomic<int> carried{0};
    std::atomic<bool> finished{false};
    std::mutex mutex;  // guards the proxy that the callers use
    comm::DynamicProxy current = m_Proxy;
    const auto callWhileRunning = [&] {
        while (!finished) {
            // The proxy is copied under the lock and used outside it, so a provider can be
            // replaced while calls through the old proxy are still being made.
            comm::DynamicProxy proxy;
            {
                const std::lock_guard lock(mutex);
                proxy = current;
            }
            carried += m_Reader->echo(proxy, "x") ? 1 : 0;
            // Lives to the end of the loop body, so the second call is made while the subscription
            // exists, and signing out races with the change of provider.
            auto subscription = m_Reader->subscribe(proxy);
            carried += m_Reader->echo(proxy, "y") ? 1 : 0;
        }
    };
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);  // the callers may start late
    std::thread callers[] = {std::thread(callWhileRunning), std::thread(callWhileRunning)};
    // Runs 200 rounds at least, and longer only while no call has been carried and the deadline
    // has not passed.
    for (int round = 0; round < rounds || (carried == 0 && std::chrono::steady_clock::now() < deadline); ++round) {
        // Three agent names are used in turn, so the services of rounds 0, 3 and 6 share the agent
        // "newspaper 0" and a new service can meet work left over from an earlier one.
        auto next = std::make_shared<TestService>(m_ProviderSide.getOrCreate("newspaper " + std::to_string(round % 3)));
        next->setAvailable(true);
        {
            const std::lock_guard lock(mutex);
            current = next->proxy();
        }
        // Still goes to the outgoing service. The next line then drops the fixture's reference to
        // it, while callers may hold its proxy.
        print("news");
        m_Newspaper = std::move(next);
    }
    finished = true;
    for (auto& caller : callers) {
        caller.join();
    }
    // The providers stop first, so that calls left in their queues are ended towards the readers;
    // then the reader's side stops and the event queue is final.
    m_ProviderSide.stop();
    m_ReaderSide.stop();

    int ended = 0;
    while (!m_Reader->events.empty()) {
        const auto event = m_Reader->events.next();
        // Counts only the ends of calls. "news" and "ended" come from the subscriptions and are
        // passed over, so the sum must equal the number of calls that were accepted.
        ended += event == "released" || event.rfind("answered", 0) == 0 ? 1 : 0;
    }
    EXPECT_EQ(carried, ended);
    EXPECT_GT(carried, 0) << "no caller got a call through";
}

}  // namespace

// The objects that the application gets, without a connection: a provider of Lifecycle in this process does what each
// test wants.

#include "Runtime.h"
#include "TestService.h"

#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/Subscription.h>
#include <qo/iface/adaptor/fcallcpp/CallbackScope.h>
#include <qo/iface/adaptor/fcallcpp/com/corvane/navigation/LifecycleClient.h>
#include <qo/iface/mgr/com/corvane/navigation/Lifecycle.h>

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

namespace {

using namespace qo;
using Sdk = sdk::com::corvane::navigation::Lifecycle;
using Records = iface::mgr::com::corvane::navigation::Lifecycle;
using Version = sdk::com::corvane::navigation::CommonTypes::Version;

// The listeners print the number behind the pointer, which ties an outcome to its call.
int one = 1;  // contexts of calls
int two = 2;

const comm::AttributeType& dbVersion = Records::type.attributes[Records::Attribute::DBVersion];

// Turns callbacks into short strings, so that a test can compare a whole sequence, order included.
// Taking the events also empties the list for the next step.
class Listener : public Sdk::IListener {
public:
    Events events;

    Strings take() { return events.take(); }

private:
    // Null is a valid context and has a name of its own. Any other context must point to an int
    // that still exists when the outcome is delivered.
    static std::string name(void* context) { return context ? std::to_string(*static_cast<int*>(context)) : "null"; }

    void onAvailable(Sdk*) override { events.add("available"); }
    void onUnavailable(Sdk*) override { events.add("unavailable"); }
    void onGetVersionAnswered(void* context, const Version& version) override {
        // A provider that leaves the version empty gives "answered 1 " with a space at the end,
        // which several tests compare literally.
        events.add("answered " + name(context) + " " + version.VersionString);
    }
    void onGetVersionRefused(void* context) override { events.add("refused " + name(context)); }
    void onGetVersionReleased(void* context) override { events.add("released " + name(context)); }
    void onDBVersionChanged(const std::string& version) override { events.add("value " + version); }
    void onDBVersionClosed() override { events.add("closed"); }
};

class ClientTest : public testing::Test {
protected:
    // The provider is available before a test creates its client. Tests that need the opposite
    // switch it off first.
    ClientTest() { m_Provider->setAvailable(true); }
    // Stops the runtime while the provider and the other members still exist, since members are
    // destroyed only after this body.
    ~ClientTest() override { m_Runtime.stop(); }

    // The result is a plain pointer that the test has to end with release(), be it directly or
    // from a callback.
    Sdk* create() {
        return iface::adaptor::fcallcpp::com::corvane::navigation::createLifecycleClient(m_Provider->proxy(),
                                                                                         m_Runtime.application);
    }

    /// A client that knows already that the interface is available.
    Sdk* createReady() {
        auto* const client = create();
        // Lets the availability reach the client first. A listener that is added afterwards then
        // hears "available" inside addListener, without another settle.
        m_Runtime.settle();
        return client;
    }

    // Must stay before the provider, which is constructed with an agent of this runtime.
    Runtime m_Runtime;
    std::shared_ptr<TestService> m_Provider = std::make_shared<TestService>(m_Runtime.provider.agent);
};

TEST_F(ClientTest, ACallHasOneOutcomeWithItsContextAndNoneWhileUnavailable) {
    auto* const client = createReady();
    Listener listener;
    client->addListener(&listener);
    EXPECT_EQ(Strings{"available"}, listener.take());
    const struct {
        std::function<void(comm::Call)> provider;
        Strings expected;
    } table[] = {
        {[](comm::Call call) {
             call.result<Records::GetVersionRes>().apiVersion.VersionString = "3.2";
             call.answer();
         },
         {"answered 1 3.2", "answered null 3.2"}},
        {[](comm::Call call) { call.refuse(); }, {"refused 1", "refused null"}},
        {[](comm::Call /*call*/) {}, {"released 1", "released null"}},
    };
    // Each row makes two calls, one with a context and one with null, and expects the same kind of
    // outcome for both. The last provider just drops its call, which ends it as released.
    for (const auto& row : table) {
        m_Provider->onCall = row.provider;
        client->GetVersion(&one);
        client->GetVersion(nullptr);
        m_Runtime.settle();
        EXPECT_EQ(row.expected, listener.take());
    }
    m_Provider->setAvailable(false);
    // Neither the call nor the subscription leaves an event: the listener hears "unavailable" and
    // nothing else, so a caller can't count on an outcome here.
    client->GetVersion(&one);
    client->subscribeDBVersion();
    m_Runtime.settle();
    EXPECT_EQ(Strings{"unavailable"}, listener.take());
    client->release();
}

TEST_F(ClientTest, AListenerIsAddedOnceAndHearsOfEachChangeOnce) {
    m_Provider->setAvailable(false);
    auto* const client = createReady();
    Listener listener;
    EXPECT_FALSE(client->addListener(nullptr));
    EXPECT_TRUE(client->addListener(&listener));
    m_Provider->setAvailable(true);
    // Repeats the state and causes no event. The four changes true, true, false, true thus give
    // three events.
    m_Provider->setAvailable(true);
    m_Provider->setAvailable(false);
    m_Provider->setAvailable(true);
    m_Runtime.settle();
    // A second registration is rejected and doesn't repeat "available" either.
    EXPECT_FALSE(client->addListener(&listener));
    EXPECT_EQ((Strings{"available", "unavailable", "available"}), listener.take());

    Listener late;
    EXPECT_TRUE(client->addListener(&late));
    EXPECT_EQ(Strings{"available"}, late.take()) << "at once";
    EXPECT_TRUE(client->removeListener(&late));
    EXPECT_FALSE(client->removeListener(&late));
    // Asking for a listener that is no longer registered is allowed and delivers nothing.
    EXPECT_FALSE(client->deliverNext(&late));
    client->release();
}

// The provider becomes available on one thread while the listener is added on another. Whether the
// client learns of it before, during or after addListener, the listener must hear it exactly once.
// Many rounds make the different interleavings likely.
TEST_F(ClientTest, AvailabilityComesOnceAlsoWhenItArrivesWhileAListenerIsAdded) {
    for (int round = 0; round < 300; ++round) {
        // Precedes the creation of the client, so that "available" can only stem from the thread
        // below.
        m_Provider->setAvailable(false);
        auto* const client = create();
        Listener listener;
        std::thread provider([&] { m_Provider->setAvailable(true); });
        client->addListener(&listener);
        provider.join();
        m_Runtime.settle();
        ASSERT_EQ(Strings{"available"}, listener.take());
        client->release();
    }
}

/// Delivers at once, as any listener does, and counts how often it was asked to.
class Counting final : public Listener {
public:
    std::atomic<int> drains{0};

private:
    // Counts first and then leaves the delivery to the inherited function, so the events arrive as
    // with a plain listener.
    void drain(Sdk* source) override {
        ++drains;
        Listener::drain(source);
    }
};

TEST_F(ClientTest, ListenersHearTheSameUntilOneIsRemovedAlsoByAnother) {
    auto* const client = createReady();
    // Elements of an array have rising addresses, so the first one is served before the second.
    // The removal below depends on that.
    Counting listeners[2];  // served in the order of their addresses
    for (auto& listener : listeners) {
        client->addListener(&listener);
    }
    client->subscribeDBVersion();
    // The second subscription changes nothing: the provider sees a single sign-in.
    client->subscribeDBVersion();
    m_Runtime.settle();
    EXPECT_EQ(Strings{"sign-in DBVersion"}, m_Provider->events.take());
    client->GetVersion(&one);
    m_Provider->publish(dbVersion, Records::DBVersionStatus{"A"});
    m_Runtime.settle();
    const auto heard = listeners[0].take();
    // The three are "available", the answer to the call and "value A".
    EXPECT_EQ(3U, heard.size());
    EXPECT_EQ(heard, listeners[1].take());

    // Runs inside the first listener's callback for "value B", before the second listener has had
    // its turn.
    listeners[0].events.hook = [&](const std::string&) { client->removeListener(&listeners[1]); };
    // Forgets the requests from the first half, so that zero below means that the removed listener
    // wasn't touched again.
    listeners[1].drains = 0;
    m_Provider->publish(dbVersion, Records::DBVersionStatus{"B"});
    m_Runtime.settle();
    EXPECT_EQ(Strings{"value B"}, listeners[0].take());
    EXPECT_EQ(Strings{}, listeners[1].take());
    EXPECT_EQ(0, listeners[1].drains) << "a listener may be deleted as soon as it has been removed";
    client->release();
}

TEST_F(ClientTest, ASubscriptionEndsWithUnsubscribeOrIsClosedAndCanBeRenewed) {
    auto* const client = createReady();
    Listener listener;
    // Subscribing works without a listener. The one added afterwards hears of the subscription's
    // end and of later values.
    client->subscribeDBVersion();
    m_Runtime.settle();
    client->addListener(&listener);
    listener.take();

    m_Provider->endSubscriptions(dbVersion);
    m_Runtime.settle();
    EXPECT_EQ(Strings{"closed"}, listener.take());
    // Once closed, a subscription has to be requested anew, and this one does reach the provider
    // as a second sign-in.
    client->subscribeDBVersion();
    m_Runtime.settle();
    m_Provider->publish(dbVersion, Records::DBVersionStatus{"A"});
    m_Runtime.settle();
    EXPECT_EQ(Strings{"value A"}, listener.take());

    // What is on its way when the callback unsubscribes doesn't arrive any more.
    listener.events.hook = [&](const std::string&) { client->unsubscribeDBVersion(); };
    // Both values are published before the client's callbacks run. The hook unsubscribes during B,
    // so C is dropped although it was already sent.
    m_Provider->publish(dbVersion, Records::DBVersionStatus{"B"});
    m_Provider->publish(dbVersion, Records::DBVersionStatus{"C"});
    m_Runtime.settle();
    // The client has unsubscribed by now, so ending the subscriptions gives no second "closed".
    m_Provider->endSubscriptions(dbVersion);
    m_Runtime.settle();
    EXPECT_EQ(Strings{"value B"}, listener.take());
    // The single sign-out comes from the unsubscription. The end that the provider itself brought
    // about caused none.
    EXPECT_EQ((Strings{"sign-in DBVersion", "sign-in DBVersion", "sign-out DBVersion"}), m_Provider->events.take());
    client->release();
}

TEST_F(ClientTest, CallsAndSubscriptionsNeverWaitForACallback) {
    auto* const client = createReady();
    Listener listener;
    client->addListener(&listener);
    // The callback waits for a thread that uses the same client. If one of these three functions
    // waited for the running callback to return, the join would never end and the test would hang.
    listener.events.hook = [&](const std::string& event) {
        if (event == "answered 1 ") {
            std::thread([&] {
                client->subscribeDBVersion();
                client->unsubscribeDBVersion();
                client->GetVersion(&two);
            }).join();
        }
    };
    client->GetVersion(&one);
    m_Runtime.settle();
    // The second call is made only while the first settle is running, so its answer gets a round
    // of its own.
    m_Runtime.settle();
    EXPECT_EQ((Strings{"available", "answered 1 ", "answered 2 "}), listener.take());
    client->release();
}

/// Delivers when the test says so, as a listener with a thread of its own does.
class OwnThread final : public Listener {
public:
    std::atomic<int> drains{0};

private:
    // Only notes the request. Nothing is delivered until the test calls deliverNext.
    void drain(Sdk*) override { ++drains; }
};

TEST_F(ClientTest, AListenerMayDeliverItsCallbacksItself) {
    auto* const client = createReady();
    OwnThread listener;
    client->addListener(&listener);
    // Removes "available", which addListener delivers directly instead of through drain. The queue
    // is therefore empty here and the count still 0.
    listener.take();
    for (int* const context : {&one, &two, &one}) {
        client->GetVersion(context);
    }
    m_Runtime.settle();
    // Three answers are waiting, but drain is called only when the empty queue gets its first
    // entry. A listener must therefore go on until deliverNext returns false, or it won't be asked
    // again.
    EXPECT_EQ(1, listener.drains) << "until the queue has been emptied";
    EXPECT_EQ(Strings{}, listener.take());
    // The result tells whether more is waiting, not whether something was delivered. Three answers
    // give true, true, false, and the third is delivered despite the false. On the empty queue the
    // result is false as well.
    EXPECT_TRUE(client->deliverNext(&listener));
    EXPECT_TRUE(client->deliverNext(&listener));
    EXPECT_FALSE(client->deliverNext(&listener));
    EXPECT_FALSE(client->deliverNext(&listener));
    EXPECT_EQ((Strings{"answered 1 ", "answered 2 ", "answered 1 "}), listener.take());

    // A long queue that grows again before it is empty is compacted on the way.
    std::vector<int> contexts(1000);
    Strings expected;
    // Each round adds 250 answers and delivers 200, so 50 more stay behind each time: 50, 100, 150
    // and finally 200 for the loop at the end.
    for (int round = 0; round < 4; ++round) {
        for (int call = 0; call < 250; ++call) {
            // Counts on across the rounds, from 0 to 999, so a lost, doubled or swapped answer
            // shows in the comparison.
            int& context = contexts[expected.size()];
            context = static_cast<int>(expected.size());
            expected.push_back("answered " + std::to_string(context) + " ");
            client->GetVersion(&context);
        }
        m_Runtime.settle();
        for (int call = 0; call < 200; ++call) {
            ASSERT_TRUE(client->deliverNext(&listener));
        }
    }
    while (client->deliverNext(&listener)) {
    }
    EXPECT_EQ(expected, listener.take());
    // One request for the first three answers and one for the thousand, since the queue never ran
    // empty between the rounds.
    EXPECT_EQ(2, listener.drains);
    client->release();
}

// The sanitizers see a client that is used after its end, or that never ends.
TEST_F(ClientTest, AnyCallbackMayReleaseTheObject) {
    for (const bool ownThread : {false, true}) {
        for (const std::string last :
             {"available", "answered 1 ", "refused 1", "released 1", "value A", "closed", "unavailable"}) {
            SCOPED_TRACE(last + (ownThread ? " on an own thread" : ""));
            // The previous row may have left the provider unavailable.
            m_Provider->setAvailable(true);
            auto* const client = createReady();
            Listener simple;
            OwnThread withThread;
            Listener& listener = ownThread ? withThread : simple;
            // Releases the client in the middle of its own callback. The chosen event must then be
            // the last one heard, although the steps below go on to cause others.
            listener.events.hook = [&](const std::string& event) {
                if (event == last) {
                    client->release();
                }
            };
            client->addListener(&listener);
            // In that row addListener has already led to the release, so the client must not be
            // touched any more.
            if (last != "available") {
                client->subscribeDBVersion();
                m_Provider->onCall = [&](comm::Call call) {
                    // Rows that wait for an event other than an answer or a refusal let the call
                    // be released, so they hear "released 1" on the way.
                    last == "answered 1 " ? call.answer() : last == "refused 1" ? call.refuse() : call.release();
                };
                client->GetVersion(&one);
                m_Runtime.settle();
                m_Provider->publish(dbVersion, Records::DBVersionStatus{"A"});
                m_Provider->endSubscriptions(dbVersion);
                m_Provider->setAvailable(false);
                m_Runtime.settle();
                // The loop relies on deliverNext returning false once a callback has released the
                // client, as another turn would use it after its end.
                while (ownThread && client->deliverNext(&listener)) {
                }
            }
            m_Runtime.settle();
            const auto heard = listener.take();
            ASSERT_FALSE(heard.empty());
            EXPECT_EQ(last, heard.back());
        }
    }
}

TEST_F(ClientTest, AReleasedObjectWaitsForItsCallsInSilence) {
    auto* const client = createReady();
    Listener listener;
    client->addListener(&listener);
    client->subscribeDBVersion();
    comm::Call pending;
    // Moves the call out of the handler to keep it open. Left in the parameter, it would end as
    // released when the handler returns.
    m_Provider->onCall = [&](comm::Call call) { pending = std::move(call); };
    client->GetVersion(&one);
    m_Runtime.settle();
    // The call is still open and the subscription still active. The answer, the value and the
    // change of availability that follow must not reach the listener.
    client->release();
    m_Provider->publish(dbVersion, Records::DBVersionStatus{"A"});
    pending.answer();
    m_Provider->setAvailable(false);
    m_Runtime.settle();
    EXPECT_EQ(Strings{"available"}, listener.take());
    // Nobody unsubscribed, so the sign-out comes from the release.
    EXPECT_EQ((Strings{"sign-in DBVersion", "sign-out DBVersion"}), m_Provider->events.take());
}

TEST_F(ClientTest, AnObjectOutlivesItsProviderAndItsAgents) {
    auto* const client = createReady();
    Listener listener;
    client->addListener(&listener);
    client->subscribeDBVersion();
    m_Runtime.settle();
    // Destroying the provider first closes the subscription and then withdraws the interface, and
    // the listener hears it in that order.
    m_Provider.reset();
    m_Runtime.settle();
    EXPECT_EQ((Strings{"available", "closed", "unavailable"}), listener.take());
    // From here on no agent runs. The client must still accept calls, subscriptions and listeners,
    // and just stays silent.
    m_Runtime.stop();
    client->GetVersion(&one);
    client->subscribeDBVersion();
    client->unsubscribeDBVersion();
    Listener late;
    client->addListener(&late);
    EXPECT_EQ(Strings{}, late.take());
    client->release();
    EXPECT_EQ(Strings{}, listener.take());
    m_Provider = std::make_shared<TestService>(m_Runtime.provider.agent);
}

TEST_F(ClientTest, TheFirstCallbackOnTheApplicationsThreadIsMarked) {
    auto* const client = createReady();
    Listener listener;
    bool isMarked = false;
    // Runs inside addListener, as the client already knows that the interface is available. No
    // settle is needed before the check.
    listener.events.hook = [&](const std::string&) { isMarked = iface::adaptor::fcallcpp::CallbackScope::isActive(); };
    client->addListener(&listener);
    EXPECT_TRUE(isMarked);
    EXPECT_FALSE(iface::adaptor::fcallcpp::CallbackScope::isActive());
    client->release();
}

}  // namespace

// An application's implementation of VicsOnHorizon, called through its facade. The caller is a client object, which the
// first test file covers.

#include "Runtime.h"

#include <qo/iface/adaptor/fcallcpp/com/corvane/navigation/VicsOnHorizonClient.h>
#include <qo/iface/adaptor/fcallcpp/com/corvane/navigation/VicsOnHorizonFacade.h>

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

namespace {

using namespace qo;
using Sdk = sdk::com::corvane::navigation::VicsOnHorizon;
using Error = Sdk::ClientRegisterErr;

int one = 1;  // a call's context

// Plays the application's part. It records what the facade asks of it, and the tests answer and
// publish through the listener that the facade handed over. Operations with an empty body leave
// their call open.
class Implementation final : public Sdk {
public:
    // By default a call gets no outcome. A test that wants one has to use the context, inside the
    // function or later.
    std::function<void(void* context)> onClientRegister = [](void*) {};
    // If false, addListener reports nothing, and the test announces the implementation itself.
    bool isReady = true;
    Events events;
    // Set by addListener and not cleared by removeListener, so that tests can report through it
    // even after the implementation was detached. Atomic, because operations and tests may use it
    // on different threads.
    std::atomic<IListener*> library{nullptr};

    void ClientRegister(void* context) override { onClientRegister(context); }
    void ClientUnregister(std::uint32_t, void*) override {}
    void SetUpdateScope(std::uint32_t clientId, std::vector<std::uint64_t> addTiles,
                        std::vector<std::uint64_t> removeTiles, void* context) override {
        events.add("scope " + std::to_string(clientId) + " +" + std::to_string(addTiles.size()) + " -" +
                   std::to_string(removeTiles.size()));
        library.load()->onSetUpdateScopeAnswered(context);
    }
    void GetLinkTraffic(std::vector<std::uint64_t>, void*) override {}
    void GetTrafficInformation(std::uint32_t, void*) override {}

    void subscribeTrafficUpdate() override { events.add("subscribe traffic"); }
    void unsubscribeTrafficUpdate() override { events.add("unsubscribe traffic"); }
    void subscribeErrorInformation() override {
        events.add("subscribe errors");
        // Calls back into the facade before the subscription has returned, so the facade must not
        // lose a value that comes this early.
        library.load()->onErrorInformationChanged(7);  // at once, as the caller's first value
    }
    void unsubscribeErrorInformation() override { events.add("unsubscribe errors"); }

    bool addListener(IListener* listener) override {
        events.add("add");
        // Stored before the report below, which may lead to calls that already need it.
        library = listener;
        if (isReady) {
            listener->onAvailable(this);
        }
        return true;
    }
    bool removeListener(IListener*) override {
        events.add("remove");
        return true;
    }
};

// Records what arrives at the client's end, after the way through the facade.
class Listener final : public Sdk::IListener {
public:
    Events events;

    Strings take() { return events.take(); }

private:
    void onAvailable(Sdk*) override { events.add("available"); }
    void onUnavailable(Sdk*) override { events.add("unavailable"); }
    void onClientRegisterAnswered(void* context, std::uint32_t clientId) override {
        // Reads the context, so a ClientRegister call that gets answered needs a pointer to an int
        // that still exists. The other callbacks ignore the context, and null will do for them.
        events.add("answered " + std::to_string(*static_cast<int*>(context)) + " " + std::to_string(clientId));
    }
    void onClientRegisterRefused(void*, Error error) override {
        // The error appears as its number. ServerLimitReached gives "refused 1".
        events.add("refused " + std::to_string(static_cast<int>(error)));
    }
    void onClientRegisterReleased(void*) override { events.add("released"); }
    void onSetUpdateScopeAnswered(void*) override { events.add("scope set"); }
    void onTrafficUpdateChanged(std::uint32_t clientId, const std::vector<Sdk::TileChangeInfo>& changes) override {
        events.add("traffic " + std::to_string(clientId) + " " + std::to_string(changes.size()));
    }
    void onTrafficUpdateClosed() override { events.add("traffic closed"); }
    void onErrorInformationChanged(std::uint16_t flag) override { events.add("error " + std::to_string(flag)); }
    void onErrorInformationClosed() override { events.add("errors closed"); }
};

class FacadeTest : public testing::Test {
protected:
    // Members are destroyed only after this body, so the listener still exists while the client is
    // released and the runtime stops.
    ~FacadeTest() override {
        m_Client->release();
        m_Runtime.stop();
    }

    Sdk* createClient(Listener& listener) {
        auto* const client = iface::adaptor::fcallcpp::com::corvane::navigation::createVicsOnHorizonClient(
            m_Facade->proxy(), m_Runtime.application);
        client->addListener(&listener);
        return client;
    }
    // Attaches the implementation and waits until the client knows. Both lists of events must be
    // empty beforehand and nobody may be attached, or the expectations fail. Both lists are empty
    // again afterwards.
    void attach() {
        EXPECT_TRUE(m_Facade->setListener(&m_Implementation));
        m_Runtime.settle();
        EXPECT_EQ(Strings{"add"}, m_Implementation.events.take());
        EXPECT_EQ(Strings{"available"}, m_Listener.take());
    }

    Runtime m_Runtime;
    // Declared before the facade and therefore destroyed after it. A facade that ends with an
    // implementation attached still calls its removeListener.
    Implementation m_Implementation;
    std::shared_ptr<iface::adaptor::fcallcpp::ImplementationFacade<Sdk>> m_Facade =
        iface::adaptor::fcallcpp::com::corvane::navigation::createVicsOnHorizonFacade(m_Runtime.provider);
    Listener m_Listener;
    // Must stay the last member, since its initializer uses the runtime, the facade and the
    // listener above.
    Sdk* m_Client = createClient(m_Listener);
};

TEST_F(FacadeTest, IsOpenOnceItsOneImplementationSaysSo) {
    m_Implementation.isReady = false;
    // Detaching is allowed although nobody is attached.
    EXPECT_TRUE(m_Facade->setListener(nullptr));
    EXPECT_TRUE(m_Facade->setListener(&m_Implementation));
    // The place is taken, so even the same implementation is rejected until it has been detached.
    EXPECT_FALSE(m_Facade->setListener(&m_Implementation));
    Implementation other;
    EXPECT_FALSE(m_Facade->setListener(&other));
    m_Runtime.settle();
    // Being attached isn't enough. The client hears nothing until the implementation reports
    // itself available.
    EXPECT_EQ(Strings{}, m_Listener.take());

    m_Implementation.library.load()->onAvailable(&m_Implementation);
    // The implementation records the call as "scope 3 +2 -1": the client's number, two tiles to
    // add and one to remove.
    m_Client->SetUpdateScope(3, {1, 2}, {9}, nullptr);
    m_Runtime.settle();
    EXPECT_EQ((Strings{"available", "scope set"}), m_Listener.take());

    EXPECT_TRUE(m_Facade->setListener(nullptr));
    EXPECT_EQ((Strings{"add", "scope 3 +2 -1", "remove"}), m_Implementation.events.take());
    EXPECT_TRUE(m_Facade->setListener(&other));
    EXPECT_EQ(Strings{"add"}, other.events.take());
    // The second implementation is a local variable and ends before the facade, so it has to be
    // detached here.
    m_Facade->setListener(nullptr);
}

TEST_F(FacadeTest, AnswersAreGoodWheneverTheyCome) {
    attach();
    // Fetched once for the whole table. The last row uses it even after the implementation was
    // detached.
    Sdk::IListener& library = *m_Implementation.library;
    void* kept = nullptr;
    const struct {
        const char* when;
        std::function<void(void* context)> implementation;
        std::function<void()> afterwards;
        Strings expected;
    } table[] = {
        {"inside the call",
         [&](void* context) { library.onClientRegisterAnswered(context, 5); },
         [] {},
         {"answered 1 5"}},
        {"refused with the interface's own error",
         [&](void* context) { library.onClientRegisterRefused(context, Error::ServerLimitReached); },
         [] {},
         {"refused 1"}},
        {"released", [&](void* context) { library.onClientRegisterReleased(context); }, [] {}, {"released"}},
        {"twice",
         [&](void* context) {
             // The first outcome counts. The refusal that follows for the same context has no
             // effect.
             library.onClientRegisterAnswered(context, 6);
             library.onClientRegisterRefused(context, Error::ServerLimitReached);
         },
         [] {},
         {"answered 1 6"}},
        {"after an answer as if to another operation",
         [&](void* context) {
             // These two outcomes belong to other operations than the one that was called. They
             // are ignored and leave the call open, so the proper answer still arrives.
             library.onGetLinkTrafficAnswered(context, {{}, {}});
             library.onSetUpdateScopeReleased(context);
             library.onClientRegisterAnswered(context, 9);
         },
         [] {},
         {"answered 1 9"}},
        {"later, on a thread of its own",
         [&](void* context) { kept = context; },
         [&] { std::thread([&] { library.onClientRegisterAnswered(kept, 7); }).join(); },
         {"answered 1 7"}},
        {"after it was detached",
         [&](void* context) { kept = context; },
         [&] {
             // Closes the facade, so this has to be the last row: a further call would find no
             // implementation. The answer arrives after "unavailable", as the call had been
             // accepted before.
             m_Facade->setListener(nullptr);
             library.onClientRegisterAnswered(kept, 8);
         },
         {"unavailable", "answered 1 8"}},
    };
    for (const auto& row : table) {
        SCOPED_TRACE(row.when);
        m_Implementation.onClientRegister = row.implementation;
        m_Client->ClientRegister(&one);
        // The call must have reached the implementation before the next step, which may use the
        // context kept there.
        m_Runtime.settle();
        row.afterwards();
        m_Runtime.settle();
        EXPECT_EQ(row.expected, m_Listener.take());
    }
}

// The two rounds collect one context from each of two facades, and the implementation then answers
// both through the listener of the second.
TEST_F(FacadeTest, AContextOfAnEarlierFacadeAnswersNothing) {
    std::vector<void*> contexts;
    m_Implementation.onClientRegister = [&](void* context) { contexts.push_back(context); };
    for (int start = 0; start < 2; ++start) {
        m_Client->release();
        // The new facade exists before the assignment destroys the old one. Only then is the
        // implementation detached, which lets the new facade take it below.
        m_Facade = iface::adaptor::fcallcpp::com::corvane::navigation::createVicsOnHorizonFacade(m_Runtime.provider);
        m_Facade->setListener(&m_Implementation);
        m_Client = createClient(m_Listener);
        m_Client->ClientRegister(&one);
        m_Runtime.settle();
    }
    ASSERT_EQ(2U, contexts.size());
    // Drops what the rounds left behind, so that just the answers are compared.
    m_Listener.take();
    // This context comes from the first facade, which is gone. The second one must recognize that
    // and ignore the answer instead of giving it to its own open call.
    m_Implementation.library.load()->onClientRegisterAnswered(contexts[0], 5);
    m_Implementation.library.load()->onClientRegisterAnswered(contexts[1], 6);
    m_Runtime.settle();
    EXPECT_EQ(Strings{"answered 1 6"}, m_Listener.take());
}

TEST_F(FacadeTest, AnImplementationThatWasTakenBackCannotOpenIt) {
    attach();
    m_Facade->setListener(nullptr);
    // The report comes through the listener from the earlier attachment. It is ignored, so no
    // "available" follows the "unavailable".
    m_Implementation.library.load()->onAvailable(&m_Implementation);
    m_Runtime.settle();
    EXPECT_EQ(Strings{"unavailable"}, m_Listener.take());
}

TEST_F(FacadeTest, ACallThatIsNeverAnsweredEndsWithTheFacade) {
    attach();
    m_Client->ClientRegister(&one);
    m_Client->subscribeTrafficUpdate();
    m_Runtime.settle();
    // The end of the facade gives the open call its outcome, so the client's caller isn't left
    // waiting. The implementation is removed first and told to unsubscribe afterwards.
    m_Facade.reset();
    m_Runtime.settle();
    EXPECT_EQ((Strings{"traffic closed", "unavailable", "released"}), m_Listener.take());
    EXPECT_EQ((Strings{"subscribe traffic", "remove", "unsubscribe traffic"}), m_Implementation.events.take());
}

TEST_F(FacadeTest, TheImplementationIsSubscribedWhileAnybodyIs) {
    attach();
    Listener otherListener;
    auto* const other = createClient(otherListener);
    m_Runtime.settle();
    m_Client->subscribeTrafficUpdate();
    // The implementation sees a single subscription for both clients.
    other->subscribeTrafficUpdate();
    m_Runtime.settle();
    m_Implementation.library.load()->onTrafficUpdateChanged(4, {{}, {}});
    // The other client is still subscribed, so the implementation isn't told. The next value
    // reaches only that client.
    m_Client->unsubscribeTrafficUpdate();
    m_Runtime.settle();
    m_Implementation.library.load()->onTrafficUpdateChanged(5, {});
    m_Implementation.library.load()->onTrafficUpdateClosed();  // changes nothing
    m_Runtime.settle();
    // The last subscriber leaves without unsubscribing. Its release is what ends the subscription
    // at the implementation.
    other->release();
    m_Runtime.settle();
    EXPECT_EQ((Strings{"available", "traffic 4 2", "traffic 5 0"}), otherListener.take());
    EXPECT_EQ((Strings{"subscribe traffic", "unsubscribe traffic"}), m_Implementation.events.take());

    // Drops what the first client heard in the first half.
    m_Listener.take();
    m_Client->subscribeErrorInformation();
    m_Runtime.settle();
    EXPECT_EQ(Strings{"error 7"}, m_Listener.take()) << "published from inside the subscription";
}

TEST_F(FacadeTest, SubscriptionsEndOnceWhenTheImplementationGoes) {
    const struct {
        const char* how;
        std::function<void()> end;
        Strings implementation;
    } table[] = {
        {"unavailable",
         [&] { m_Implementation.library.load()->onUnavailable(&m_Implementation); },
         {"unsubscribe traffic", "unsubscribe errors"}},
        {"detached", [&] { m_Facade->setListener(nullptr); }, {"remove", "unsubscribe traffic", "unsubscribe errors"}},
    };
    for (const auto& row : table) {
        SCOPED_TRACE(row.how);
        // After the first row the implementation is unavailable but still attached, and attach
        // would be rejected. In the first row this does nothing.
        m_Facade->setListener(nullptr);
        // Drops the "remove" that detaching may have caused, because attach expects just "add".
        m_Implementation.events.take();
        attach();
        m_Client->subscribeTrafficUpdate();
        m_Client->subscribeErrorInformation();
        m_Runtime.settle();
        m_Implementation.events.take();
        m_Listener.take();
        row.end();
        // Compared before anything settles: the implementation must be unsubscribed by the time
        // the ending call returns.
        EXPECT_EQ(row.implementation, m_Implementation.events.take());
        m_Runtime.settle();
        // The subscription was closed already, so this must not reach the implementation a second
        // time.
        m_Client->unsubscribeTrafficUpdate();
        m_Runtime.settle();
        // The client hears that both subscriptions closed before it hears that the interface is
        // gone.
        EXPECT_EQ((Strings{"traffic closed", "errors closed", "unavailable"}), m_Listener.take());
        EXPECT_EQ(Strings{}, m_Implementation.events.take());
    }
}

TEST_F(FacadeTest, AnImplementationThatReturnsWhileItsEndIsHandledGetsItsSubscribersBack) {
    attach();
    m_Client->subscribeTrafficUpdate();
    m_Runtime.settle();
    // The facade unsubscribes while it handles onUnavailable, so this onAvailable arrives nested
    // in that call. The client must still hear the end first and the return after it.
    m_Implementation.events.hook = [&](const std::string& event) {
        if (event == "unsubscribe traffic") {
            m_Implementation.library.load()->onAvailable(&m_Implementation);
        }
    };
    m_Implementation.library.load()->onUnavailable(&m_Implementation);
    m_Runtime.settle();
    EXPECT_EQ((Strings{"traffic closed", "unavailable", "available"}), m_Listener.take());
}

TEST_F(FacadeTest, AnImplementationMayLeaveFromInsideAnOperation) {
    attach();
    m_Client->subscribeTrafficUpdate();
    m_Implementation.onClientRegister = [&](void* context) {
        // The facade closes while one of its operations is running. The context stays valid, and
        // the answer on the next line still reaches the client, after "unavailable".
        m_Implementation.library.load()->onUnavailable(&m_Implementation);
        m_Implementation.library.load()->onClientRegisterAnswered(context, 1);
    };
    m_Client->ClientRegister(&one);
    m_Runtime.settle();
    EXPECT_EQ((Strings{"traffic closed", "unavailable", "answered 1 1"}), m_Listener.take());
    EXPECT_EQ((Strings{"subscribe traffic", "unsubscribe traffic"}), m_Implementation.events.take());
}

// An implementation that reports ready without being attached makes calls reach a facade that has nobody to ask.
TEST_F(FacadeTest, WithNobodyBehindItCallsAreReleasedAndSubscriptionsClosed) {
    attach();
    // The job keeps the provider's agent busy. The client still takes the interface for available
    // when it makes the call and subscribes, so both are sent. By the time the agent handles them,
    // the implementation is gone.
    m_Runtime.provider.agent.post([&] {  // both wait behind this job
        m_Client->ClientRegister(&one);
        m_Client->subscribeTrafficUpdate();
        m_Facade->setListener(nullptr);
    });
    m_Runtime.settle();
    // The first round ends the job, and this one leaves time for what was queued behind it and for
    // the outcomes.
    m_Runtime.settle();
    EXPECT_EQ((Strings{"unavailable", "released", "traffic closed"}), m_Listener.take());
}

// The subscription races with an implementation that leaves and returns at once. It may be
// accepted, refused or closed, but the client must never believe in a subscription that the facade
// no longer has.
TEST_F(FacadeTest, NoSubscriptionIsForgottenWhileTheImplementationComesAndGoes) {
    attach();
    Sdk::IListener& library = *m_Implementation.library;
    for (int round = 0; round < 300; ++round) {
        std::thread implementation([&] {
            library.onUnavailable(&m_Implementation);
            library.onAvailable(&m_Implementation);
        });
        m_Client->subscribeTrafficUpdate();
        implementation.join();
        m_Runtime.settle();
        m_Client->subscribeTrafficUpdate();  // nothing, unless the first one was refused or closed
        m_Runtime.settle();
        // Which events came so far depends on the race, so they are dropped. What counts is that
        // the next value arrives, and arrives once.
        m_Listener.take();
        library.onTrafficUpdateChanged(1, {});
        m_Runtime.settle();
        ASSERT_EQ(Strings{"traffic 1 0"}, m_Listener.take());
        // Lets the next round start without a subscription.
        m_Client->unsubscribeTrafficUpdate();
    }
}

}  // namespace

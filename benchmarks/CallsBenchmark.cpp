// Calls and values between agents, and how much memory they ask for.

#include <qo/comm/Call.h>
#include <qo/comm/DynamicProxy.h>
#include <qo/comm/IService.h>
#include <qo/comm/Subscription.h>
#include <qo/core/Agents.h>
#include <qo/core/ResourcesBinder.h>

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

namespace {
// Runs two benchmarks, one for a call with its answer and one for a value going out to
// subscribers, and works out how many blocks of memory a round asks for. The replaced operator new
// and the memory model both feed one global counter, which moves only while isCounting is set. A
// World puts the provider and the clients on two agents. The benchmark's thread starts a round,
// then spins on an Arrivals until the callbacks have reported. Timing comes first with counting
// off, then allocationsOf repeats the same work with counting on.
std::atomic<bool> isCounting{false};
std::atomic<int> allocations{0};

void countAllocation() {
    if (isCounting.load(std::memory_order_relaxed)) {
        // The flag and the counter are global, so blocks that the agents' threads ask for count
        // too, not just those of the benchmark's thread.
        ++allocations;
    }
}
}  // namespace

// Not inlined: the compiler would miss their pairing.
[[gnu::noinline]] void* operator new(std::size_t size) {
    // The default array and nothrow forms of new end up here, so their blocks are counted as well.
    countAllocation();
    if (void* const block = std::malloc(size)) {
        return block;
    }
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
    std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, std::size_t /*size*/) noexcept {
    std::free(block);
}

namespace {

using namespace qo;

/// Counts the blocks that come from the default model, which doesn't use operator new.
class CountingModel final : public core::memory::Model {
    void* allocate(std::size_t size, std::size_t alignment) noexcept override {
        countAllocation();
        return core::memory::defaultModel().allocate(size, alignment);
    }
    void deallocate(void* block) noexcept override { core::memory::defaultModel().deallocate(block); }
} model;

struct Question {
    int number;
};
struct Answer {
    int number;
};
struct Places {
    // Despite the braces this is 100 copies of one text, since 100 can't become a string. Each
    // text has 41 characters, too many for the string object itself, so a value takes at least 101
    // blocks: one for the vector and one per text.
    std::vector<std::string> names{100, "a name that is too long to be kept inside"};
};

constexpr comm::OperationType ask{"Ask", &comm::recordType<Question>, &comm::recordType<Answer>, nullptr};
constexpr comm::AttributeType places{"Places", &comm::recordType<Places>};

/// Counts what arrives, and lets the benchmark's thread wait for it without falling asleep.
class Arrivals {
public:
    // The release pairs with the acquire in await: what the arriving thread wrote before add() is
    // visible once await() returns.
    void add() { m_Count.fetch_add(1, std::memory_order_release); }
    void await(int count) {
        while (m_Count.load(std::memory_order_acquire) < count) {
        }
        // Starts the next round at zero and drops anything beyond count, so a round must await
        // exactly as many arrivals as it causes.
        m_Count = 0;
    }

private:
    std::atomic<int> m_Count{0};
};

class Provider final : public comm::IService {
public:
    explicit Provider(const core::Agent& agent) : m_Master(agent) {}

    comm::DynamicProxy proxy(const std::shared_ptr<Provider>& self) {
        m_Master.setAvailable(true);
        return m_Master.proxyTo(self);
    }
    // Makes a new value for each round, through the counting model, so its blocks are part of what
    // fanOut counts.
    void publish() { m_Registrations.deliver(comm::Value::make(&model, places)); }
    Arrivals& signIns() { return m_SignIns; }

private:
    void call(comm::Call call) override {
        // The result must be filled in before answer() ends the call. A question of 1 gets 2.
        call.result<Answer>().number = call.argument<Question>().number + 1;
        call.answer();
    }
    void signIn(comm::Registration registration) override {
        m_Registrations.add(std::move(registration));
        // Comes after the registration is stored: whoever has awaited the sign-ins may then use
        // m_Registrations from another thread.
        m_SignIns.add();
    }
    void signOut(const comm::SubscriptionLink& link) override { m_Registrations.remove(link); }

    comm::ProxyMaster m_Master;
    comm::Registrations m_Registrations;  // used by the agent, and by the benchmark while the agent has nothing to do
    Arrivals m_SignIns;
};

class Client final : public comm::ICaller, public comm::ISubscriber {
public:
    Client(core::Agent agent, Arrivals& arrivals) : m_Resources(&model, std::move(agent)), m_Arrivals(arrivals) {}

private:
    const core::ResourcesBinder& resources() const override { return m_Resources; }
    void callEnded(core::RefCountedPtr<const comm::PendingCall> /*call*/) override { m_Arrivals.add(); }
    void valueArrived(const comm::SubscriptionLink& /*link*/,
                      const core::RefCountedPtr<const comm::Value>& /*value*/) override {
        m_Arrivals.add();
    }
    void subscriptionEnded(const comm::SubscriptionLink& /*link*/) override {}

    const core::ResourcesBinder m_Resources;
    Arrivals& m_Arrivals;
};

/// A provider and its clients, each side on an agent of its own.
struct World {
    // The body runs after all members are made, so the provider and its proxy exist before the
    // agents start.
    World() {
        agents.start();
        agents.openStartGate();
    }

    // Must stay the first member: the agents, the provider and the proxy below are each made from
    // a member above them.
    core::Agents agents;
    const core::Agent serving = agents.getOrCreate("Serving");
    const core::Agent calling = agents.getOrCreate("Calling");
    const std::shared_ptr<Provider> provider = std::make_shared<Provider>(serving);
    const comm::DynamicProxy proxy = provider->proxy(provider);
    Arrivals arrivals;
};

template <class Work>
double allocationsOf(Work work) {
    constexpr int repetitions = 100;
    work();  // what is made once and kept doesn't count
    allocations = 0;
    isCounting = true;
    for (int repetition = 0; repetition < repetitions; ++repetition) {
        work();
    }
    isCounting = false;
    // 700 blocks in 100 rounds give 7.0; the cast keeps the fraction.
    return static_cast<double>(allocations) / repetitions;
}

/// From the call until its outcome has arrived.
void callAndAnswer(benchmark::State& state) {
    World world;
    const auto client = std::make_shared<Client>(world.calling, world.arrivals);
    const auto call = [&] {
        comm::PendingCall::send<Question>(world.proxy, ask, client, nullptr, 1);
        world.arrivals.await(1);
    };
    for (auto _ : state) {
        call();
    }
    state.counters["allocations"] = allocationsOf(call);
}
// Real time, because the work is done on the agents' threads and not on the one that is measured.
BENCHMARK(callAndAnswer)->UseRealTime();

/// From the making of a value of 100 texts until every subscriber has it.
void fanOut(benchmark::State& state) {
    const int count = static_cast<int>(state.range(0));
    World world;
    std::vector<std::shared_ptr<Client>> clients;
    std::vector<comm::Subscription> subscriptions;
    for (int index = 0; index < count; ++index) {
        clients.push_back(std::make_shared<Client>(world.calling, world.arrivals));
        subscriptions.push_back(
            comm::Subscription::signIn(world.proxy, places, clients.back(), {&model, world.calling}));
    }
    // Without this wait, publish could miss subscribers and touch the registrations while the
    // agent is still adding to them.
    world.provider->signIns().await(count);
    const auto publish = [&] {
        world.provider->publish();
        world.arrivals.await(count);
    };
    for (auto _ : state) {
        publish();
    }
    const double forTheValue = allocationsOf([] { comm::Value::make(&model, places); });
    // Takes off what the value itself needs and shares out the rest: with 10 subscribers, 135
    // blocks in a round and 105 for the value give 3.
    state.counters["allocations_per_subscriber"] = (allocationsOf(publish) - forTheValue) / count;
}
BENCHMARK(fanOut)->Arg(1)->Arg(10)->Arg(100)->UseRealTime();

}  // namespace

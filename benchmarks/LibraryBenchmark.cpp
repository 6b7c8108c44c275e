// What the library costs an application, against the least that the same messages can cost (see Lean.h). Both sides
// take turns within each benchmark, so that a busy machine slows both: compare within a line.

#include "Lean.h"

#include <qo/sdk/com/corvane/framework/Cluster.h>
#include <qo/sdk/com/corvane/framework/WrapperCanControl.h>
#include <qo/sdk/com/corvane/navigation/Lifecycle.h>
#include <qo/sdk/createDuvodarUD.h>

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using Microseconds = std::chrono::duration<double, std::micro>;
using qo::sdk::com::corvane::navigation::Lifecycle;
namespace CommonTypes = qo::sdk::com::corvane::navigation::CommonTypes;
namespace ConfigurationInfos = qo::sdk::com::corvane::navigation::ConfigurationInfos;

double median(std::vector<double>& values) {
    const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

/// The calls of one thread. Keeps a number of them in flight: each answer sends the next call.
class Traffic {
public:
    /// The callable makes one call, with this object as its context.
    explicit Traffic(std::function<void(void*)> call) : m_Call(std::move(call)) {}

    /// Returns after the last answer.
    void run(int calls, int inFlight) {
        m_Done = {};
        auto done = m_Done.get_future();
        m_ToAnswer = calls;
        m_ToSend = calls - inFlight;
        for (int call = 0; call < inFlight; ++call) {
            m_Call(this);
        }
        done.wait();
    }

    static void answered(void* context) {
        auto& traffic = *static_cast<Traffic*>(context);
        if (traffic.m_ToSend-- > 0) {
            traffic.m_Call(context);
        }
        if (--traffic.m_ToAnswer == 0) {
            auto done = std::move(traffic.m_Done);
            done.set_value();
        }
    }

private:
    const std::function<void(void*)> m_Call;
    std::promise<void> m_Done;
    std::atomic<int> m_ToSend{0};
    std::atomic<int> m_ToAnswer{0};
};

lean::Server& server() {
    static lean::Server one;
    return one;
}

/// The library with all its interfaces, connected to the server. A process has one.
qo::sdk::DuvodarUDImpl& sdk() {
    static auto* const one = [] {
        auto* const made = qo_sdk_createDuvodarUDClient();
        made->addArguments({"--bl_client.deploy=" BENCHMARK_DEPLOY_SCRIPT, "--interface.json_port=0",
                            "--interface.json_remotes=" + server().url()});
        if (made->start() != 0) {
            std::abort();
        }
        return made;
    }();
    return *one;
}

/// An application's Lifecycle object with its listener.
class Listener final : public Lifecycle::IListener {
public:
    explicit Listener(std::function<void(void*)> heard) : m_Heard(std::move(heard)), m_Lifecycle(sdk().getLifecycle()) {
        m_Lifecycle->addListener(this);
        m_Available.get_future().wait();
    }
    ~Listener() { m_Lifecycle->release(); }

    Lifecycle& lifecycle() { return *m_Lifecycle; }

private:
    void onAvailable(Lifecycle*) override { m_Available.set_value(); }
    void onGetVersionAnswered(void* context, const CommonTypes::Version& version) override {
        benchmark::DoNotOptimize(version.MajorNum);
        m_Heard(context);
    }
    void onConfigItemsChanged(const std::string&, const ConfigurationInfos::ConfigItemsGetResult& items) override {
        benchmark::DoNotOptimize(items.configItems.size());
        m_Heard(nullptr);
    }

    const std::function<void(void*)> m_Heard;
    std::promise<void> m_Available;
    Lifecycle* const m_Lifecycle;
};

/// What this process holds.
struct Usage {
    double megabytes;
    double threads;
    double heapBytes;

    static Usage now() {
        const auto tell = [](const std::string& key) {
            std::ifstream file("/proc/self/status");
            double value = 0;
            for (std::string word; file >> word && word != key;) {
            }
            file >> value;
            return value;
        };
        return {tell("VmRSS:") / 1024, tell("Threads:"), static_cast<double>(mallinfo2().uordblks)};
    }
};

/// What a started client with five interfaces takes, and what calls leave behind. The first to run.
void footprint(benchmark::State& state) {
    server();
    const Usage before = Usage::now();
    for (auto _ : state) {
        Listener listener(Traffic::answered);
        auto* const cluster = sdk().getCluster();
        auto* const can = sdk().getWrapperCanControl();
        const Usage started = Usage::now();
        state.counters["megabytes"] = started.megabytes - before.megabytes;
        state.counters["threads"] = started.threads - before.threads;

        Traffic traffic([&](void* context) { listener.lifecycle().GetVersion(context); });
        traffic.run(10'000, 10);  // queues and buffers get their usual size
        std::vector<double> left;
        for (int round = 0; round < 9; ++round) {
            const Usage atFirst = Usage::now();
            traffic.run(10'000, 10);
            left.push_back(Usage::now().heapBytes - atFirst.heapBytes);
        }
        state.counters["bytes_left_of_10000_calls"] = median(left);
        cluster->release();
        can->release();
    }
}
BENCHMARK(footprint)->Iterations(1)->Repetitions(1);

/// How calls are made: each thread runs bursts, one after the other, and waits for the last answer of each. Within a
/// burst, each answer sends the next call from its callback.
struct Load {
    int threads;
    int callsInBurst;
    int inFlight;
};

/// What a call took on one side of the comparison, in each turn.
class Side {
public:
    explicit Side(std::function<void(void*)> call) : m_Call(std::move(call)) {}

    void takeTurn(const Load& load) {
        const int bursts = 4000 / load.callsInBurst;
        const double calls = bursts * load.callsInBurst * load.threads;
        std::vector<std::thread> threads;
        const auto cpuBefore = cpuTime();
        const auto start = Clock::now();
        for (int thread = 0; thread < load.threads; ++thread) {
            threads.emplace_back([&] {
                Traffic traffic(m_Call);
                for (int burst = 0; burst < bursts; ++burst) {
                    traffic.run(load.callsInBurst, load.inFlight);
                }
            });
        }
        for (auto& thread : threads) {
            thread.join();
        }
        times.push_back(Microseconds(Clock::now() - start).count() / calls);
        cpuTimes.push_back((cpuTime() - cpuBefore).count() / calls);
    }

    std::vector<double> times;
    std::vector<double> cpuTimes;

private:
    /// Of all threads but the server's.
    static Microseconds cpuTime() {
        return std::chrono::duration<double>(static_cast<double>(std::clock()) / CLOCKS_PER_SEC) - server().cpuTime();
    }

    const std::function<void(void*)> m_Call;
};

/// GetVersion from both sides in turn: the median time of a call, and its CPU time.
void getVersion(benchmark::State& state, Load load) {
    lean::Client client(server().url(),
                        [](void* context, const lean::Client::Version&) { Traffic::answered(context); });
    Listener listener(Traffic::answered);
    Side lean([&](void* context) { client.getVersion(context); });
    Side library([&](void* context) { listener.lifecycle().GetVersion(context); });
    for (auto _ : state) {
        lean.takeTurn(load);
        library.takeTurn(load);
    }
    state.counters["lean_us"] = median(lean.times);
    state.counters["library_us"] = median(library.times);
    state.counters["ratio"] = median(library.times) / median(lean.times);
    state.counters["cpu_lean_us"] = median(lean.cpuTimes);
    state.counters["cpu_library_us"] = median(library.cpuTimes);
}
BENCHMARK_CAPTURE(getVersion, one from the callback of the other, Load{1, 1000, 1})->UseRealTime()->MinTime(3);
BENCHMARK_CAPTURE(getVersion, by a thread that waits, Load{1, 1, 1})->UseRealTime()->MinTime(3);
BENCHMARK_CAPTURE(getVersion, 64 in flight, Load{1, 4000, 64})->UseRealTime()->MinTime(2);
BENCHMARK_CAPTURE(getVersion, 4 threads with 64 in flight each, Load{4, 64, 64})->UseRealTime()->MinTime(2);

/// A value as large as 100 places: a message of some 90 KB.
std::string largeSignal() {
    constexpr const char* members[] = {"index",       "entryType",   "locationSource", "elementName",
                                       "description", "distance",    "distanceMeter",  "direction",
                                       "latitude",    "longitude",   "childrenSize",   "imageBlobLength",
                                       "iconPath",    "routeStatus", "phoneNumber"};
    std::string items;
    for (int place = 0; place < 100; ++place) {
        for (const char* const member : members) {
            items += items.empty() ? "" : ",";
            items += std::string("{\"key\":\"") + member + "\",\"Value\":\"a value of usual length\"}";
        }
    }
    return R"({"type":"signal","component":"DuvodarUD","signal":"com.corvane.navigation.Lifecycle.ConfigItems",)"
           R"("args":{"configItemGroupName":"places","configItemsGetResult":{"resultCode":"SUCCESS","configItems":[)" +
           items + "]}}}";
}

/// From the business logic until each of the subscribed objects has heard the value.
void signal(benchmark::State& state) {
    const int count = static_cast<int>(state.range(0));
    const std::string text = largeSignal();
    std::promise<void> done;
    std::atomic<int> toHear{0};
    const auto hear = [&](int times, const std::function<void()>& cause) {
        done = {};
        toHear = times;
        cause();
        done.get_future().wait();
    };
    std::vector<std::unique_ptr<Listener>> listeners;
    for (int index = 0; index < count; ++index) {
        listeners.push_back(std::make_unique<Listener>([&](void*) {
            if (--toHear == 0) {
                done.set_value();
            }
        }));
        listeners.back()->lifecycle().subscribeConfigItems();
    }
    hear(1, [&] { listeners.back()->lifecycle().GetVersion(nullptr); });  // by then all subscriptions have arrived
    for (auto _ : state) {
        hear(count, [&] { server().publish(text); });
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(signal)->Arg(1)->Arg(20)->UseRealTime();

}  // namespace

int main(int count, char** arguments) {
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
    sdk().stop();
}

// Handing work to another thread: an agent against a boost::asio::io_context, both with one thread.

#include <qo/base/log/Settings.h>
#include <qo/core/Agents.h>

#include <benchmark/benchmark.h>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>

#include <atomic>
#include <chrono>
#include <thread>
#include <utility>

namespace {

// The agents' log would get between the figures.
[[maybe_unused]] const bool isQuiet = (qo::base::log::setOutputFlags(0), true);

class AgentThread {
public:
    AgentThread() {
        m_Agents.start();
        m_Agents.openStartGate();
    }

    template <class Work>
    void post(Work&& work) {
        m_Agent.post(std::forward<Work>(work));
    }

private:
    qo::core::Agents m_Agents;
    qo::core::Agent m_Agent = m_Agents.getOrCreate("Worker");
};

class AsioThread {
public:
    ~AsioThread() {
        m_Work.reset();
        m_Thread.join();
    }

    template <class Work>
    void post(Work&& work) {
        boost::asio::post(m_Context, std::forward<Work>(work));
    }

private:
    boost::asio::io_context m_Context{1};
    boost::asio::executor_work_guard<boost::asio::io_context::executor_type> m_Work = make_work_guard(m_Context);
    std::thread m_Thread{[this] { m_Context.run(); }};
};

/// From the post until the job has run, on a thread that was asleep.
template <class Thread>
void postToIdle(benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    Thread thread;
    std::atomic<bool> done{false};
    for (auto _ : state) {
        std::this_thread::sleep_for(std::chrono::microseconds(100));  // lets the other thread fall asleep
        const Clock::time_point start = Clock::now();
        thread.post([&done] { done = true; });
        while (!done) {
        }
        state.SetIterationTime(std::chrono::duration<double>(Clock::now() - start).count());
        done = false;
    }
}
BENCHMARK_TEMPLATE(postToIdle, AgentThread)->UseManualTime();
BENCHMARK_TEMPLATE(postToIdle, AsioThread)->UseManualTime();

/// Many jobs in a row, until the last has run.
template <class Thread>
void postUnderLoad(benchmark::State& state) {
    constexpr int jobs = 100'000;
    Thread thread;
    int sum = 0;  // the other thread's, until it is done
    std::atomic<bool> done{false};
    for (auto _ : state) {
        for (int job = 0; job < jobs; ++job) {
            thread.post([&sum, job] { sum += job; });
        }
        thread.post([&done] { done = true; });
        while (!done) {
        }
        done = false;
    }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(state.iterations() * jobs);
}
BENCHMARK_TEMPLATE(postUnderLoad, AgentThread)->UseRealTime();
BENCHMARK_TEMPLATE(postUnderLoad, AsioThread)->UseRealTime();

}  // namespace

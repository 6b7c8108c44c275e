/*
 * Checks the life of agents and their jobs: starting, the gate, stopping, resetting and ending the
 * registry. Jobs are refused before start() and after stop(), are queued while the gate is closed,
 * and run once it is open. Each job must end exactly once, by run() or by discard(), and
 * CountingJob counts both. The later tests let a stop, a reset or the end of the registry meet
 * running jobs, and use events or atomics to force the critical order.
 */
#include "Events.h"
#include "RecordingLogger.h"
#include "WaitUntil.h"

#include <qo/core/Agents.h>
#include <qo/core/Thread.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace qo::core {

using testing::ElementsAre;
using testing::UnorderedElementsAre;
using std::chrono_literals::operator""ms;

namespace {

/// Counts how jobs end, and does something at a discard, as a call does that goes back to its client.
class CountingJob final : public Job {
public:
    struct Ends {
        std::atomic<int> ran{0};
        std::atomic<int> discarded{0};
    };
    // Jobs are made only here, because both ways to end delete the job, so it has to live on the
    // heap and be ended once.
    static JobHandle make(
        Ends& ends, std::function<void()> atDiscard = [] {}) {
        return JobHandle(new CountingJob(ends, std::move(atDiscard)));
    }

    void run() noexcept override {
        ++m_Ends.ran;
        delete this;
    }
    void discard() noexcept override {
        ++m_Ends.discarded;
        // Moved to a local first, since the member dies with the job. The callback then runs when
        // the job is already gone and may post new ones.
        const std::function<void()> atDiscard = std::move(m_AtDiscard);
        delete this;
        atDiscard();
    }

private:
    CountingJob(Ends& ends, std::function<void()> atDiscard) : m_Ends(ends), m_AtDiscard(std::move(atDiscard)) {}

    Ends& m_Ends;
    std::function<void()> m_AtDiscard;
};

// ASSERT_TRUE leaves only this helper, so after a failed start the gate stays shut but the calling
// test goes on.
void run(Agents& agents) {
    ASSERT_TRUE(agents.start());
    agents.openStartGate();
}

}  // namespace

using AgentsTest = base::log::LogTest;

TEST_F(AgentsTest, JobsWaitForTheGateAndRunInTheOrderOfTheirPosting) {
    // Needs no lock: the agent's one thread fills it, and the test reads it after stop() has
    // waited for the jobs.
    std::vector<int> order;
    Agents agents;
    const Agent agent = agents.getOrCreate("Worker");
    EXPECT_FALSE(agent.post([&] { order.push_back(0); }));
    ASSERT_TRUE(agents.start());
    EXPECT_TRUE(agent.post([&] { order.push_back(1); }));
    EXPECT_TRUE(agent.post([&] { order.push_back(2); }));
    agents.openStartGate();
    EXPECT_TRUE(agent.post([&] { order.push_back(3); }));
    agents.stop();
    EXPECT_FALSE(agent.post([&] { order.push_back(4); }));
    EXPECT_THAT(order, ElementsAre(1, 2, 3));
}

TEST_F(AgentsTest, AnAgentThatComesLateCatchesUpWithTheOthers) {
    Agents agents;
    run(agents);
    const Agent agent = agents.getOrCreate("qo::Late Worker *");
    // The name alone decides. The same provider comes back although the timeout and the thread
    // count differ.
    EXPECT_EQ(agents.getOrCreate("qo::Late Worker *", 5ms, 7).provider(), agent.provider());

    Events names;
    ASSERT_TRUE(agent.post([&] {
        EXPECT_TRUE(Agent::isAgentThread());
        std::string name;
        thread::readCurrentName(name);
        names.add(name);
    }));
    // The thread's name leaves out the namespace and the trailing " *".
    EXPECT_EQ(names.next(), "Late Worker");
    EXPECT_FALSE(Agent::isAgentThread());

    agents.stop();
    EXPECT_FALSE(agents.getOrCreate("too late").post([] {}));
}

TEST_F(AgentsTest, APoolRunsAsManyJobsAtOnceAsItHasThreads) {
    constexpr int threads = 3;
    Agents agents;
    const Agent pool = agents.getOrCreate("Pool", {}, threads);
    run(agents);
    for (int round = 0; round < 100; ++round) {
        std::atomic<int> inside{0};
        std::atomic<int> done{0};
        std::vector<std::string> names(threads);
        for (std::string& name : names) {
            pool.post([&] {
                thread::readCurrentName(name);
                ++inside;
                // Keeps each job inside until three have come in. With fewer jobs at once the
                // round would never get done, and the three names prove that each had its own
                // thread.
                waitUntil([&] { return inside == threads; });
                ++done;
            });
        }
        // The jobs use this round's locals, and ++done is their last use of them, so the round may
        // not end earlier.
        waitUntil([&] { return done == threads; });
        ASSERT_THAT(names, UnorderedElementsAre("Pool#1", "Pool#2", "Pool#3"));
    }
}

TEST_F(AgentsTest, WithoutTheGateEveryJobIsDiscardedAndFreesWhatItOwns) {
    CountingJob::Ends ends;
    const auto owned = std::make_shared<int>();
    {
        Agents agents;
        const Agent first = agents.getOrCreate("First");
        const Agent second = agents.getOrCreate("Second", {}, 3);
        ASSERT_TRUE(agents.start());
        // Each holds its own agent and the other one, and tries to go on to both when it ends.
        for (const Agent& agent : {first, second}) {
            // The jobs own handles to the agents in whose queues they wait, a cycle that is broken
            // only by discarding them.
            EXPECT_TRUE(agent.post(CountingJob::make(ends, [&ends, first, second, owned] {
                first.post(CountingJob::make(ends));
                second.post(CountingJob::make(ends));
            })));
        }
    }
    EXPECT_EQ(ends.ran, 0);
    // The 2 queued jobs are discarded, and each then posts 2 more, which are refused and discarded
    // as well: 2 + 2 * 2 = 6. Those have an empty callback, so it ends there.
    EXPECT_EQ(ends.discarded, 2 + 4);
    EXPECT_EQ(owned.use_count(), 1);
}

TEST_F(AgentsTest, EveryJobEndsOnceHoweverItMeetsTheStop) {
    constexpr int posters = 4;
    constexpr int jobs = 5000;
    CountingJob::Ends ends;
    std::atomic<int> accepted{0};
    Agents agents;
    const Agent one = agents.getOrCreate("One");
    const Agent pool = agents.getOrCreate("Pool", {}, 3);
    run(agents);
    Events events;
    std::vector<std::thread> threads;
    for (int poster = 0; poster < posters; ++poster) {
        threads.emplace_back([&, poster] {
            for (int job = 0; job < jobs; ++job) {
                accepted += (job % 2 ? one : pool).post(CountingJob::make(ends));
                // Starts the stop in the middle of the posting, so that some jobs are likely to be
                // accepted and others refused.
                if (poster == 0 && job == jobs / 2) {
                    events.add("half is posted");
                }
            }
        });
    }
    events.waitFor("half is posted");
    agents.stop();
    for (std::thread& thread : threads) {
        thread.join();
    }
    // Because the gate is open, accepted jobs have run by the end of stop() and only refused ones
    // are discarded. Together they make 4 * 5000 = 20000.
    EXPECT_EQ(ends.ran, accepted);
    EXPECT_EQ(ends.ran + ends.discarded, posters * jobs);
}

TEST_F(AgentsTest, AfterAResetTheSameAgentsStartAgainBehindAClosedGate) {
    CountingJob::Ends ends;
    Agents agents;
    const Agent both[] = {agents.getOrCreate("One"), agents.getOrCreate("Pool", {}, 3)};
    const auto postToBoth = [&] {
        // The sum of two bools: 2 means that both agents accepted.
        return both[0].post(CountingJob::make(ends)) + both[1].post(CountingJob::make(ends));
    };
    run(agents);
    agents.stop();
    // A stopped registry doesn't start again until it has been reset.
    EXPECT_FALSE(agents.start());

    agents.reset();
    ASSERT_TRUE(agents.start());
    EXPECT_EQ(postToBoth(), 2);
    agents.reset();  // also stops them
    // The gate was closed again by the first reset, so the two accepted jobs never ran.
    EXPECT_EQ(ends.discarded, 2);

    run(agents);
    EXPECT_EQ(postToBoth(), 2);
    agents.stop();
    EXPECT_EQ(ends.ran, 2);
}

TEST_F(AgentsTest, AResetWaitsForAJobThatHasStoppedItsOwnAgent) {
    Events events;
    Agents agents;
    const Agent agent = agents.getOrCreate("Worker");
    run(agents);
    agent.post([&] {
        // Called from the agent's own thread, stop() can't wait for this very job and returns
        // while it is still running.
        agents.stop();
        events.add("stopped");
        std::this_thread::sleep_for(50ms);  // gives a second thread the chance to overtake this job
        events.add("first job ends");
    });
    events.waitFor("stopped");
    // Has to wait for the first job. Otherwise the restarted agent could run "second job" before
    // "first job ends".
    agents.reset();
    run(agents);
    agent.post([&] { events.add("second job"); });
    agents.stop();
    EXPECT_THAT(events.take(), ElementsAre("first job ends", "second job"));
}

TEST_F(AgentsTest, AJobMayEndItsOwnAgent) {
    auto agents = std::make_unique<Agents>();
    Agent agent = agents->getOrCreate("Worker");
    // Watches the provider without keeping it alive.
    const std::weak_ptr<exec::AgentProvider> provider = agent.provider();
    run(*agents);
    std::atomic<bool> handedOver{false};
    std::atomic<bool> ended{false};
    agent.post([&, registry = agents.get()] {
        // Waits until post() has returned and the unique_ptr has let go, because the job now
        // deletes the registry and overwrites the handle that post() was called on.
        waitUntil([&] { return handedOver.load(); });
        delete registry;
        agent = Agent();
        ended = true;
    });
    agents.release();
    handedOver = true;
    // An expired provider shows that nothing leaked, although the last handle was dropped on the
    // agent's own thread.
    waitUntil([&] { return ended && provider.expired(); });
}

}  // namespace qo::core

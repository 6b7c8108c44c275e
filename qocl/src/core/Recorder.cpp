#include "Recorder.h"

#include <qo/base/basics/PrettyName.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/LogContextStream.h>
#include <qo/core/Thread.h>

#include <algorithm>

namespace qo::core {

using base::basics::prettyName;

namespace {

/// For a value that one thread writes and others read.
template <class Value, class Difference>
void add(std::atomic<Value>& value, Difference difference) {
    value.store(value.load(std::memory_order_relaxed) + difference, std::memory_order_release);
}

}  // namespace

Agents::Recorder::Recorder(const std::string& agent, std::size_t threadCount) : m_Slots(threadCount) {
    for (std::size_t index = 0; index < threadCount; ++index) {
        m_Slots[index].name = thread::ThreadPool::threadName(agent, index, threadCount);
    }
}

std::vector<Agents::Recorder::RunningJob> Agents::Recorder::runningJobs() const {
    std::vector<RunningJob> jobs;
    for (const Slot& slot : m_Slots) {
        const Clock::time_point start = slot.start.load(std::memory_order_acquire);
        if (start != Clock::time_point()) {
            jobs.push_back(
                {slot.name, prettyName(*slot.procedure.load(std::memory_order_relaxed)), Clock::now() - start});
        }
    }
    return jobs;
}

Agents::Recorder::Statistics Agents::Recorder::statistics() const {
    Statistics result{m_Slots.front().id, 0, 0, 0, {}, {}};
    std::uint64_t started = 0;
    for (const Slot& slot : m_Slots) {
        result.done += slot.done;
        started += slot.started;
        result.total += slot.total.load();
        result.longest = std::max<std::chrono::duration<double>>(result.longest, slot.longest.load());
    }
    const std::uint64_t accepted = m_Accepted;  // read last, so never less than what was started of it
    result.scheduled = accepted + m_Refused;
    result.waiting = accepted - started;
    return result;
}

void Agents::Recorder::jobPosted(bool accepted) {
    add(accepted ? m_Accepted : m_Refused, 1);
}

void Agents::Recorder::threadStarted(std::size_t thread) {
    m_Slots[thread].id = thread::kernelThreadId();
}

void Agents::Recorder::jobStarted(std::size_t thread, const std::type_info& procedure, Clock::time_point start) {
    Slot& slot = m_Slots[thread];
    add(slot.started, 1);
    slot.procedure.store(&procedure, std::memory_order_relaxed);
    slot.start.store(start, std::memory_order_release);
}

Agents::Recorder::Clock::time_point Agents::Recorder::jobFinished(std::size_t thread) {
    Slot& slot = m_Slots[thread];
    const Clock::time_point end = Clock::now();
    const std::chrono::nanoseconds elapsed = end - slot.start.load(std::memory_order_relaxed);
    slot.start.store(Clock::time_point(), std::memory_order_release);
    add(slot.total, elapsed);
    if (elapsed > slot.longest.load(std::memory_order_relaxed)) {
        slot.longest.store(elapsed, std::memory_order_relaxed);
    }
    add(slot.done, 1);
    if (elapsed > m_LogThreshold.load(std::memory_order_relaxed)) {
        base::log::DebugStream(&base::log::contextOf<Agents::Recorder>())
            << " time:" << std::chrono::duration<double>(elapsed).count() << "s agent:" << slot.name
            << " proc:" << prettyName(*slot.procedure.load(std::memory_order_relaxed));
    }
    return end;
}

}  // namespace qo::core

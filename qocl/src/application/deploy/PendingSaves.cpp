/*
 * Keeps a count of unfinished saves and the names of those that have begun, and lets a caller wait
 * for the count to reach zero. A ticket raises the count when it is made, begin() adds its name,
 * and the deleter of that name undoes both and wakes the waiting thread.
 */
#include "PendingSaves.h"

#include "../Patience.h"

#include <qo/base/log/Context.h>

#include <algorithm>
#include <utility>

namespace qo::app::deploy {

PendingSaves::Ticket::Ticket(const std::shared_ptr<PendingSaves>& saves, std::string name)
    : m_Name(new std::string(std::move(name)), End{saves}) {
    // Counted here and not in begin(), so wait() also sees saves whose job hasn't run yet.
    const std::lock_guard lock(saves->m_Mutex);
    ++saves->m_Count;
}

// Needs a ticket that hasn't been moved from, because the name and its deleter lead to the
// counter.
void PendingSaves::Ticket::begin() {
    PendingSaves& saves = *m_Name.get_deleter().saves;
    const std::lock_guard lock(saves.m_Mutex);
    saves.m_Running.push_back(m_Name.get());
}

void PendingSaves::Ticket::End::operator()(const std::string* name) const {
    {
        const std::lock_guard lock(saves->m_Mutex);
        --saves->m_Count;
        auto& running = saves->m_Running;
        // The pointer must leave the list before the name is deleted, since describe() reads
        // through it. Nothing is removed if begin() was never called.
        running.erase(std::remove(running.begin(), running.end(), name), running.end());
        saves->m_Ended.notify_all();
    }
    delete name;
}

double PendingSaves::wait(const base::log::Context& log) {
    Patience patience(std::chrono::seconds(30));
    std::unique_lock lock(m_Mutex);
    const bool ended = patience.wait(
        lock, m_Ended, [this] { return m_Count == 0; },
        [&](double seconds) { log.warn("savePersistency() wait time=%.1f %s", seconds, describe().c_str()); });
    if (!ended) {
        log.error("savePersistency() exit after timeout");
    }
    const double seconds = patience.seconds();
    if (seconds > 1) {
        log.warn("savePersistency() need %.2lfs", seconds);
    }
    return seconds;
}

// Takes no lock, so the caller must hold m_Mutex. With three saves left and one begun, the text
// starts "for 1(3) manager:".
std::string PendingSaves::describe() const {
    std::string text = "for " + std::to_string(m_Running.size()) + "(" + std::to_string(m_Count) + ") manager:";
    for (const std::string* name : m_Running) {
        text += " {" + *name + "}";
    }
    return text;
}

}  // namespace qo::app::deploy

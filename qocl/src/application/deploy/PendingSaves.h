#pragma once

#include <condition_variable>
#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace qo::base::log {
class Context;
}

namespace qo::app::deploy {

/// Counts the saves that components were asked for and that haven't ended. Thread-safe.
class PendingSaves {
public:
    /// Stands for one save. It ends with its ticket, also when the job that carries it is discarded.
    class Ticket {
    public:
        Ticket(const std::shared_ptr<PendingSaves>& saves, std::string name);

        /// From now on the save is named in messages.
        void begin();

    private:
        struct End {
            void operator()(const std::string* name) const;
            std::shared_ptr<PendingSaves> saves;
        };

        std::unique_ptr<const std::string, End> m_Name;
    };

    /// Waits until no save is left, for 30 seconds at most. Returns the seconds waited.
    double wait(const base::log::Context& log);

private:
    std::string describe() const;

    std::mutex m_Mutex;  // guards what follows
    std::condition_variable m_Ended;
    std::size_t m_Count = 0;
    std::vector<const std::string*> m_Running;  // the names, which the tickets own
};

}  // namespace qo::app::deploy

#include <qo/base/log/LogContextStream.h>
#include <qo/iface/adaptor/jsonws/Complaints.h>

namespace qo::iface::adaptor::jsonws {

bool Complaints::suppress(const char* kind, std::string& summary) {
    constexpr unsigned unlimited = 20;
    const std::lock_guard lock(m_Mutex);
    auto& state = m_Kinds[kind];
    if (state.logged < unlimited) {
        ++state.logged;
        return false;
    }
    return state.limiter.suppress(kind, summary);
}

void Complaints::write(const base::log::Context& log, int level, std::string line, ConnectionId connection,
                       const std::string& summary) {
    constexpr std::size_t longest = base::log::standardMessageLength - 128;  // leaves space for what follows
    if (line.size() > longest) {
        const std::string note = "... (" + std::to_string(line.size()) + " bytes)";
        line.replace(longest, std::string::npos, note);
    }
    if (!line.empty() && line.back() == '\n') {  // the end of a quoted message
        line.pop_back();
    }
    if (connection != 0) {
        line += " (connectionId=" + std::to_string(connection) + ')';
    }
    if (!summary.empty()) {
        line += " [" + summary + ']';
    }
    log.logText(line, nullptr, level);
}

}  // namespace qo::iface::adaptor::jsonws

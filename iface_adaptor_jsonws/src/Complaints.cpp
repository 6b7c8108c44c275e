#include <qo/base/log/LogContextStream.h>
#include <qo/iface/adaptor/jsonws/Complaints.h>

#include <new>
#include <utility>

namespace qo::iface::adaptor::jsonws {

std::streamsize Complaints::Line::xsputn(const char* text, std::streamsize count) {
    constexpr std::size_t longest = base::log::standardMessageLength - 128;  // leaves space for what follows
    const std::string_view part(text, static_cast<std::size_t>(count));
    m_Text += part.substr(0, longest - m_Text.size());
    m_Size += part.size();
    return count;
}

Complaints::Line::int_type Complaints::Line::overflow(int_type character) {
    const char text = traits_type::to_char_type(character);
    xsputn(&text, 1);
    return character;
}

std::string Complaints::Line::take() {
    if (m_Size > m_Text.size()) {
        m_Text += "... (" + std::to_string(m_Size) + " bytes)";
    }
    return std::move(m_Text);
}

bool Complaints::suppress(const char* kind, std::string& summary) {
    constexpr unsigned unlimited = 20;
    const std::lock_guard lock(m_Mutex);
    try {
        auto& state = m_Kinds[kind];
        if (state.logged < unlimited) {
            ++state.logged;
            return false;
        }
        return state.limiter.suppress(kind, summary);
    } catch (const std::bad_alloc&) {
        return true;
    }
}

void Complaints::write(const base::log::Context& log, int level, Line& line, ConnectionId connection,
                       const std::string& summary) {
    try {
        std::string text = line.take();
        if (!text.empty() && text.back() == '\n') {  // the end of a quoted message
            text.pop_back();
        }
        if (connection != 0) {
            text += " (connectionId=" + std::to_string(connection) + ')';
        }
        if (!summary.empty()) {
            text += " [" + summary + ']';
        }
        log.logText(text, nullptr, level);
    } catch (const std::bad_alloc&) {
    }
}

}  // namespace qo::iface::adaptor::jsonws

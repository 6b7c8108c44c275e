#pragma once

#include <qo/base/log/Context.h>
#include <qo/base/log/Limiter.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <cstddef>
#include <map>
#include <mutex>
#include <ostream>
#include <streambuf>
#include <string>
#include <string_view>

namespace qo::iface::adaptor::jsonws {

/// Writes the log lines that a peer can cause as often as it likes. Each kind is logged 20 times, and from then on at
/// most once in 10 seconds. Thread-safe.
///
///     m_Complaints.warn(m_Log, connection, "unexpected signal: ", text);
///
/// The kind is a string literal with which the line begins. The parts follow it, and are formatted only if the line is
/// written. The line ends with the connection's number, unless that is 0.
class Complaints {
public:
    template <class... Parts>
    void warn(const base::log::Context& log, ConnectionId connection, const char* kind, const Parts&... parts) {
        if (log.isWarningEnabled()) {
            add(log, base::log::level::warn, connection, kind, parts...);
        }
    }

    template <class... Parts>
    void error(const base::log::Context& log, ConnectionId connection, const char* kind, const Parts&... parts) {
        if (log.isErrorEnabled()) {
            add(log, base::log::level::error, connection, kind, parts...);
        }
    }

private:
    struct Kind {
        unsigned logged = 0;
        base::log::LimitByTime limiter{10'000};
    };

    /// Keeps the beginning of a line and only counts the rest: a quoted message may have many megabytes.
    class Line final : public std::streambuf {
    public:
        std::string take();

    private:
        std::streamsize xsputn(const char* text, std::streamsize count) override;
        int_type overflow(int_type character) override;

        std::string m_Text;
        std::size_t m_Size = 0;
    };

    template <class... Parts>
    void add(const base::log::Context& log, int level, ConnectionId connection, const char* kind,
             const Parts&... parts) {
        std::string summary;
        if (!suppress(kind, summary)) {
            Line line;
            std::ostream stream(&line);
            ((stream << kind) << ... << parts);
            write(log, level, line, connection, summary);
        }
    }

    // Without memory, a line is lost, as in the log itself.
    bool suppress(const char* kind, std::string& summary);
    static void write(const base::log::Context& log, int level, Line& line, ConnectionId connection,
                      const std::string& summary);

    std::mutex m_Mutex;  // guards the kinds
    std::map<std::string_view, Kind> m_Kinds;
};

}  // namespace qo::iface::adaptor::jsonws

#pragma once

#include <qo/base/log/Context.h>

#include <cstdint>
#include <optional>
#include <ostream>
#include <sstream>
#include <string>

namespace qo::base::log {

/// Collects one log message and emits it when it is destroyed:
///
///     DebugStream(&m_Log) << "connection " << id << " closed";
///
/// With the level off, insertions do nothing; test the context first where the values themselves are costly to make.
/// Not thread-safe. Keep the context alive as long as the stream.
class LogContextStream {
public:
    /// A message longer than `maxLength`, or than the log container holds, is cut into several records when `split` is
    /// set; otherwise its end is replaced by a note of its size.
    LogContextStream(std::uint32_t levelBit, int level, const Context* context, bool split, std::uint16_t maxLength);
    ~LogContextStream() { flush(); }
    LogContextStream(const LogContextStream&) = delete;
    LogContextStream& operator=(const LogContextStream&) = delete;

    template <typename Value>
    LogContextStream& operator<<(const Value& value) {
        if (m_Buffer) {
            *m_Buffer << value;
        }
        return *this;
    }
    /// For std::endl and std::flush, whose type a template can't deduce. Neither ends the message.
    LogContextStream& operator<<(std::ostream& (*manipulator)(std::ostream&)) {
        if (m_Buffer) {
            *m_Buffer << manipulator;
        }
        return *this;
    }

    /// Emits what has been collected and begins a new message.
    void flush();
    /// Drops what has been collected.
    void reset();

private:
    void log(std::string text) const;

    const Context* m_Context;
    int m_Level;
    bool m_Split;
    std::uint16_t m_MaxLength;
    std::optional<std::ostringstream> m_Buffer;  // absent while the level is off
};

constexpr std::uint16_t standardMessageLength = 1024;

class DebugStream final : public LogContextStream {
public:
    explicit DebugStream(const Context* context)
        : LogContextStream(flag::debug, level::debug, context, false, standardMessageLength) {}
};

class WarnStream final : public LogContextStream {
public:
    explicit WarnStream(const Context* context)
        : LogContextStream(flag::warn, level::warn, context, false, standardMessageLength) {}
};

class ErrorStream final : public LogContextStream {
public:
    explicit ErrorStream(const Context* context)
        : LogContextStream(flag::error, level::error, context, false, standardMessageLength) {}
};

class VerboseStream final : public LogContextStream {
public:
    explicit VerboseStream(const Context* context)
        : LogContextStream(flag::verbose, level::verbose, context, false, standardMessageLength) {}
    /// With `split`, a message of any length arrives whole, in as many records as the log container asks for.
    VerboseStream(const Context* context, bool split)
        : LogContextStream(flag::verbose, level::verbose, context, split, UINT16_MAX) {}
};

}  // namespace qo::base::log

#pragma once

#include <qo/base/log/ContextImplementation.h>
#include <qo/base/log/Level.h>
#include <qo/base/log/LogContextStream.h>

#include <cstdarg>
#include <cstdint>
#include <string>
#include <typeinfo>

namespace qo::base::log {

/// The handle through which a class writes its log messages; they carry the class's name:
///
///     ContextStandard m_Log{typeid(Connection)};
///     m_Log.error("port %u is in use", port);
///     if (m_Log.isVerboseEnabled()) { ... costly text ... }
///
/// Everything may be called from any thread and at any time: from static initialisers, before logging is configured,
/// and while the process exits. A level that is off costs one read of a word. Contexts of one name share their state,
/// which is kept for good: let names come from a bounded set.
class Context {
public:
    /// "name" or "name::subName". The mask says which levels are on until the configuration says otherwise.
    Context(const std::string& name, std::uint32_t mask, const char* subName = nullptr);
    Context(const std::type_info& owner, const char* subName, std::uint32_t mask);
    Context(const Context& other) noexcept;
    Context& operator=(const Context& other) noexcept;
    virtual ~Context();

    /// True if any of these bits is on.
    bool isEnabled(std::uint32_t levelBits) const { return m_Implementation && m_Implementation->isEnabled(levelBits); }
    bool isFatalEnabled() const { return isEnabled(flag::fatal); }
    bool isErrorEnabled() const { return isEnabled(flag::error); }
    bool isWarningEnabled() const { return isEnabled(flag::warn); }
    bool isDebugEnabled() const { return isEnabled(flag::debug); }
    bool isVerboseEnabled() const { return isEnabled(flag::verbose); }

    [[gnu::format(printf, 2, 3)]] void fatal(const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] void error(const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] void warn(const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] void debug(const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] void verbose(const char* format, ...) const;

    /// The same with a limiter, which may drop a message that repeats itself.
    [[gnu::format(printf, 3, 4)]] void fatal(Limiter* limiter, const char* format, ...) const;
    [[gnu::format(printf, 3, 4)]] void error(Limiter* limiter, const char* format, ...) const;
    [[gnu::format(printf, 3, 4)]] void warn(Limiter* limiter, const char* format, ...) const;
    [[gnu::format(printf, 3, 4)]] void debug(Limiter* limiter, const char* format, ...) const;
    [[gnu::format(printf, 3, 4)]] void verbose(Limiter* limiter, const char* format, ...) const;

    /// Structured records.
    void error(const google::protobuf::MessageLite& message) const { logIfEnabled(flag::error, level::error, message); }
    void warn(const google::protobuf::MessageLite& message) const { logIfEnabled(flag::warn, level::warn, message); }
    void debug(const google::protobuf::MessageLite& message) const { logIfEnabled(flag::debug, level::debug, message); }
    void verbose(const google::protobuf::MessageLite& message) const {
        logIfEnabled(flag::verbose, level::verbose, message);
    }

    /// These log whatever the flags say. The text is taken as it is, never as a format.
    [[gnu::format(printf, 4, 0)]] void logFormatV(Limiter* limiter, int level, const char* format,
                                                  va_list arguments) const;
    void logText(const std::string& text, Limiter* limiter, int level) const;
    void logBinary(int level, const google::protobuf::MessageLite& message) const;

    /// Stays valid until the process ends.
    const std::string& getName() const { return m_Implementation->getName(); }

private:
    void logIfEnabled(std::uint32_t levelBit, int level, const google::protobuf::MessageLite& message) const {
        if (isEnabled(levelBit)) {
            logBinary(level, message);
        }
    }

    explicit Context(ContextImplementation& implementation);

    /// Never freed: a static context can still be used after its destruction. Null before its construction.
    ContextImplementation* m_Implementation;
};

/// The context of almost every class: all levels but VERBOSE are on.
class ContextStandard final : public Context {
public:
    explicit ContextStandard(const std::type_info& owner, const char* subName = nullptr)
        : Context(owner, subName, flag::standardMask) {}
};

}  // namespace qo::base::log

#pragma once

// Nearly every source includes this header: keep it free of anything heavier than <string>.
#include <qo/base/log/Level.h>

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <typeinfo>

namespace boost {
template <class Character, class Traits, class Allocator>
class basic_format;
}
namespace google::protobuf {
class MessageLite;
}

namespace qo::base::log {

class ContextImplementation;
class Limiter;

/// The handle through which a class logs. Its records carry the class's name:
///
///     ContextStandard m_Log{typeid(Connection)};
///     m_Log.error("port %u is in use", port);
///
/// Thread-safe. Create one at any time: in static initialisers, before logging is configured, while the process exits.
/// Don't make it a static variable, which other static objects may use before or after its life: see contextOf.
///
/// A record for which there is no memory is lost, so a failure can be logged wherever it is caught.
///
/// A level that is off costs one read of a word. Contexts of one name and first mask share their state, which is never
/// freed: take names from a bounded set.
///
/// See LogContextStream.h for `<<`, and Settings.h for what all contexts share.
class Context {
public:
    using Format = boost::basic_format<char, std::char_traits<char>, std::allocator<char>>;  // boost::format
    using Message = google::protobuf::MessageLite;

    /// Named "name" or "name::subName". The mask (see Level.h) holds until the configuration gives another.
    Context(const std::string& name, std::uint32_t mask, const char* subName = nullptr);
    /// Named "Owner" or "Owner::subName".
    Context(const std::type_info& owner, const char* subName, std::uint32_t mask);
    /// Named "Owner::name::text". Either part may be null; without both the name ends in "::".
    Context(const std::type_info& owner, const char* name, std::uint32_t mask, const char* text);
    Context(const Context& other) noexcept;
    Context& operator=(const Context& other) noexcept;
    virtual ~Context();

    /// True if any of these bits is on and the context isn't muted.
    bool isEnabled(std::uint32_t bits) const {
        std::uint32_t flags = m_Flags->load(std::memory_order_relaxed);
        if ((flags & flag::registered) == 0) {
            flags = ensureRegistered();
        }
        return flag::allow(flags, bits);
    }
    bool isFatalEnabled() const { return isEnabled(flag::fatal); }
    bool isErrorEnabled() const { return isEnabled(flag::error); }
    bool isWarningEnabled() const { return isEnabled(flag::warn); }
    bool isDebugEnabled() const { return isEnabled(flag::debug); }
    bool isVerboseEnabled() const { return isEnabled(flag::verbose); }
    bool isConsoleEnabled() const { return isEnabled(flag::console); }
    bool isDltEnabled() const { return isEnabled(flag::dlt); }
    bool isBit11Enabled() const { return isEnabled(flag::bit11); }
    bool isNotMuted() const;

    /// Replaces the mask, also for the contexts that share this one's state. Holds until a pattern is applied or the
    /// registry is replaced.
    void setEnableMask(std::uint32_t mask);

    /// As printf. The text is cut after 1023 characters.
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
    void error(const Message& message) const { logIfEnabled(flag::error, message); }
    void warn(const Message& message) const { logIfEnabled(flag::warn, message); }
    void debug(const Message& message) const { logIfEnabled(flag::debug, message); }
    void verbose(const Message& message) const { logIfEnabled(flag::verbose, message); }

    /// The text of a std::ostringstream. Any other stream logs nothing.
    void error(const std::ostream& stream) const { logIfEnabled(flag::error, stream); }
    void warn(const std::ostream& stream) const { logIfEnabled(flag::warn, stream); }
    void debug(const std::ostream& stream) const { logIfEnabled(flag::debug, stream); }
    void verbose(const std::ostream& stream) const { logIfEnabled(flag::verbose, stream); }

    /// The text of a boost::format. Arguments that it still lacks are left empty.
    void error(const Format& format) const { logIfEnabled(flag::error, format); }
    void warn(const Format& format) const { logIfEnabled(flag::warn, format); }
    void debug(const Format& format) const { logIfEnabled(flag::debug, format); }
    void verbose(const Format& format) const { logIfEnabled(flag::verbose, format); }

    /// These log without testing the flags. `text` is taken as it is, never as a format.
    [[gnu::format(printf, 4, 0)]] void logFormatV(Limiter* limiter, int level, const char* format,
                                                  va_list arguments) const;
    void logText(const std::string& text, Limiter* limiter, int level) const;
    void logBinary(int level, const Message& message) const;

    /// Stays valid until the process ends.
    const std::string& getName() const;

private:
    explicit Context(ContextImplementation& implementation);

    std::uint32_t ensureRegistered() const;
    void logIfEnabled(std::uint32_t levelBit, const Message& message) const;
    void logIfEnabled(std::uint32_t levelBit, const std::ostream& stream) const;
    void logIfEnabled(std::uint32_t levelBit, const Format& format) const;

    ContextImplementation* m_Implementation;    // never freed
    const std::atomic<std::uint32_t>* m_Flags;  // the implementation's
};

/// The context of almost every class: all levels but VERBOSE are on.
class ContextStandard final : public Context {
public:
    explicit ContextStandard(const std::type_info& owner, const char* subName = nullptr)
        : Context(owner, subName, flag::standardMask) {}
};

/// A context "Owner::EXT" for warnings and errors only.
class ContextExtended final : public Context {
public:
    explicit ContextExtended(const std::type_info& owner) : Context(owner, "EXT", flag::standardMask & ~flag::debug) {}
};

/// The standard context of a class, for code that has no object to keep one in. Created at the first call and never
/// destroyed, so it works in every static initialiser and destructor.
///
///     contextOf<Connection>().error("port %u is in use", port);
template <class Owner>
const Context& contextOf() {
    static const Context& context = *new ContextStandard(typeid(Owner));
    return context;
}

}  // namespace qo::base::log

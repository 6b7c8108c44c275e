/*
 * Gives classes a light handle on the state that the contexts of one name share. Each handle
 * counts itself at the shared implementation while it lives, and reads the flags there through a
 * pointer. A log call first checks its level's flag, then passes the record to the current
 * registry together with the implementation, which the registry can call back to emit it. A record
 * that runs out of memory on the way is dropped, so that logging doesn't throw std::bad_alloc into
 * the caller.
 */
#include "Globals.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/ContextName.h>

#include <boost/format.hpp>

#include <new>
#include <sstream>

namespace qo::base::log {

namespace {

// Null counts as empty, and the separator comes only after a non-empty name: "A" and "b" give
// "A::b", null and "b" give "b".
std::string joinParts(const char* name, const char* text) {
    std::string joined = name ? name : "";
    if (text) {
        joined.append(joined.empty() ? "" : "::").append(text);
    }
    return joined;
}

}  // namespace

// The other constructors, the copying one included, delegate to this one, so that a handle is
// counted exactly once. The destructor takes that count back.
Context::Context(ContextImplementation& implementation)
    : m_Implementation(&implementation),
      m_Flags(&implementation.flags()) {
    m_Implementation->acquire();
}

Context::Context(const std::string& name, std::uint32_t mask, const char* subName)
    : Context(Globals::get().findContext(name, subName, mask)) {}

Context::Context(const std::type_info& owner, const char* subName, std::uint32_t mask)
    : Context(prepareContextName(owner.name()), mask, subName) {}

Context::Context(const std::type_info& owner, const char* name, std::uint32_t mask, const char* text)
    : Context(owner, joinParts(name, text).c_str(), mask) {}

Context::Context(const Context& other) noexcept : Context(*other.m_Implementation) {}

Context& Context::operator=(const Context& other) noexcept {
    // Acquired before the release: on self-assignment of the last handle, the count would
    // otherwise fall to 0 and the context would leave the registry.
    other.m_Implementation->acquire();
    m_Implementation->release();
    m_Implementation = other.m_Implementation;
    m_Flags = other.m_Flags;
    return *this;
}

Context::~Context() {
    m_Implementation->release();
}

std::uint32_t Context::ensureRegistered() const {
    return m_Implementation->ensureRegistered();
}

bool Context::isNotMuted() const {
    return (*m_Flags & flag::muted) == 0;
}

void Context::setEnableMask(std::uint32_t mask) {
    m_Implementation->setEnableMask(mask);
}

const std::string& Context::getName() const {
    return m_Implementation->getName();
}

// C's variable arguments can't be passed on by a template.
#define QO_DEFINE_LOG_CALLS(name)                                         \
    void Context::name(const char* format, ...) const {                   \
        if (isEnabled(flag::name)) {                                      \
            va_list arguments;                                            \
            va_start(arguments, format);                                  \
            logFormatV(nullptr, level::name, format, arguments);          \
            va_end(arguments);                                            \
        }                                                                 \
    }                                                                     \
    void Context::name(Limiter* limiter, const char* format, ...) const { \
        if (isEnabled(flag::name)) {                                      \
            va_list arguments;                                            \
            va_start(arguments, format);                                  \
            logFormatV(limiter, level::name, format, arguments);          \
            va_end(arguments);                                            \
        }                                                                 \
    }
// Each line defines two overloads, with and without a limiter. The name serves as method, flag and
// level alike, so the three must be spelled the same. The arguments aren't touched when the level
// is off.
QO_DEFINE_LOG_CALLS(fatal)
QO_DEFINE_LOG_CALLS(error)
QO_DEFINE_LOG_CALLS(warn)
QO_DEFINE_LOG_CALLS(debug)
QO_DEFINE_LOG_CALLS(verbose)
#undef QO_DEFINE_LOG_CALLS

void Context::logIfEnabled(std::uint32_t levelBit, const Message& message) const {
    if (isEnabled(levelBit)) {
        logBinary(flag::toLevel(levelBit), message);
    }
}

void Context::logIfEnabled(std::uint32_t levelBit, const std::ostream& stream) const {
    // A plain std::ostream can't give back its text, so a stream of another type than
    // std::ostringstream logs nothing.
    if (const auto* const text = dynamic_cast<const std::ostringstream*>(&stream); text && isEnabled(levelBit)) {
        try {
            // The copy made by str() can fail before logText has entered its own try block, hence
            // the one here.
            logText(text->str(), nullptr, flag::toLevel(levelBit));
        } catch (const std::bad_alloc&) {
        }
    }
}

void Context::logIfEnabled(std::uint32_t levelBit, const Format& format) const {
    if (isEnabled(levelBit)) {
        try {
            // Works on a copy, because the caller's format is const and keeps its own error
            // settings. With the exceptions off, "%1% %2%" with one argument fed still gives a
            // text, where str() would otherwise throw.
            Format lenient = format;
            lenient.exceptions(boost::io::no_error_bits);
            logText(lenient.str(), nullptr, flag::toLevel(levelBit));
        } catch (const std::bad_alloc&) {
        }
    }
}

void Context::logFormatV(Limiter* limiter, int level, const char* format, va_list arguments) const {
    try {
        // Null when there is no registry to take the record, which is then dropped.
        if (const auto registry = ensureContextLogging()) {
            registry->logFormatV(m_Implementation, limiter, level, format, arguments);
        }
    } catch (const std::bad_alloc&) {
    }
}

void Context::logText(const std::string& text, Limiter* limiter, int level) const {
    try {
        if (const auto registry = ensureContextLogging()) {
            registry->logText(m_Implementation, text, limiter, level);
        }
    } catch (const std::bad_alloc&) {
    }
}

void Context::logBinary(int level, const Message& message) const {
    try {
        if (const auto registry = ensureContextLogging()) {
            registry->logBinary(m_Implementation, level, message);
        }
    } catch (const std::bad_alloc&) {
    }
}

}  // namespace qo::base::log

#include "ContextName.h"
#include "Globals.h"

#include <qo/base/log/Context.h>

namespace qo::base::log {

namespace {

ContextImplementation& find(std::string name, const char* subName, std::uint32_t mask) {
    if (subName) {
        name.append("::").append(subName);
    }
    return Globals::get().findContext(name, mask);
}

}  // namespace

Context::Context(ContextImplementation& implementation) : m_Implementation(&implementation) {
    m_Implementation->acquire();
    if (Globals::get().earlyRegistration) {
        m_Implementation->ensureRegistered();
    }
}

Context::Context(const std::string& name, std::uint32_t mask, const char* subName)
    : Context(find(name, subName, mask)) {}

Context::Context(const std::type_info& owner, const char* subName, std::uint32_t mask)
    : Context(find(prepareContextName(owner.name()), subName, mask)) {}

Context::Context(const Context& other) noexcept : m_Implementation(other.m_Implementation) {
    m_Implementation->acquire();
}

Context& Context::operator=(const Context& other) noexcept {
    other.m_Implementation->acquire();
    m_Implementation->release();
    m_Implementation = other.m_Implementation;
    return *this;
}

Context::~Context() {
    m_Implementation->release();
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
QO_DEFINE_LOG_CALLS(fatal)
QO_DEFINE_LOG_CALLS(error)
QO_DEFINE_LOG_CALLS(warn)
QO_DEFINE_LOG_CALLS(debug)
QO_DEFINE_LOG_CALLS(verbose)
#undef QO_DEFINE_LOG_CALLS

void Context::logFormatV(Limiter* limiter, int level, const char* format, va_list arguments) const {
    if (const auto registry = ensureContextLogging(); registry && m_Implementation) {
        registry->logFormatV(m_Implementation, limiter, level, format, arguments);
    }
}

void Context::logText(const std::string& text, Limiter* limiter, int level) const {
    if (const auto registry = ensureContextLogging(); registry && m_Implementation) {
        registry->logText(m_Implementation, text, limiter, level);
    }
}

void Context::logBinary(int level, const google::protobuf::MessageLite& message) const {
    if (const auto registry = ensureContextLogging(); registry && m_Implementation) {
        registry->logBinary(m_Implementation, level, message);
    }
}

}  // namespace qo::base::log

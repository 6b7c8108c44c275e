#include <qo/base/log/Context.h>

#include <boost/core/demangle.hpp>

#include <cstdio>

namespace qo::base::log {

namespace {

std::string fullName(std::string name, const char* subName) {
    return subName ? name + "::" + subName : name;
}

}  // namespace

Context::Context(const std::string& name, std::uint32_t mask, const char* subName)
    : m_Implementation(new ContextImplementation(fullName(name, subName), mask)) {}
Context::Context(const std::type_info& owner, const char* subName, std::uint32_t mask)
    : Context(boost::core::demangle(owner.name()), mask, subName) {}
Context::Context(const Context& other) noexcept = default;
Context& Context::operator=(const Context& other) noexcept = default;
Context::~Context() = default;

// clang-format off
void Context::fatal(const char* format, ...) const { if (isEnabled(flag::fatal)) { va_list a; va_start(a, format); logFormatV(nullptr, level::fatal, format, a); va_end(a); } }
void Context::error(const char* format, ...) const { if (isEnabled(flag::error)) { va_list a; va_start(a, format); logFormatV(nullptr, level::error, format, a); va_end(a); } }
void Context::warn(const char* format, ...) const { if (isEnabled(flag::warn)) { va_list a; va_start(a, format); logFormatV(nullptr, level::warn, format, a); va_end(a); } }
void Context::debug(const char* format, ...) const { if (isEnabled(flag::debug)) { va_list a; va_start(a, format); logFormatV(nullptr, level::debug, format, a); va_end(a); } }
void Context::verbose(const char* format, ...) const { if (isEnabled(flag::verbose)) { va_list a; va_start(a, format); logFormatV(nullptr, level::verbose, format, a); va_end(a); } }
void Context::fatal(Limiter* l, const char* format, ...) const { if (isEnabled(flag::fatal)) { va_list a; va_start(a, format); logFormatV(l, level::fatal, format, a); va_end(a); } }
void Context::error(Limiter* l, const char* format, ...) const { if (isEnabled(flag::error)) { va_list a; va_start(a, format); logFormatV(l, level::error, format, a); va_end(a); } }
void Context::warn(Limiter* l, const char* format, ...) const { if (isEnabled(flag::warn)) { va_list a; va_start(a, format); logFormatV(l, level::warn, format, a); va_end(a); } }
void Context::debug(Limiter* l, const char* format, ...) const { if (isEnabled(flag::debug)) { va_list a; va_start(a, format); logFormatV(l, level::debug, format, a); va_end(a); } }
void Context::verbose(Limiter* l, const char* format, ...) const { if (isEnabled(flag::verbose)) { va_list a; va_start(a, format); logFormatV(l, level::verbose, format, a); va_end(a); } }
// clang-format on
void Context::error(const google::protobuf::MessageLite& message) const {
    logBinary(level::error, message);
}
void Context::warn(const google::protobuf::MessageLite& message) const {
    logBinary(level::warn, message);
}
void Context::debug(const google::protobuf::MessageLite& message) const {
    logBinary(level::debug, message);
}
void Context::verbose(const google::protobuf::MessageLite& message) const {
    logBinary(level::verbose, message);
}

void Context::logFormatV(Limiter* limiter, int level, const char* format, va_list arguments) const {
    m_Implementation->emitFormat(limiter, level, format, arguments);
}
void Context::logText(const std::string& text, Limiter* limiter, int level) const {
    m_Implementation->emitText(text, limiter, level);
}
void Context::logBinary(int level, const google::protobuf::MessageLite& message) const {
    m_Implementation->emitBinary(level, message);
}
const std::string& Context::getName() const {
    return m_Implementation->getName();
}

void ContextImplementation::logFormat(std::uint32_t, const char*, ...) {}
void ContextImplementation::logFormatV(std::uint32_t, const char*, va_list) {}
void ContextImplementation::logBinary(std::uint32_t, const google::protobuf::MessageLite&) {}
void ContextImplementation::emitFormat(Limiter* limiter, int level, const char* format, va_list arguments) {
    char text[1024];
    std::vsnprintf(text, sizeof(text), format, arguments);
    emitText(text, limiter, level);
}
void ContextImplementation::emitText(const std::string& text, Limiter*, int level) {
    std::printf("----::----::%s::%s \"%s\"\n", m_Name.c_str(), levelName(level), text.c_str());
}
void ContextImplementation::emitBinary(int, const google::protobuf::MessageLite&) {}
void ContextImplementation::applyPatterns() {}

const char* levelName(int level) {
    static constexpr const char* names[] = {"NONE", "?", "FATAL", "ERROR", "WARN", "INFO", "DEBUG", "VERBOSE"};
    return level >= level::none && level <= level::verbose ? names[level + 1] : "?";
}

LogContextStream::LogContextStream(std::uint32_t levelBit, int level, const Context* context, bool split,
                                   std::uint16_t maxLength)
    : m_Context(context),
      m_Level(level),
      m_Split(split),
      m_Limit(maxLength) {
    if (context->isEnabled(levelBit)) {
        m_Buffer.emplace();
    }
}
LogContextStream::~LogContextStream() {
    if (m_Buffer && m_Buffer->tellp() > 0) {
        m_Context->logText(m_Buffer->str(), nullptr, m_Level);
    }
}

}  // namespace qo::base::log

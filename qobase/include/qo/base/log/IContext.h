#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>

namespace google::protobuf {
class MessageLite;
}

namespace qo::base::log {

class Limiter;

/// One log context, as a registry (see IContextLogging) sees it. The library implements it. Thread-safe; stays valid
/// until the process ends. Never delete one.
class IContext {
public:
    virtual ~IContext() = default;

    /// Log through the installed registry if the flags word has `levelBit`: 0x1 DEBUG, 0x2 WARN, 0x4 ERROR, 0x8 FATAL,
    /// 0x10 VERBOSE.
    [[gnu::format(printf, 3, 4)]] virtual void logFormat(std::uint32_t levelBit, const char* format, ...) = 0;
    [[gnu::format(printf, 3, 0)]] virtual void logFormatV(std::uint32_t levelBit, const char* format,
                                                          va_list arguments) = 0;
    virtual void logBinary(std::uint32_t levelBit, const google::protobuf::MessageLite& message) = 0;

    /// Write a record to the library's outputs, without testing the flags. Call them from the registry's log
    /// operations, with the arguments received there.
    [[gnu::format(printf, 4, 0)]] virtual void emitFormat(Limiter* limiter, int level, const char* format,
                                                          va_list arguments) = 0;
    virtual void emitText(const std::string& text, Limiter* limiter, int level) = 0;
    virtual void emitBinary(int level, const google::protobuf::MessageLite& message) = 0;

    virtual const std::string& getName() const = 0;

    /// Takes over the flags that the registry's matchPattern gives for this name.
    virtual void applyPatterns() = 0;
};

}  // namespace qo::base::log

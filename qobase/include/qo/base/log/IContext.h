#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>

namespace google::protobuf {
class MessageLite;
}

namespace qo::base::log {

class Limiter;

/// A log context, as a registry sees it (see IContextLogging). A context is a named source of log records, usually one
/// class. Its mask determines which levels it logs.
///
/// The library implements this interface. A context is thread-safe, and stays valid until the process ends. Never
/// delete one.
class IContext {
public:
    virtual ~IContext() = default;

    /// These pass a record to the installed registry if `levelBit` is set in the context's mask. The bits are
    /// 0x1 DEBUG, 0x2 WARN, 0x4 ERROR, 0x8 FATAL and 0x10 VERBOSE.
    [[gnu::format(printf, 3, 4)]] virtual void logFormat(std::uint32_t levelBit, const char* format, ...) = 0;
    [[gnu::format(printf, 3, 0)]] virtual void logFormatV(std::uint32_t levelBit, const char* format,
                                                          va_list arguments) = 0;
    virtual void logBinary(std::uint32_t levelBit, const google::protobuf::MessageLite& message) = 0;

    /// These write a record to the library's outputs without checking the level. Call them from the registry's log
    /// functions, with the arguments that you received there.
    [[gnu::format(printf, 4, 0)]] virtual void emitFormat(Limiter* limiter, int level, const char* format,
                                                          va_list arguments) = 0;
    virtual void emitText(const std::string& text, Limiter* limiter, int level) = 0;
    virtual void emitBinary(int level, const google::protobuf::MessageLite& message) = 0;

    /// Returns the name of the context, such as "qo::core::Agents".
    virtual const std::string& getName() const = 0;

    /// Sets the context's mask to the one that the registry's matchPattern returns for its name, if a pattern matches.
    virtual void applyPatterns() = 0;
};

}  // namespace qo::base::log

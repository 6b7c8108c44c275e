#pragma once

#include <qo/base/log/Anchor.h>
#include <qo/base/log/IContext.h>

#include <boost/shared_ptr.hpp>

#include <cstdarg>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace qo::base::log {

/// The process-wide registry of log contexts. Every log record passes through it. To observe, filter or redirect the
/// records, implement this interface and install it with the SDK object's setContextLogging. `stop` restores the
/// library's own registry.
///
/// Your implementation must be thread-safe, and must follow these rules:
/// - Never wait for a thread that logs, because some functions are called with the log's lock held.
/// - Don't call the SDK, and don't take a lock that you hold anywhere while calling the SDK. The library also logs on
///   your own threads, from inside your calls, answers and reports, while it holds its locks.
///
/// You may keep the IContext pointers: they stay valid until the process ends.
class __attribute__((visibility("default"))) IContextLogging {
public:
    virtual ~IContextLogging() = default;

    /// Called before each record of a context whose mask has 0x400 (output to the DLT library). `level` is the most
    /// verbose level that the context logs. You may leave this empty.
    virtual void registerContext(const AnchorPtr& anchor, int level, bool enabled) = 0;

    /// Reports a context's name, id and mask, and the pattern that set the mask (null if none did). Return true to be
    /// called again after five minutes at the earliest, or false to be called again with the context's next record.
    virtual bool announceContext(const AnchorPtr& anchor, std::uint16_t mask, const char* pattern) = 0;

    /// Returns the seed of the hash that turns a name into an id.
    virtual std::uint32_t hashSeed() = 0;

    /// These receive the records. To let a record reach the library's outputs, pass it to the context's emitFormat,
    /// emitText or emitBinary; otherwise it is dropped. `level` is 1 FATAL, 2 ERROR, 3 WARN, 5 DEBUG or 6 VERBOSE.
    /// `limiter` suppresses repeated records and may be null; pass it on unchanged.
    [[gnu::format(printf, 5, 0)]] virtual void logFormatV(IContext* context, Limiter* limiter, int level,
                                                          const char* format, va_list arguments) = 0;
    virtual void logText(IContext* context, const std::string& text, Limiter* limiter, int level) = 0;
    virtual void logBinary(IContext* context, int level, const google::protobuf::MessageLite& message) = 0;

    /// These store and look up the names and ids of contexts. A lookup returns false if it finds nothing. If two names
    /// share an id, findContextName returns the one that was added first.
    virtual void addContext(const std::string& name, const std::string& id) = 0;
    virtual bool findContextId(const std::string& name, std::string& id) = 0;
    virtual bool findContextName(const std::string& id, std::string& name) = 0;
    virtual void listContexts(std::vector<std::pair<std::string, std::string>>& contexts) = 0;

    /// These store and return the time when an id was last announced, in milliseconds. Return 0 if it never was.
    virtual std::uint32_t getAnnounceTime(const std::string& id) = 0;
    virtual void setAnnounceTime(const std::string& id, std::uint32_t time) = 0;

    /// These store the patterns, which are regular expressions that must match a whole context name. matchPattern sets
    /// `pattern` and `flags` to the last pattern that matches and its mask. If none does, it returns false and changes
    /// neither.
    virtual void setPattern(const std::string& pattern, std::uint32_t mask) = 0;
    virtual bool matchPattern(const std::string& name, std::string& pattern, std::uint32_t& flags) = 0;
    virtual void clearPatterns() = 0;
    virtual void listPatterns(std::vector<std::pair<std::string, std::uint32_t>>& patterns) = 0;

    /// These store the contexts that are in use. reapplyPatterns must call applyPatterns on each of them.
    virtual void addInstance(IContext* context) = 0;
    virtual void removeInstance(IContext* context) = 0;
    virtual void reapplyPatterns() = 0;
    virtual void listInstances(std::vector<IContext*>& contexts) = 0;
};

}  // namespace qo::base::log

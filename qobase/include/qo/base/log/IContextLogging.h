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

/// The registry of the process's log contexts. Every record passes through it. To see, filter or redirect the records,
/// implement it and install it with the SDK's setContextLogging; `stop` puts the library's own back.
///
/// Make it thread-safe. Some operations are called with the log's lock held: never wait there for a thread that logs.
/// Records also come on your own threads, inside your calls, answers and values, with locks of the library held: don't
/// call the SDK from here, and take no lock that you hold while you call it.
/// An IContext stays valid until the process ends.
class __attribute__((visibility("default"))) IContextLogging {
public:
    virtual ~IContextLogging() = default;

    /// Called before each record of a context that has flag 0x400. `level` is its most verbose one. May do nothing.
    virtual void registerContext(const AnchorPtr& anchor, int level, bool enabled) = 0;
    /// Gives a context's name, id and flags, and the pattern that set them (null for none). Return true to be called
    /// again only after five minutes, false to be called with the next record.
    virtual bool announceContext(const AnchorPtr& anchor, std::uint16_t mask, const char* pattern) = 0;
    /// The seed of the hash that turns a name into an id.
    virtual std::uint32_t hashSeed() = 0;

    /// Receive the records. Pass one on to the context's emitFormat, emitText or emitBinary to let it reach the
    /// library's outputs; otherwise it ends here. `level` is 1 FATAL, 2 ERROR, 3 WARN, 5 DEBUG or 6 VERBOSE; `limiter`
    /// may be null.
    [[gnu::format(printf, 5, 0)]] virtual void logFormatV(IContext* context, Limiter* limiter, int level,
                                                          const char* format, va_list arguments) = 0;
    virtual void logText(IContext* context, const std::string& text, Limiter* limiter, int level) = 0;
    virtual void logBinary(IContext* context, int level, const google::protobuf::MessageLite& message) = 0;

    /// Store and look up names and ids; a search returns false if it finds none. Two names may share an id, which then
    /// stands for the first.
    virtual void addContext(const std::string& name, const std::string& id) = 0;
    virtual bool findContextId(const std::string& name, std::string& id) = 0;
    virtual bool findContextName(const std::string& id, std::string& name) = 0;
    virtual void listContexts(std::vector<std::pair<std::string, std::string>>& contexts) = 0;

    /// Store when an id was last announced, in milliseconds. Return 0 for never.
    virtual std::uint32_t getAnnounceTime(const std::string& id) = 0;
    virtual void setAnnounceTime(const std::string& id, std::uint32_t time) = 0;

    /// Store the patterns: regular expressions for whole names. matchPattern gives the last one that matches and its
    /// mask, or returns false and leaves both arguments alone.
    virtual void setPattern(const std::string& pattern, std::uint32_t mask) = 0;
    virtual bool matchPattern(const std::string& name, std::string& pattern, std::uint32_t& flags) = 0;
    virtual void clearPatterns() = 0;
    virtual void listPatterns(std::vector<std::pair<std::string, std::uint32_t>>& patterns) = 0;

    /// Store the contexts in use. reapplyPatterns calls applyPatterns on each.
    virtual void addInstance(IContext* context) = 0;
    virtual void removeInstance(IContext* context) = 0;
    virtual void reapplyPatterns() = 0;
    virtual void listInstances(std::vector<IContext*>& contexts) = 0;
};

}  // namespace qo::base::log

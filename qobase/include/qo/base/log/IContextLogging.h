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

/// The registry of all log contexts of the process, and the road of every log record. The library has a registry of its
/// own; an application that wants to see or steer the records installs another one with the SDK's setContextLogging.
///
/// A registry's operations are called from any thread, also while contexts register; they must not wait for another
/// thread that logs. `context` and the pointers in lists stay valid until the process ends.
class __attribute__((visibility("default"))) IContextLogging {
public:
    virtual ~IContextLogging() = default;

    /// A context that wants its records in the DLT output, before each record. `level` is the most verbose one enabled.
    virtual void registerContext(const AnchorPtr& anchor, int level, bool enabled) = 0;
    /// Tells the log's readers which name an id stands for, what the context's flags are and which pattern set them
    /// (null for none). True when the announcement went out; it is repeated every five minutes while the context logs.
    virtual bool announceContext(const AnchorPtr& anchor, std::uint16_t mask, const char* pattern) = 0;
    /// Where the hash begins that turns a name into an id.
    virtual std::uint32_t hashSeed() = 0;

    /// The roads of the records. Each ends in the context's operation of the like name: emitFormat, emitText,
    /// emitBinary.
    [[gnu::format(printf, 5, 0)]] virtual void logFormatV(IContext* context, Limiter* limiter, int level,
                                                          const char* format, va_list arguments) = 0;
    virtual void logText(IContext* context, const std::string& text, Limiter* limiter, int level) = 0;
    virtual void logBinary(IContext* context, int level, const google::protobuf::MessageLite& message) = 0;

    /// Names and ids. Two names may share an id; the id then stands for the first one.
    virtual void addContext(const std::string& name, const std::string& id) = 0;
    virtual bool findContextId(const std::string& name, std::string& id) = 0;
    virtual bool findContextName(const std::string& id, std::string& name) = 0;
    virtual void listContexts(std::vector<std::pair<std::string, std::string>>& contexts) = 0;

    /// When an id was last announced, in milliseconds; 0 for never.
    virtual std::uint32_t getAnnounceTime(const std::string& id) = 0;
    virtual void setAnnounceTime(const std::string& id, std::uint32_t time) = 0;

    /// Patterns are regular expressions that match whole names. The last one that matches gives a context its flags.
    virtual void setPattern(const std::string& pattern, std::uint32_t mask) = 0;
    virtual bool matchPattern(const std::string& name, std::string& pattern, std::uint32_t& flags) = 0;
    virtual void clearPatterns() = 0;
    virtual void listPatterns(std::vector<std::pair<std::string, std::uint32_t>>& patterns) = 0;

    /// The contexts in use.
    virtual void addInstance(IContext* context) = 0;
    virtual void removeInstance(IContext* context) = 0;
    virtual void reapplyPatterns() = 0;
    virtual void listInstances(std::vector<IContext*>& contexts) = 0;
};

}  // namespace qo::base::log

/*
 * Formats log records as single lines, either with level and quoted text or, for a protobuf
 * message, with type name and size. writeTextLine() finishes its line before taking the lock, so
 * threads wait only for the output itself and their lines don't mix.
 */
#include <qo/base/log/Level.h>
#include <qo/base/log/Limiter.h>
#include <qo/base/log/Settings.h>
#include <qo/base/log/TextLine.h>
#include <qo/base/os/Mutex.h>

#include <google/protobuf/message_lite.h>

#include <ostream>

namespace qo::base::log {

namespace {

std::string beginLine(std::string_view contextName, const char* separator) {
    const Identity identity = getIdentity();
    return (identity.ecuId + separator + identity.applicationId + separator).append(contextName);
}

}  // namespace

std::string formatTextLine(std::string_view contextName, int level, std::string_view text, const std::string* summary) {
    // Without a summary the line ends right after the closing quote; an empty but non-null summary
    // still adds a space.
    return (beginLine(contextName, "::") + "::" + levelName(level) + " \"").append(text) + '"' +
           (summary ? ' ' + *summary : std::string()) + '\n';
}

std::string formatBinaryLine(std::string_view contextName, const google::protobuf::MessageLite& message) {
    return beginLine(contextName, ":") + ' ' + message.GetTypeName() +
           " size=" + std::to_string(message.ByteSizeLong()) + '\n';
}

void writeTextLine(std::ostream& stream, const IContext& context, int level, Limiter* limiter, std::string_view text) {
    const std::string summary = limiter ? limiter->getSummary() : std::string();
    const std::string line = formatTextLine(context.getName(), level, text, limiter ? &summary : nullptr);
    static os::Mutex mutex;  // guards the callers' streams
    // One mutex serves all streams, so callers with different streams also wait for each other.
    const std::lock_guard lock(mutex);
    stream << line;
}

}  // namespace qo::base::log

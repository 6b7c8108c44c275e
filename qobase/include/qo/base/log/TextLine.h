#pragma once

#include <qo/base/log/IContext.h>

#include <iosfwd>
#include <string>
#include <string_view>

/// Records as lines of text, as the console shows them. Each ends in a newline. All functions are thread-safe.
namespace qo::base::log {

/// `ECU::APP::context::LEVEL "text"`, followed by a limiter's summary unless that is null.
std::string formatTextLine(std::string_view contextName, int level, std::string_view text, const std::string* summary);

/// `ECU:APP:context Type size=12`
std::string formatBinaryLine(std::string_view contextName, const google::protobuf::MessageLite& message);

/// Writes a text line in one piece, also when threads share the stream. `limiter` may be null.
void writeTextLine(std::ostream& stream, const IContext& context, int level, Limiter* limiter, std::string_view text);

}  // namespace qo::base::log

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// What threads are called: in the operating system's tools and in the log. All functions may be called from any thread
/// and at any time.
namespace qo::base::os {

/// The name that the operating system gets to see: the part after the last ':', at most 15 characters, without blanks
/// and '*' at its end. "qo::app::deploy::Deploy" gives "Deploy".
std::string systemThreadName(std::string_view name);

/// Names the calling thread for the operating system, by the rule above.
void setSystemThreadName(std::string_view name);

/// The calling thread's identity, as the log shows it.
std::uint32_t currentThreadId();

/// Says in the log what a thread is called, and remembers it until the name is removed; a later name replaces it.
void registerThreadName(std::uint32_t threadId, const std::string& name);
void removeThreadName(std::uint32_t threadId);

/// False, and an empty text, for a thread without a name.
bool findThreadName(std::uint32_t threadId, std::string& name);

}  // namespace qo::base::os

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// The names of threads, for the operating system's tools and for the log. Thread-safe, also while the process starts
/// and exits.
namespace qo::base::os {

/// Shortens a name for the operating system: the part after the last ':', at most 15 characters, without blanks
/// and '*' at its end. "qo::app::deploy::Deploy" gives "Deploy".
std::string systemThreadName(std::string_view name);

/// Names the calling thread for the operating system, by the rule above.
void setSystemThreadName(std::string_view name);

/// The calling thread's identity, as the log shows it.
std::uint32_t currentThreadId();

/// Logs the thread's name, and keeps it until it is removed; a later name replaces it.
void registerThreadName(std::uint32_t threadId, const std::string& name);
void removeThreadName(std::uint32_t threadId);

/// False, and an empty text, for a thread without a name.
bool findThreadName(std::uint32_t threadId, std::string& name);

}  // namespace qo::base::os

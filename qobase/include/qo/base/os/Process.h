#pragma once

#include <cstdint>
#include <string>

/// What the process can find out about itself. Thread-safe, also while it starts and exits.
namespace qo::base::os {

/// The process's identity, as the log shows it. Cheap enough for every log record, and correct after a fork.
std::uint32_t currentProcessId();

/// What the report of an assertion shows for the call stack: a line that says that there is no such dump.
std::string stackTrace();

}  // namespace qo::base::os

#pragma once

#include <string>

namespace qo::base::log {

/// Writes a line to standard output, in one piece and at once. Thread-safe.
void writeToConsole(int level, std::string line);

/// Holds console lines back while the configuration is read, which says only then whether they are wanted. At its end
/// it writes all of them if the console is on. If not, it writes the warnings and errors: they may tell why the setting
/// that should have switched the log on wasn't found. One at a time.
class ConsoleHold {
public:
    ConsoleHold();
    ~ConsoleHold();
    ConsoleHold(const ConsoleHold&) = delete;
    ConsoleHold& operator=(const ConsoleHold&) = delete;
};

}  // namespace qo::base::log

#pragma once

#include <string>

namespace qo::base::log {

class ContextImplementation;

/// Writes a context's line to standard output, in one piece and at once. Thread-safe.
void writeToConsole(const ContextImplementation& context, int level, std::string line);

/// Holds console lines back while the configuration is read, which says only then whether they are wanted. At its end
/// it writes the warnings and errors, which may tell why a setting wasn't found, and the other lines that the settings
/// ask for. One at a time.
class ConsoleHold {
public:
    ConsoleHold();
    ~ConsoleHold();
    ConsoleHold(const ConsoleHold&) = delete;
    ConsoleHold& operator=(const ConsoleHold&) = delete;
};

}  // namespace qo::base::log

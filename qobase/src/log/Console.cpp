#include "Console.h"

#include <qo/base/log/Level.h>
#include <qo/base/log/Settings.h>

#include <cstdio>
#include <mutex>
#include <utility>
#include <vector>

namespace qo::base::log {

namespace {

constexpr std::size_t maxHeldLines = 1000;

// Never destroyed: contexts log until the process has ended.
struct Console {
    static Console& get() {
        static Console& console = *new Console;
        return console;
    }

    std::mutex mutex;  // guards the others, and keeps the lines in order
    bool isHeld = false;
    std::vector<std::pair<int, std::string>> heldLines;  // each with its level
};

void print(const std::string& line) {
    std::fwrite(line.data(), 1, line.size(), stdout);
    std::fflush(stdout);
}

}  // namespace

void writeToConsole(int level, std::string line) {
    Console& console = Console::get();
    const std::lock_guard lock(console.mutex);
    // After a fatal line the process may end.
    if (console.isHeld && level != level::fatal && console.heldLines.size() < maxHeldLines) {
        console.heldLines.emplace_back(level, std::move(line));
    } else {
        print(line);
    }
}

ConsoleHold::ConsoleHold() {
    Console& console = Console::get();
    const std::lock_guard lock(console.mutex);
    console.isHeld = true;
}

ConsoleHold::~ConsoleHold() {
    const bool isOn = (getOutputFlags() & flag::console) != 0;
    Console& console = Console::get();
    const std::lock_guard lock(console.mutex);
    console.isHeld = false;
    for (const auto& [level, line] : std::exchange(console.heldLines, {})) {
        if (isOn || level <= level::warn) {
            print(line);
        }
    }
}

}  // namespace qo::base::log

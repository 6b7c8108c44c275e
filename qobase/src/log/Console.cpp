#include "Console.h"

#include "ContextImplementation.h"

#include <qo/base/log/Settings.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

namespace qo::base::log {

namespace {

constexpr std::size_t maxHeldLines = 1000;

struct Line {
    const ContextImplementation* context;  // never destroyed
    int level;
    std::string text;
};

// Never destroyed: contexts log until the process has ended.
struct Console {
    static Console& get() {
        static Console& console = *new Console;
        return console;
    }

    std::mutex mutex;  // guards the others, and keeps the lines in order
    bool isHeld = false;
    std::vector<Line> heldLines;
};

void print(const std::string& line) {
    std::fwrite(line.data(), 1, line.size(), stdout);
    std::fflush(stdout);
}

// Asks for the context's pattern, because the context itself forgets it when the last user has gone.
bool isUnwanted(const Line& line) {
    if (line.level <= level::warn) {
        return false;
    }
    std::uint32_t flags = line.context->flags();
    std::string pattern;
    if (const auto registry = getContextLogging()) {
        registry->matchPattern(line.context->getName(), pattern, flags);
    }
    return !flag::allow(flags, flag::console & getOutputFlags()) ||
           !flag::allow(flags, line.level == level::verbose ? flag::verbose : flag::debug);
}

}  // namespace

void writeToConsole(const ContextImplementation& context, int level, std::string line) {
    Console& console = Console::get();
    const std::lock_guard lock(console.mutex);
    // After a fatal line the process may end.
    if (console.isHeld && level != level::fatal && console.heldLines.size() < maxHeldLines) {
        console.heldLines.push_back({&context, level, std::move(line)});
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
    Console& console = Console::get();
    std::unique_lock lock(console.mutex);
    std::vector<Line> lines = std::exchange(console.heldLines, {});
    lock.unlock();  // the registry may be the application's
    try {
        lines.erase(std::remove_if(lines.begin(), lines.end(), isUnwanted), lines.end());
    } catch (const std::bad_alloc&) {  // then some unwanted ones are printed, too
    }

    lock.lock();
    console.isHeld = false;
    // Those that have come meanwhile already went by the settings.
    for (const auto& held : {std::move(lines), std::exchange(console.heldLines, {})}) {
        for (const Line& line : held) {
            print(line.text);
        }
    }
}

}  // namespace qo::base::log

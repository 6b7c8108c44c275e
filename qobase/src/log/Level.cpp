/*
 * Translates log levels: levelName gives the text for a level number, and toLevel the level for a
 * bit of a context mask.
 */
#include <qo/base/log/Level.h>

namespace qo::base::log {

const char* levelName(int level) {
    switch (level) {
        case level::none:
            return "NONE";
        case level::fatal:
            return "FATAL";
        case level::error:
            return "ERROR";
        case level::warn:
            return "WARN";
        case level::info:
            return "INFO";
        case level::debug:
            return "DEBUG";
        case level::verbose:
            return "VERBOSE";
        default:
            // Also for values out of range, so the result is never null.
            return "?";
    }
}

int flag::toLevel(std::uint32_t levelBit) {
    switch (levelBit) {
        case flag::warn:
            return level::warn;
        case flag::error:
            return level::error;
        case flag::fatal:
            return level::fatal;
        case flag::verbose:
            return level::verbose;
        // Info has no case of its own: it ends up here, like unknown bits, and becomes debug.
        default:
            return level::debug;
    }
}

}  // namespace qo::base::log

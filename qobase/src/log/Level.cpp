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
            return "?";
    }
}

}  // namespace qo::base::log

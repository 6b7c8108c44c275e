#pragma once

#include <qo/base/config/Section.h>

namespace qo::base::log {

// Everything that section "DLT" of the configuration asks for, for as long as this object lives.
class Logger {
public:
    explicit Logger(const config::Section& settings);
    ~Logger();

    Logger(const Logger&) = delete;
    Logger& operator=(const Logger&) = delete;
};

}  // namespace qo::base::log

#include "Logger.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/log/Initialization.h>
#include <qo/base/os/ThreadName.h>
#include <qo/base/version/Version.h>

#include <memory>

namespace qo::base::log {

namespace {

// Made by the first start, so that at exit the output ends before the static contexts do.
std::unique_ptr<Logger>& logger() {
    static std::unique_ptr<Logger> instance;
    return instance;
}

}  // namespace

void initializeLogging(int argc, const char* const* argv, const std::string& name) {
    config::Configuration::loadCommandLine(argc, argv);
    if (!logger()) {
        if (const std::string threadName = name.empty() && argc > 0 ? argv[0] : name; !threadName.empty()) {
            os::registerThreadName(os::currentThreadId(), threadName);
        }
        logger() = std::make_unique<Logger>(config::Configuration::getSection("DLT"));
    }
    if (config::Configuration::getSection("main").getBool("PrintVersion", false)) {
        version::printVersions();
    }
    if (config::Configuration::getSection("DLT").getBool("PrintConfig", false)) {
        config::Configuration::dump();
    }
}

void shutdownLogging() {
    logger().reset();
}

}  // namespace qo::base::log

#include "Logger.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/Initialization.h>
#include <qo/base/os/ThreadName.h>
#include <qo/base/strings/Text.h>
#include <qo/base/version/Version.h>

#include <cstdint>
#include <memory>

namespace qo::base::log {

namespace {

// Made by the first start, so that at exit the output ends before the static contexts do.
std::unique_ptr<Logger>& logger() {
    static std::unique_ptr<Logger> instance;
    return instance;
}

// The application's own function for log messages, if it has passed the address of one. Never taken from the
// configuration: a file that names an address could make the process run anything.
LogCallbackStream::Callback findCallback(int argc, const char* const* argv) {
    constexpr std::string_view option = "--DLT.LogCallback=";
    std::uint64_t address = 0;
    for (int index = 1; index < argc; ++index) {
        if (strings::startsWith(argv[index], option, strings::Case::insensitive)) {
            address = config::Value({argv[index] + option.size()}).getUInt64(0, 0);
        }
    }
    return reinterpret_cast<LogCallbackStream::Callback>(static_cast<std::uintptr_t>(address));
}

void start(const config::Section& settings, LogCallbackStream::Callback callback, const std::string& threadName) {
    if (logger() && logger()->hasOutput()) {
        const Context context("qo::base::log::LogHelper", flag::standardMask);
        context.warn("initializeLogging() ignored, already initilized (fully)");
        return;
    }
    if (!threadName.empty()) {
        os::registerThreadName(os::currentThreadId(), threadName);
    }
    if (!logger()) {
        logger() = std::make_unique<Logger>(settings);
    }
    logger()->openOutput(settings, callback);
}

}  // namespace

void initializeLogging(int argc, const char* const* argv, const std::string& name) {
    config::Configuration::loadCommandLine(argc, argv);
    const config::Section settings = config::Configuration::getSection("DLT");
    start(settings, findCallback(argc, argv), name.empty() && argc > 0 ? argv[0] : name);

    if (config::Configuration::getSection("main").getBool("PrintVersion", false)) {
        version::printVersions();
    }
    if (settings.getBool("PrintConfig", false)) {
        config::Configuration::dump();
    }
}

void shutdownLogging() {
    logger().reset();
}

}  // namespace qo::base::log

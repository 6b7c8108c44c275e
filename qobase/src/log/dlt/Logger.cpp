#include "Logger.h"

#include <qo/base/log/Assertion.h>
#include <qo/base/log/Level.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>

namespace qo::base::log {

namespace {

constexpr std::uint16_t defaultContainerSize = 10024;

}  // namespace

Logger::Logger(const config::Section& settings) {
    setDumpCallStackOnAssertion(settings.getBool("DumpCallStackOnAssertion", false));
    setLogContainerMaxSize(settings.getUInt16("ContainerSize", defaultContainerSize));
    setIdentity({settings.getString("ECU", "ECU?"), settings.getString("Application", "?")});
    setOutputFlags(settings.getHex("Output", 0));

    const config::Value definitions = settings.getValue("Context");
    LogBag::apply({definitions.begin(), definitions.end()});
    setEarlyRegistration(settings.getBool("LogContextHash", true));
}

Logger::~Logger() {
    removeLogger();
    setContextLogging({});
    setIdentity({"----", "----"});
    setOutputFlags(getOutputFlags() | flag::dlt);
}

}  // namespace qo::base::log

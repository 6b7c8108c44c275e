/*
 * Static front of the process's one LoggerImplementation. create makes it, ensureStarted starts
 * it, the add and set functions choose where its output goes, and release destroys it. Without an
 * instance the calls do nothing and return false, null or 0, so callers needn't check first. The
 * two context logging functions at the end work without an instance, as they pass on to the
 * library's own settings.
 */
#include "Globals.h"
#include "dlt/LoggerImplementation.h"

#include <qo/base/config/Section.h>
#include <qo/base/log/Logger.h>
#include <qo/base/log/Settings.h>

#include <cstdlib>

namespace qo::base::log {

namespace {

// Never destroyed: a static destructor may still ask for it.
std::unique_ptr<LoggerImplementation>& instance() {
    static auto& logger = *new std::unique_ptr<LoggerImplementation>;
    return logger;
}

}  // namespace

bool Logger::create(const Options& options) {
    // An existing logger is kept and the new options are ignored; the result is true all the same.
    if (!exists()) {
        // Marks the log as this process's own. A forked child that creates its own Logger thus no
        // longer counts as inherited, and releaseAtExit will end it.
        Globals::get().process = getpid();
        instance() = std::make_unique<LoggerImplementation>(options);
        // Registered this late, so that the output ends before the static objects do.
        [[maybe_unused]] static const int endsAtExit = std::atexit(releaseAtExit);
    }
    return true;
}

bool Logger::createFromSection(const config::Section& section) {
    // A default Options supplies the value for each missing key.
    const Options defaults;
    const config::Value definitions = section.getValue("Context");
    // The values are passed by position, so their order has to follow that of Options.
    return create({section.getString("Application", defaults.application),
                   section.getString("AppDescription", defaults.description),
                   section.getString("ECU", defaults.ecuId),
                   {definitions.begin(), definitions.end()},
                   section.getHex("Output", defaults.outputFlags),
                   section.getUInt16("ContainerSize", defaults.containerSize),
                   section.getUInt("Buffer", defaults.bufferSize),
                   section.getBool("LogContextHash", defaults.earlyRegistration),
                   section.getBool("EnableExternalDltConfiguration", defaults.externalDltConfiguration)});
}

bool Logger::exists() {
    return instance() != nullptr;
}

void Logger::release() {
    // Leaves a null pointer, so exists() is false again and create may make a new logger. Calling
    // it twice does no harm.
    instance().reset();
}

void Logger::releaseAtExit() {
    // A forked child must not end its parent's logger: the threads that this would wait for don't
    // exist in the child.
    if (!Globals::get().isInherited()) {
        release();
    }
}

void Logger::ensureStarted() {
    if (exists()) {
        instance()->startOnce();
    }
}

// From here on, false means either that there is no logger or that the implementation has refused.
bool Logger::setLogCallback(LogCallbackStream::Callback callback) {
    return exists() && instance()->useCallback(callback);
}

bool Logger::addFileStream(const std::string& path, bool withStorageHeader) {
    return exists() && instance()->useFile(path, withStorageHeader);
}

bool Logger::addServerStream(std::uint16_t port, bool withStorageHeader) {
    return exists() && instance()->useTcpServer(port, withStorageHeader);
}

bool Logger::addClientStream(const std::string& host, std::uint16_t port, bool withStorageHeader) {
    return exists() && instance()->useTcpClient(host, port, withStorageHeader);
}

bool Logger::addIpcClient(const std::string& host, std::uint16_t port) {
    return exists() && instance()->useIpcClient(host, port);
}

bool Logger::addDaemonLogger(const std::string& fifoPath) {
    return exists() && instance()->useDaemon(fifoPath);
}

bool Logger::addLibraryLogger() {
    return exists() && instance()->useLibrary();
}

bool Logger::setMessageLogger(std::shared_ptr<IMessageLogger> logger) {
    return exists() && instance()->setMessageLogger(std::move(logger));
}

std::shared_ptr<IMessageLogger> Logger::getMessageLogger() {
    // Null without a logger, and initialization takes that as not yet done.
    return exists() ? instance()->messageLogger() : nullptr;
}

bool Logger::startIpcServer(std::uint16_t port) {
    return exists() && instance()->startIpcServer(port);
}

std::size_t Logger::getQueuedCount() {
    return exists() ? instance()->queue().queuedCount() : 0;
}

bool Logger::isOutputConnected() {
    return exists() && instance()->queue().isStreamConnected();
}

void Logger::setContextLogging(const boost::shared_ptr<IContextLogging>& registry) {
    // The qualification is needed: the plain name would find this member itself and recurse
    // without end. The same goes for getContextLogging below.
    log::setContextLogging(registry);
}

boost::shared_ptr<IContextLogging> Logger::getContextLogging() {
    return log::getContextLogging();
}

}  // namespace qo::base::log

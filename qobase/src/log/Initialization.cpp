/*
 * Brings logging up from the configuration and shuts it down again. The public functions differ
 * only in how they load the configuration; initialize then reads its "DLT" section and start does
 * the work once. setUp creates a Logger or takes the one that exists, starts it and opens one
 * output. ownsLogger remembers whose Logger it is, and shutdownLogging ends only one that was
 * created here.
 */
#include "Console.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/log/Assertion.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/Initialization.h>
#include <qo/base/log/Logger.h>
#include <qo/base/os/ThreadName.h>
#include <qo/base/strings/Text.h>
#include <qo/base/version/Version.h>

#include <algorithm>
#include <cstdint>
#include <iostream>
#include <utility>

namespace qo::base::log {

namespace {

using config::Configuration;

// False for a logger that somebody else has created with Logger::create: its output and its end are theirs.
bool ownsLogger = false;

// The application's own function for log messages, if it has passed the address of one. Never taken from the
// configuration: a file that names an address could make the process run anything.
LogCallbackStream::Callback findCallback(int argc, const char* const* argv) {
    constexpr std::string_view option = "--DLT.LogCallback=";
    // Stays 0 if the option isn't given, which makes a null callback, and setUp takes that as
    // none. If the option is repeated, the last one counts.
    std::uint64_t address = 0;
    for (int index = 1; index < argc; ++index) {
        if (strings::startsWith(argv[index], option, strings::Case::insensitive)) {
            address = config::Value({argv[index] + option.size()}).getUInt64(0, 0);
        }
    }
    return reinterpret_cast<LogCallbackStream::Callback>(static_cast<std::uintptr_t>(address));
}

// Anything but the four known words, an empty setting too, means once.
DebugAssertionsMode toAssertionsMode(std::string_view setting) {
    const std::string word = strings::toLower(setting);
    if (word == "all" || word == "true") {
        return DebugAssertionsMode::all;
    }
    return word == "none" || word == "false" ? DebugAssertionsMode::none : DebugAssertionsMode::once;
}

// The setting is "kind place flag", separated by spaces. An empty one opens nothing.
void openOutput(const std::string& setting) {
    const config::Value words(strings::split(setting, " ", strings::EmptyPieces::skip));
    if (words.isEmpty()) {
        return;
    }
    const std::string kind = strings::toLower(words.getString(0));
    const std::string place = words.getString(1);
    // The last colon separates the port, so "::1:3490" gives the host "::1" and the port 3490.
    // Without a colon, rfind returns npos and the minimum makes that the length: "box" is then all
    // host.
    const std::size_t colon = std::min(place.rfind(':'), place.size());
    const std::string host = place.substr(0, colon);
    // For "box" the colon is at 3, and 4 would be past the end, where substr throws. The minimum
    // keeps it at 3, which leaves an empty port text.
    const std::uint16_t port = config::Value({place.substr(std::min(colon + 1, place.size()))}).getUInt16(0, 0);

    if (kind == "file") {
        // A file gets storage headers unless the setting says no; the network streams get them
        // only on request.
        Logger::addFileStream(place, words.getBool(2, true));
    } else if (kind == "server") {
        Logger::addServerStream(words.getUInt16(1, 0), words.getBool(2, false));
    } else if (kind == "client") {
        Logger::addClientStream(host, port, words.getBool(2, false));
    } else if (kind == "ipc-client") {
        Logger::addIpcClient(host, port);
    } else if (kind == "daemon") {
        Logger::addDaemonLogger(place);
    } else {
        // Told on std::cerr, as the log has no output yet. "genivi" asks for the library by name
        // and gets no message.
        if (kind != "genivi") {
            std::cerr << "given logger target not legal, use implicit the genivi dlt library as fallback" << std::endl;
        }
        Logger::addLibraryLogger();
    }
}

void setUp(const config::Section& settings, LogCallbackStream::Callback callback) {
    if (!Logger::exists()) {
        // Only reached without a Logger, so ownsLogger stays false for one that the application
        // has made.
        ownsLogger = Logger::createFromSection(settings);
    }
    Logger::ensureStarted();
    // A callback goes before the "Logger" setting and is set on a foreign Logger too. The setting
    // opens an output only on our own.
    if (callback) {
        Logger::setLogCallback(callback);
    } else if (ownsLogger) {
        openOutput(settings.getString("Logger"));
    }
    if (settings.hasKey("Logger-IPC-Server")) {
        Logger::startIpcServer(settings.getUInt16("Logger-IPC-Server", 0));
    }
}

void start(const config::Section& settings, const std::string& threadName, LogCallbackStream::Callback callback) {
    // The message logger tells whether initialization is complete, not the Logger: one that exists
    // without a message logger is still set up below.
    if (Logger::getMessageLogger()) {
        const Context context("qo::base::log::LogHelper", flag::standardMask);
        context.warn("initializeLogging() ignored, already initilized (fully)");
        return;
    }
    if (!threadName.empty()) {
        os::registerThreadName(os::currentThreadId(), threadName);
    }
    setDebugAssertionsMode(toAssertionsMode(settings.getString("DebugAssertions")));
    setDumpCallStackOnAssertion(settings.getBool("DumpCallStackOnAssertion", false));
    try {
        setUp(settings, callback);
    } catch (...) {  // no memory: the next call mustn't find a log that lacks its patterns or its output
        // Releases the Logger only if it was created here; somebody else's stays as it is.
        shutdownLogging();
        throw;
    }
}

template <class Load>
void initialize(Load load, const std::string& name, LogCallbackStream::Callback callback = nullptr) {
    const ConsoleHold hold;
    // Has to come before getSection, which reads what this has loaded.
    load();
    const config::Section settings = Configuration::getSection("DLT");
    start(settings, name, callback);
    if (Configuration::getSection("main").getBool("PrintVersion", false)) {
        version::printVersions();
    }
    if (settings.getBool("PrintConfig", false)) {
        Configuration::dump();
    }
}

}  // namespace

void initializeLogging(int argc, const char* const* argv, const std::string& name) {
    // Without a name the program's path from argv[0] names the thread. If argc is 0 as well, the
    // name stays empty and start registers none.
    initialize([&] { Configuration::loadCommandLine(argc, argv); }, name.empty() && argc > 0 ? argv[0] : name,
               findCallback(argc, argv));
}

void initializeLoggingFromFile(const std::string& path, const std::string& name) {
    initialize([&] { Configuration::loadFile(path); }, name);
}

void initializeLoggingFromText(std::string_view text, const std::string& name) {
    initialize([&] { Configuration::loadString(text); }, name);
}

void initializeLogging(const std::string& name) {
    // Loads nothing: the settings are those that Configuration already holds.
    initialize([] {}, name);
}

std::size_t pendingLogCount() {
    return Logger::getQueuedCount();
}

void shutdownLogging() {
    // The flag is cleared before the release, so a second call does nothing.
    if (std::exchange(ownsLogger, false)) {
        Logger::release();
    }
}

}  // namespace qo::base::log

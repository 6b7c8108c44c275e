#pragma once

#include <qo/base/log/IContextLogging.h>
#include <qo/base/log/LogCallbackStream.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace qo::base::config {
class Section;
}

namespace qo::base::log {

class IMessageLogger;

/// Sets up the process's log step by step; initializeLogging does the same from the configuration.
///
///     Logger::create({"NAV", "Navigation", "ECU1"});
///     Logger::addFileStream("navigation.dlt", true);
///     Logger::release();
///
/// Before create and after release, the other functions do nothing and return false, 0 or null. Call them from one
/// thread at a time; all others may log meanwhile.
class Logger {
public:
    /// The keys of section "DLT" (see Initialization.h), with their defaults.
    struct Options {
        std::string application = "?";
        std::string description = "-?-";
        std::string ecuId = "ECU?";
        std::vector<std::string> contextDefinitions{};
        std::uint32_t outputFlags = 0;
        std::uint16_t containerSize = 10024;
        unsigned bufferSize = 10000;
        bool earlyRegistration = true;  // "LogContextHash"
        bool externalDltConfiguration = false;
    };

    /// Change nothing if the logger exists already. Return true: it exists afterwards.
    static bool create(const Options& options);
    static bool createFromSection(const config::Section& section);
    static bool exists();

    /// Closes the output and drops the registry. Records are kept again for the next output. Happens by itself when the
    /// process exits.
    static void release();
    /// For std::atexit: as release, but does nothing in a child that was forked after create.
    static void releaseAtExit();

    /// Applies the context definitions and the early registration, once. The first output does so too.
    static void ensureStarted();

    /// Each of these replaces the output and gives it the records kept so far. False if it can't be set up.
    static bool setLogCallback(LogCallbackStream::Callback callback);
    static bool addFileStream(const std::string& path, bool withStorageHeader);
    static bool addServerStream(std::uint16_t port, bool withStorageHeader);
    static bool addClientStream(const std::string& host, std::uint16_t port, bool withStorageHeader);
    static bool addIpcClient(const std::string& host, std::uint16_t port);
    static bool addDaemonLogger(const std::string& fifoPath);
    static bool addLibraryLogger();
    static bool setMessageLogger(std::shared_ptr<IMessageLogger> logger);

    /// Null until there is an output.
    static std::shared_ptr<IMessageLogger> getMessageLogger();

    /// Takes in the records of other processes. A server that runs already stays as it is.
    static bool startIpcServer(std::uint16_t port);

    /// The records that wait for a peer.
    static std::size_t getQueuedCount();
    /// Whether the output is a stream that takes records now. A file always does, even if it can't be written.
    static bool isOutputConnected();

    /// As in Settings.h. These are thread-safe and need no logger.
    static void setContextLogging(const boost::shared_ptr<IContextLogging>& registry);
    static boost::shared_ptr<IContextLogging> getContextLogging();
};

}  // namespace qo::base::log

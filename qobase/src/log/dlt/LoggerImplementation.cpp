/*
 * Sets up logging for the process and lets the caller choose the output with one of the use
 * functions. Each builds a stream or a logger and ends in setMessageLogger(), which applies the
 * context settings once, installs the logger and keeps it. Streams pass through useStream(), which
 * first attaches them to the shared queue. Without a callback or a socket adapter the functions
 * return false and leave the current output as it is. startIpcServer() lets the records of other
 * processes into the same queue.
 */
#include "LoggerImplementation.h"

#include "DltDaemonLogger.h"
#include "DltLibraryLogger.h"
#include "DltStreamLogger.h"

#include <qo/base/log/IPCLogClient.h>
#include <qo/base/log/Level.h>
#include <qo/base/log/LogFileStream.h>
#include <qo/base/log/LogSocketClient.h>
#include <qo/base/log/LogSocketServer.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>

#include <algorithm>
#include <utility>

namespace qo::base::log {

namespace {

// Behind a socket wait all records that the queue had kept, and then some.
constexpr std::size_t socketReserve = 1000;
constexpr std::size_t incomingQueueLimit = 100;

bool isDltOn() {
    return (getOutputFlags() & flag::dlt) != 0;
}

// Drops everything. Stands in for the daemon and the DLT library while DLT output is off.
class NoLogger final : public IMessageLogger {
public:
    void registerContext(const AnchorPtr&, int, bool) override {}
    bool announceContext(const RecordHead&, std::uint16_t, std::string_view) override { return true; }
    void logText(const RecordHead&, std::string_view, std::string_view) override {}
    void logProtobuf(const RecordHead&, const google::protobuf::MessageLite&) override {}
    void logBinary(const RecordHead&, std::uint32_t, std::string_view) override {}
    // Announcing a context succeeds above, yet nothing is delivered.
    bool isDelivering() const override { return false; }
};

}  // namespace

LoggerImplementation::LoggerImplementation(const Logger::Options& options)
    : m_Options(options),
      m_Queue(std::make_shared<LogContentQueue>(options.bufferSize)) {
    // Has to be done before an output is chosen, as DltStreamLogger takes the identity when it is
    // made.
    setIdentity({options.ecuId, options.application});
    setOutputFlags(options.outputFlags);
    ensureContextLogging();
    // A smaller configured size is raised: 200 counts as 500.
    setLogContainerMaxSize(std::max(options.containerSize, DltLogger::minimumSize));
}

// Restores the state before the first start, so that the next one finds the same: records are kept, contexts register
// again and get the same ids. Only the console stays as it was configured.
LoggerImplementation::~LoggerImplementation() {
    removeLogger();
    m_Queue->setStream(nullptr);
    resetContextLogging();
    setIdentity({"----", "----"});
    setOutputFlags(getOutputFlags() | flag::dlt);
}

void LoggerImplementation::startOnce() {
    // exchange() returns the old value, so only the first call gets in. Changing to another output
    // doesn't apply the definitions again.
    if (!std::exchange(m_IsStarted, true)) {
        LogBag::apply(m_Options.contextDefinitions);
        setEarlyRegistration(m_Options.earlyRegistration);
    }
}

bool LoggerImplementation::useCallback(LogCallbackStream::Callback callback) {
    // A null callback ends the expression before a stream is made.
    return callback && useStream(std::make_unique<LogCallbackStream>(callback, dltFraming(false)));
}

bool LoggerImplementation::useFile(const std::string& path, bool withStorageHeader) {
    return useStream(std::make_unique<LogFileStream>(path, dltFraming(withStorageHeader)));
}

bool LoggerImplementation::useTcpServer(std::uint16_t port, bool withStorageHeader) {
    auto adapter = ipc::SocketServerAdapter::create(typeid(Logger), port, m_Options.bufferSize + socketReserve);
    // Without an adapter the expression stops here, and the queue keeps the stream that it has.
    return adapter &&
           useStream(std::make_unique<LogSocketServer>(*m_Queue, std::move(adapter), dltFraming(withStorageHeader)));
}

bool LoggerImplementation::useTcpClient(const std::string& host, std::uint16_t port, bool withStorageHeader) {
    auto adapter = ipc::SocketClientAdapter::create(typeid(Logger), host, port, m_Options.bufferSize + socketReserve);
    return adapter &&
           useStream(std::make_unique<LogSocketClient>(*m_Queue, std::move(adapter), dltFraming(withStorageHeader)));
}

bool LoggerImplementation::useIpcClient(const std::string& host, std::uint16_t port) {
    auto adapter = ipc::SocketClientAdapter::create(typeid(Logger), host, port, m_Options.bufferSize + socketReserve);
    // Takes no DLT framing, unlike the TCP client.
    return adapter && useStream(std::make_unique<IPCLogClient>(*m_Queue, std::move(adapter)));
}

bool LoggerImplementation::useDaemon(const std::string& path) {
    if (!isDltOn()) {
        // The result is true because dropping the records is what the output flags ask for, not a
        // failure.
        return setMessageLogger(std::make_shared<NoLogger>());
    }
    // DltLogger cuts content by this size, so the smaller of the configured limit and the daemon
    // logger's own one has to win.
    return useStream(std::make_unique<DltDaemonLogger>(path),
                     std::min<std::size_t>(getLogContainerMaxSize(), DltDaemonLogger::maxRecordSize));
}

bool LoggerImplementation::useLibrary() {
    if (!isDltOn()) {
        return setMessageLogger(std::make_shared<NoLogger>());
    }
    return setMessageLogger(std::make_shared<DltLibraryLogger>(m_Options.application, m_Options.description,
                                                               m_Options.externalDltConfiguration));
}

bool LoggerImplementation::useStream(std::unique_ptr<ILogStream> stream, std::size_t recordSize) {
    // First the stream, then the logger that writes into its queue.
    m_Queue->setStream(std::move(stream));
    return setMessageLogger(std::make_shared<DltStreamLogger>(m_Queue, recordSize));
}

bool LoggerImplementation::setMessageLogger(std::shared_ptr<IMessageLogger> logger) {
    // Checked before startOnce(), so that a call without a logger changes nothing.
    if (!logger) {
        return false;
    }
    startOnce();  // first, so that the output learns the configured levels
    installLogger(logger);
    // Moved from only here, after installLogger() has been given the pointer.
    m_MessageLogger = std::move(logger);
    return true;
}

bool LoggerImplementation::startIpcServer(std::uint16_t port) {
    // A running server is kept, even when another port is asked for. After a failure the pointer
    // is still null, so a later call tries again.
    if (!m_IPCServer) {
        if (auto adapter = ipc::SocketServerAdapter::create(typeid(Logger), port, incomingQueueLimit)) {
            m_IPCServer = std::make_unique<IPCLogServer>(*m_Queue, std::move(adapter));
        }
    }
    return m_IPCServer != nullptr;
}

}  // namespace qo::base::log

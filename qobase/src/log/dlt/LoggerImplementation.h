#pragma once

#include <qo/base/log/DltFraming.h>
#include <qo/base/log/IMessageLogger.h>
#include <qo/base/log/IPCLogServer.h>
#include <qo/base/log/LogCallbackStream.h>
#include <qo/base/log/LogContentQueue.h>
#include <qo/base/log/Logger.h>

#include <cstddef>
#include <memory>
#include <string>

namespace qo::base::log {

/// The state behind Logger, which describes the operations: the settings of all contexts, one output for their records,
/// and a server that takes in those of other processes. Not thread-safe.
class LoggerImplementation {
public:
    explicit LoggerImplementation(const Logger::Options& options);
    ~LoggerImplementation();

    LoggerImplementation(const LoggerImplementation&) = delete;
    LoggerImplementation& operator=(const LoggerImplementation&) = delete;

    void startOnce();

    bool useCallback(LogCallbackStream::Callback callback);
    bool useFile(const std::string& path, bool withStorageHeader);
    bool useTcpServer(std::uint16_t port, bool withStorageHeader);
    bool useTcpClient(const std::string& host, std::uint16_t port, bool withStorageHeader);
    bool useIpcClient(const std::string& host, std::uint16_t port);
    bool useDaemon(const std::string& path);
    bool useLibrary();
    bool setMessageLogger(std::shared_ptr<IMessageLogger> logger);
    bool startIpcServer(std::uint16_t port);

    const std::shared_ptr<IMessageLogger>& messageLogger() const { return m_MessageLogger; }
    const LogContentQueue& queue() const { return *m_Queue; }

private:
    bool useStream(std::unique_ptr<ILogStream> stream, std::size_t recordSize = LogContentQueue::maxRecordSize);
    DltFraming dltFraming(bool withStorageHeader) const { return {withStorageHeader, m_Options.ecuId}; }

    const Logger::Options m_Options;
    const std::shared_ptr<LogContentQueue> m_Queue;
    std::shared_ptr<IMessageLogger> m_MessageLogger;
    std::unique_ptr<IPCLogServer> m_IPCServer;  // writes into the queue
    bool m_IsStarted = false;
};

}  // namespace qo::base::log

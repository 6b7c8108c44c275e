#pragma once

#include <qo/base/config/Section.h>
#include <qo/base/log/IMessageLogger.h>
#include <qo/base/log/IPCLogServer.h>
#include <qo/base/log/LogCallbackStream.h>
#include <qo/base/log/LogContentQueue.h>
#include <qo/base/log/LogSocketClient.h>

#include <cstddef>
#include <memory>
#include <string>

namespace qo::base::log {

/// What section "DLT" of the configuration asks for, for as long as this object lives: the settings of all contexts,
/// one output for their records, and a server that takes in those of other processes.
class Logger {
public:
    explicit Logger(const config::Section& settings);
    ~Logger();

    Logger(const Logger&) = delete;
    Logger& operator=(const Logger&) = delete;

    /// Sends all records, and first those that have waited, to the callback or, without one, to what the key "Logger"
    /// names. When that is nothing, or can't be opened, records go on waiting.
    void openOutput(const config::Section& settings, LogCallbackStream::Callback callback);
    bool hasOutput() const { return m_HasOutput; }

private:
    void useStream(std::unique_ptr<ILogStream> stream, std::size_t recordSize = LogContentQueue::maxRecordSize);
    void useServer(std::uint16_t port, DltFraming framing);
    void useClient(const std::string& address, LogSocketClient::Framing framing);
    void useDaemon(const std::string& path);
    void useLibrary(const config::Section& settings);
    void install(std::shared_ptr<IMessageLogger> logger);

    const std::size_t m_Capacity;  // of the queue, in records
    const std::shared_ptr<LogContentQueue> m_Queue;
    std::unique_ptr<IPCLogServer> m_IPCServer;  // writes into the queue
    bool m_HasOutput = false;
};

}  // namespace qo::base::log

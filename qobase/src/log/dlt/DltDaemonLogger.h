#pragma once

#include <qo/base/log/Context.h>
#include <qo/base/log/DltFormat.h>
#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>

#include <chrono>
#include <climits>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Writes the log straight into the FIFO of the DLT daemon, without the DLT library. Never waits: records are lost
/// while the FIFO is full or has no reader. A daemon that starts later, or again, is found within a second.
///
/// All programs of the machine share the FIFO, and only a write of up to PIPE_BUF bytes enters it whole or not at all.
/// So a larger record is shortened to the beginning of its text and a note of its size.
class DltDaemonLogger final : public ILogStream {
public:
    /// Precedes each message in the FIFO and marks it as a log message.
    static constexpr std::string_view userHeader{"DUH\x01\x01\0\0\0", 8};
    static constexpr std::size_t maxRecordSize = PIPE_BUF - userHeader.size() - dlt::startSize;

    /// The environment variable DLT_PIPE_DIR overrules the path; an empty one stands for the usual place.
    explicit DltDaemonLogger(std::string_view path);
    ~DltDaemonLogger() override;

    DltDaemonLogger(const DltDaemonLogger&) = delete;
    DltDaemonLogger& operator=(const DltDaemonLogger&) = delete;

    bool isConnected() const override { return true; }
    bool isDropping() const override { return m_Fifo < 0; }
    void write(std::string_view record) override;

private:
    void open();
    void close();
    void send(std::string_view bytes);

    const ContextStandard m_Log{typeid(DltDaemonLogger)};
    std::string m_Path;
    DltFraming m_Framing{false, {}};
    int m_Fifo = -1;
    std::chrono::steady_clock::time_point m_LastAttempt;
};

}  // namespace qo::base::log

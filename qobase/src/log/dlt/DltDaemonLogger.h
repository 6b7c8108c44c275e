#pragma once

#include <qo/base/log/Context.h>
#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>

#include <chrono>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Writes the log straight into the FIFO of the DLT daemon, without the DLT library. Never waits: what the daemon is
/// too slow for is lost, and so is everything while there is no daemon. One that comes later, or comes back, is found
/// within a second.
class DltDaemonLogger final : public ILogStream {
public:
    /// The environment variable DLT_PIPE_DIR overrules the path; an empty one stands for the usual place.
    explicit DltDaemonLogger(std::string_view path);
    ~DltDaemonLogger() override;

    DltDaemonLogger(const DltDaemonLogger&) = delete;
    DltDaemonLogger& operator=(const DltDaemonLogger&) = delete;

    bool isConnected() const override { return true; }
    void write(std::string_view record) override;

private:
    void open();
    void close();
    std::size_t send(std::string_view bytes);

    const ContextStandard m_Log{typeid(DltDaemonLogger)};
    std::string m_Path;
    DltFraming m_Framing{false, {}};
    int m_Fifo = -1;
    std::chrono::steady_clock::time_point m_LastAttempt;
    std::string m_Rest;  // of a message that the FIFO had only taken in part
};

}  // namespace qo::base::log

#include "DltDaemonLogger.h"

#include <qo/base/log/Settings.h>
#include <qo/base/strings/Text.h>

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

namespace qo::base::log {

namespace {

using namespace std::string_view_literals;

// Stands in front of each message in the FIFO and says that it is one.
constexpr std::string_view userHeader = "DUH\x01\x01\0\0\0"sv;

constexpr std::chrono::seconds retryInterval(1);

// Writing to a FIFO without a reader raises SIGPIPE, which would end the process. The calling thread gets none while
// this object lives; the rest of the process keeps its own way with the signal.
class BrokenPipeGuard {
public:
    BrokenPipeGuard() {
        sigemptyset(&m_BrokenPipe);
        sigaddset(&m_BrokenPipe, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &m_BrokenPipe, &m_Previous);
    }
    ~BrokenPipeGuard() { pthread_sigmask(SIG_SETMASK, &m_Previous, nullptr); }

    // Takes back the signal that a write has just raised.
    void swallow() const {
        if (!sigismember(&m_Previous, SIGPIPE)) {
            const timespec noTime{};
            sigtimedwait(&m_BrokenPipe, nullptr, &noTime);
        }
    }

private:
    sigset_t m_BrokenPipe;
    sigset_t m_Previous;
};

}  // namespace

DltDaemonLogger::DltDaemonLogger(std::string_view path) : m_Path(strings::trim(path, " \t\r\n")) {
    if (const char* const directory = std::getenv("DLT_PIPE_DIR"); directory && *directory) {
        m_Path = std::string(directory) + "/dlt";
        m_Log.debug("use pipe %s set by DLT_PIPE_DIR", m_Path.c_str());
    } else if (m_Path.empty()) {
        m_Path = "/var/tmp/dlt";
        m_Log.debug("use default pipe %s", m_Path.c_str());
    }
    open();
    if (m_Fifo < 0) {
        m_Log.error("Logging disabled, FIFO %s cannot be opened with open()!", m_Path.c_str());
    }
}

DltDaemonLogger::~DltDaemonLogger() {
    close();
}

void DltDaemonLogger::open() {
    m_LastAttempt = std::chrono::steady_clock::now();
    m_Fifo = ::open(m_Path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
}

void DltDaemonLogger::close() {
    if (m_Fifo >= 0) {
        ::close(m_Fifo);
    }
    m_Fifo = -1;
    m_Rest.clear();
}

// Nothing is logged here: the line would come back through the locks of the logging system.
void DltDaemonLogger::write(std::string_view record) {
    const std::string message = m_Framing(record);
    if (message.size() >= getLogContainerMaxSize()) {
        return;  // the daemon's buffer is no larger
    }
    if (m_Fifo < 0 && std::chrono::steady_clock::now() - m_LastAttempt >= retryInterval) {
        open();
    }
    m_Rest.erase(0, send(m_Rest));
    if (!m_Rest.empty()) {
        return;
    }
    std::string bytes(userHeader);
    bytes += message;
    if (const std::size_t sent = send(bytes); sent > 0) {
        m_Rest = bytes.substr(sent);
    }
}

// Gives how many bytes the FIFO has taken.
std::size_t DltDaemonLogger::send(std::string_view bytes) {
    if (m_Fifo < 0 || bytes.empty()) {
        return 0;
    }
    const BrokenPipeGuard guard;
    const ssize_t sent = ::write(m_Fifo, bytes.data(), bytes.size());
    if (sent < 0 && errno == EPIPE) {
        guard.swallow();
        close();
    }
    return sent > 0 ? static_cast<std::size_t>(sent) : 0;
}

}  // namespace qo::base::log

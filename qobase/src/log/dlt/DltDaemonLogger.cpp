#include "DltDaemonLogger.h"

#include <qo/base/log/DltRecord.h>
#include <qo/base/log/Settings.h>
#include <qo/base/os/Environment.h>
#include <qo/base/os/Path.h>
#include <qo/base/strings/Text.h>

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>

namespace qo::base::log {

namespace {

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
    if (const std::string directory = os::Environment::get("DLT_PIPE_DIR"); !directory.empty()) {
        m_Path = os::Path::join(directory, "dlt");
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
}

// Nothing is logged here: the line would come back through the locks of the logging system.
void DltDaemonLogger::write(std::string_view record) {
    if (dlt::startSize + record.size() >= getLogContainerMaxSize()) {
        return;  // the daemon's buffer is no larger
    }
    if (m_Fifo < 0 && std::chrono::steady_clock::now() - m_LastAttempt >= retryInterval) {
        open();
    }
    // Only records of other processes can be too large: our own are cut into pieces before.
    send(std::string(userHeader) +
         (record.size() <= maxRecordSize ? m_Framing(record) : m_Framing(DltRecord::shorten(record, maxRecordSize))));
}

void DltDaemonLogger::send(std::string_view bytes) {
    if (m_Fifo < 0) {
        return;
    }
    const BrokenPipeGuard guard;
    if (::write(m_Fifo, bytes.data(), bytes.size()) < 0 && errno == EPIPE) {
        guard.swallow();
        close();
    }
}

}  // namespace qo::base::log

#include <qo/base/log/Context.h>
#include <qo/base/log/LogFileStream.h>

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

namespace qo::base::log {

// A std::ofstream can't be opened close-on-exec.
LogFileStream::LogFileStream(const std::string& path, DltFraming framing)
    : m_Framing(std::move(framing)),
      m_File(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_LARGEFILE | O_CLOEXEC, 0666)),
      m_IsDropping(m_File < 0) {
    if (m_File < 0) {
        ContextStandard(typeid(LogFileStream)).error("Can't write the log to %s", path.c_str());
    }
}

LogFileStream::~LogFileStream() {
    close();
}

void LogFileStream::close() {
    if (m_File >= 0) {
        ::close(std::exchange(m_File, -1));
    }
}

void LogFileStream::write(std::string_view record) {
    if (m_File < 0) {
        return;
    }
    const std::string frame = m_Framing(record);
    std::string_view rest = frame;
    while (!rest.empty()) {
        const ssize_t written = TEMP_FAILURE_RETRY(::write(m_File, rest.data(), rest.size()));
        if (written <= 0) {
            break;
        }
        rest.remove_prefix(static_cast<std::size_t>(written));
    }
    m_IsDropping = !rest.empty();
    if (m_IsDropping && rest.size() < frame.size()) {
        takeBack(frame.size() - rest.size());
    }
}

// A reader would never find the records behind one that is incomplete.
void LogFileStream::takeBack(std::size_t size) {
    const off64_t end = ::lseek64(m_File, -static_cast<off64_t>(size), SEEK_CUR);
    if (end < 0) {
        close();  // a pipe takes nothing back
        return;
    }
    // This may fail while the disk is full. The next records overwrite the rest then.
    [[maybe_unused]] const int result = ::ftruncate64(m_File, end);
}

}  // namespace qo::base::log

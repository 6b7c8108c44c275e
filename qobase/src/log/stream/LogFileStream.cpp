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
      m_File(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_LARGEFILE | O_CLOEXEC, 0666)) {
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
    const std::string frame = m_Framing(record);
    for (std::string_view rest = frame; m_File >= 0 && !rest.empty();) {
        const ssize_t written = TEMP_FAILURE_RETRY(::write(m_File, rest.data(), rest.size()));
        if (written > 0) {
            rest.remove_prefix(static_cast<std::size_t>(written));
        } else {
            close();  // a reader would never find the records behind one that is incomplete
        }
    }
}

}  // namespace qo::base::log

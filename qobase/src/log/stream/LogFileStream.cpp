#include <qo/base/log/Context.h>
#include <qo/base/log/LogFileStream.h>

#include <utility>

namespace qo::base::log {

LogFileStream::LogFileStream(const std::string& path, DltFraming framing)
    : m_Framing(std::move(framing)),
      m_File(path, std::ios::binary | std::ios::trunc) {
    if (!m_File) {
        ContextStandard(typeid(LogFileStream)).error("Can't write the log to %s", path.c_str());
    }
}

void LogFileStream::write(std::string_view record) {
    const std::string frame = m_Framing(record);
    m_File.write(frame.data(), static_cast<std::streamsize>(frame.size()));
    m_File.flush();
}

}  // namespace qo::base::log

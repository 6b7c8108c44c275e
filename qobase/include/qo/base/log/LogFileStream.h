#pragma once

#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>

#include <cstddef>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Writes the log into a file, replacing its content. Writes each record at once, so that a crash loses none. Drops the
/// records that the file doesn't take, as on a full disk, and all if it can't be opened, which is logged.
class LogFileStream final : public ILogStream {
public:
    LogFileStream(const std::string& path, DltFraming framing);
    ~LogFileStream() override;

    LogFileStream(const LogFileStream&) = delete;
    LogFileStream& operator=(const LogFileStream&) = delete;

    bool isConnected() const override { return true; }
    bool isDropping() const override { return m_IsDropping; }
    void write(std::string_view record) override;

private:
    void close();
    void takeBack(std::size_t size);

    DltFraming m_Framing;
    int m_File;         // -1 if it can't be written
    bool m_IsDropping;  // as of the last record
};

}  // namespace qo::base::log

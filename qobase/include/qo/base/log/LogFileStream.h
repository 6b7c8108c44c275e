#pragma once

#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>

#include <string>

namespace qo::base::log {

/// Writes the log into a file, replacing its content. Writes each record at once, so that a crash loses none. If the
/// file can't be opened, that is logged and all records are dropped. So are all after a write has failed.
class LogFileStream final : public ILogStream {
public:
    LogFileStream(const std::string& path, DltFraming framing);
    ~LogFileStream() override;

    LogFileStream(const LogFileStream&) = delete;
    LogFileStream& operator=(const LogFileStream&) = delete;

    bool isConnected() const override { return true; }
    bool isDropping() const override { return m_File < 0; }
    void write(std::string_view record) override;

private:
    void close();

    DltFraming m_Framing;
    int m_File;  // -1 after a failure
};

}  // namespace qo::base::log

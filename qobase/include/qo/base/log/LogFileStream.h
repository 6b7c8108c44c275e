#pragma once

#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>

#include <fstream>
#include <string>

namespace qo::base::log {

/// Writes the log into a file, in place of what the file held. Each record is in the file at once, so that a crash
/// loses none. Without the file, logging goes on and the records are lost.
class LogFileStream final : public ILogStream {
public:
    LogFileStream(const std::string& path, DltFraming framing);

    bool isConnected() const override { return true; }
    void write(std::string_view record) override;

private:
    DltFraming m_Framing;
    std::ofstream m_File;
};

}  // namespace qo::base::log

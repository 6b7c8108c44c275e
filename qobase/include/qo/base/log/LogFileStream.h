#pragma once

#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>

#include <fstream>
#include <string>

namespace qo::base::log {

/// Writes the log into a file, replacing its content. Flushes after each record, so that a crash loses none. If the
/// file can't be opened, that is logged and all records are dropped.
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

#pragma once

#include <qo/base/log/IMessageLogger.h>
#include <qo/base/log/Settings.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Puts together the body of one DLT message, from the ECU id on: what a LogContentQueue takes.
///
///     DltRecord record(identity, head, head.anchor->id);
///     record.addText("started");
///     queue.write(record.finish(head.tender));
class DltRecord {
public:
    DltRecord(const Identity& identity, const RecordHead& head, std::string_view contextId);

    void addInt32(std::uint32_t value);
    void addText(std::string_view text);
    void addBytes(std::string_view bytes);

    /// The tender comes last. The result lives as long as this object.
    std::string_view finish(const NDltTender::DltTender& tender);

private:
    void beginArgument(std::uint32_t type);

    std::string m_Bytes;
};

}  // namespace qo::base::log

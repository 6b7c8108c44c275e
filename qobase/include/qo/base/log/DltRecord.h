#pragma once

#include <qo/base/log/IMessageLogger.h>
#include <qo/base/log/Settings.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Builds one record (see DltFormat.h), as a LogContentQueue takes it. DltFraming turns it into a whole DLT message.
/// Not thread-safe.
///
///     DltRecord record(identity, head, head.anchor->id);
///     record.addText("started");
///     queue.write(record.finish(head.tender));
class DltRecord {
public:
    DltRecord(const Identity& identity, const RecordHead& head, std::string_view contextId);

    /// A record has room for 255 arguments, of which the tender takes two. Texts and bytes are cut to 65535 bytes.
    void addInt32(std::uint32_t value);
    void addText(std::string_view text);
    void addBytes(std::string_view bytes);

    /// The tender comes last. The result lives as long as this object.
    std::string_view finish(const NDltTender::DltTender& tender);

    /// Makes a record that is larger than `size` fit: keeps its head, and as the only argument the beginning of its
    /// text, if it has one, with a note of the former size. `size` must be 100 or more.
    static std::string shorten(std::string_view record, std::size_t size);

private:
    explicit DltRecord(std::string_view head) : m_Bytes(head) {}

    void beginArgument(std::uint32_t type);
    void addWithLength(std::uint32_t type, std::string_view content);

    std::string m_Bytes;
};

}  // namespace qo::base::log

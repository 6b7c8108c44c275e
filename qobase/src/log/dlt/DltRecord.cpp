/*
 * Builds the body of a DLT message in one growing string. The constructor writes the fixed head
 * with an argument count of 0, each added argument raises that count and appends its type word and
 * content, and finish() closes with the tender. shorten() makes a small replacement for a record
 * that is too big.
 */
#include <qo/base/log/Bytes.h>
#include <qo/base/log/DltFormat.h>
#include <qo/base/log/DltRecord.h>

#include <algorithm>

namespace qo::base::log {

DltRecord::DltRecord(const Identity& identity, const RecordHead& head, std::string_view contextId) {
    writeFixedString(m_Bytes, identity.ecuId, dlt::idSize);
    appendBigEndian(m_Bytes, head.timestamp, 4);
    m_Bytes += static_cast<char>(setBits(head.level, 1, 4, 4));  // bit 0: the arguments have types
    m_Bytes += '\0';
    writeFixedString(m_Bytes, identity.applicationId, dlt::idSize);
    writeFixedString(m_Bytes, contextId, dlt::idSize);
}

void DltRecord::beginArgument(std::uint32_t type) {
    // The count is a single byte in the head already written, so a record can have 255 arguments
    // at most.
    ++m_Bytes[dlt::argumentCountPosition];
    appendLittleEndian(m_Bytes, type, 4);
}

void DltRecord::addInt32(std::uint32_t value) {
    beginArgument(dlt::int32);
    appendLittleEndian(m_Bytes, value, 4);
}

void DltRecord::addWithLength(std::uint32_t type, std::string_view content) {
    // The length field has two bytes. Cutting first keeps it equal to what is appended.
    content = content.substr(0, UINT16_MAX);
    beginArgument(type);
    appendLittleEndian(m_Bytes, content.size(), 2);
    m_Bytes += content;
}

void DltRecord::addText(std::string_view text) {
    addWithLength(dlt::text, text);
}

void DltRecord::addBytes(std::string_view bytes) {
    addWithLength(dlt::bytes, bytes);
}

std::string_view DltRecord::finish(const NDltTender::DltTender& tender) {
    beginArgument(dlt::uint32);
    appendLittleEndian(m_Bytes, dlt::tenderTypeId, 4);
    addBytes(tender.SerializeAsString());
    return m_Bytes;
}

std::string DltRecord::shorten(std::string_view record, std::size_t size) {
    DltRecord shortened(record.substr(0, dlt::recordHeadSize));
    shortened.m_Bytes[dlt::argumentCountPosition] = 0;

    constexpr std::size_t textStart = dlt::recordHeadSize + 4 + 2;  // after the type word and the length
    const std::string note = "...size error:" + std::to_string(record.size());
    std::string text;
    // Only a text without a name starts at textStart; other records keep just the note. With size
    // 1000, a textStart of 24 and a note of 19 bytes, up to 957 bytes of the text are taken.
    if ((fromLittleEndian(record.substr(dlt::recordHeadSize, 4)) & (dlt::text | dlt::variableInfo)) == dlt::text) {
        const auto length = static_cast<std::size_t>(fromLittleEndian(record.substr(textStart - 2, 2)));
        text = bytesToText(record.substr(textStart, std::min(length, size - textStart - note.size())));
    }
    shortened.addText(text + note);
    return std::move(shortened.m_Bytes);
}

}  // namespace qo::base::log

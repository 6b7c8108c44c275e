#include "DltRecord.h"

#include "DltFormat.h"

namespace qo::base::log {

namespace {

constexpr std::size_t idSize = 4;
constexpr std::size_t argumentCountPosition = 9;

void appendId(std::string& bytes, std::string_view id) {
    id = id.substr(0, idSize);
    bytes.append(id).append(idSize - id.size(), '\0');
}

void appendBigEndian(std::string& bytes, std::uint32_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) {
        bytes += static_cast<char>(value >> shift);
    }
}

void appendLittleEndian(std::string& bytes, std::uint32_t value, int size = 4) {
    for (int shift = 0; shift < 8 * size; shift += 8) {
        bytes += static_cast<char>(value >> shift);
    }
}

}  // namespace

DltRecord::DltRecord(const Identity& identity, const RecordHead& head, std::string_view contextId) {
    appendId(m_Bytes, identity.ecuId);
    appendBigEndian(m_Bytes, head.timestamp);
    m_Bytes += static_cast<char>(head.level << 4 | 1);  // a log message with typed arguments
    m_Bytes += '\0';
    appendId(m_Bytes, identity.applicationId);
    appendId(m_Bytes, contextId);
}

void DltRecord::beginArgument(std::uint32_t type) {
    ++m_Bytes[argumentCountPosition];
    appendLittleEndian(m_Bytes, type);
}

void DltRecord::addInt32(std::uint32_t value) {
    beginArgument(dlt::int32);
    appendLittleEndian(m_Bytes, value);
}

void DltRecord::addText(std::string_view text) {
    beginArgument(dlt::text);
    appendLittleEndian(m_Bytes, static_cast<std::uint32_t>(text.size()), 2);
    m_Bytes += text;
}

void DltRecord::addBytes(std::string_view bytes) {
    beginArgument(dlt::bytes);
    appendLittleEndian(m_Bytes, static_cast<std::uint32_t>(bytes.size()), 2);
    m_Bytes += bytes;
}

std::string_view DltRecord::finish(const NDltTender::DltTender& tender) {
    beginArgument(dlt::uint32);
    appendLittleEndian(m_Bytes, dlt::tenderTypeId);
    addBytes(tender.SerializeAsString());
    return m_Bytes;
}

}  // namespace qo::base::log

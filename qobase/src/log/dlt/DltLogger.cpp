/*
 * Cuts log content into pieces that fit into one record and hands each to the derived class's
 * sendText() or sendBinary(). A protobuf message is first turned into bytes, compressed if that
 * pays, and then goes the way of other binary data. Both size limits are fixed at construction.
 * The only state that changes afterwards is the atomic message id, from which each divided message
 * takes its own number.
 */
#include "DltLogger.h"

#include <qo/base/log/Level.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>
#include <qo/base/strings/Hash.h>

#include <google/protobuf/message_lite.h>
#include <zlib.h>

#include <algorithm>

namespace qo::base::log {

namespace {

// What a record needs besides its content: headers, types, lengths and the tender.
constexpr std::size_t overhead = 100;
constexpr std::size_t summaryLimit = 200;

// Replaces the bytes by their zlib form when that saves at least a hundred of them, or a fifth.
bool compress(std::string& bytes) {
    const std::size_t size = bytes.size();
    if (size < 100) {
        return false;
    }
    uLongf packedSize = compressBound(size);
    std::string packed(packedSize, '\0');
    if (::compress(reinterpret_cast<Bytef*>(packed.data()), &packedSize, reinterpret_cast<const Bytef*>(bytes.data()),
                   size) != Z_OK) {
        return false;
    }
    // Below 500 bytes the fifth is easier to reach, above it the hundred: 300 bytes may shrink to
    // 240, 1000 bytes to 900.
    if (packedSize + 100 > size && packedSize * 5 > size * 4) {
        return false;
    }
    packed.resize(packedSize);
    bytes = std::move(packed);
    return true;
}

}  // namespace

// Raising the size to 500 first keeps the unsigned subtractions from wrapping. Texts get at least
// 200 bytes, chunks at least 400.
DltLogger::DltLogger(std::size_t recordSize)
    : m_TextSize(std::max<std::size_t>(recordSize, minimumSize) - overhead - summaryLimit),
      m_ChunkSize(std::max<std::size_t>(std::min<std::size_t>(recordSize, getLogContainerMaxSize()), minimumSize) -
                  overhead),
      m_LastMessageId(getTimestamp()) {}

void DltLogger::logText(const RecordHead& head, std::string_view text, std::string_view summary) {
    for (; text.size() > m_TextSize; text.remove_prefix(m_TextSize)) {
        sendText(head, text.substr(0, m_TextSize), {});
    }
    // The summary goes only with the last piece. An empty text still makes one record.
    sendText(head, text, summary.substr(0, summaryLimit));
}

void DltLogger::logProtobuf(const RecordHead& head, const google::protobuf::MessageLite& message) {
    const std::string type = message.GetTypeName();
    RecordHead packedHead = head;
    if (!message.IsInitialized()) {
        // Smaller numbers are more severe, so the report is at least a warning.
        packedHead.level = std::min<int>(head.level, level::warn);
        logText(packedHead, "Can't serialize message of type \"" + type + "\" because it is missing required fields",
                {});
        return;
    }
    std::string data = message.SerializeAsString();
    if (isProtobufCompressionOn() && compress(data)) {
        packedHead.tender.set_compression(compressedMarker);
    }
    logBinary(packedHead, strings::hashString(type), data);
}

void DltLogger::logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) {
    if (data.size() <= m_ChunkSize) {
        sendBinary(head, typeId, data);
        return;
    }
    RecordHead chunkHead = head;
    chunkHead.tender.set_messageid(++m_LastMessageId);
    // Rounds up: 1000 bytes in chunks of 400 make three, the last with 200.
    chunkHead.tender.set_chunkcount(static_cast<std::uint32_t>((data.size() + m_ChunkSize - 1) / m_ChunkSize));
    for (std::uint32_t index = 0; index < chunkHead.tender.chunkcount(); ++index) {
        chunkHead.tender.set_chunkindex(index);
        sendBinary(chunkHead, typeId, data.substr(index * m_ChunkSize, m_ChunkSize));
    }
}

}  // namespace qo::base::log

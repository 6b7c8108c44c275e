/*
 * Puts a DLT record into the frame in which it goes to a file or socket: a storage header if
 * wanted, then type, counter and length, then the record.
 */
#include <qo/base/log/Bytes.h>
#include <qo/base/log/DltFormat.h>
#include <qo/base/log/DltFraming.h>

#include <chrono>

namespace qo::base::log {

namespace {

// The time is that of the monotonic clock, as in the records themselves, to the millisecond.
void appendStorageHeader(std::string& frame, const std::string& ecuId) {
    using namespace std::chrono;
    const auto now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    frame += dlt::storagePattern;
    appendLittleEndian(frame, now / 1000, 4);
    // Microseconds, cut to whole milliseconds: 12345 ms becomes 12 and 345000.
    appendLittleEndian(frame, now % 1000 * 1000, 4);
    frame += ecuId;
}

}  // namespace

DltFraming::DltFraming(bool withStorageHeader, std::string_view ecuId) {
    if (withStorageHeader) {
        writeFixedString(m_EcuId, ecuId, dlt::idSize);
    }
}

std::string DltFraming::operator()(std::string_view record) {
    // The storage header doesn't count here.
    const std::size_t length = dlt::startSize + record.size();
    std::string frame;
    frame.reserve(dlt::storageHeaderSize + length);
    // The constructor leaves the id empty when no storage header is wanted.
    if (!m_EcuId.empty()) {
        appendStorageHeader(frame, m_EcuId);
    }
    frame += static_cast<char>(dlt::headerType);
    frame += static_cast<char>(m_Counter++);
    appendBigEndian(frame, length, 2);
    frame += record;
    return frame;
}

}  // namespace qo::base::log

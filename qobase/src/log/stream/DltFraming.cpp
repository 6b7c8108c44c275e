#include <qo/base/log/DltFraming.h>

#include <chrono>

namespace qo::base::log {

namespace {

constexpr std::size_t idSize = 4;
constexpr std::size_t storageHeaderSize = 16;
constexpr std::size_t startSize = 4;

// There is an extended header, and the record begins with an ECU id and a timestamp.
constexpr char headerType = 0x15;

void appendLittleEndian(std::string& bytes, std::uint32_t value) {
    for (int shift = 0; shift < 32; shift += 8) {
        bytes += static_cast<char>(value >> shift);
    }
}

// The time is that of the monotonic clock, as in the records themselves, to the millisecond.
void appendStorageHeader(std::string& frame, const std::string& ecuId) {
    using namespace std::chrono;
    const auto now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    frame += "DLT\x01";
    appendLittleEndian(frame, static_cast<std::uint32_t>(now / 1000));
    appendLittleEndian(frame, static_cast<std::uint32_t>(now % 1000 * 1000));
    frame += ecuId;
}

}  // namespace

DltFraming::DltFraming(bool withStorageHeader, std::string_view ecuId) {
    if (withStorageHeader) {
        m_EcuId = ecuId.substr(0, idSize);
        m_EcuId.resize(idSize);
    }
}

std::string DltFraming::operator()(std::string_view record) {
    const std::size_t length = startSize + record.size();
    std::string frame;
    frame.reserve(storageHeaderSize + length);
    if (!m_EcuId.empty()) {
        appendStorageHeader(frame, m_EcuId);
    }
    frame += headerType;
    frame += static_cast<char>(m_Counter++);
    frame += static_cast<char>(length >> 8);
    frame += static_cast<char>(length);
    frame += record;
    return frame;
}

}  // namespace qo::base::log

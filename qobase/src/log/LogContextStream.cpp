/*
 * Collects streamed text and hands it to the context as a log record on flush, cut or split to the
 * permitted length.
 */
#include <qo/base/log/LogContextStream.h>
#include <qo/base/log/Settings.h>

#include <algorithm>
#include <new>

namespace qo::base::log {

LogContextStream::LogContextStream(std::uint32_t levelBit, int level, const Context* context, bool split,
                                   std::uint16_t maxLength)
    : m_Context(context),
      m_Level(level),
      m_Split(split),
      m_MaxLength(maxLength) {
    // Decided once: a stream made for a disabled level has no buffer and stays silent.
    if (m_Context->isEnabled(levelBit)) {
        m_Buffer.emplace();
    }
}

void LogContextStream::reset() {
    if (m_Buffer) {
        m_Buffer->str({});
        // str() replaces only the text; a failed insertion leaves error bits that would block
        // later ones.
        m_Buffer->clear();
    }
}

void LogContextStream::flush() {
    if (!m_Buffer) {
        return;
    }
    try {
        log(m_Buffer->str());
    } catch (const std::bad_alloc&) {  // as with the context's own calls, the record is lost
    }
    reset();
}

void LogContextStream::log(std::string text) const {
    const std::size_t limit = std::min(m_MaxLength, getLogContainerMaxSize());
    // A limit of 0 would never advance the loop, so it takes the path below. A limit of 10 splits
    // 25 characters into 10, 10 and 5.
    if (m_Split && limit != 0) {
        for (std::size_t start = 0; start < text.size(); start += limit) {
            m_Context->logText(text.substr(start, limit), nullptr, m_Level);
        }
        return;
    }
    if (text.size() > limit) {
        // The note comes on top of the limit: 25 characters at limit 10 become the first 10 and
        // "...size error:25".
        text.replace(limit, std::string::npos, "...size error:" + std::to_string(text.size()));
    }
    if (!text.empty()) {
        m_Context->logText(text, nullptr, m_Level);
    }
}

}  // namespace qo::base::log

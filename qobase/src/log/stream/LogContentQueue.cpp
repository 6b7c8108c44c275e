#include <qo/base/log/LogContentQueue.h>

#include <utility>

namespace qo::base::log {

LogContentQueue::LogContentQueue(unsigned capacity) : m_Log(typeid(LogContentQueue)), m_Capacity(capacity) {}

LogContentQueue::~LogContentQueue() {
    setStream(nullptr);
}

void LogContentQueue::setStream(std::unique_ptr<ILogStream> stream) {
    bool mustFlush = false;
    {
        const std::lock_guard lock(m_Mutex);
        m_Stream.swap(stream);
        mustFlush = m_Stream && m_Stream->isConnected() && !m_Kept.empty();
    }
    // The old stream ends here, without the lock: its thread may be waiting for it.
    stream.reset();
    if (mustFlush) {
        flushQueued();
    }
}

void LogContentQueue::write(std::string_view record) {
    const std::lock_guard lock(m_Mutex);
    if (record.size() > maxRecordSize) {
        ++m_Lost;
        return;
    }
    // While older records wait for the flush, a new one queues up behind them.
    if (m_Kept.empty() && m_Stream && m_Stream->isConnected()) {
        m_Stream->write(record);
        return;
    }
    m_Kept.emplace_back(record);
    m_KeptSize += record.size();
    while (m_Kept.size() > m_Capacity || m_KeptSize > maxKeptSize) {
        takeOldest();
        ++m_Lost;
    }
}

std::string LogContentQueue::takeOldest() {
    std::string record = std::move(m_Kept.front());
    m_Kept.pop_front();
    m_KeptSize -= record.size();
    return record;
}

void LogContentQueue::flushQueued() {
    std::size_t saved = 0;
    unsigned lost = 0;
    {
        const std::lock_guard lock(m_Mutex);
        saved = m_Kept.size();
        lost = std::exchange(m_Lost, 0);
    }
    // Without the lock: this line comes back here as a record, through the locks of the logging system.
    m_Log.debug("Queue saved:%u lost:%u", static_cast<unsigned>(saved), lost);

    const std::lock_guard lock(m_Mutex);
    while (!m_Kept.empty() && m_Stream && m_Stream->isConnected()) {
        m_Stream->write(takeOldest());
    }
}

bool LogContentQueue::isStreamConnected() const {
    const std::lock_guard lock(m_Mutex);
    return m_Stream && m_Stream->isConnected();
}

std::size_t LogContentQueue::queuedCount() const {
    const std::lock_guard lock(m_Mutex);
    return m_Kept.size();
}

}  // namespace qo::base::log

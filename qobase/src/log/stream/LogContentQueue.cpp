#include <qo/base/log/LogContentQueue.h>

#include <utility>

namespace qo::base::log {

LogContentQueue::LogContentQueue(unsigned capacity) : m_Log(typeid(LogContentQueue)), m_Capacity(capacity) {}

LogContentQueue::~LogContentQueue() {
    setStream(nullptr);
}

void LogContentQueue::finish() {
    std::unique_lock lock(m_Mutex);
    const auto stream = m_Stream;
    lock.unlock();  // the stream's thread may still have to flush this queue
    if (stream) {
        stream->finish(finishTimeout);
    }
}

void LogContentQueue::setStream(std::shared_ptr<ILogStream> stream) {
    finish();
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
    unsigned saved = 0;
    unsigned lost = 0;
    {
        const std::lock_guard lock(m_Mutex);
        if (!m_Stream) {
            return;  // the stream was quicker than setStream, which will flush
        }
        for (; !m_Kept.empty() && m_Stream->isConnected(); ++saved) {
            m_Stream->write(takeOldest());
        }
        lost = std::exchange(m_Lost, 0);
    }
    // This line comes back here as a record: so without the lock, and only now that it can't displace a kept one.
    m_Log.debug("Queue saved:%u lost:%u", saved, lost);
}

bool LogContentQueue::isStreamConnected() const {
    const std::lock_guard lock(m_Mutex);
    return m_Stream && m_Stream->isConnected();
}

bool LogContentQueue::isStreamDelivering() const {
    const std::lock_guard lock(m_Mutex);
    return m_Stream && m_Stream->isConnected() && !m_Stream->isDropping();
}

std::size_t LogContentQueue::queuedCount() const {
    const std::lock_guard lock(m_Mutex);
    return m_Kept.size();
}

}  // namespace qo::base::log

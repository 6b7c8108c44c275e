/*
 * Queues what the endpoints report under one mutex and hands it over in batches. The first push
 * after an idle spell calls wake; take then empties the queue and lets waiting pushes go on, and
 * endBatch either wakes again for events that came meanwhile or marks the inbox as idle.
 */
#include "Inbox.h"

namespace qo::iface::adaptor::jsonws {

ConnectionId Inbox::connectionOpened(std::shared_ptr<IMessageQueue> queue) {
    ConnectionId connection = 0;
    {
        const std::lock_guard lock(m_Mutex);
        connection = ++m_LastConnection;
    }
    push({Event::Kind::Opened, connection, std::move(queue), {}});
    return connection;
}

void Inbox::textReceived(ConnectionId connection, std::string text) {
    push({Event::Kind::Text, connection, {}, std::move(text)});
}

void Inbox::connectionClosed(ConnectionId connection) {
    push({Event::Kind::Closed, connection, {}, {}});
}

void Inbox::push(Event event) {
    {
        std::unique_lock lock(m_Mutex);
        // The size is compared before the event is added, so a text larger than Capacity still
        // gets in once the total is below it.
        m_Digested.wait(lock, [this] { return m_Size < Capacity || m_Closed; });
        if (m_Closed) {
            return;
        }
        m_Size += sizeof(Event) + event.text.size();
        m_Events.push_back(std::move(event));
        if (std::exchange(m_IsAwake, true)) {
            return;
        }
    }
    m_Wake();
}

std::vector<Inbox::Event> Inbox::take() {
    const std::lock_guard lock(m_Mutex);
    m_Size = 0;
    m_Digested.notify_all();
    return std::exchange(m_Events, {});
}

void Inbox::endBatch() {
    {
        const std::lock_guard lock(m_Mutex);
        m_IsAwake = !m_Events.empty();
        if (!m_IsAwake) {
            return;
        }
    }
    m_Wake();
}

void Inbox::close() {
    const std::lock_guard lock(m_Mutex);
    m_Closed = true;
    m_Events.clear();
    m_Digested.notify_all();
}

}  // namespace qo::iface::adaptor::jsonws

/*
 * Offers the log to socket clients and flushes the queue for one that comes alone.
 */
#include <qo/base/log/LogSocketServer.h>

#include <utility>

namespace qo::base::log {

LogSocketServer::LogSocketServer(LogContentQueue& queue, std::unique_ptr<ipc::SocketServerAdapter> adapter,
                                 DltFraming framing)
    : m_Queue(queue),
      m_Framing(std::move(framing)),
      m_Adapter(std::move(adapter)) {
    m_Adapter->start(*this);
}

void LogSocketServer::clientConnected(unsigned) {
    // Also true for a client that comes after the others have left. A second one gets new records
    // only.
    if (m_Adapter->getClientCount() == 1) {
        m_Queue.flushQueued();
    } else {
        m_Log.warn("Connected as companion logger, previous log output done to first logger only");
    }
}

}  // namespace qo::base::log

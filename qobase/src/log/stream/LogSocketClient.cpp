/*
 * Connects the log queue to a socket client, whose receiver is set before the start so that no
 * event is missed.
 */
#include <qo/base/log/LogSocketClient.h>

#include <utility>

namespace qo::base::log {

LogSocketClient::LogSocketClient(LogContentQueue& queue, std::unique_ptr<ipc::SocketClientAdapter> adapter,
                                 DltFraming framing)
    : m_Queue(queue),
      m_Framing(std::move(framing)),
      m_Adapter(std::move(adapter)) {
    m_Adapter->setReceiver(this);
    m_Adapter->start();
}

}  // namespace qo::base::log

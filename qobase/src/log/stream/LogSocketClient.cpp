#include <qo/base/log/LogSocketClient.h>

#include <utility>

namespace qo::base::log {

LogSocketClient::LogSocketClient(LogContentQueue& queue, std::unique_ptr<ipc::SocketClientAdapter> adapter,
                                 Framing framing)
    : m_Framing(std::move(framing)),
      m_Adapter(std::move(adapter)) {
    m_Adapter->start([&queue] { queue.flushQueued(); });
}

}  // namespace qo::base::log

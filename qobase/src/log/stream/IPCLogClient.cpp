/*
 * Sends log records to another process as IPC requests, numbered from a running sequence, and has
 * the queue flushed once connected.
 */
#include "IPCLogInterface.h"

#include <qo/base/log/IPCLogClient.h>

#include <utility>

namespace qo::base::log {

/// Only names the log context.
class IPCLogClientBase;

IPCLogClient::IPCLogClient(LogContentQueue& queue, std::shared_ptr<ipc::SocketClientAdapter> adapter)
    : IPCStreamClient(typeid(IPCLogClientBase*)),
      m_Queue(queue),
      m_Request(logMessageRequest()),
      m_Adapter(std::move(adapter)) {
    setStreamSender(m_Adapter);
    m_Adapter->setReceiver(this);
    // Comes last, as the adapter may report a connection from here on.
    m_Adapter->start();
}

IPCLogClient::~IPCLogClient() {
    m_Adapter->stop();
}

void IPCLogClient::write(std::string_view record) {
    auto encoder = ipc::IPCEncoder::forRequest(m_Request, ++m_Sequence);
    encoder.addBytes(record);
    send(encoder);
}

void IPCLogClient::connected() {
    // The base class goes first, because the flush may write through this object.
    IPCStreamClient::connected();
    m_Queue.flushQueued();
}

}  // namespace qo::base::log

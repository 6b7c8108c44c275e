#include "IPCLogInterface.h"

#include <qo/base/log/DltFormat.h>
#include <qo/base/log/IPCLogServer.h>

#include <utility>

namespace qo::base::log {

/// Only names the log context.
class IPCLogServerBase;

namespace {

ipc::IPCInterface logInterface() {
    ipc::IPCInterface interface;
    interface.addRequest(logMessageRequest());
    return interface;
}

}  // namespace

IPCLogServer::IPCLogServer(LogContentQueue& output, std::shared_ptr<ipc::SocketServerAdapter> adapter)
    : IPCStreamServer(logInterface(), typeid(IPCLogServerBase*), UINT16_MAX),
      m_Output(output),
      m_Adapter(std::move(adapter)) {
    setStreamSender(m_Adapter);
    m_Adapter->start(*this);
}

IPCLogServer::~IPCLogServer() {
    m_Adapter->stop();
}

bool IPCLogServer::handleRequest(unsigned, ipc::IPCDecoder& decoder) {
    std::string record;
    if (decoder.getPacket().member_id() != logMessageId || !decoder.readBytes(record)) {
        return false;
    }
    // The DLT daemon never gets past a message without a whole head, and then hears no process of the machine any more.
    if (record.size() < dlt::recordHeadSize || record.size() > LogContentQueue::maxRecordSize) {
        return false;
    }
    m_Output.write(record);
    return true;
}

}  // namespace qo::base::log

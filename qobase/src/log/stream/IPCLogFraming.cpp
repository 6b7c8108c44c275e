/*
 * Builds the same log message request as a plain string, for streams without an IPC client: a
 * packet that describes one item, encoded together with the record's bytes.
 */
#include <qo/base/ipc/IPCEncoder.h>
#include <qo/base/log/IPCLogFraming.h>

#include <IPC.pb.h>

namespace qo::base::log {

std::string IPCLogFraming::operator()(std::string_view record) {
    IPC::Packet packet;
    packet.set_nature(IPC::Packet::NATURE_REQUEST);
    packet.set_member_id(logMessageId);
    packet.set_sequence(++m_Sequence);
    packet.set_item_count(1);
    IPC::DataDescription& item = *packet.add_item();
    item.set_index(0);
    item.set_size(static_cast<std::uint32_t>(record.size()));
    return ipc::encode(packet, record);
}

}  // namespace qo::base::log

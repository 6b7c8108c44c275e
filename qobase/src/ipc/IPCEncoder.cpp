#include <qo/base/ipc/IPCEncoder.h>

#include <IPC.pb.h>
#include <google/protobuf/io/coded_stream.h>

namespace qo::base::ipc {

using google::protobuf::io::CodedOutputStream;

std::string encode(IPC::Packet& packet, std::string_view data) {
    if (!data.empty()) {
        packet.set_data_length(static_cast<std::uint32_t>(data.size()));
    }
    const std::string header = packet.SerializeAsString();
    std::uint8_t length[5];
    std::uint8_t* const lengthEnd =
        CodedOutputStream::WriteVarint32ToArray(static_cast<std::uint32_t>(header.size()), length);

    std::string frame = "[&";
    frame.reserve(frame.size() + sizeof length + header.size() + data.size());
    frame.insert(frame.end(), length, lengthEnd);
    frame += header;
    frame += data;
    return frame;
}

}  // namespace qo::base::ipc

#pragma once

#include <string>
#include <string_view>

namespace IPC {
class Packet;
}

namespace qo::base::ipc {

/// The frame of one message, as IPC.proto describes it. Sets the packet's data_length.
std::string encode(IPC::Packet& packet, std::string_view data = {});

}  // namespace qo::base::ipc

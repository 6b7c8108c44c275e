#include <qo/base/ipc/IPCDecoder.h>
#include <qo/base/ipc/IPCEncoder.h>
#include <qo/base/log/IPCLogFraming.h>

#include <IPC.pb.h>
#include <gmock/gmock.h>

#include <string>
#include <vector>

using namespace std::string_literals;
using testing::ElementsAre;

namespace qo::base::ipc {
namespace {

std::string request(std::uint32_t member, const std::string& data) {
    IPC::Packet packet;
    packet.set_nature(IPC::Packet::NATURE_REQUEST);
    packet.set_member_id(member);
    return encode(packet, data);
}

// What a decoder makes of the pieces: each message as "member:data", and "broken" where it gives up.
std::vector<std::string> decode(const std::vector<std::string>& pieces) {
    std::vector<std::string> messages;
    IPCDecoder decoder;
    for (const std::string& piece : pieces) {
        const bool isSound = decoder.decode(piece, [&](const IPC::Packet& packet, std::string_view data) {
            messages.push_back(std::to_string(packet.member_id()) + ":" + std::string(data));
        });
        if (!isSound) {
            messages.push_back("broken");
            break;
        }
    }
    return messages;
}

TEST(IPCFrame, HasTheBytesThatPeersExpect) {
    IPC::Packet attach;
    attach.set_nature(IPC::Packet::NATURE_ATTACH);
    attach.set_member_id(7);
    EXPECT_EQ(encode(attach), "\x5B\x26\x04\x08\x05\x10\x07");

    const std::string record(100, 'r');
    EXPECT_EQ(log::IPCLogFraming()(record),
              "\x5B\x26\x10\x08\x01\x10\x00\x18\x01\x20\x64\x28\x01\x32\x04\x08\x00\x20\x64"s + record);
}

TEST(IPCFrame, IsFoundHoweverTheStreamIsCut) {
    const std::string stream = request(1, "one") + request(2, "") + request(3, std::string(300, 'x'));
    std::vector<std::string> bytes;
    for (const char byte : stream) {
        bytes.emplace_back(1, byte);
    }
    const std::vector<std::string> messages = {"1:one", "2:", "3:" + std::string(300, 'x')};
    EXPECT_EQ(decode({stream}), messages);
    EXPECT_EQ(decode(bytes), messages);
}

TEST(IPCFrame, IsFoundBehindGarbage) {
    EXPECT_THAT(decode({"x[x&[" + request(1, "lost") + "]]" + request(2, "found")}), ElementsAre("2:found"));
    EXPECT_THAT(decode({"x", "[", "x", request(1, "a") + "[&\x02\xFF\xFF" + request(2, "b")}),
                ElementsAre("1:a", "2:b"));
}

TEST(IPCFrame, LongerThanAllowedIsGivenUpBeforeItsContentArrives) {
    EXPECT_THAT(decode({request(1, "fine") + "[&\xE9\x07"}), ElementsAre("1:fine", "broken"));  // a packet of 1001
    EXPECT_THAT(decode({"[&" + std::string(10, '\xFF')}), ElementsAre("broken"));
    EXPECT_THAT(decode({"[&\x05\x20\xFF\xFF\xFF\x7F"}), ElementsAre("broken"));  // data of 268 million
}

}  // namespace
}  // namespace qo::base::ipc

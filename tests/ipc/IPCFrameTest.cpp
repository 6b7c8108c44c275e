/*
 * Checks the frames that IPCEncoder writes and IPCDecoder takes apart, against each other and
 * against bytes written out by hand. A frame is "[&", the length of a packet, the packet as a
 * protobuf message, and the data of its items; the packet tells the nature, the member and how the
 * data is divided. Handler passes whatever a decoder finds to one function, in which a test reads
 * the items in the order they were added.
 */
#include "LogRecorder.h"

#include <qo/base/ipc/IPCDecoder.h>
#include <qo/base/ipc/IPCEncoder.h>

#include <ThreadName.pb.h>
#include <gmock/gmock.h>

#include <functional>
#include <limits>
#include <stdexcept>
#include <string>
#include <vector>

using namespace std::string_literals;
using testing::ElementsAre;
using Item = IPC::DataDescription;

namespace qo::base::ipc {
namespace {

/// Calls one function for every kind of message.
struct Handler final : IIPCServer, IIPCClient {
    explicit Handler(std::function<void(const std::string& kind, IPCDecoder&)> function) : handle(function) {}

    void onAttach(IPCDecoder& decoder) override { handle("attach", decoder); }
    void onRequest(IPCDecoder& decoder) override { handle("request", decoder); }
    void onEvent(IPCDecoder& decoder) override { handle("event", decoder); }
    void onAttached(IPCDecoder& decoder) override { handle("attached", decoder); }
    void onAttachError(IPCDecoder& decoder) override { handle("attachError", decoder); }
    void onRequestError(IPCDecoder& decoder) override { handle("requestError", decoder); }
    void onResponse(IPCDecoder& decoder) override { handle("response", decoder); }

    std::function<void(const std::string&, IPCDecoder&)> handle;
};

std::string frameOf(const IPCEncoder& encoder) {
    std::string frame;
    EXPECT_TRUE(encoder.encode(frame));
    return frame;
}

std::string request(std::uint32_t member, const std::string& bytes) {
    IPCEncoder encoder(member, IPC::Packet::NATURE_REQUEST);
    encoder.addBytes(bytes);
    return frameOf(encoder);
}

/// What a decoder makes of the pieces: each message as "member:bytes", and "broken" where it gives up.
std::vector<std::string> decode(const std::vector<std::string>& pieces) {
    std::vector<std::string> messages;
    Handler handler([&](const std::string&, IPCDecoder& decoder) {
        // readBytes appends to its argument, so the bytes end up behind the member, as in "1:one".
        decoder.readBytes(messages.emplace_back(std::to_string(decoder.getPacket().member_id()) + ":"));
    });
    // One decoder gets all the pieces, because it has to keep the beginning of a frame until the
    // rest arrives.
    IPCDecoder decoder(&handler, nullptr);
    for (const std::string& piece : pieces) {
        if (!decoder.decode(piece)) {
            messages.push_back("broken");
            break;
        }
    }
    return messages;
}

// Expects a single message. Without the count, a frame that reaches no handler would let a test
// pass, since the checks in read wouldn't run. The handler stands on both sides, so the nature
// doesn't matter.
void readItems(const std::string& frame, const std::function<void(IPCDecoder&)>& read) {
    int calls = 0;
    Handler handler([&](const std::string&, IPCDecoder& decoder) {
        ++calls;
        read(decoder);
    });
    EXPECT_TRUE(IPCDecoder(&handler, &handler).decode(frame));
    EXPECT_EQ(calls, 1);
}

// An encoder and a decoder that change together still understand each other, so only bytes spelled
// out here reveal a changed format.
TEST(IPCFrame, HasTheBytesThatPeersExpect) {
    std::string attach;
    IPCEncoder::encodeAttach(attach, 7);
    // Behind "[&" comes the packet's length of 4, then field 1, the nature, with 5 and field 2
    // with the 7 passed in.
    EXPECT_EQ(attach, "\x5B\x26\x04\x08\x05\x10\x07");

    // The descriptions stand in the packet, behind its item count of 1.
    const struct {
        std::function<void(IPCEncoder&)> add;
        // Strings get a closing zero. 300 becomes the varint AC 02, and -65 is zigzag-encoded as
        // 129, hence 81 01.
        std::string data;
        // The description in ordinary mode, without its first field. Where it is empty, the packet
        // has no description at all, just the item count.
        std::string compact;
        std::string typed;
    } kinds[] = {
        {[](auto& e) { e.addBytes("ab"); }, "ab", "\x20\x02", "\x10\x03\x20\x02"},
        {[](auto& e) { e.addString("ab"); }, "ab\0"s, "", "\x10\x02\x20\x03"},
        {[](auto& e) { e.addChar('a'); }, "a", "", "\x10\x03"},
        {[](auto& e) { e.addByte(0xFE); }, "\xFE", "", "\x10\x10"},
        {[](auto& e) { e.addInt32(-65); }, "\x81\x01", "", "\x10\x05"},
        {[](auto& e) { e.addUInt32(300); }, "\xAC\x02", "", "\x10\x08"},
        {[](auto& e) {
             // 1 takes one byte and 300 takes two: the count of 2 is told in both modes, the size
             // of 3 only in typed mode.
             e.addUInt32List({1, 300});
         },
         "\x01\xAC\x02", "\x18\x02", "\x10\x08\x18\x02\x20\x03"},
        {[](auto& e) { e.addFixed64(0x0102030405060708); }, "\x08\x07\x06\x05\x04\x03\x02\x01", "", "\x10\x0E"},
        {[](auto& e) {
             NThreadName::ThreadName message;
             message.set_threadid(9);
             e.addMessage(message);
         },
         "\x10\x09", "\x20\x02", "\x10\x01\x20\x02"},
    };
    const auto withLength = [](const std::string& bytes) { return static_cast<char>(bytes.size()) + bytes; };
    for (const auto& kind : kinds) {
        for (const bool isTyped : {false, true}) {
            IPCEncoder encoder = IPCEncoder::forResponse(2, 9);
            if (isTyped) {
                encoder.useTypedMode();
            }
            kind.add(encoder);
            std::string packet = "\x08\x03\x10\x02\x18\x09\x20"s + static_cast<char>(kind.data.size()) + "\x28\x01";
            if (const std::string& description = isTyped ? kind.typed : kind.compact; !description.empty()) {
                // The s suffix keeps the zero, at which a plain literal would end. Typed bytes
                // "ab" give 08 00 10 03 20 02, so the length is 6.
                packet += '\x32' + withLength("\x08\x00"s + description);
            }
            // For bytes in ordinary mode, five fields of two bytes and a description of 4 with its
            // tag and length make a packet of 10 + 2 + 4 = 16.
            EXPECT_EQ(frameOf(encoder), "[&" + withLength(packet) + kind.data);
        }
    }
}

TEST(IPCFrame, CarriesItemsOfAllKindsInBothModes) {
    constexpr std::int32_t lowest = std::numeric_limits<std::int32_t>::min();
    for (const bool isTyped : {false, true}) {
        NThreadName::ThreadName message;
        message.set_name("worker");
        IPCEncoder encoder = IPCEncoder::forEvent({"Changed", 3, {}});
        if (isTyped) {
            encoder.useTypedMode();
        }
        // A string ends at its first zero, so only "text" arrives; the bytes added later keep
        // theirs.
        encoder.addString("text\0cut off"s);
        encoder.addUInt32List({});
        encoder.addInt32(lowest);
        encoder.addMessage(message);
        encoder.addChar('c');
        encoder.addChar(2);
        encoder.addUInt32List({0, UINT32_MAX});
        encoder.addBytes("\0bytes"s);
        encoder.addByte(200);
        encoder.addFixed64(UINT64_MAX - 1);
        encoder.addUInt32(UINT32_MAX);

        readItems(frameOf(encoder), [&](IPCDecoder& decoder) {
            std::string text, bytes = "old";
            std::vector<std::uint32_t> list;
            NThreadName::ThreadName received;
            char character = 0;
            bool flag = false;
            std::uint8_t byte = 0;
            std::int32_t int32 = 0;
            std::uint32_t uint32 = 0;
            std::uint64_t uint64 = 0;
            // The reads must follow the order of the adds. && stops at the first failure, as later
            // reads would meet the wrong items.
            EXPECT_TRUE(decoder.readString(text) && decoder.readUInt32List(list) && decoder.readInt32(int32) &&
                        decoder.readMessage(received) && decoder.readChar(character) && decoder.readBool(flag) &&
                        decoder.readUInt32List(list) && decoder.readBytes(bytes) && decoder.readByte(byte) &&
                        decoder.readFixed64(uint64) && decoder.readUInt32(uint32));
            EXPECT_EQ(std::tie(text, int32, received.name(), character, flag, bytes, byte, uint64, uint32),
                      std::make_tuple("text"s, lowest, "worker"s, 'c', true, "old\0bytes"s, std::uint8_t{200},
                                      UINT64_MAX - 1, UINT32_MAX));
            EXPECT_THAT(list, ElementsAre(0, UINT32_MAX));
            EXPECT_FALSE(decoder.readBytes(bytes)) << "there are no more items";
        });
    }
}

// In typed mode the decoder knows an item's kind, so a wrong read fails but still uses the item
// up. After four failures, the fifth read must stand exactly behind 2 + 1 + 8 + 5 bytes of data.
TEST(IPCFrame, ATypedItemThatIsReadAsAnotherKindIsSkipped) {
    IPCEncoder encoder(1, IPC::Packet::NATURE_REQUEST);
    encoder.useTypedMode();
    encoder.addUInt32(300);
    encoder.addChar('c');
    encoder.addFixed64(0);
    encoder.addBytes("bytes");
    encoder.addString("text");
    readItems(frameOf(encoder), [](IPCDecoder& decoder) {
        std::string text;
        for (int item = 0; item < 4; ++item) {
            EXPECT_FALSE(decoder.readString(text)) << item;
        }
        EXPECT_TRUE(decoder.readString(text));
        EXPECT_EQ(text, "text");
    });
}

// Turns a read method into a function that tries it on a fresh value, whose type follows from the
// method's parameter. A refused item must leave that value as it was.
template <typename Value>
std::function<bool(IPCDecoder&)> reader(bool (IPCDecoder::*read)(Value&)) {
    return [read](IPCDecoder& decoder) {
        Value value{};
        const bool isRead = (decoder.*read)(value);
        EXPECT_TRUE(isRead || value == Value{}) << "a failed read has changed its value";
        return isRead;
    };
}

TEST(IPCFrame, AnItemThatIsNotWhatItClaimsIsRefused) {
    const auto readMessage = [](IPCDecoder& decoder) {
        NThreadName::ThreadName message;
        return decoder.readMessage(message);
    };
    // FF FF FF FF 0F is 4294967295, which would wrap around when added to a 32-bit position. A
    // varint has at most 10 bytes, and a listed value needs at least one, so two can't fit in a
    // size of 1. 1A 7F announces 127 bytes where none follow, and each 7B opens a protobuf group
    // inside the one before.
    const struct {
        const char* what;
        std::string description;
        std::string data;
        std::function<bool(IPCDecoder&)> read;
    } items[] = {
        {"a size beyond the data", "\x20\x03", "ab", reader(&IPCDecoder::readBytes)},
        {"the largest size", "\x20\xFF\xFF\xFF\xFF\x0F", "ab", reader(&IPCDecoder::readBytes)},
        {"a type without a reader", "\x10\x04\x20\x02", "ab", reader(&IPCDecoder::readBytes)},
        {"a text without an end", "", "ab", reader(&IPCDecoder::readString)},
        {"a text that ends behind its size", "\x20\x02", "ab\0"s, reader(&IPCDecoder::readString)},
        {"a varint without an end", "", "\x80\x80", reader(&IPCDecoder::readUInt32)},
        {"a varint of 11 bytes", "", std::string(10, '\x80') + '\x01', reader(&IPCDecoder::readInt32)},
        {"a count beyond the data", "\x18\xFF\xFF\xFF\xFF\x0F", "ab", reader(&IPCDecoder::readUInt32List)},
        {"a count beyond the size", "\x18\x02\x20\x01", "ab", reader(&IPCDecoder::readUInt32List)},
        {"seven bytes of eight", "", "1234567", reader(&IPCDecoder::readFixed64)},
        {"a size of seven", "\x20\x07", "12345678", reader(&IPCDecoder::readFixed64)},
        {"no byte", "", "", reader(&IPCDecoder::readChar)},
        {"a size of none", "\x20\x00"s, "a", reader(&IPCDecoder::readBool)},
        {"a message whose field lies", "", "\x1A\x7F", readMessage},
        {"a message nested without end", "", std::string(100'000, '\x7B'), readMessage},
    };
    for (const auto& item : items) {
        IPC::Packet packet;
        packet.set_nature(IPC::Packet::NATURE_REQUEST);
        packet.set_item_count(1);
        // This length is true, so the frame is dispatched as usual and the refusal has to come
        // from reading the item.
        packet.set_data_length(static_cast<std::uint32_t>(item.data.size()));
        ASSERT_TRUE(packet.add_item()->ParseFromString(item.description));
        const std::string header = packet.SerializeAsString();
        readItems("[&"s + static_cast<char>(header.size()) + header + item.data,
                  [&](IPCDecoder& decoder) { EXPECT_FALSE(item.read(decoder)) << item.what; });
    }
}

// A response may come without items: reading a message then succeeds and changes nothing, whereas
// readBytes fails when no item is left.
TEST(IPCFrame, AResponseWithoutDataLeavesTheMessageAlone) {
    std::string frame;
    IPCEncoder::encodeResponse(frame, 1, 2);
    readItems(frame, [](IPCDecoder& decoder) {
        NThreadName::ThreadName message;
        message.set_name("old");
        EXPECT_TRUE(decoder.readMessage(message));
        EXPECT_EQ(message.name(), "old");
    });
}

TEST(IPCFrame, GoesToTheHandlerOfItsNature) {
    std::string frames = request(1, "");
    IPCEncoder::encodeRequestError(frames, 1, 1);
    IPCEncoder::encodeResponse(frames, 1, 1);
    IPCEncoder::forEvent({}).encode(frames);
    IPCEncoder::encodeAttach(frames, 1);
    IPCEncoder::encodeAttached(frames, 1);
    IPCEncoder::encodeAttachError(frames, 1);
    frames += "[&\x02\x08\x0C";

    LogRecorder log;
    std::vector<std::string> kinds;
    Handler handler([&](const std::string& kind, IPCDecoder&) { kinds.push_back(kind); });
    // The decoder with a server reports request and attach, the one with a client the other five,
    // each in stream order. Kinds for the absent side are passed over without a log entry, but
    // both decoders log the unknown nature.
    IPCDecoder(&handler, nullptr).decode(frames);
    IPCDecoder(nullptr, &handler).decode(frames);
    EXPECT_THAT(kinds,
                ElementsAre("request", "attach", "requestError", "response", "event", "attached", "attachError"));
    EXPECT_THAT(log.takeTexts(), ElementsAre("not supported nature=12", "not supported nature=12"));
}

// Single bytes cut the stream inside the magic, packets and data alike. The 300 bytes make a data
// length of two bytes, so that is cut as well.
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
    // The first frame is expected to be lost: a stray '[' stands right before it, and the frame's
    // own '[' isn't taken as a new start.
    EXPECT_THAT(decode({"x[x&[" + request(1, "lost") + "]]" + request(2, "found")}), ElementsAre("2:found"));
    EXPECT_THAT(decode({"x", "[", "x", request(1, "a") + "[&\x02\xFF\xFF" + request(2, "b")}),
                ElementsAre("1:a", "2:b"));
    // E8 07 is 1000, the longest packet still taken. Its content can't be parsed, but the search
    // goes on behind it.
    EXPECT_THAT(decode({"[&\xE8\x07" + std::string(1000, '\x7B') + request(1, "a")}), ElementsAre("1:a"));  // nesting
}

// Unlike unreadable content, a length beyond the limit ends the stream, so nothing has to be
// stored or awaited for it. Earlier messages are still delivered.
TEST(IPCFrame, LongerThanAllowedIsGivenUpBeforeItsContentArrives) {
    EXPECT_THAT(decode({request(1, "fine") + "[&\xE9\x07"}), ElementsAre("1:fine", "broken"));  // a packet of 1001
    EXPECT_THAT(decode({"[&" + std::string(10, '\xFF')}), ElementsAre("broken"));
    EXPECT_THAT(decode({"[&\x05\x20\xFF\xFF\xFF\x7F"}), ElementsAre("broken"));  // data of 268 million
}

TEST(IPCFrame, IsDispatchedOnceAndAtOnceThoughAHandlerThrows) {
    std::vector<std::uint32_t> members;
    Handler handler([&](const std::string&, IPCDecoder& decoder) {
        members.push_back(decoder.getPacket().member_id());
        if (members.size() == 1) {
            throw std::runtime_error("once");
        }
    });
    IPCDecoder decoder(&handler, nullptr);
    // Both messages come in one piece: the second is dispatched before the exception from the
    // first leaves decode.
    EXPECT_THROW(decoder.decode(request(1, "a") + request(2, "b")), std::runtime_error);
    EXPECT_THAT(members, ElementsAre(1, 2));
    decoder.decode(request(3, "c"));
    EXPECT_THAT(members, ElementsAre(1, 2, 3));
}

// Each item's description takes 6 bytes of the packet, 32 04 08 00 20 01, so 200 need 1200, more
// than the 1000 a decoder takes. The failure must leave the text as it was, so frames collected
// earlier survive.
TEST(IPCFrame, IsNotMadeWithMoreDescriptionsThanAReceiverTakes) {
    IPCEncoder encoder(1, IPC::Packet::NATURE_REQUEST);
    for (int item = 0; item < 200; ++item) {
        encoder.addBytes("x");
    }
    LogRecorder log;
    std::string frame = "before";
    EXPECT_FALSE(encoder.encode(frame));
    EXPECT_EQ(frame, "before");
    EXPECT_THAT(log.lines(), ElementsAre("ERROR Can't serialize"));
}

TEST(IPCInterface, KeepsTheFirstEntryOfAnIdAndCreatesItsMessages) {
    IPCInterface interface;
    {
        // Gone at the end of this block, so what findRequest returns later must not depend on it.
        IPCRequest request{"First", 4, {}, {}};
        // Added for its type only: createMessage makes a new one by the argument's position, and
        // null where the argument is no message.
        request.arguments.addMessage(NThreadName::ThreadName());
        request.arguments.add(Item::TYPE_STRING);
        request.arguments.addMessage(IPC::InterfaceDescription::Event());
        interface.addRequest(request);
        interface.addRequest({"Second", 4, {}, {}});
    }
    EXPECT_EQ(interface.findEvent(4), nullptr);
    const IPCRequest* const request = interface.findRequest(4);
    ASSERT_NE(request, nullptr);
    EXPECT_EQ(request->name, "First");
    EXPECT_EQ(request->arguments.createMessage(0)->GetTypeName(), "NThreadName.ThreadName");
    EXPECT_EQ(request->arguments.createMessage(1), nullptr);
    EXPECT_EQ(request->arguments.createMessage(2)->GetTypeName(), "IPC.InterfaceDescription.Event");
}

}  // namespace
}  // namespace qo::base::ipc

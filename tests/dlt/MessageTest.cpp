/*
 * Feeds hand-made bytes to DltMessage::read and compares the fields and the printed line with what
 * they should give. The helper verbose builds a message around given arguments, and read turns
 * bytes into a line or into "unreadable". The tests go from sound headers and arguments to input
 * that is cut short or damaged, and the last one checks a record written by DltRecord. A rule runs
 * through them: a successful read moves the view to the next message, and a refused one leaves it
 * as it was.
 */
#include <qo/base/log/DltFormat.h>
#include <qo/base/log/DltMessage.h>
#include <qo/base/log/DltRecord.h>

#include <gtest/gtest.h>

#include <string>

using namespace std::string_literals;

namespace qo::base::log {
namespace {

// A message of ECU "E", application "APP", context "CTX" and level INFO.
std::string verbose(char argumentCount, const std::string& arguments) {
    // The length also counts the four bytes in front of the body. An argument of 9 bytes makes a
    // body of 27 and a length of 31. Its high byte is fixed at 0, so a message has to stay below
    // 256 bytes.
    const std::string body = "E\0\0\0"s + "\x01\x02\x03\x04" + "\x41" + argumentCount + "APP\0CTX\0"s + arguments;
    return "\x15\x07"s + '\0' + static_cast<char>(body.size() + 4) + body;
}

std::string read(std::string bytes) {
    std::string_view rest = bytes;
    const auto message = DltMessage::read(rest);
    // Success has to consume the whole message, while a refusal must not move the view at all.
    EXPECT_EQ(rest.size(), message ? 0 : bytes.size());
    return message ? formatDltRecordLine(*message) : "unreadable";
}

TEST(DltMessage, ReadsHeaders) {
    // The storage header has its numbers in little-endian order: \x02\x01 is 258 and \xe8\x03 is
    // 1000. The timestamp of the message itself is big-endian. The printed line shows the
    // message's own ECU "E", not "ST", and leaves out the line break at the end of the text.
    const std::string bytes =
        "DLT\x01\x02\x01\0\0\xe8\x03\0\0ST\0\0"s + verbose(1, "\0\x02\0\0\x05\0a b\r\n"s) + "next";
    std::string_view rest = bytes;
    const auto message = DltMessage::read(rest);
    ASSERT_TRUE(message);
    EXPECT_EQ(rest, "next");
    ASSERT_TRUE(message->storageHeader);
    EXPECT_EQ(message->storageHeader->seconds, 258);
    EXPECT_EQ(message->storageHeader->microseconds, 1000);
    EXPECT_EQ(message->storageHeader->ecuId, "ST");
    EXPECT_EQ(message->counter, 7);
    EXPECT_EQ(message->timestamp, 0x01020304);
    EXPECT_EQ(message->level, 4);
    EXPECT_EQ(formatDltRecordLine(*message), "E:APP:CTX \"a b\"");
}

TEST(DltMessage, ShowsEveryKindOfArgument) {
    const struct {
        std::string argument;
        std::string text;
    } cases[] = {
        {"\0\x02\0\0\x03\0a b"s, "\"a b\""},
        {"\0\x02\0\0\0\0"s, "[null]"},
        {"\0\x04\0\0\x02\0\x0a\xff"s, "[0aff]"},
        {"\x21\0\0\0A"s, "A"},
        {"\x23\0\0\0\xfe\xff\xff\xff"s, "-2"},
        {"\x42\0\0\0\xfe\xff"s, "65534"},
        {"\x44\0\0\0\xff\xff\xff\xff\xff\xff\xff\xff"s, "18446744073709551615"},
        {"\x11\0\0\0\0"s, "false"},
        {"\x83\0\0\0\0\0\xc0\x3f"s, "1.5"},
        {"\x84\0\0\0\0\0\0\0\0\0\xf8\x3f"s, "1.5"},
        {"\x22\x10\0\0\0\0\0\x3f\x0a\0\0\0\xfc\xff"s, "8"},  // -4 * 0.5 + 10
        {"\x20\x10\0\0\0\0\0\x3f\x0a\0\0\0"s, "10"},         // a number of no bytes
        {"\0\x0a\0\0\x03\0\x02\0n\0xy\0"s, "xy"},            // with a name
        {"\x11\x08\0\0\x02\0n\0\x01"s, "true"},
        {"\x42\x08\0\0\x02\0\x03\0v\0km\0\x07\0"s, "7"},  // with name and unit
    };
    for (const auto& [argument, text] : cases) {
        // The number 42 behind each argument shows that the reader took exactly the bytes of the
        // first one. One byte too many or too few would spoil it.
        EXPECT_EQ(read(verbose(2, argument + "\x43\0\0\0\x2a\0\0\0"s)), "E:APP:CTX \"" + text + " 42\"");
    }
}

TEST(DltMessage, ShowsAsBytesWhatItCannotTakeApart) {
    // The second argument has a type that the reader doesn't take apart. All that follows the
    // type, 01 00 01 00 07, is shown as one argument of bytes.
    EXPECT_EQ(read(verbose(3, "\x11\0\0\0\x01"s + "\x41\x01\0\0\x01\0\x01\0\x07"s)), "E:APP:CTX \"true [0100010007]\"");
}

TEST(DltMessage, ShowsTheIdOfATextThatOnlyItsReaderKnows) {
    // The same four bytes give two ids, because the first byte of the header sets their order:
    // 0x04030201 is 67305985 and 0x01020304 is 16909060. There is no extended header, so the names
    // before the colons are empty.
    EXPECT_EQ(read("\x00\x00\x00\x09\x01\x02\x03\x04\x05"s), ":: \"ID=67305985 05\"");
    EXPECT_EQ(read("\x02\x00\x00\x09\x01\x02\x03\x04\x05"s), ":: \"ID=16909060 05\"");
}

TEST(DltMessage, RefusesWhatIsNotAllThere) {
    const std::string sound = verbose(1, "\0\x02\0\0\x03\0abc"s);
    // Tries each incomplete beginning of a sound message, from no bytes to all but the last, alone
    // and behind a storage header of 4 + 12 bytes.
    for (std::size_t size = 0; size < sound.size(); ++size) {
        EXPECT_EQ(read(sound.substr(0, size)), "unreadable");
        EXPECT_EQ(read("DLT\x01" + std::string(12, 'x') + sound.substr(0, size)), "unreadable");
    }
    EXPECT_EQ(read("\x15\0\0\0"s), "unreadable") << "shorter than its own header";
}

TEST(DltMessage, GoesOnBehindADamagedMessage) {
    const std::string abc = "\0\x02\0\0\x03\0abc"s;
    const struct {
        std::string bytes;
        std::string text;
    } cases[] = {
        {verbose(2, abc + "\0\x02\0\0\x04\0abc"s), "abc [000200000400616263]"},  // a text longer than the message
        {verbose(2, abc), "abc"},                                                // an argument is missing
        {verbose(1, "\x11\x08\0\0\xff\xffn\x01"s), "[11080000ffff6e01]"},        // a name longer than the message
        {verbose(1, "\x23\x10\0\0\x01"s), "[2310000001]"},  // a fixed-point number that is cut short
        {verbose(1, "\0\0\0\0a"s), "[0000000061]"},         // no known kind
        {"\0\0\0\x06\x01\x02"s, "[0102]"},                  // half a text id
    };
    for (const auto& [bytes, text] : cases) {
        // A sound message follows the damaged one. The length in the header says where it begins,
        // so damage inside the arguments must not reach it.
        const std::string file = bytes + verbose(1, abc);
        std::string_view rest = file;
        // The arguments before the damage keep their values. The damaged one is shown as bytes
        // from its type onwards, since its own length can't be relied on.
        const DltMessage damaged = DltMessage::read(rest).value();
        EXPECT_TRUE(damaged.isDamaged) << text;
        EXPECT_EQ(damaged.argumentsText(), text);
        EXPECT_FALSE(DltMessage::read(rest).value().isDamaged) << text;
    }
}

TEST(DltMessage, ReadsTheTypeAndMaySkipTheArguments) {
    std::string bytes = verbose(1, "\0\x02\0\0\x03\0abc"s) + "next";
    // Byte 12 comes after 4 bytes of header, 4 of ECU id and 4 of timestamp. In 0x25 the lowest
    // bit means verbose, the next three give type 2, and the upper four give the 2 that is
    // expected as level.
    bytes[12] = '\x25';  // verbose, a network trace of kind 2
    std::string_view rest = bytes;
    const DltMessage message = DltMessage::read(rest, DltMessage::Extent::headersOnly).value();
    EXPECT_EQ(rest, "next");
    EXPECT_EQ(message.type, DltMessage::Type::networkTrace);
    EXPECT_EQ(message.level, 2);
    EXPECT_EQ(message.contextId, "CTX");
    // The count comes from the header, so it is known although the arguments were skipped. The
    // view has still moved past them.
    EXPECT_EQ(message.argumentCount, 1);
    EXPECT_TRUE(message.arguments.empty());
}

TEST(DltRecord, CutsATextToWhatItsLengthCanSay) {
    DltRecord record({"E", "APP"}, {nullptr, 4, 0x01020304, {}}, "CTX");
    // The length has 16 bits, so at most 65,535 of the 70,000 characters fit.
    record.addText(std::string(70'000, 'x'));
    const std::string_view arguments = record.finish({}).substr(dlt::recordHeadSize);
    EXPECT_EQ(arguments.substr(0, 7), "\0\x02\0\0\xff\xffx"s);
    // The text starts at byte 6, behind 4 bytes of type and 2 of length, so its last character is
    // at 6 + 65534. The type of the next argument has to follow directly, or a reader would lose
    // its place.
    EXPECT_EQ(arguments.substr(6 + 65534, 5), "x\x43\0\0\0"s);
}

}  // namespace
}  // namespace qo::base::log

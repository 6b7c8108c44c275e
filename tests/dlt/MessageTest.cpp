#include <qo/base/log/DltMessage.h>

#include <gtest/gtest.h>

#include <string>

using namespace std::string_literals;

namespace qo::base::log {
namespace {

// A message of ECU "E", application "APP", context "CTX" and level INFO.
std::string verbose(char argumentCount, const std::string& arguments) {
    const std::string body = "E\0\0\0"s + "\x01\x02\x03\x04" + "\x41" + argumentCount + "APP\0CTX\0"s + arguments;
    return "\x15\x07"s + '\0' + static_cast<char>(body.size() + 4) + body;
}

std::string read(std::string bytes) {
    std::string_view rest = bytes;
    const auto message = DltMessage::read(rest);
    EXPECT_EQ(rest.size(), message ? 0 : bytes.size());
    return message ? formatDltRecordLine(*message) : "unreadable";
}

TEST(DltMessage, ReadsHeaders) {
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
        EXPECT_EQ(read(verbose(2, argument + "\x43\0\0\0\x2a\0\0\0"s)), "E:APP:CTX \"" + text + " 42\"");
    }
}

TEST(DltMessage, ShowsAsBytesWhatItCannotTakeApart) {
    EXPECT_EQ(read(verbose(3, "\x11\0\0\0\x01"s + "\x41\x01\0\0\x01\0\x01\0\x07"s)), "E:APP:CTX \"true [0100010007]\"");
}

TEST(DltMessage, ShowsTheIdOfATextThatOnlyItsReaderKnows) {
    EXPECT_EQ(read("\x00\x00\x00\x09\x01\x02\x03\x04\x05"s), ":: \"ID=67305985 05\"");
    EXPECT_EQ(read("\x02\x00\x00\x09\x01\x02\x03\x04\x05"s), ":: \"ID=16909060 05\"");
}

TEST(DltMessage, RefusesWhatIsNotAllThereOrUnknown) {
    const std::string sound = verbose(1, "\0\x02\0\0\x03\0abc"s);
    for (std::size_t size = 0; size < sound.size(); ++size) {
        EXPECT_EQ(read(sound.substr(0, size)), "unreadable");
        EXPECT_EQ(read("DLT\x01" + std::string(12, 'x') + sound.substr(0, size)), "unreadable");
    }
    EXPECT_EQ(read(verbose(1, "\0\x02\0\0\x04\0abc"s)), "unreadable") << "text longer than the message";
    EXPECT_EQ(read(verbose(2, "\0\x02\0\0\x03\0abc"s)), "unreadable") << "an argument is missing";
    EXPECT_EQ(read(verbose(1, "\x11\x08\0\0\xff\xffn\x01"s)), "unreadable") << "name longer than the message";
    EXPECT_EQ(read(verbose(1, "\0\0\0\0abc"s)), "unreadable") << "no known kind";
    EXPECT_EQ(read("\x15\0\0\0"s), "unreadable") << "shorter than its own header";
}

}  // namespace
}  // namespace qo::base::log

/*
 * Checks the helpers that put numbers, fixed-length ids, bit fields and texts into bytes and get
 * them out again, mainly at their limits.
 */
#include <qo/base/log/Bytes.h>

#include <gtest/gtest.h>

#include <sstream>
#include <string>

using namespace std::string_literals;

namespace qo::base::log {
namespace {

TEST(BytesTest, NumbersGoInEitherOrder) {
    std::string bytes;
    // Only the two lowest bytes are taken, so 0x11 is dropped and F3 22 is written.
    appendLittleEndian(bytes, 0x1122F3, 2);
    appendBigEndian(bytes, 0x81020304050607F8, 8);
    EXPECT_EQ(bytesToHex(bytes), "f32281020304050607f8");
    EXPECT_EQ(fromLittleEndian(bytes.substr(0, 2)), 0x22F3);
    EXPECT_EQ(fromBigEndian(bytes.substr(2)), 0x81020304050607F8);
    EXPECT_EQ(swap16(0x1122), 0x2211);
    EXPECT_EQ(swap32(0x11223344), 0x44332211);
}

TEST(BytesTest, IdsAreCutOrFilledUp) {
    std::stringstream stream;
    writeFixedString(stream, "abcdef", 4);
    writePaddedString(stream, "gh", 4);
    EXPECT_EQ(stream.str(), "abcdgh\0\0"s);

    // With false, neither the string nor the stream changes: the next read still starts at "abcd".
    std::string id = "as it was";
    readFixed4(stream, false, id);
    EXPECT_EQ(id, "as it was");
    // The stream holds eight bytes, so the third read finds nothing and empties the id.
    for (const char* expected : {"abcd", "gh", ""}) {
        readFixed4(stream, true, id);
        EXPECT_EQ(id, expected);
    }
}

TEST(BytesTest, BitFieldsLeaveTheirNeighboursAlone) {
    EXPECT_EQ(getBits(0xABCD, 4, 8), 0xBC);
    // Of 0x15 only the low four bits, 5, go to bits 4 to 7 of 0xFF, whose low F stays.
    EXPECT_EQ(setBits(0x15, 0xFF, 4, 4), 0x5F);
    EXPECT_EQ(setBit(true, 0, 3), 8);
    EXPECT_EQ(setBit(false, 0xF, 1), 0xD);
    EXPECT_EQ(getBit(~0u, 31), 1);
    // A position past the last bit gives 0, where a plain shift by 32 would be undefined.
    EXPECT_EQ(getBit(~0u, 32), 0);
}

TEST(BytesTest, ATextLosesOnlyWhatEndsIt) {
    // The zero between the letters stays; only the run of line ends and zeros at the end goes.
    EXPECT_EQ(bytesToText("a\0b\r\n\0\0"s), "a\0b"s);
    EXPECT_EQ(bytesToText("\0\0"s), "");
}

}  // namespace
}  // namespace qo::base::log

/*
 * Pins down the text helpers by small examples, with most of the weight on borders: empty text,
 * empty separators, null pointers, buffers that are too short and numbers at the ends of their
 * ranges. Most helpers return a new value, but replaceAll and copyString write into what they are
 * given, so their tests look at the target afterwards. The map test shows the comparer at work as
 * the order of a real container.
 */
#include <qo/base/strings/CaseInsensitiveComparer.h>
#include <qo/base/strings/Text.h>

#include <gmock/gmock.h>

#include <limits>
#include <map>

namespace qo::base::strings {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Text, TestsItsEndsAndMiddleWithOrWithoutCase) {
    EXPECT_TRUE(startsWith("Config", "Con"));
    EXPECT_FALSE(startsWith("Config", "con"));
    EXPECT_TRUE(startsWith("Config", "con", Case::insensitive));
    EXPECT_FALSE(startsWith("Con", "Config"));
    EXPECT_TRUE(endsWith("a.CFG", ".cfg", Case::insensitive));
    EXPECT_FALSE(endsWith("cfg", "a.cfg"));
    EXPECT_TRUE(contains("Config", "NFI", Case::insensitive));
    EXPECT_FALSE(contains("Config", "NFI"));
    EXPECT_TRUE(contains("", "", Case::insensitive));
}

TEST(Text, TrimsItsEnds) {
    EXPECT_EQ(trim("xxaxx", "x"), "a");
    EXPECT_EQ(trimLeft("xyaxy", "xy"), "axy");
    EXPECT_EQ(trimRight("xyaxy", "xy"), "xya");
    EXPECT_EQ(trim("xxx", "x"), "");
    // An empty set of characters trims nothing; it does not stand for blanks.
    EXPECT_EQ(trim(" a ", {}), " a ");
}

TEST(Text, IsSplitAtWholeSeparators) {
    EXPECT_THAT(split("a,,b", ","), ElementsAre("a", "", "b"));
    EXPECT_THAT(split("a,,b", ",", EmptyPieces::skip), ElementsAre("a", "b"));
    EXPECT_THAT(split(",a,", ","), ElementsAre("", "a", ""));
    EXPECT_THAT(split("a,b", ";"), ElementsAre("a,b"));
    EXPECT_THAT(split("a,b", ""), ElementsAre("a,b"));
    EXPECT_THAT(split("a::b:c", "::"), ElementsAre("a", "b:c"));
    // Empty pieces are skipped before the rest is trimmed. The middle piece is two blanks, so it
    // is kept and only then becomes "".
    EXPECT_THAT(split(" a ,  ,b", ",", EmptyPieces::skip, " "), ElementsAre("a", "", "b"));
    EXPECT_THAT(split("", ","), ElementsAre(""));
    EXPECT_THAT(split("", ",", EmptyPieces::skip), IsEmpty());
}

TEST(Text, IsTokenizedAtBlanksOutsideQuotes) {
    EXPECT_THAT(tokenize("say \"hello world\"\tnow "), ElementsAre("say", "\"hello world\"", "now"));
    // A quote after a backslash does not close the quoted part, and both characters stay in the
    // token.
    EXPECT_THAT(tokenize(R"("a \" b" c)"), ElementsAre(R"("a \" b")", "c"));
    EXPECT_THAT(tokenize("  "), IsEmpty());
}

TEST(Text, IsReplacedWithoutLookingAtWhatWasInserted) {
    // The text is taken by value because replaceAll changes it in place.
    const auto replaced = [](std::string text, const char* search, const char* replacement) {
        replaceAll(text, search, replacement);
        return text;
    };
    // The search goes on behind the inserted text. Looking at it again would find a new "a" each
    // time and never end.
    EXPECT_EQ(replaced("aaa", "a", "aa"), "aaaaaa");
    EXPECT_EQ(replaced("xaby", "ab", ""), "xy");
    EXPECT_EQ(replaced("abc", "", "x"), "abc");

    const auto resolve = [](std::string_view name) { return "<${" + std::string(name) + "}>"; };
    EXPECT_EQ(replaceDelimited("a ${b} ${c", "${", "}", resolve), "a <${b}> ${c");
    // The name ends at the first closing mark, so the outer opening takes "a${b" as its name and
    // the last brace is left as plain text.
    EXPECT_EQ(replaceDelimited("${a${b}}", "${", "}", resolve), "<${a${b}>}");
    // Two marks with nothing between them give one "%" and resolve is not asked. In "%a%%b%" the
    // middle pair is no such case: its first mark closes a, its second opens b.
    EXPECT_EQ(replaceDelimited("100%% %a%%b%", "%", "%", resolve), "100% <${a}><${b}>");
    EXPECT_EQ(replaceDelimited("100%", "%", "%", resolve), "100%");
}

TEST(Text, LosesSuffixesUntilNoneIsLeft) {
    // The list is gone through again after a hit: ".GZ" has to go before ".tar" is at the end. The
    // empty suffix matches any text and must not keep this going forever.
    EXPECT_EQ(removeSuffixes("name.tar.GZ", {".tar", "", ".gz"}, Case::insensitive), "name");
    EXPECT_EQ(removeSuffixes("name.gz", {".GZ"}), "name.gz");
}

TEST(Text, IsSwappedAroundTheFirstSeparator) {
    // Only the first separator counts, and it is dropped: "5, b" comes first, then "Main Street".
    EXPECT_EQ(swapAround("Main Street, 5, b", ", "), "5, bMain Street");
    EXPECT_EQ(swapAround("Main Street", ", "), "Main Street");
}

TEST(Text, IsCopiedIntoABufferAsFarAsItFits) {
    char buffer[4] = "???";
    // The size includes the terminator, so 3 leaves room for "ab", and false reports the cut.
    EXPECT_FALSE(copyString(buffer, "abc", 3));
    EXPECT_STREQ(buffer, "ab");
    EXPECT_TRUE(copyString(buffer, "abc", 4));
    EXPECT_STREQ(buffer, "abc");
    // With size 0 there is no room even for a terminator, so the buffer stays as it was.
    EXPECT_FALSE(copyString(buffer, "x", 0));
    EXPECT_STREQ(buffer, "abc");
    EXPECT_FALSE(copyString(nullptr, "x", 2));
}

TEST(Text, ShowsAndReadsNumbers) {
    EXPECT_EQ(toHex(std::string_view("\x00\xAB\x7F", 3)), "00ab7f");
    EXPECT_EQ(toHex("\xAB", true), "AB");
    // Padded to eight digits, but a negative number is widened to 64 bits and shows sixteen.
    EXPECT_EQ(toHexString(255), "0x000000FF");
    EXPECT_EQ(toHexString(-1), "0xFFFFFFFFFFFFFFFF");
    EXPECT_EQ(toString(0.1), "0.1");
    EXPECT_EQ(toString(1e20), "1e+20");
    // Fifteen significant digits are shown, which is also why 0.1 stays short.
    EXPECT_EQ(toString(-std::numeric_limits<double>::max() / 3), "-5.99231044954105e+307");
    EXPECT_EQ(toUInt(" 42 km"), 42u);
    EXPECT_EQ(toUInt(" +5"), 5u);
    // One sign is accepted; a second one ends the number before its first digit.
    EXPECT_EQ(toUInt("++5"), 0u);
    EXPECT_EQ(toUInt("km"), 0u);
}

TEST(CaseInsensitiveComparer, MakesNamesOfAnyCaseOneKey) {
    std::map<std::string, int, CaseInsensitiveComparer> map{{"DLT", 1}};
    EXPECT_EQ(map.count("dlt"), 1u);
    EXPECT_EQ(map.count("dl"), 0u);
    EXPECT_EQ(map.count("_LT"), 0u);
}

TEST(Text, TakesNullForNothing) {
    EXPECT_EQ(trim(" a ", nullptr), " a ");
    EXPECT_THAT(split(" a,b", ",", EmptyPieces::keep, nullptr), ElementsAre(" a", "b"));
    // There is no terminator here, so the length has to stop at the given bound.
    char buffer[] = {'a', 'b'};
    EXPECT_EQ(boundedLength(buffer, 2), 2u);
    // Null is copied as empty text, which fits: the first byte becomes the terminator.
    EXPECT_TRUE(copyString(buffer, nullptr, 2));
    EXPECT_EQ(boundedLength(buffer, 2), 0u);
}

TEST(Text, ShowsAllDigitsOfLargeIntegers) {
    // This value has no positive counterpart in 64 bits, so it can't be shown by negating it
    // first.
    EXPECT_EQ(toString(std::numeric_limits<std::int64_t>::min()), "-9223372036854775808");
    EXPECT_EQ(toString(std::numeric_limits<std::uint64_t>::max()), "18446744073709551615");
}

}  // namespace qo::base::strings

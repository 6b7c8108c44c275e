/*
 * Checks how a Value, made from a list of texts, is read by index as text, number, bool, fraction
 * or colour. The getters take a default, which comes back when the index is past the end or the
 * text can't be read as the wanted type. Splitting and picking elements yield new Values, which
 * the tests compare through toString().
 */
#include <qo/base/config/Value.h>

#include <gtest/gtest.h>

#include <array>

namespace qo::base::config {

TEST(Value, GivesTheDefaultForWhatIsNotThere) {
    const Value value({"first", ""});
    EXPECT_EQ(value.getString(0, "default"), "first");
    EXPECT_EQ(value.getString(1, "default"), "");
    EXPECT_EQ(value.getString(2, "default"), "default");
    EXPECT_EQ(Value().getUInt(0, 7), 7u);
    EXPECT_TRUE(Value().getBool(0, true));
    EXPECT_EQ(value.toString(), R"({"first",""})");
    EXPECT_EQ(Value().toString(), "");
}

TEST(Value, ReadsNumbers) {
    // No case expects 42 as a number that was read, so a 42 can only be the default.
    constexpr int missing = 42;  // the default
    struct Case {
        const char* text;
        std::int64_t asInt, asUInt, asUInt16, asHex;
    };
    // " 12abc" shows the rules: the leading space is skipped, the decimal read stops at the a and
    // gives 12, while the hex read goes on to 0x12abc. A leading 0x counts only for hex, so
    // "0x40F" is 0 in decimal. "-1" wraps to 4294967295 as a 32-bit unsigned number, but
    // getUInt16() gives the default. Read as hex, "4294967295" has ten digits and doesn't fit into
    // 32 bits.
    const Case cases[] = {
        {"8080", 8080, 8080, 8080, 0x8080},
        {" 12abc", 12, 12, 12, 0x12abc},
        {"0x40F", 0, 0, 0, 0x40F},
        {"-1", -1, 4294967295, missing, 4294967295},
        {"65535", 65535, 65535, 65535, 0x65535},
        {"65536", 65536, 65536, missing, 0x65536},
        {"4294967295", missing, 4294967295, missing, missing},
        {"4294967297", missing, missing, missing, missing},
        {"99999999999999999999", missing, missing, missing, missing},
        {"x", missing, missing, missing, missing},
        {"", missing, missing, missing, missing},
    };
    for (const Case& c : cases) {
        const Value value({c.text});
        EXPECT_EQ(value.getInt(0, missing), c.asInt) << c.text;
        EXPECT_EQ(value.getUInt(0, missing), c.asUInt) << c.text;
        EXPECT_EQ(value.getUInt16(0, missing), c.asUInt16) << c.text;
        EXPECT_EQ(value.getHex(0, missing), c.asHex) << c.text;
    }
    EXPECT_EQ(Value({"18446744073709551615"}).getUInt64(0, 0), 18446744073709551615u);
}

TEST(Value, ReadsWordsAndNumbersAsBool) {
    for (const char* const text : {"true", "ON", "Yes", "1", "2", "-1"}) {
        EXPECT_TRUE(Value({text}).getBool(0, false)) << text;
    }
    for (const char* const text : {"false", "Off", "NO", "0"}) {
        EXPECT_FALSE(Value({text}).getBool(0, true)) << text;
    }
    // Trying both defaults proves that the result is the default and not a fixed answer for
    // unreadable text.
    for (const char* const text : {"", "maybe"}) {
        EXPECT_TRUE(Value({text}).getBool(0, true)) << text;
        EXPECT_FALSE(Value({text}).getBool(0, false)) << text;
    }
}

TEST(Value, ReadsWideAndNarrowNumbers) {
    const Value value({"-32768", "32768", "-9223372036854775808", "0xFFFFFFFF0", "4096"});
    EXPECT_EQ(value.getInt16(0, 7), -32768);
    EXPECT_EQ(value.getInt16(1, 7), 7);
    EXPECT_EQ(value.getInt64(2, 7), INT64_MIN);
    EXPECT_EQ(value.getHex64(3, 7), 0xFFFFFFFF0u);
    EXPECT_EQ(value.getPointer(4, nullptr), reinterpret_cast<void*>(4096));
}

TEST(Value, ReadsFractions) {
    const struct {
        const char* text;
        double asDouble;
        // "2,5" ends at the comma. -1e39 fits a double but is beyond the float range of about
        // 3.4e38, so getFloat() gives the default 7.
        float asFloat;
    } cases[] = {{" +1.5e1m", 15, 15}, {"2,5", 2, 2}, {"-1e39", -1e39, 7}, {"x", 7, 7}};
    for (const auto& c : cases) {
        EXPECT_EQ(Value({c.text}).getDouble(0, 7), c.asDouble) << c.text;
        EXPECT_EQ(Value({c.text}).getFloat(0, 7), c.asFloat) << c.text;
    }
    EXPECT_EQ(Value({"nan"}).getFloat(0, 7), 7);
}

TEST(Value, ReadsColours) {
    using Channels = std::array<int, 4>;
    const auto read = [](const char* text) {
        const Color color = Value({text}).getColor(0, {9, 9, 9, 9});
        return Channels{color.red, color.green, color.blue, color.alpha};
    };
    // Three numbers leave alpha at 255, and a run of spaces separates like a single one.
    EXPECT_EQ(read("10  20 30"), (Channels{10, 20, 30, 255}));
    EXPECT_EQ(read("10 20 30 0"), (Channels{10, 20, 30, 0}));
    // One bad part, such as 256, or a wrong count rejects the whole colour; no channel is taken
    // over.
    for (const char* const text : {"", "10 20", "1 2 3 4 5", "10 20 256", "1 2 3 x", "-1 2 3"}) {
        EXPECT_EQ(read(text), (Channels{9, 9, 9, 9})) << text;
    }
}

TEST(Value, IsSplitIntoNewValues) {
    const Value value({"first", "a, b,,c", ""});
    // Here the spaces around the parts are trimmed and the empty part stays. The call below trims
    // nothing, so " b" keeps its space, and its flag drops the empty part.
    EXPECT_EQ(value.split(",", " ", 1).toString(), R"({"a","b","","c"})");
    EXPECT_EQ(value.split({",", "", true}, 1).toString(), R"({"a"," b","c"})");
    EXPECT_EQ(value.getElement(1).toString(), R"({"a, b,,c"})");
    EXPECT_EQ(value.getElement(2).toString(), R"({""})");
    // Past the end the result has no elements at all, unlike element 2, which is there but empty.
    EXPECT_EQ(value.getElement(3).toString(), "{}");
}

}  // namespace qo::base::config

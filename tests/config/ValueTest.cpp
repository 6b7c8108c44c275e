#include <qo/base/config/Value.h>

#include <gtest/gtest.h>

namespace qo::base::config {

TEST(Value, GivesTheDefaultForWhatIsNotThere) {
    const Value value({"first", ""});
    EXPECT_EQ(value.getString(0, "default"), "first");
    EXPECT_EQ(value.getString(1, "default"), "");
    EXPECT_EQ(value.getString(2, "default"), "default");
    EXPECT_EQ(Value().getUInt(0, 7), 7u);
    EXPECT_TRUE(Value().getBool(0, true));
    EXPECT_EQ(value.toString(), R"({"first",""})");
    EXPECT_EQ(Value().toString(), "{}");
}

TEST(Value, ReadsNumbers) {
    constexpr int missing = 42;  // the default
    struct Case {
        const char* text;
        std::int64_t asInt, asUInt, asUInt16, asHex;
    };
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
    for (const char* const text : {"", "maybe"}) {
        EXPECT_TRUE(Value({text}).getBool(0, true)) << text;
        EXPECT_FALSE(Value({text}).getBool(0, false)) << text;
    }
}

}  // namespace qo::base::config

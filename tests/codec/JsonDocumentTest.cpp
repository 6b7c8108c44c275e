/*
 * Checks the JSON parser against a reference and against its limits. A table of texts goes through
 * JsonDocument and through jsoncpp, each outcome becomes the rewritten text or one shared word for
 * a refusal, and the two strings have to match. The other tests build long or deep texts with
 * small generators to reach the limits on values, size and depth, then pass large values through
 * toJson and fromJson and look at the memory they take.
 */
#include "ResidentMemory.h"

#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/adaptor/jsonws/JsonDocument.h>
#include <qo/iface/mgr/com/corvane/navigation/LocationInfos.h>

#include <gtest/gtest.h>
#include <json/reader.h>

#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace qo::iface::adaptor::jsonws {
namespace {

using namespace std::string_literals;
using Bytes = std::vector<std::uint8_t>;

// Both parsers report a failure with this word, so agreeing to refuse counts as equality. Written
// JSON can't be mistaken for it, since a JSON string would carry quotes.
const std::string refused = "refused";

std::string rewritten(const std::string& text) {
    const JsonDocument document(text);
    return document.isValid() ? std::string(document.root().text().view()) : refused;
}

std::string rewrittenByJsoncpp(const std::string& text) {
    const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    Json::Value value;
    // jsoncpp throws instead of returning false when the nesting exceeds its stack limit, so the
    // exception has to count as a refusal too.
    try {
        const bool isRead = reader->parse(text.data(), text.data() + text.size(), &value, nullptr);
        return isRead ? std::string(JsonText::of(value).view()) : refused;
    } catch (const Json::Exception&) {
        return refused;
    }
}

std::string nested(std::size_t depth) {
    return std::string(depth, '[') + std::string(depth, ']');
}

/// An array with the item that many times.
std::string repeated(const std::string& item, std::size_t count) {
    std::string text = "[";
    for (std::size_t index = 0; index < count; ++index) {
        text.append(item).push_back(',');
    }
    // The last comma becomes the closing bracket: "0" twice gives "[0,0," and then "[0,0]". The
    // count must be at least 1, or the opening bracket itself would be overwritten.
    text.back() = ']';
    return text;
}

TEST(JsonDocument, TakesAndWritesWhatJsoncppDoes) {
    // Texts with a zero byte inside carry the s suffix, because a string made from a plain literal
    // would end at that byte.
    const std::vector<std::string> groups[] = {
        // strict JSON
        {R"( {"b":[true,false,null,{},[]],"a":{"":"x"}} )", R"({"a":1,"\u0061":2,"B":3})", "7", "\"x\""},
        // numbers
        {"[-0,-0.0,1.0,1e2,0.1,1e17,268435455,268435456,4294967296]", "[-9223372036854775808,-9223372036854775809]",
         "[18446744073709551615,18446744073709551616]", "[1e309]", "[1e+9999]", "[4.9e-324,1e-400]",
         "[0.00000000000000001e-2147483639]", "[01,1.,-,1e]", "[01,1.]", "[+1]", "[.5]", "[NaN]", "[-Infinity]"},
        // strings
        {R"(["\"\\\/\b\f\n\r\t\u0000\u001f\u007f"])", R"(["\u00e4\uD83D\uDE00"])", "[\"ä€😀\"]", R"(["\ud83d"])",
         R"(["\ude00"])", R"(["\ud83d\u0041"])", R"(["\x"])", R"(["\u12"])", "[\"a\nb\"]", "[\"a\0b\"]"s, "['a']",
         "[\"\xff\xc0\x80\xed\xa0\x80\xe2(\xa1\xf0\x9f\"]"},
        // around and between the values
        {"", "{\"a\":1} and more", "{\"a\":1}\0x"s, "\xef\xbb\xbf{}", "/* c */ {\"b\":[1, // c\n-2.5],\"a\":\"\"}",
         "{\"a\"/* c */:1}", "[1,]", "{\"a\":1,}", "[,1]", "{1:2}", "{\"a\":1", "[1 2]"},
        // depth
        {nested(100), nested(101), nested(JsonDocument::MaxDepth), nested(1001), nested(200'000)},
    };
    for (const auto& group : groups) {
        for (const std::string& text : group) {
            EXPECT_EQ(rewritten(text), rewrittenByJsoncpp(text)) << text.substr(0, 100);
        }
    }
}

TEST(JsonDocument, AValueOfAnotherKindHasNoMembersAndNoElements) {
    const JsonDocument document(R"({"list":[1,2],"text":"ab"})");
    const JsonView root = document.root();
    EXPECT_TRUE(root["list"]["text"]["more"].isNull());
    // The root has two members and the text two characters, yet neither counts as an element:
    // size() is 0 and the loop range is empty.
    for (const JsonView value : {root, root["text"], root["missing"]}) {
        EXPECT_EQ(value.size(), 0U);
        EXPECT_FALSE(value.begin() != value.end());
    }
}

TEST(JsonDocument, RefusesMoreValuesThanAnyMessageNeeds) {
    EXPECT_FALSE(JsonDocument(repeated("0", JsonDocument::MaxValues)).isValid());
    EXPECT_FALSE(JsonDocument(repeated("{}", JsonDocument::MaxWideValues)).isValid());
    // The empty comment in front is not strict JSON, so here and in the next line the lenient
    // limits are the ones probed.
    EXPECT_FALSE(JsonDocument("/**/" + repeated("0", JsonDocument::MaxLenientValues + 1)).isValid());
    EXPECT_FALSE(JsonDocument("/**/" + repeated(std::string(JsonDocument::MaxLenientSize, ' ') + '0', 1)).isValid());
    EXPECT_FALSE(JsonDocument(nested(JsonDocument::MaxDepth + 1)).isValid());
    // Commas inside a string separate nothing: this is one string in one array, however many
    // commas it holds.
    EXPECT_TRUE(JsonDocument(repeated('"' + std::string(JsonDocument::MaxValues, ',') + '"', 1)).isValid());
}

TEST(LargeValues, AListGetsItsMemoryOnlyWhenItsElementsAreReadable) {
    using Location = sdk::com::corvane::navigation::LocationInfos::LocationInfo;
    std::vector<Location> locations;
    const std::string location(toJson(Location()).view());
    // substr(1) drops the opening bracket of the zeros, which gives [location,0,0,...]. The first
    // element can be read and the second can't, so memory for all 100'001 must not have been
    // reserved.
    const std::string zeros = '[' + location + ',' + repeated("0", 100'000).substr(1);
    EXPECT_FALSE(fromJson(JsonDocument(zeros).root(), locations));
    EXPECT_LE(locations.capacity(), 1U);

    const std::string text = repeated(location, 5'000);
    ASSERT_TRUE(fromJson(JsonDocument(text).root(), locations));
    EXPECT_TRUE(toJson(locations).view() == text);
}

TEST(LargeValues, AnImageArrivesAndItsMemoryGoesBack) {
    const long before = residentMegabytes();
    std::thread([] {  // with a heap of its own, like the thread of an endpoint
        for (int turn = 0; turn < 2; ++turn) {
            const Bytes sent(3'000'000, 200);
            Bytes arrived;
            // The text and the document are temporaries that live to the end of this full
            // expression, so the view and the root stay valid while fromJson reads them.
            EXPECT_TRUE(fromJson(JsonDocument(toJson(sent).view()).root(), arrived));
            EXPECT_TRUE(arrived == sent);
        }
    })
        .join();
    // Measured after the join, when the vectors of both turns and the thread are gone, so a growth
    // that remains is memory not given back.
    EXPECT_LE(residentMegabytes() - before, 12);
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws

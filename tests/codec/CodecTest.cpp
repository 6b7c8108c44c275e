/*
 * Checks how values are read from JSON and written back, mostly by a round trip whose result is
 * the same text, another text or a refusal. Tables of cases go through check, which calls the
 * instance of reread that each case names. The later part works without the C++ types: it builds
 * records from their type tables, writes and rereads them through their shapes, and then feeds
 * them altered texts. There jsoncpp serves as a second opinion on the written text and as the tool
 * that alters it.
 */
#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/adaptor/jsonws/JsonDocument.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/Lifecycle.h>
#include <qo/iface/adaptor/jsonws/com/corvane/navigation/VicsOnHorizon.h>
#include <qo/iface/mgr/com/corvane/framework/Cluster.h>
#include <qo/iface/mgr/com/corvane/framework/WrapperCanControl.h>
#include <qo/iface/mgr/com/corvane/navigation/DestinationMemoryInfos.h>
#include <qo/iface/mgr/com/corvane/navigation/ExtHallProperties.h>
#include <qo/iface/mgr/com/corvane/navigation/GuidanceInfos.h>
#include <qo/iface/mgr/com/corvane/navigation/Lifecycle.h>
#include <qo/iface/mgr/com/corvane/navigation/LocationInfos.h>
#include <qo/iface/mgr/com/corvane/navigation/VicsOnHorizon.h>

#include <gtest/gtest.h>
#include <json/reader.h>

#include <limits>
#include <map>
#include <memory>
#include <new>
#include <string>
#include <vector>

namespace qo::iface::adaptor::jsonws {
namespace {

namespace types = sdk::com::corvane::navigation;
using mgr::com::corvane::framework::Cluster;
using mgr::com::corvane::framework::WrapperCanControl;
using mgr::com::corvane::navigation::ExtHallProperties;
using mgr::com::corvane::navigation::Lifecycle;
using mgr::com::corvane::navigation::VicsOnHorizon;

// Reads with jsoncpp rather than with the codec under test. Both ends of the text are passed, so
// it needs no terminating zero. An error fails the test but doesn't stop it, and the caller goes
// on with whatever value is there.
Json::Value parse(std::string_view text) {
    const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    Json::Value value;
    std::string errors;
    EXPECT_TRUE(reader->parse(text.data(), text.data() + text.size(), &value, &errors)) << text << errors;
    return value;
}

// A bare word isn't JSON, and a written string would have quotes, so this can't be mistaken for a
// value that was read.
const std::string refused = "refused";

/// What becomes of a text that is read as a T and written again.
template <class T>
std::string reread(const std::string& text) {
    // The text has to be valid JSON even where a refusal is expected. That keeps the two apart:
    // 256 is a good document, and it is the step to std::uint8_t that refuses it.
    const JsonDocument document(text);
    EXPECT_TRUE(document.isValid()) << text;
    T value{};
    return fromJson(document.root(), value) ? std::string(toJson(value).view()) : refused;
}

// A plain function pointer hides the type T, so that one table can mix cases of many types.
struct Case {
    std::string (*reread)(const std::string&);
    std::string text;
    std::string result{};  // empty: as the text
};

void check(const std::vector<Case>& cases) {
    for (const Case& one : cases) {
        EXPECT_EQ(one.reread(one.text), one.result.empty() ? one.text : one.result) << one.text;
    }
}

TEST(Codec, NumbersHaveTheRangeOfTheirType) {
    // Whole numbers may be written with a fraction or an exponent, as 255.0 or -1e3, but must fit
    // exactly. 9223372036854775808.0 is one more than the largest std::int64_t and is refused, not
    // clamped. For float, the value after rounding counts: 3.4028235e38 is slightly above the
    // largest float and rounds down to it, while 3.4028236e38 is past the halfway point to the
    // next step and is refused.
    check({
        {reread<std::uint8_t>, "255"},
        {reread<std::uint8_t>, "256", refused},
        {reread<std::uint8_t>, "-1", refused},
        {reread<std::uint8_t>, "255.0", "255"},
        {reread<std::uint8_t>, "1.5", refused},
        {reread<std::uint16_t>, "65535"},
        {reread<std::uint16_t>, "65536", refused},
        {reread<std::int16_t>, "-32768"},
        {reread<std::int16_t>, "32767"},
        {reread<std::int16_t>, "-32769", refused},
        {reread<std::int16_t>, "32768", refused},
        {reread<std::uint32_t>, "4294967295"},
        {reread<std::uint32_t>, "4294967296", refused},
        {reread<std::int32_t>, "-2147483648"},
        {reread<std::int32_t>, "2147483648", refused},
        {reread<std::int64_t>, "-9223372036854775808"},
        {reread<std::int64_t>, "9223372036854775808", refused},
        {reread<std::uint64_t>, "18446744073709551615"},
        {reread<std::uint64_t>, "18446744073709551616", refused},
        {reread<std::uint64_t>, "7.0", "7"},
        {reread<std::uint64_t>, "-1", refused},
        {reread<double>, "7", "7.0"},
        {reread<std::int64_t>, "-1e3", "-1000"},
        {reread<std::int64_t>, "9223372036854775808.0", refused},
        {reread<float>, "0.5"},
        {reread<float>, "3.4028235e38", "3.4028234663852886e+38"},
        {reread<float>, "3.4028236e38", refused},
        {reread<float>, "-1e300", refused},
    });
}

/// The memory that is reported for a list of 100,000 times this element, for each of them.
template <class T>
std::size_t memoryForEach(const std::string& element) {
    // A large count makes whatever is reported just once for the list vanish in the division. For
    // single bytes, any total from 100,000 to 199,999 comes out as 1. The text starts with one
    // element, so the loop adds 99,999.
    constexpr std::size_t count = 100'000;
    std::string text = '[' + element;
    for (std::size_t index = 1; index < count; ++index) {
        text += ',' + element;
    }
    std::vector<T> list;
    std::size_t memory = 0;
    // The document is a temporary that lives until the end of this whole expression, so its root
    // stays valid during the read.
    EXPECT_TRUE(fromJson(JsonDocument(text + ']').root(), shapeOf<std::vector<T>>(), &list, memory)) << element;
    return memory / count;
}

TEST(Codec, ReportsTheMemoryOfWhatItReads) {
    using Bytes = std::vector<std::uint8_t>;
    using Map = std::map<std::string, std::string>;
    // A hundred characters don't fit into the string object itself and need a block of their own,
    // unlike the word "short".
    const std::string text = '"' + std::string(100, 'x') + '"';
    // The bounds are the content and 48 bytes more for each block. For the map these are two
    // blocks, the node with its two strings and the long text, so up to 96 bytes may come on top.
    // Rows without extra blocks must match exactly after the division.
    const struct {
        std::size_t reported;
        std::size_t content;
        std::size_t blocks;  // each may add some bytes for the allocator
    } table[] = {
        {memoryForEach<std::uint8_t>("0"), 1, 0},
        {memoryForEach<std::string>(R"("short")"), sizeof(std::string), 0},
        {memoryForEach<std::string>(text), sizeof(std::string) + 100, 1},
        {memoryForEach<Bytes>("[]"), sizeof(Bytes), 0},
        {memoryForEach<Map>(R"([["",)" + text + "]]"), sizeof(Map) + 2 * sizeof(std::string) + 100, 2},
    };
    for (const auto& row : table) {
        EXPECT_GE(row.reported, row.content) << "row " << &row - table;
        EXPECT_LE(row.reported, row.content + 48 * row.blocks) << "row " << &row - table;
    }
}

TEST(Codec, WhatJsonHasNoNumberForIsNull) {
    using Limits = std::numeric_limits<float>;
    // Infinity and NaN keep their nature when converted from float to double. The way back is
    // closed: null is refused where a double is expected.
    const std::vector<double> numbers{Limits::infinity(), -Limits::infinity(), Limits::quiet_NaN()};
    EXPECT_EQ(toJson(numbers).view(), "[null,null,null]");
}

TEST(Codec, OnlyAMarkedListTakesASingleElement) {
    using Status = types::DestinationMemoryInfos::DestinationMemoryStatus;
    // Starts from a complete default status and replaces one member, because a record with a
    // member left out would be refused for that reason instead.
    const auto with = [](const char* items) {
        Json::Value status = parse(toJson(Status()).view());
        status["numberOfPreviousDestinationItems"] = parse(items);
        return std::string(JsonText::of(status).view());
    };
    // A lone 7 becomes [7] for the marked list, and is refused for removeTiles, which isn't
    // marked. The single element must still be valid itself, so -7 and null are refused.
    check({
        {reread<Status>, with("7"), with("[7]")},
        {reread<Status>, with("[7,8]")},
        {reread<Status>, with("[]")},
        {reread<Status>, with("-7"), refused},
        {reread<Status>, with("null"), refused},
        {reread<VicsOnHorizon::SetUpdateScopeArg>, R"({"addTiles":[],"clientId":7,"removeTiles":[7]})"},
        {reread<VicsOnHorizon::SetUpdateScopeArg>, R"({"addTiles":[],"clientId":7,"removeTiles":7})", refused},
    });
}

TEST(Codec, NothingIsConvertedBetweenKinds) {
    check({
        {reread<bool>, "true"},
        {reread<bool>, "1", refused},
        {reread<bool>, "\"true\"", refused},
        {reread<std::uint32_t>, "\"1\"", refused},
        {reread<std::uint32_t>, "true", refused},
        {reread<double>, "null", refused},
        {reread<std::string>, "5", refused},
        {reread<std::string>, "null", refused},
        {reread<std::string>, "\"a\\u0000b\""},
        {reread<std::vector<std::uint8_t>>, "[0,255]"},
        {reread<std::vector<std::uint8_t>>, "[256]", refused},
        {reread<std::vector<std::uint8_t>>, "[-1]", refused},
        {reread<std::vector<bool>>, "[true,false]"},
        {reread<std::vector<std::string>>, "[]"},
        {reread<std::vector<std::string>>, "{}", refused},
        {reread<std::vector<std::string>>, "[\"a\",1]", refused},
    });
}

TEST(Codec, EnumerationsTravelByName) {
    // Names must match exactly, including upper and lower case, and the number of an enumerator
    // isn't accepted in place of its name. As keys of a map, enumerators are written by name as
    // well.
    check({
        {reread<types::InfoTypes::CompassDirection>, "\"SIZE\""},
        {reread<types::ConfigurationInfos::RegionType>, "\"UNKNOWN\""},
        {reread<types::ConfigurationInfos::RegionType>, "\"unknown\"", refused},
        {reread<types::ConfigurationInfos::RegionType>, "\"\"", refused},
        {reread<types::ConfigurationInfos::RegionType>, "255", refused},
        {reread<VicsOnHorizon::TileScopeInfo>, "\"TileMessagesNone\"", refused},
        {reread<std::map<Cluster::HudActivation, bool>>, "[[\"HUD_A_NOT_SUPPORT\",true]]"},
    });

    types::ConfigurationInfos::RoofLoadOption roof{};
    EXPECT_TRUE(fromJson(JsonDocument("\"USE_ROOFLOAD_MID\"").root(), roof));
    // The name must give the enumerator's own number, since that is what compiled code compares.
    EXPECT_EQ(static_cast<int>(roof), 66);
    // A number without a name is written as an empty string, which the reader refuses, as the
    // table above shows. Such a value therefore doesn't survive a round trip.
    EXPECT_EQ(toJson(static_cast<types::ConfigurationInfos::RegionType>(28)).view(), "\"\"");
}

TEST(Codec, RecordsNeedEachOfTheirMembers) {
    using Position = types::InfoTypes::GeoCoordinateDegree;
    using Version = types::CommonTypes::Version;
    // Unknown members are ignored, but each known one must be there, with its exact spelling:
    // "value" doesn't stand for "Value". If a member occurs twice, the last one counts: "x"
    // followed by 1 reads as 1, while 1 followed by null is refused. The list of registered items
    // sits in an inner record with a member of the same name, so the list alone is refused.
    check({
        {reread<Position>, R"({"latitude":1,"longitude":2,"more":3})", R"({"latitude":1.0,"longitude":2.0})"},
        {reread<Position>, R"({"latitude":1})", refused},
        {reread<Position>, R"({"longitude":2,"latitude":"x","latitude":1})", R"({"latitude":1.0,"longitude":2.0})"},
        {reread<Position>, R"({"latitude":1,"longitude":2,"latitude":null})", refused},
        {reread<Position>, "[1,2]", refused},
        {reread<Version>, R"({"MajorNum":1,"MinorNum":2,"MicroNum":300,"VersionString":"x"})", refused},
        {reread<Lifecycle::GetSystemVersionRes>, R"({"systemVersion":"x"})", refused},
        {reread<Lifecycle::SetConfigItemsArg>,
         R"({"configItemGroupName":"g","configItems":[{"Value":"b","key":"a"}]})"},
        {reread<Lifecycle::SetConfigItemsArg>, R"({"configItemGroupName":"g","configItems":[{"key":"a","value":"b"}]})",
         refused},
        {reread<Lifecycle::ConfigItemsToBeRegisteredStatus>, R"({"registeredConfigItemsList":[]})", refused},
        {reread<Lifecycle::ConfigItemsToBeRegisteredStatus>,
         R"({"registeredConfigItemsList":{"registeredConfigItemsList":[]}})"},
        {reread<VicsOnHorizon::SetUpdateScopeArg>, R"({"addTiles":[],"clientId":7,"removeTiles":null})", refused},
        {reread<types::LocationInfos::LocationAttributes>, R"({"attributes":[{"type":"ROUTE","typeName":""}]})",
         refused},
    });
}

TEST(Codec, RecordsWithoutMembersAreNull) {
    // Null and any object are both accepted, and null is what gets written. Other kinds are still
    // refused, although there is nothing to read from them.
    check({
        {reread<WrapperCanControl::LowFuelLevelStatus>, "null"},
        {reread<WrapperCanControl::LowFuelLevelStatus>, R"({"any":1})", "null"},
        {reread<WrapperCanControl::LowFuelLevelStatus>, "[]", refused},
        {reread<WrapperCanControl::LowFuelLevelStatus>, "false", refused},
    });
}

TEST(Codec, TheFirstAlternativeThatIsThereDecides) {
    using Value = types::GuidanceInfos::PoiAttributeValue;
    using Property = types::ExtHallTypes::PropertyVariant;
    // A null alternative counts as absent, so the next one gets its turn. Once an alternative is
    // there, its failure is final: with StringData 5 and DoubleData 1 the value is refused, though
    // the number alone would be fine. Just the chosen alternative is written back, and a value
    // without any is refused.
    check({
        {reread<Value>, R"({"StringData":"a","DoubleData":1})", R"({"StringData":"a"})"},
        {reread<Value>, R"({"StringData":null,"DoubleData":2.5})", R"({"DoubleData":2.5})"},
        {reread<Value>, R"({"StringData":5,"DoubleData":1})", refused},
        {reread<Value>, R"({"SignedInt64Data":-5})"},
        {reread<Value>, R"({"UnsignedInt64Data":-5})", refused},
        {reread<Value>, R"({"ByteStreamData":[1,2]})"},
        {reread<Value>, "{}", refused},
        {reread<Value>, "null", refused},
        {reread<Property>, R"({"devMediaInfo":{"sMediaPath":"/m","u8MediaStatus":2},"u32HmiState":9})",
         R"({"devMediaInfo":{"sMediaPath":"/m","u8MediaStatus":2}})"},
        {reread<Property>, R"({"devMediaInfo":null,"u32HmiState":9.0})", R"({"u32HmiState":9})"},
        {reread<Property>, R"({"devMediaInfo":{"sMediaPath":"/m","u8MediaStatus":256},"u32HmiState":9})", refused},
    });
}

TEST(Codec, MapsAreListsOfPairs) {
    using Map = types::ExtHallTypes::PropertyMap;
    // Each pair must have exactly two elements. Of two pairs with the same key the first one
    // stays, so "b" keeps 1 and not 3, the opposite of a repeated member in a record. Writing
    // follows the order of the keys, which puts "a" in front.
    check({
        {reread<Map>, "[]"},
        {reread<Map>, R"([["b",{"u32HmiState":1}],["a",{"u32HmiState":2}],["b",{"u32HmiState":3}]])",
         R"([["a",{"u32HmiState":2}],["b",{"u32HmiState":1}]])"},
        {reread<Map>, R"({"a":{"u32HmiState":2}})", refused},
        {reread<Map>, R"([["a"]])", refused},
        {reread<Map>, R"([["a",{"u32HmiState":2},1]])", refused},
        {reread<Map>, R"([{"a":1}])", refused},
    });
}

TEST(Codec, TheConfigurationStartsWithItsDefaults) {
    const Json::Value written = parse(toJson(types::ConfigurationInfos::ConfigurationInfos()).view());
    // A member that is added to or removed from the configuration changes this count, so its
    // default needs a decision here too.
    EXPECT_EQ(written.size(), 33U);
    EXPECT_EQ(written["regionType"], "UNKNOWN");
    EXPECT_EQ(written["softwareVariant"], "TOSK");
    EXPECT_EQ(JsonText::of(written["limitedFeatureMode"]).view(), R"({"isActive":false,"requiredFeatures":[]})");
}

/// A record that is known by its type's table only.
class Record {
public:
    // Reserves raw memory with the size and alignment from the table, then has the table's
    // function construct the value in it. The table is kept by reference and must outlive the
    // record.
    explicit Record(const comm::RecordType& type)
        : m_Type(type),
          m_Memory(::operator new(type.size, std::align_val_t(type.alignment))) {
        m_Type.construct(m_Memory);
    }
    // The value is destroyed before its memory goes. The delete must name the same alignment as
    // the new did.
    ~Record() {
        m_Type.destroy(m_Memory);
        ::operator delete(m_Memory, std::align_val_t(m_Type.alignment));
    }
    // A copy would hold the same memory, and both would destroy and free it.
    Record(const Record&) = delete;

    // The pointer is good as long as the record lives. For a temporary Record that is the end of
    // the full expression, long enough for a call that takes the pointer as an argument.
    void* get() const { return m_Memory; }

private:
    const comm::RecordType& m_Type;
    void* const m_Memory;
};

/// Every member of a value replaced by something else, one after the other, down to the leaves.
std::vector<Json::Value> spoiled(const Json::Value& value) {
    // Thirteen replacements stand for the value itself, covering each kind of JSON and a few
    // nested shapes. A leaf thus gives 13 results, and an object with two leaves 13 + 2 * 13 = 39.
    std::vector<Json::Value> result{Json::Value(),
                                    true,
                                    -1,
                                    1.5,
                                    1e300,
                                    "",
                                    "x",
                                    Json::Value(Json::arrayValue),
                                    Json::Value(Json::objectValue),
                                    parse("[0]"),
                                    parse("[[]]"),
                                    parse(R"([["a","b"]])"),
                                    parse(R"({"":0})")};
    // Names are asked of objects only, as jsoncpp doesn't allow it for other kinds such as
    // numbers. Lists are replaced as a whole and not entered.
    for (const std::string& name : value.isObject() ? value.getMemberNames() : std::vector<std::string>()) {
        for (const Json::Value& member : spoiled(value[name])) {
            // Each result is a full copy with one place changed, so that the other members are
            // still good and the reader gets as far as the altered one.
            Json::Value copy = value;
            copy[name] = member;
            result.push_back(copy);
        }
    }
    return result;
}

/// A default record is written and read back the same. Whatever a peer sends in its place is read or refused.
void checkRecord(const comm::RecordType& type, const Shape& shape, const char* name) {
    SCOPED_TRACE(name);
    const JsonText written = toJson(shape, Record(type).get());
    const Json::Value parsed = parse(written.view());
    // Equal texts mean the same order of members and the same form of numbers. The altered texts
    // below, which jsoncpp writes, then differ from the codec's own in the altered place alone.
    EXPECT_EQ(written.view(), JsonText::of(parsed).view()) << "jsoncpp would write it differently";
    const Record copy(type);
    // A failure leaves this function, but the caller's loop goes on with the next record.
    ASSERT_TRUE(fromJson(JsonDocument(written.view()).root(), shape, copy.get()));
    EXPECT_EQ(toJson(shape, copy.get()).view(), written.view());

    for (const Json::Value& value : spoiled(parsed)) {
        const JsonText text = JsonText::of(value);
        // Whether the text is read or refused doesn't matter, since some replacements are valid
        // for some members. It must not throw, and the record must still be fit to be destroyed
        // after a read that stopped halfway. Each text gets a fresh record, so nothing is left
        // over from the one before.
        EXPECT_NO_THROW(fromJson(JsonDocument(text.view()).root(), shape, Record(type).get())) << text.view();
    }
}

TEST(Codec, RecordsSurviveWhateverTakesThePlaceOfAMember) {
    namespace navigation = com::corvane::navigation;
    // The interface has the tables that construct the records, and the facade has the shapes that
    // read and write them. Both are walked with the same index, so entry i of each must describe
    // the same operation or attribute. A mismatch would access a record's memory with the wrong
    // shape.
    for (const CalledInterface* called : {&navigation::LifecycleFacade, &navigation::VicsOnHorizonFacade}) {
        for (std::size_t i = 0; i < called->interface.operationCount; ++i) {
            const comm::OperationType& operation = called->interface.operations[i];
            checkRecord(*operation.argument, *called->operations[i].argument, operation.name);
            checkRecord(*operation.result, *called->operations[i].result, operation.name);
        }
        for (std::size_t i = 0; i < called->interface.attributeCount; ++i) {
            checkRecord(*called->interface.attributes[i].status, *called->attributes[i].status,
                        called->interface.attributes[i].name);
        }
    }
    using Locations = types::LocationInfos::LocationInfos;
    // Here both descriptions are derived from the type itself, without an interface that lists
    // them.
    checkRecord(comm::recordType<Locations>, shapeOf<Locations>(), "LocationInfos");
}

}  // namespace
}  // namespace qo::iface::adaptor::jsonws

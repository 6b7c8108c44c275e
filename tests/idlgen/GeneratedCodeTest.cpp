// Compiling this is half of the test: the definitions beside it use everything that the language can say.

#include "SlotOf.h"

#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/adaptor/jsonws/JsonDocument.h>
#include <qo/iface/adaptor/jsonws/com/example/trial/Everything.h>
#include <qo/iface/mgr/com/example/other/Guest.h>
#include <qo/iface/mgr/com/example/trial/Answering.h>
#include <qo/iface/mgr/com/example/trial/Everything.h>

#include <gmock/gmock.h>

#include <string>
#include <type_traits>
#include <vector>

namespace {

namespace trial = qo::sdk::com::example::trial;
namespace records = qo::iface::mgr::com::example::trial;
using qo::iface::adaptor::jsonws::JsonDocument;
using qo::iface::adaptor::jsonws::toJson;
using testing::ElementsAre;
using trial::Everything;

// Five operations take slots 0 to 4. Each of the six attributes then takes a subscribe and an
// unsubscribe, so attribute i starts at 5 + 2 * i, the last ends at 16 and management begins at
// 17. Virtual calls go by slot, so moving a method would send callers compiled earlier to another
// one.
TEST(SdkInterface, HasOperationsThenSwitchesThenManagement) {
    EXPECT_EQ(slotOf(&Everything::SendKinds), 0U);
    EXPECT_EQ(slotOf(&Everything::SendNested), 4U);
    EXPECT_EQ(slotOf(&Everything::subscribeposition), 5U);
    EXPECT_EQ(slotOf(&Everything::unsubscribeposition), 6U);
    EXPECT_EQ(slotOf(&Everything::subscribedead_reckoning), 7U);
    EXPECT_EQ(slotOf(&Everything::unsubscribeAccount), 16U);
    EXPECT_EQ(slotOf(&Everything::release), 17U);
    EXPECT_EQ(slotOf(&Everything::addListener), 18U);
    EXPECT_EQ(slotOf(&Everything::removeListener), 19U);
    EXPECT_EQ(slotOf(&Everything::deliverNext), 20U);
}

// The callbacks of operation i start at 3 * i, so those of startlWithKeyWord, the third one, start
// at 6. Five operations fill 0 to 14. Attribute i then has 15 + 2 * i for a change and the next
// slot for its close, which puts the sixth one's close at 26.
TEST(Listener, HasThreeCallbacksAnOperationAndTwoAnAttribute) {
    using Listener = Everything::IListener;
    EXPECT_EQ(slotOf(&Listener::onSendKindsAnswered), 0U);
    EXPECT_EQ(slotOf(&Listener::onSendKindsRefused), 1U);
    EXPECT_EQ(slotOf(&Listener::onSendKindsReleased), 2U);
    EXPECT_EQ(slotOf(&Listener::onStartlWithKeyWordAnswered), 6U);
    EXPECT_EQ(slotOf(&Listener::onpositionChanged), 15U);
    EXPECT_EQ(slotOf(&Listener::onpositionClosed), 16U);
    EXPECT_EQ(slotOf(&Listener::onAccountClosed), 26U);
    EXPECT_EQ(slotOf(&Listener::onAvailable), 27U);
    EXPECT_EQ(slotOf(&Listener::onUnavailable), 28U);
    EXPECT_EQ(slotOf(&Listener::drain), 29U);
}

// All of this is checked while compiling. A pointer to an inherited method has the type of the
// class that declares it, which is why the expected types name the detail classes. Everything
// takes a record by const reference, while Answering takes even a string and a list by value.
TEST(Parameters, GoByValueOrByReference) {
    using Start = void (trial::detail::IEverything::*)(const trial::Shapes::Place&, Everything::ElementType, void*);
    using Ask = void (trial::detail::IAnswering::*)(std::string, std::vector<trial::Colours::Colour>, void*);
    using Refused = void (trial::detail::IEverything::IListener::*)(void*, Everything::LogInErr);
    static_assert(std::is_same_v<decltype(&Everything::Start), Start>);
    static_assert(std::is_same_v<decltype(&trial::Answering::Ask), Ask>);
    static_assert(std::is_same_v<decltype(&Everything::IListener::onLogInRefused), Refused>);
}

// Both names must mean one type, not two with equal members, so that values pass between platform
// and application without a conversion.
TEST(PlatformNames, AreTheApplicationsTypes) {
    static_assert(std::is_same_v<records::AllShapes, trial::Shapes::Shapes>);
    static_assert(std::is_same_v<records::Everything::Place, trial::Shapes::Place>);
    static_assert(std::is_same_v<records::Everything::Lane, Everything::Lane>);
    static_assert(std::is_same_v<trial::Shapes::Colour, trial::Colours::Colour>);
    static_assert(std::is_same_v<records::Answering::Colour, trial::Colours::Colour>);
}

TEST(Records, StartWithTheFirstEnumeratorOrTheStatedOne) {
    // LAST is 0x8000, while a value-initialized enumeration would be 0, so the generated record
    // has to set this default itself.
    EXPECT_EQ(Everything::Kinds().choice, Everything::Sparse::LAST);
    EXPECT_EQ(Everything::Lane().other, Everything::ElementType::RIVER);
    EXPECT_EQ(static_cast<int>(Everything::Sparse::LAST), 0x8000);
    EXPECT_EQ(static_cast<int>(Everything::Sparse::ONE), 1);
}

TEST(Members, ComeWithNameAndValueInTheirOrder) {
    Everything::Lane lane{Everything::ElementType::ROAD, Everything::ElementType::ROAD, "left"};
    const auto names = qo::iface::Members<Everything::Lane>::with(
        lane, [](auto... member) { return std::vector<std::string>{member.name...}; });
    EXPECT_THAT(names, ElementsAre("ElementType", "other", "name"));
    // The lambda takes its arguments by copy, yet the record changes from "left" to "left lane":
    // value refers to the member.
    qo::iface::Members<Everything::Lane>::with(lane, [](auto, auto, auto name) { name.value += " lane"; });
    EXPECT_EQ(lane.name, "left lane");
}

TEST(InterfaceType, ListsOperationsAndAttributes) {
    const qo::comm::InterfaceType& type = records::Everything::type;
    EXPECT_STREQ(type.name, "com.example.trial.Everything");
    ASSERT_EQ(type.operationCount, 5U);
    EXPECT_STREQ(type.operations[2].name, "startlWithKeyWord");
    EXPECT_EQ(type.operations[2].error, nullptr);
    // Addresses are compared, so an error type must have one shared description. An operation
    // without an error type has a null pointer.
    EXPECT_EQ(type.operations[3].error, &qo::comm::recordType<Everything::LogInErr>);
    ASSERT_EQ(type.attributeCount, 6U);
    EXPECT_STREQ(type.attributes[3].name, "UpdateStatus");
    EXPECT_EQ(records::Answering::type.attributeCount, 0U);
}

TEST(Secrets, MarkWhateverCarriesThem) {
    const auto& facade = qo::iface::adaptor::jsonws::com::example::trial::EverythingFacade;
    // In the order of the callbacks, operation 3 is LogIn and attribute 5 is Account. The first of
    // each shows that not everything is marked.
    EXPECT_TRUE(facade.operations[3].secret);
    EXPECT_FALSE(facade.operations[0].secret);
    EXPECT_TRUE(facade.attributes[5].secret);
    EXPECT_FALSE(facade.attributes[0].secret);
}

TEST(Json, CarriesEveryKindOfMember) {
    Everything::Kinds kinds;
    kinds.truth = true;
    kinds.u8 = 8;
    kinds.i64 = -64;
    kinds.single = 0.5;
    kinds.blob = {0, 255};
    kinds.flags = {true, false};
    kinds.shorts = {65535};
    // 77 has no enumerator and is written as an empty name, which the first attempt to read
    // stumbles over.
    kinds.choices = {Everything::Sparse::ONE, static_cast<Everything::Sparse>(77)};
    // Entered as b, a but expected as a, b: a map becomes a list of pairs in the order of its
    // keys. A variant becomes an object with the alternative's name as its key.
    kinds.byName = {{"b", 7U}, {"a", trial::Shapes::Place{1, 2}}};
    kinds.byChoice = {{Everything::Sparse::LAST, "last"}, {Everything::Sparse::BEFORE_ALL, "first"}};
    kinds.value = std::vector<Everything::Sparse>{Everything::Sparse::ZERO};
    // The whole text is compared, so members left at their defaults must appear too, and the names
    // stand in alphabetical order.
    EXPECT_EQ(
        toJson(kinds).view(),
        R"({"blob":[0,255],"byChoice":[["BEFORE_ALL","first"],["LAST","last"]],)"
        R"("byName":[["a",{"place":{"x":1,"y":2}}],["b",{"u32Number":7}]],"choice":"LAST","choices":["ONE",""],)"
        R"("flags":[true,false],"i16":0,"i32":0,"i64":-64,"nothing":null,"real":0.0,"shorts":[65535],"single":0.5,)"
        R"("text":"","truth":true,"u16":0,"u32":0,"u64":0,"u8":8,"value":{"choices":["ZERO"]},"valueValid":false})");

    Everything::Kinds copy;
    EXPECT_FALSE(fromJson(JsonDocument(toJson(kinds).view()).root(), copy))
        << "a number without a name can't be read back";
    kinds.choices.clear();
    ASSERT_TRUE(fromJson(JsonDocument(toJson(kinds).view()).root(), copy));
    EXPECT_EQ(copy.flags, kinds.flags);
    EXPECT_EQ(copy.byChoice, kinds.byChoice);
    // boost::get throws if the variant holds another alternative, so this checks the kind as well
    // as the number.
    EXPECT_EQ(boost::get<trial::Shapes::Place>(copy.byName["a"]).y, 2);
}

TEST(Json, CarriesVariantsInRecordsInListsInVariants) {
    trial::Shapes::Nested nested;
    nested.detail = std::vector<trial::Shapes::Step>{{std::string("up")}, {std::int64_t{3}}};
    EXPECT_EQ(toJson(nested).view(), R"({"detail":{"steps":[{"choice":{"name":"up"}},{"choice":{"number":3}}]}})");
    trial::Shapes::Nested copy;
    ASSERT_TRUE(fromJson(JsonDocument(toJson(nested).view()).root(), copy));
    EXPECT_EQ(boost::get<std::int64_t>(boost::get<std::vector<trial::Shapes::Step>>(copy.detail)[1].choice), 3);
}

/// What an application writes: a listener that keeps the default drain.
class Recorder : public Everything::IListener {
public:
    void onpositionChanged(double latitude, double longitude) override { m_Heard = {latitude, longitude}; }

    std::vector<double> m_Heard;
};

class Source : public Everything {
public:
    MOCK_METHOD(void, SendKinds, (const Kinds&, void*), (override));
    MOCK_METHOD(void, Start, (const trial::Shapes::Place&, ElementType, void*), (override));
    MOCK_METHOD(void, startlWithKeyWord, (const std::string&, void*), (override));
    MOCK_METHOD(void, LogIn, (const std::string&, const std::string&, void*), (override));
    MOCK_METHOD(void, SendNested, (const trial::Shapes::Nested&, const std::vector<std::vector<std::string>>&, void*),
                (override));
    void subscribeposition() override {}
    void unsubscribeposition() override {}
    void subscribedead_reckoning() override {}
    void unsubscribedead_reckoning() override {}
    void subscribeEvent() override {}
    void unsubscribeEvent() override {}
    void subscribeUpdateStatus() override {}
    void unsubscribeUpdateStatus() override {}
    void subscribeLanes() override {}
    void unsubscribeLanes() override {}
    void subscribeAccount() override {}
    void unsubscribeAccount() override {}
    bool addListener(IListener*) override { return false; }
    bool removeListener(IListener*) override { return false; }
    // The count is passed on before it goes down: three calls deliver 3, 2 and 1 and return true,
    // true and false. It must be positive on entry, because a value is delivered without asking.
    bool deliverNext(IListener* listener) override {
        listener->onpositionChanged(m_Waiting, 0);
        return --m_Waiting > 0;
    }

    int m_Waiting = 3;
};

// The default drain must go on while deliverNext returns true. One call too few would leave
// m_Waiting at 1, one too many at -1. The listener keeps just the last position, hence 1 and 0.
TEST(Listener, DrainsUntilNothingWaits) {
    Source source;
    Recorder listener;
    listener.drain(&source);
    EXPECT_EQ(source.m_Waiting, 0);
    EXPECT_THAT(listener.m_Heard, ElementsAre(1, 0));
}

}  // namespace

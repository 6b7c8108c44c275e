/*
 * Checks the registry that knows all contexts by name and decides which flags each of them gets.
 * Definitions come in as lists or as text, are matched against context names and change contexts
 * that already exist as well as later ones. Other tests cover ids, announcements and handles made
 * by the factory. The last group replaces the built-in registry with one that an application
 * brings, which sees the records and passes them back to the context for output. The fixture
 * installs the recording logger first, so records show up at once.
 */
#include "RecordingLogger.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/ContextFactory.h>
#include <qo/base/log/IContextLogging.h>
#include <qo/base/log/TextLine.h>
#include <qo/base/strings/Hash.h>

#include <boost/make_shared.hpp>

#include <sstream>
#include <string>
#include <unordered_map>

namespace qo::base::log {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

constexpr std::uint32_t allFlags = flag::enableMask;

// The flags of a context as its testers show them, one by one.
std::uint32_t flagsOf(const Context& context) {
    std::uint32_t flags = 0;
    // Goes up from the lowest bit and stops at the first one outside the mask, so it relies on the
    // flags filling the mask from bit 0 without a gap.
    for (std::uint32_t bit = 1; bit & allFlags; bit <<= 1) {
        flags |= context.isEnabled(bit) ? bit : 0;
    }
    return flags;
}

class RegistryTest : public LogTest {
protected:
    RegistryTest() { installLogger(m_Logger); }
};

TEST_F(RegistryTest, TheLastMatchingDefinitionGivesAContextItsFlags) {
    // Built before the definitions, to show that they reach existing contexts too.
    const Context early("qo::base::log::Context", 0x8);
    // Where several definitions match, the last one counts: "early" matches 1f and then 0x0 and
    // ends with 0, while "late" matches only 1f. A value that is no hex number, such as zz, gives
    // 0xD0F. The broken expression matches nothing and disturbs no other. The entry without flags
    // is refused with a warning, so other::Name keeps its own 0x8.
    LogBag::apply({"other::.*", "qo::.* 1f", "qo::base::.*\t0x0", "qo::core::Agents zz", "([ 4", "qo::app 20000001"});
    const Context late("qo::core::Job", 0x8);

    EXPECT_EQ(flagsOf(early), 0);
    EXPECT_EQ(flagsOf(late), 0x1F);
    EXPECT_EQ(flagsOf(Context("qo::core::Agents", 0x8)), 0xD0F);
    EXPECT_EQ(flagsOf(Context("other::Name", 0x8)), 0x8);
    EXPECT_EQ(flagsOf(Context("qo::app", 0x8)), 0) << "muted";
    EXPECT_THAT(m_Logger->takeTexts(),
                ElementsAre("WARN qo::base::log::LogBag: Invalid 'Context' definition: other::.*"));
}

// Later definitions win, so flags of 0x2 or 0x1 would mean that one of the costly patterns had
// taken effect. The expected 0x4 comes from the cheap first pattern.
TEST_F(RegistryTest, APatternThatTakesTooMuchWorkMatchesNothingAndLeavesTheOthersWorking) {
    // The second one does match, but only after it has tried all ways to divide the name into five.
    LogBag::apply({".*::Name 4", ".*.*.*.*.*#|.* 2", std::string(9000, 'x') + "|.* 1"});
    for (int number = 0; number < 300; ++number) {  // more than the shared budget allows
        // The number makes each name new, so no answer found for an earlier name can serve here.
        ASSERT_EQ(flagsOf(Context("some::rather::long::namespace" + std::to_string(number) + "::Name", 0x8)), 0x4);
    }
}

TEST_F(RegistryTest, TakesDefinitionsFromATextAndShowsWhatHolds) {
    EXPECT_FALSE(configureContexts("a=1")) << "there is no registry yet";
    const Context first("a", 0x8);
    // A second instance of the same name; the last dump lists the name once with 2 instances.
    const Context second("a", 0x8);
    // The comment, the empty line and the line without flags leave no definition. A space or a tab
    // may separate name and flags, the 0x is optional, and a carriage return at the end of a line
    // is ignored.
    LogBag::applyText("# b 4\n\nnothing\na 2\r\nb.*\t0x10");
    const Context other("b", 0x8);
    const auto dumped = [](void (*dump)(std::ostream&)) {
        std::ostringstream text;
        dump(text);
        return text.str();
    };
    EXPECT_EQ(dumped(dumpConfiguration), "a = 0x2\nb.* = 0x10\n");
    EXPECT_EQ(flagsOf(first), 0x2);

    // Replaces the whole list, as the dump shows. [a] is an expression that matches the name a.
    // Nothing in the new text matches b, so b keeps 0x10 and still names "b.*" as its source,
    // although that pattern is no longer listed.
    EXPECT_TRUE(configureContexts("[a] = 1f\nnothing\nc = zz"));
    EXPECT_EQ(dumped(dumpConfiguration), "[a] = 0x1f\nc = 0xd0f\n");
    std::string a;
    std::string b;
    // The expected tables need the ids, so they are asked from the registry and not written out
    // here.
    getContextLogging()->findContextId("a", a);
    getContextLogging()->findContextId("b", b);
    EXPECT_EQ(dumped(dumpContextNames), "index\tname\thash\n1\ta\t" + a + "\n2\tb\t" + b + '\n');
    EXPECT_EQ(dumped(dumpContexts), "index\tinstances\tname\thash\tenable\tby\n1\t2\ta\t" + a +
                                        "\t0x1f\t\"[a]\"\n2\t1\tb\t" + b + "\t0x10\t\"b.*\"\n");
}

TEST_F(RegistryTest, AHandleOfTheFactoryIsAContextUntilItIsDestroyed) {
    const auto registry = ensureContextLogging();
    // Name and postfix are joined to made::here. Of the levels used below only warn is on, so the
    // error record must not appear.
    ContextHandle handle = createContext("made", "here", flag::warn | flag::dlt);
    handle->logFormat(flag::warn, "%d", 1);
    handle->logFormat(flag::error, "off");
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre("WARN made::here: 1"));

    std::ostringstream line;
    // Formats the line whatever the flags of the context are: info is not enabled here. The two
    // leading parts are the identity that the fixture has set.
    writeTextLine(line, *handle, level::info, nullptr, "text");
    EXPECT_EQ(line.str(), "----::----::made::here::INFO \"text\"\n");

    // Must also take the context out of the registry's list, which would otherwise keep a pointer
    // to a dead object.
    destroyContext(handle);
    std::vector<IContext*> instances;
    registry->listInstances(instances);
    EXPECT_THAT(instances, IsEmpty());
}

TEST_F(RegistryTest, AnnouncesAContextOnceWithItsFlagsAndTheirPattern) {
    ensureContextLogging();
    LogBag::apply({"some.* 1f"});
    // Asks for d0f but gets 1f from the definition; the announcement has to show the flags in
    // force. The second record must not announce again.
    const Context context("something", 0xD0F);
    context.error("a");
    context.error("b");
    EXPECT_THAT(m_Logger->takeAnnouncements(), ElementsAre("something 1f some.*"));
}

TEST_F(RegistryTest, TwoNamesMayShareAnIdAndTheLogSaysSo) {
    // Two names whose hashes agree in the 24 bits that an id shows.
    const std::uint32_t seed = strings::hashString("----");
    std::unordered_map<std::uint32_t, std::string> names;
    std::string first;
    std::string second;
    for (int i = 0; first.empty(); ++i) {
        second = "name" + std::to_string(i);
        // The map keeps the latest name for each 24-bit value. The exchange returns an empty
        // string while a value is new, so the loop ends at the first repeat, with the older name
        // in first and the newer in second. Among 2^24 values that takes some thousands of names
        // on average.
        first = std::exchange(names[strings::hashString(second, seed) & 0xFFFFFF], second);
    }

    const auto registry = ensureContextLogging();
    // Array elements are built in order, so the older name takes the id and the newer one finds it
    // busy.
    const Context contexts[] = {Context(first, 0xD0F), Context(second, 0xD0F)};
    std::string firstId;
    std::string secondId;
    std::string name;
    EXPECT_TRUE(registry->findContextId(first, firstId));
    EXPECT_TRUE(registry->findContextId(second, secondId));
    EXPECT_TRUE(registry->findContextName(secondId, name));
    EXPECT_EQ(firstId, secondId);
    // Looking up the shared id gives the name that came first.
    EXPECT_EQ(name, first);
    EXPECT_THAT(m_Logger->takeTexts(),
                ElementsAre("ERROR qo::base::log::GlobalContextLogging::EXT: Context hash already exist. Try add '" +
                            second + "', busy by '" + first + "'. Same hash value created '" + firstId + "'."));
}

// What an application installs to see the records: it keeps nothing but the texts.
class ApplicationRegistry final : public IContextLogging {
public:
    std::vector<std::string> texts;
    std::vector<IContext*> instances;
    std::uint32_t announceTime = 0;
    int announcements = 0;

    void registerContext(const AnchorPtr&, int, bool) override {}
    // Counts the call and reports success, as the raised count is not zero.
    bool announceContext(const AnchorPtr&, std::uint16_t, const char*) override { return ++announcements; }
    std::uint32_t hashSeed() override { return 0; }
    void logFormatV(IContext* context, Limiter* limiter, int level, const char* format, va_list arguments) override {
        texts.push_back(context->getName() + ": " + format);
        // Hands the record back to the context; without this it would end here and never reach the
        // message logger. The arguments go on unread, since a va_list can be walked only once. The
        // stored text therefore still shows the bare format.
        context->emitFormat(limiter, level, format, arguments);
    }
    void logText(IContext* context, const std::string& text, Limiter* limiter, int level) override {
        context->emitText(text, limiter, level);
    }
    void logBinary(IContext* context, int level, const google::protobuf::MessageLite& message) override {
        context->emitBinary(level, message);
    }
    void addContext(const std::string&, const std::string&) override {}
    bool findContextId(const std::string&, std::string&) override { return false; }
    bool findContextName(const std::string&, std::string&) override { return false; }
    void listContexts(std::vector<std::pair<std::string, std::string>>&) override {}
    // One time serves all names, which is enough for a test with a single context and lets it move
    // the clock back.
    std::uint32_t getAnnounceTime(const std::string&) override { return announceTime; }
    void setAnnounceTime(const std::string&, std::uint32_t time) override { announceTime = time; }
    void setPattern(const std::string&, std::uint32_t) override {}
    // No pattern ever matches, so contexts keep the flags they were built with.
    bool matchPattern(const std::string&, std::string&, std::uint32_t&) override { return false; }
    void clearPatterns() override {}
    void listPatterns(std::vector<std::pair<std::string, std::uint32_t>>&) override {}
    void addInstance(IContext* context) override { instances.push_back(context); }
    void removeInstance(IContext* context) override {
        // Does nothing when the context is not in the list.
        instances.erase(std::remove(instances.begin(), instances.end(), context), instances.end());
    }
    void reapplyPatterns() override {}
    void listInstances(std::vector<IContext*>& contexts) override { contexts = instances; }
};

TEST_F(RegistryTest, LivingContextsGoOnWithANewRegistry) {
    setOutputFlags(0);
    const Context context("living", 0xD0F);
    context.error("first");
    // Mutes the context only in the registry of that moment. The new one has no patterns, so the
    // context logs again: of four records three arrive.
    LogBag::apply({"living 0"});
    context.error("off");

    const auto registry = boost::make_shared<ApplicationRegistry>();
    setContextLogging(registry);
    {
        // The copy shares the instance of its original, so the list below holds two entries:
        // "living" and "other".
        const Context copy(context);
        const Context other("other", 0xD0F);
        context.error("%d", 2);
        EXPECT_EQ(registry->instances.size(), 2);
    }
    EXPECT_EQ(registry->instances.size(), 1) << "without the context that has gone";
    EXPECT_THAT(registry->texts, ElementsAre("living: %d"));

    // Takes the application's registry away while the context lives on. Its next record creates a
    // built-in registry, and the use count of 1 shows that nothing in logging still holds the old
    // one.
    setContextLogging({});
    context.error("third");
    EXPECT_EQ(registry.use_count(), 1);
    EXPECT_NE(getContextLogging(), nullptr);
    EXPECT_THAT(m_Logger->takeTexts(), testing::SizeIs(3));
}

TEST_F(RegistryTest, TheMessageLoggerKnowsTheContextsOfAnApplicationsRegistry) {
    setContextLogging(boost::make_shared<ApplicationRegistry>());
    // registerContext() of this registry does nothing. The recorded line would begin with
    // "unregistered: " if the context were not made known to the message logger in some other way.
    Context("passed on", 0xD0F).error("text");
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre("ERROR passed on: text"));
}

TEST_F(RegistryTest, RepeatsAnAnnouncementAfterFiveMinutes) {
    const auto registry = boost::make_shared<ApplicationRegistry>();
    setContextLogging(registry);
    const Context context("announced", 0xD0F);
    context.error("a");
    EXPECT_EQ(registry->announcements, 1);
    // Moving the stored time back stands for waiting. This makes 240,000 ms, still under five
    // minutes; the next step brings it to 300,001.
    registry->announceTime -= 5 * 60 * 1000 - 60'000;
    context.error("b");
    EXPECT_EQ(registry->announcements, 1);
    registry->announceTime -= 60'001;
    context.error("c");
    EXPECT_EQ(registry->announcements, 2);
}

TEST_F(RegistryTest, RegistersWhatWasBuiltBeforeTheRegistryWhenToldTo) {
    const Context context("built early", 0xD0F);
    EXPECT_THAT(m_Logger->takeAnnouncements(), IsEmpty());
    ensureContextLogging();
    // The context has logged nothing, so only this call can cause its announcement.
    setEarlyRegistration(true);
    EXPECT_THAT(m_Logger->takeAnnouncements(), Contains(StartsWith("built early d0f")));
}

}  // namespace
}  // namespace qo::base::log

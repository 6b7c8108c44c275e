/*
 * Checks what becomes of a message on its way from a context to the logger or the console. A
 * context combines a name with a mask of levels and outputs; messages come in as printf formats,
 * streams or boost formats and may pass a limiter. Most tests install the recording logger through
 * the fixture and compare the texts that takeTexts() hands over. Those about the console capture
 * stdout or run in a child process instead.
 */
#include "RecordingLogger.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/Limiter.h>
#include <qo/base/log/LogContextStream.h>

#include <boost/format.hpp>
#include <unistd.h>

#include <iostream>
#include <string>
#include <typeinfo>

namespace names {
struct Plain {};
template <typename, typename>
struct Template {
    struct Inner {};
};
namespace {
struct Anonymous {};
}  // namespace
}  // namespace names

namespace qo::base::log {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(ContextNameTest, IsTheOwnersNameInShort) {
    // Pointers, template arguments and anonymous namespaces vanish from the name, and nested
    // arguments collapse into a single "<>". A null middle part is left out with its separator,
    // but a null last part still leaves "::" at the end.
    const std::pair<Context, const char*> cases[] = {
        {ContextStandard(typeid(names::Plain)), "names::Plain"},
        {ContextStandard(typeid(names::Plain*)), "names::Plain"},
        {ContextStandard(typeid(names::Plain), "msg"), "names::Plain::msg"},
        {ContextStandard(typeid(names::Anonymous)), "names::Anonymous"},
        {ContextStandard(typeid(names::Template<int, names::Template<int, char>>)), "names::Template<>"},
        {ContextStandard(typeid(names::Template<int, char>::Inner)), "names::Template<>::Inner"},
        {Context("qo::base::config::Configuration", 0), "qo::base::config::Configuration"},
        {Context("plain", 0, "EXT"), "plain::EXT"},
        {ContextExtended(typeid(names::Plain)), "names::Plain::EXT"},
        {Context(typeid(names::Plain), "a", 0, "b"), "names::Plain::a::b"},
        {Context(typeid(names::Plain), nullptr, 0, "b"), "names::Plain::b"},
        {Context(typeid(names::Plain), nullptr, 0, nullptr), "names::Plain::"},
    };
    for (const auto& [context, name] : cases) {
        EXPECT_EQ(context.getName(), name);
    }
}

class ContextTest : public LogTest {
protected:
    ContextTest() { installLogger(m_Logger); }

    const ContextStandard m_Log{typeid(names::Plain)};
};

TEST_F(ContextTest, LogsTheLevelsThatAreOn) {
    m_Log.fatal("%d", 1);
    m_Log.error("%d", 2);
    m_Log.warn("%d", 3);
    m_Log.debug("%d", 5);
    // Off in a standard context, hence four records for five calls.
    m_Log.verbose("%d", 6);
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre("FATAL names::Plain: 1", "ERROR names::Plain: 2",
                                                   "WARN names::Plain: 3", "DEBUG names::Plain: 5"));

    // The mask is taken as it is, with no level implied by another: here even fatal is off while
    // verbose is on.
    const Context quiet("quiet", flag::verbose | flag::dlt);
    quiet.fatal("off");
    DebugStream(&quiet) << "off" << std::hex << 255 << std::endl;
    // The record is written when the temporary stream is destroyed at the end of the statement. So
    // std::endl is just a line break within it, and manipulators such as std::hex work as usual.
    VerboseStream(&quiet) << "on" << std::endl << std::hex << 255;
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre("VERBOSE quiet: on\nff"));
}

TEST_F(ContextTest, ATextIsNoFormat) {
    // Taken as a format, this would read arguments that nobody passed, and %n would even write
    // through one. Only the third call uses a format, and there the text is an argument.
    const std::string text = "100%s %n %d";
    m_Log.logText(text, nullptr, level::warn);
    WarnStream(&m_Log) << text;
    m_Log.warn("%s", text.c_str());
    const std::string expected = "WARN names::Plain: " + text;
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre(expected, expected, expected));
}

TEST_F(ContextTest, CutsLongMessagesAndTellsTheirLength) {
    const std::string text(2000, 'x');
    // 1023 characters are the most that a format delivers uncut. Beyond that, the text is cut
    // there and its full length appended; a stream is cut at 1024.
    m_Log.error("%.1023s", text.c_str());
    m_Log.error("%s", text.c_str());
    ErrorStream(&m_Log) << text.substr(0, 1500);
    const std::string start = "ERROR names::Plain: ";
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre(start + text.substr(0, 1023),                         //
                                                   start + text.substr(0, 1023) + "...size error:2000",  //
                                                   start + text.substr(0, 1024) + "...size error:1500"));
}

TEST_F(ContextTest, SplitsAStreamThatMustArriveWhole) {
    const Context log("split", flag::verbose | flag::dlt);
    setLogContainerMaxSize(100);
    // Discards what has been logged up to here, so that only the pieces are compared.
    m_Logger->takeTexts();
    // With true, the text is split instead of cut: 250 characters at a limit of 100 give pieces of
    // 100, 100 and 50.
    VerboseStream(&log, true) << std::string(250, 'x');
    const std::string start = "VERBOSE split: ";
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre(start + std::string(100, 'x'), start + std::string(100, 'x'),
                                                   start + std::string(50, 'x')));
}

TEST_F(ContextTest, ALimiterTellsWhatItHasDropped) {
    LimitSame limiter;
    m_Log.error(&limiter, "%s", "a");
    // Dropped as a repetition. The next different text gets through and reports it: 1 dropped of 3
    // messages.
    m_Log.error(&limiter, "%s", "a");
    m_Log.error(&limiter, "%s", "b");
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre("ERROR names::Plain: a", "ERROR names::Plain: b [LimitSame 1/3]"));
}

TEST_F(ContextTest, CopiesRecordsToStandardOutputWhereBothSidesWantIt) {
    setOutputFlags(flag::console);
    setIdentity({"ECU1", "APP1"});
    // The output flags allow the console but this context's mask doesn't, so "d" must not appear.
    const Context silent("silent", flag::standardMask & ~flag::console);
    LimitSame limiter;
    testing::internal::CaptureStdout();
    m_Log.warn("a \"b\"");
    m_Log.warn(&limiter, "c");
    m_Log.warn(makeTender());
    silent.warn("d");
    // The captured output is read from a file, which lacks whatever stdio still buffers.
    std::fflush(stdout);
    const std::string output = testing::internal::GetCapturedStdout();
    // Compared only up to the tender's size. Quotes inside a message aren't escaped, and a message
    // with a limiter has a space after its closing quote.
    EXPECT_EQ(output.substr(0, output.find("size=")),
              "ECU1::APP1::names::Plain::WARN \"a \"b\"\"\n"
              "ECU1::APP1::names::Plain::WARN \"c\" \n"
              "ECU1:APP1:names::Plain NDltTender.DltTender ");
}

TEST_F(ContextTest, TakesStreamsAndFormats) {
    std::ostringstream text;
    text << "100%s " << 7;
    m_Log.warn(text);
    // Leaves no record, as verbose is off, and neither does the next line: std::cerr has no text
    // to take.
    m_Log.verbose(text);
    m_Log.error(std::cerr);
    m_Log.error(boost::format("%1% of %2%") % 1 % "two");
    // An argument is missing on purpose. Boost would throw by default; here the gap stays empty
    // and the record is still written.
    m_Log.debug(boost::format("%1% of %2%") % 1);
    {
        // One stream can write several records: flush() ends one, reset() discards what has
        // gathered, and the destructor writes the remaining "two".
        DebugStream stream(&m_Log);
        (stream << "one").flush();
        (stream << "dropped").reset();
        stream << "two";
    }
    EXPECT_THAT(m_Logger->takeTexts(),
                ElementsAre("WARN names::Plain: 100%s 7", "ERROR names::Plain: 1 of two", "DEBUG names::Plain: 1 of ",
                            "DEBUG names::Plain: one", "DEBUG names::Plain: two"));
}

TEST_F(ContextTest, ItsMaskCanBeReplacedButNotItsState) {
    // Settings by context name, which have to be in place before the contexts of these names are
    // constructed.
    LogBag::apply({"switched 1", "muted 20000f1f"});
    Context switched("switched", 0);
    // The new mask decides on levels and outputs, but its muted flag has no effect: the context
    // still isn't muted.
    switched.setEnableMask(flag::muted | flag::verbose | flag::console);
    EXPECT_TRUE(switched.isVerboseEnabled() && switched.isConsoleEnabled() && switched.isNotMuted());
    EXPECT_FALSE(switched.isDebugEnabled() || switched.isDltEnabled() || switched.isBit11Enabled());

    Context muted("muted", 0);
    muted.setEnableMask(flag::standardMask);
    // The reverse case: a context muted by its settings stays so under a mask that would enable
    // errors.
    EXPECT_FALSE(muted.isNotMuted() || muted.isErrorEnabled());
}

using ContextDeathTest = ContextTest;

TEST_F(ContextDeathTest, AfterAForkRecordsCarryTheNewProcessId) {
    testing::FLAGS_gtest_death_test_style = "fast";
    // Also makes a record in the parent before the fork, so that a process id remembered from
    // there would show up in the child.
    EXPECT_EQ(makeTender().processid(), getpid());
    // The comparison is the exit code: 0 if the child's record carries the child's own id,
    // otherwise 1.
    EXPECT_EXIT(_exit(static_cast<pid_t>(makeTender().processid()) != getpid()), testing::ExitedWithCode(0), "");
}

TEST_F(ContextDeathTest, AConsoleLineLeavesTheProcessAtOnce) {
    const auto logAndDie = [this] {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        // With full buffering, and _exit() that skips the flushing of stdio, the line only gets
        // out if the log itself flushes it.
        setvbuf(stdout, nullptr, _IOFBF, BUFSIZ);
        setOutputFlags(flag::console);
        m_Log.warn("last words");
        _exit(0);
    };
    EXPECT_EXIT(logAndDie(), testing::ExitedWithCode(0), "last words");
}

}  // namespace
}  // namespace qo::base::log

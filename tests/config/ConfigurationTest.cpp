/*
 * Tests how configuration text becomes sections of keys with lists of values, through the static
 * Configuration and through separate ConfigurationImpl objects. Most tests load a string, a
 * command line or files from a temporary directory, read settings back as text and compare the
 * messages caught by the log recorder. The static settings are shared by the whole process, so the
 * fixture clears them after each test, and tests that try several texts in a row mostly clear them
 * in between. Other tests set bounds on size and processor time, cover writing and dumping, and
 * read while another thread loads.
 */
#include "LogRecorder.h"
#include "TemporaryDirectory.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/config/ScrambledFile.h>
#include <qo/base/os/File.h>

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <sstream>
#include <thread>

namespace qo::base::config {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ConfigurationTest : public testing::Test, protected TemporaryDirectory {
protected:
    ConfigurationTest() {
        // One variable is set and the other removed, so the cases with %...% give the same result
        // in any environment.
        setenv("CONFIGURATION_TEST", "value", 1);
        unsetenv("CONFIGURATION_TEST_UNSET");
    }
    ~ConfigurationTest() override { Configuration::clear(); }

    // A missing key shows as {} and a key with an empty value as {""}, so the expected texts can
    // tell the two apart.
    static std::string get(const std::string& section, const std::string& key) {
        return Configuration::getSection(section).getValue(key).toString();
    }

    LogRecorder m_Log;
};

// Lines take effect in order, and references are resolved as their line is read: "b=${a}" before
// "a=x" gives an empty b. "?=" sets a key only if it has no value yet. "=?" looks at the new value
// instead and skips the line if that is empty or holds something unknown, so
// "a=?x%CONFIGURATION_TEST_UNSET%" sets nothing although the x is there.
TEST_F(ConfigurationTest, LinesBecomeSettings) {
    struct Case {
        const char* text;
        const char* section;
        const char* key;
        const char* expected;  // as Value::toString() shows it
    };
    // A setting is split at its last dot but a reference at its first: "a.b.c=1" sets c in section
    // "a.b", while ${a.b.c} looks for "b.c" in section a and finds nothing. A reference ends at
    // the first closing brace, so "${a${b}}" is an unknown name followed by a literal "}". Spaces
    // belong to a section name in brackets but are trimmed around keys and variable names, and a
    // byte order mark is skipped only at the very start.
    const Case cases[] = {
        {"a = 1 # note", "main", "a", R"({"1"})"},
        {"A=1\r\na=2\r\n", "MAIN", "a", R"({"2"})"},
        {"a=", "main", "a", R"({""})"},
        {"a=b=c", "main", "a", R"({"b=c"})"},
        {"url=x#y", "main", "url", R"({"x"})"},
        {"#a=1", "main", "a", "{}"},
        {"\xEF\xBB\xBF[s]\na=1", "s", "a", R"({"1"})"},
        {"b=1\n\xEF\xBB\xBF"
         "a=1",
         "main", "a", "{}"},
        // Sections
        {"[[net]]\na=1", "Net", "a", R"({"1"})"},
        {"[ net ]\na=1", "net", "a", "{}"},
        {"[ net ]\na=1", " net ", "a", R"({"1"})"},
        {"[x]\n a . b .c=1", "a . b", "c", R"({"1"})"},
        // Conditions and lists
        {"a=1\na?=2", "main", "a", R"({"1"})"},
        {"a ?= 2", "main", "a", R"({"2"})"},
        {"a=1\na=?${none.x}", "main", "a", R"({"1"})"},
        {"a=1\na=?", "main", "a", R"({"1"})"},
        {"a=1\na=? 2", "main", "a", R"({"2"})"},
        {"a=?x%CONFIGURATION_TEST_UNSET%", "main", "a", "{}"},
        {"a+=1\na += 2\ns.k+=x", "main", "a", R"({"1","2"})"},
        {"a+=1\na+=2\na=3", "main", "a", R"({"3"})"},
        // References
        {"a=x\nb=<${a}${a}>", "main", "b", R"({"<xx>"})"},
        {"b=${a}\na=x", "main", "b", R"({""})"},
        {"[s]\na=x\n[t]\na=y\ns.b=${a}${s.a}", "s", "b", R"({"yx"})"},
        {"a.b.c=1\n[a]\nb.c=2\nd=${a.b.c}", "a", "d", R"({""})"},
        {"a=${a${b}}", "main", "a", R"({"}"})"},
        {"a=$%CONFIGURATION_TEST %!", "main", "a", R"({"$value!"})"},
        {"a=%CONFIGURATION_TEST_UNSET%", "main", "a", R"({""})"},
        {"a=100%%", "main", "a", R"({"100%"})"},
    };
    for (const Case& c : cases) {
        Configuration::clear();
        Configuration::loadString(c.text);
        EXPECT_EQ(get(c.section, c.key), c.expected) << c.text;
    }
}

TEST_F(ConfigurationTest, TheCommandLineSetsKeysAndReadsFiles) {
    const std::string file = "--config+=" + write("a.cfg", "b=2\n[s]\nk=from file\n");
    // Only "b" may cause a message; the program name, the empty argument and "--verbose" pass
    // silently. The file is read at its place in the order, so its "from file" comes before the
    // "x?" that the last argument appends to the same key.
    const char* const arguments[] = {"program", "--a=1", "b", "", "--verbose", file.c_str(), "--s.k+=x?"};
    Configuration::loadCommandLine(7, arguments);

    EXPECT_EQ(get("main", "a"), R"({"1"})");
    EXPECT_EQ(get("main", "b"), R"({"2"})");
    EXPECT_EQ(get("s", "k"), R"({"from file","x?"})");
    EXPECT_THAT(m_Log.takeTexts(), ElementsAre("skipping invalid command line option: 'b'"));
}

TEST_F(ConfigurationTest, IncludesAreFoundNextToTheirIncluder) {
    // In [s] include is an ordinary key; only in main does it read a file. Paths start from the
    // directory of the file that names them, so "../last.cfg" in etc.d/more means etc.d/last.cfg.
    // The included file ends in section [t], yet "b=${a}" after it still belongs to main.
    const std::string base =
        write("etc.d/base", "[s]\ninclude=ignored.cfg\n[main]\ninclude=./more/other.cfg\nb=${a}\n");
    write("etc.d/more/other.cfg", "include=../last.cfg\n[t]\nx=1\n");
    write("etc.d/last.cfg", "a=last\n");

    EXPECT_TRUE(Configuration::loadFile(base));

    EXPECT_EQ(get("main", "b"), R"({"last"})") << "and read before the next line";
    EXPECT_EQ(get("t", "x"), R"({"1"})");
    EXPECT_THAT(m_Log.takeTexts(), Not(Contains(HasSubstr("ignored.cfg"))));
}

TEST_F(ConfigurationTest, TellsWhatIsWrongAndWhereAndGoesOn) {
    // The two files include each other. The second visit to first.cfg is refused with the whole
    // chain in the message, and both files are then read to their ends, so a and b are both set.
    const std::string first = write("first.cfg", "no setting\ninclude=missing.cfg\ninclude=second.cfg\na=1\n");
    const std::string second = write("second.cfg", "include=first.cfg\nb=1\n");
    const std::string missing = path("missing.cfg");

    EXPECT_TRUE(Configuration::loadFile(first));

    EXPECT_EQ(get("main", "a") + get("main", "b"), R"({"1"}{"1"})");
    const std::string chain = "'" + first + "' -> '" + second + "' -> '" + first + "'";
    EXPECT_THAT(m_Log.takeTexts(),
                testing::IsSupersetOf({"missing '=' sign line 1 file \"" + first + "\"",
                                       "Can't open configuration file '" + missing + "'",
                                       "'" + missing + "' is included by line 2 of file \"" + first + "\"",
                                       "configuration file includes itself, ignored: " + chain}));

    Configuration::loadString("no setting");
    EXPECT_THAT(m_Log.takeTexts(), ElementsAre("missing '=' sign in \"no setting\""));
    EXPECT_FALSE(Configuration::loadFile(missing));
    EXPECT_FALSE(Configuration::loadFile(path("")));
    EXPECT_THAT(m_Log.takeTexts(), Contains("Can't read configuration file '" + path("") + "'"));
}

TEST_F(ConfigurationTest, StaysBoundedWhateverAFileHolds) {
    std::string doubling = "a=xxxxxxxxxxxxxxxx\n";
    // Every line doubles the value: 16 characters become 16 MiB after 20 lines, and all 64 lines
    // would ask for 2^68 bytes.
    for (int i = 0; i < 64; ++i) {
        doubling += "a=${a}${a}\n";
    }
    // File n would be read 2^n times if nothing stopped it, so a handful of tiny files stands for
    // an endless load.
    for (int i = 0; i < 50; ++i) {  // each file includes the next one twice
        const std::string next = "include=" + std::to_string(i + 1) + ".cfg\n";
        write(std::to_string(i) + ".cfg", next + next);
    }
    std::string noise;
    // A fixed start value makes the noise the same in every run. The index is taken from higher
    // bits, because the lowest bits of such a generator repeat after a few steps.
    for (unsigned i = 0, random = 1; i < 20000; ++i, random = random * 1103515245 + 12345) {
        noise += "=+?.[]${}%#\n\r\0 a\xFF"[random >> 16 & 15];
    }

    for (const std::string& text : {doubling, "include=" + path("0.cfg"), std::string("include=/dev/zero"), noise,
                                    "a=" + std::string(40 << 20, 'x')}) {
        Configuration::clear();
        Configuration::loadString(text + "\n");
        EXPECT_LT(get("main", "a").size(), 20u << 20);
    }
    // Loaded without a clear after a text that went past the bound: the next load starts with a
    // fresh allowance.
    Configuration::loadString("after=1");
    EXPECT_EQ(get("main", "after"), R"({"1"})");
    EXPECT_THAT(m_Log.takeTexts(), Contains(HasSubstr("configuration is too large, reading ends at line ")));
}

TEST_F(ConfigurationTest, AFileCountsTowardsTheBoundEvenIfItIsRefused) {
    // bincfg accepts only scrambled files, so the endless zeros are refused. What was read of them
    // still counts, which uses up the bound before the line with "after" is reached.
    EXPECT_FALSE(Configuration::loadString("bincfg=/dev/zero\nafter=1\n"));
    EXPECT_FALSE(Configuration::getSection("main").hasKey("after"));
}

TEST_F(ConfigurationTest, AllArgumentsShareOneBound) {
    std::vector<std::string> texts{"program", "--a=xxxxxxxxxxxxxxxx"};
    // 16 characters doubled 18 times make 4 MiB. Appending that 50 times would give 200 MiB, so
    // the check for less than 16 MiB holds only if the arguments draw on one common bound.
    texts.insert(texts.end(), 18, "--a=${a}${a}");
    texts.insert(texts.end(), 50, "--b+=${a}");
    texts.insert(texts.end(), {"--config=/dev/zero", "--last=1"});
    std::vector<const char*> arguments;
    for (const std::string& text : texts) {
        // The pointers refer into texts, which must not change from here on.
        arguments.push_back(text.c_str());
    }
    Configuration::loadCommandLine(static_cast<int>(arguments.size()), arguments.data());
    EXPECT_LT(get("main", "b").size(), 16u << 20);
    // A short argument still takes effect after larger ones have run into the bound.
    EXPECT_EQ(get("main", "last"), R"({"1"})");
}

TEST_F(ConfigurationTest, AReferenceCostsNoMoreInASectionWithALongName) {
    std::string references;
    for (int i = 0; i < 32000; ++i) {
        references += "${a}";
    }
    const auto processorTime = [&](const std::string& section) {
        // Processor time, unlike time on the clock, hardly depends on what else the machine is
        // doing.
        const std::clock_t begin = std::clock();
        Configuration::loadString("[" + section + "]\na=1\nb=" + references);
        return std::clock() - begin;
    };
    // Copying the long name once for each of the 32000 references would move about 4 GB. The half
    // second on top covers a short run that measures close to zero.
    EXPECT_LT(processorTime(std::string(128000, 's')), 20 * processorTime("s") + CLOCKS_PER_SEC / 2);
}

TEST_F(ConfigurationTest, TheOptionsOfAStreamHoldForWhatItIncludes) {
    const std::string text = "a=%CONFIGURATION_TEST%|${none.x}\n";
    const struct {
        bool resolveUnknownToEmpty, expandEnvironment;
        const char* expected;
    } cases[] = {{true, true, "value|"}, {false, true, "value|none.x"}, {true, false, "%CONFIGURATION_TEST%|"}};
    for (const auto& c : cases) {
        ConfigurationImpl configuration;
        // The included file holds the same text in a section of its own, so equal results in both
        // sections show that the two options were handed on.
        std::istringstream stream(text + "include=" + write("included.cfg", "[included]\n" + text));
        EXPECT_TRUE(configuration.loadStream(stream, c.resolveUnknownToEmpty, c.expandEnvironment));
        EXPECT_EQ(configuration.getSection("main").getString("a"), c.expected);
        EXPECT_EQ(configuration.getSection("included").getString("a"), c.expected);
        EXPECT_TRUE(configuration.hasSection("none")) << "a reference creates its section";
    }
    // The objects above keep their own settings; nothing of them has reached the static
    // Configuration.
    EXPECT_FALSE(Configuration::hasSection("main"));
}

TEST_F(ConfigurationTest, HandlesChangeTheSettings) {
    Configuration::loadString("a=1");
    // This value follows the append to its list but not the later set, which gives the key a new
    // list. That is why it shows {"1","2"} at the end while the key holds "3".
    const Value before = Configuration::getSection("main").getValue("a");
    Configuration::getSection("main").append("A", "2");
    // With false as the last argument an existing value stays, and the attempt is only logged.
    Configuration::getSection("main").set("a", "kept", false);
    Configuration::getSection("main").set("a", "3");
    EXPECT_EQ(before.toString(), R"({"1","2"})");
    EXPECT_EQ(get("main", "a"), R"({"3"})");
    EXPECT_THAT(m_Log.takeTexts(),
                ElementsAre(R"(Key 'a': not set with {"kept"})", R"(Key 'a': overwrite {"1","2"} with {"3"})"));

    // A missing section can be written to without harm, but the write must not turn up in another
    // missing section, as it would if both shared one empty object.
    Configuration::getSection("missing").set("a", "1");
    EXPECT_TRUE(Configuration::getSection("another").isEmpty());
}

TEST_F(ConfigurationTest, IsWrittenAsItIsRead) {
    const std::string included = write("included.cfg", "[s]\ninclude=x\nlist+=1\nlist+=2\n");
    Configuration::loadString("z=\nconfig=" + included);
    std::ostringstream all, withoutIncludes;
    Configuration::writeTo(all, false);
    Configuration::writeTo(withoutIncludes, true);
    // The first element of a list is written with "=" and the others with "+=". Without includes
    // the config line of main disappears, while include=x stays because it is plain data in [s].
    // Keys keep the order in which they were read.
    const std::string rest = "z=\n[s]\ninclude=x\nlist=1\nlist+=2\n";
    EXPECT_EQ(all.str(), "[main]\nconfig=" + included + "\n" + rest);
    EXPECT_EQ(withoutIncludes.str(), "[main]\n" + rest);
}

TEST_F(ConfigurationTest, ASectionComesWholeFromTheFirstConfigurationThatHasIt) {
    Configuration::loadString("a=main");
    const auto first = std::make_shared<ConfigurationImpl>();
    const auto second = std::make_shared<ConfigurationImpl>();
    first->loadString("b=first\ns.a=first");
    second->loadString("S.a=second\nt.a=second");
    EXPECT_TRUE(Configuration::addExternal(first) && Configuration::addExternal(second));
    EXPECT_FALSE(Configuration::addExternal(first));
    // Sections are not mixed: main exists in the static Configuration, so the b that the first
    // external has there stays hidden. Section s comes from the first external, which was added
    // earlier, and t from the second.
    EXPECT_EQ(get("main", "b") + get("s", "a") + get("t", "a"), R"({}{"first"}{"second"})");

    const auto merged = Configuration::getMerged();
    EXPECT_EQ(merged->getSectionCount(), 3u);
    EXPECT_EQ(merged->getSectionAt(1).second.value().getValueAt(0).second.getFirst(), "first");
    // Valid indexes run from 0 to 2, and one past the end gives an empty section instead of
    // failing.
    EXPECT_FALSE(merged->getSectionAt(3).second);

    Configuration::removeExternal(first);
    // With the first external gone, s is found in the second, where it was written as "S".
    EXPECT_EQ(get("s", "a"), R"({"second"})");
    Configuration::removeExternal(first);
    Configuration::removeExternal(second);
    EXPECT_FALSE(Configuration::hasSection("s"));
    EXPECT_THAT(m_Log.takeTexts(),
                testing::IsSupersetOf({"external configuration already added",
                                       "remove external configuration failed, given ptr not exist"}));
}

TEST_F(ConfigurationTest, ScrambledFilesAreRecognised) {
    const std::string text = "[s]\na=secret\n";
    const std::string plain = write("plain.cfg", text);
    const std::string scrambled = path("scrambled.cfg");
    ASSERT_TRUE(writeScrambledFile(scrambled, text));

    EXPECT_EQ(os::File::read(scrambled), "\x9Dscr1\n\x87\x9A\xB6\x75\x81\x9E\x32\x5E\xEA\xB3\xCD\x11\xD6")
        << "files in the field depend on these bytes";

    for (const std::string& line : {"include=" + scrambled, "bincfg=" + scrambled, "config=" + plain}) {
        Configuration::clear();
        Configuration::loadString(line);
        EXPECT_EQ(get("s", "a"), R"({"secret"})") << line;
    }

    Configuration::clear();
    // With true the file has to be scrambled: a plain one is refused rather than read as text, and
    // none of its settings appear.
    EXPECT_FALSE(Configuration::loadFile(plain, true));
    EXPECT_EQ(get("s", "a"), "{}");
    EXPECT_FALSE(writeScrambledFile(path("missing/x.cfg"), text));
}

TEST_F(ConfigurationTest, IsDumpedInTheOrderOfNames) {
    Configuration::loadString("b=1\nB+=2\na=x\n[dlt]\n");
    // Empties the recorder, so that the comparison below sees only what dump() writes.
    m_Log.takeTexts();
    Configuration::dump();
    EXPECT_THAT(m_Log.takeTexts(),
                ElementsAre("Configuration contains 2 sections", "Section dlt contains 0 values",
                            "Section main contains 2 values", R"(main.a = {"x"})", R"(main.b = {"1","2"})"));
}

TEST_F(ConfigurationTest, IsReadWhileAnotherThreadLoads) {
    std::atomic<bool> isLoaded{false};
    std::thread reader([&] {
        while (!isLoaded) {
            int expected = 0;
            // The list may grow during the loop, so its length is not checked, only that the
            // elements seen are 0, 1, 2 and so on without a gap.
            for (const std::string& element : Configuration::getSection("main").getValue("list")) {
                EXPECT_EQ(element, std::to_string(expected++));
            }
        }
    });
    for (int i = 0; i < 200; ++i) {
        const std::string number = std::to_string(i);
        // Each load also adds a key to main and a new section, so the containers the reader
        // searches grow along with the list it walks.
        Configuration::loadString("list+=" + number + "\nkey" + number + "=\n[" + number + "]");
    }
    isLoaded = true;
    reader.join();
}

}  // namespace qo::base::config

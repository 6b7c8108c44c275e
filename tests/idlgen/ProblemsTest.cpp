/*
 * Runs the generator as a separate program on small folders of definitions and checks what it
 * prints and which files it leaves. Folder lays down a catalogue and one collection of types, a
 * test adds or replaces files, and generate starts the program and returns its output, which is
 * empty on success. The generated files go inside the same folder and disappear with it. IDLGEN
 * must be defined as a string with the program's path.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

/// A folder with definitions, as long as a test runs.
class Folder {
public:
    // The process number keeps test programs that run side by side apart, but folders within one
    // process share a path, so only one may exist at a time. The catalogue promises org.test.A,
    // which a test must add unless its absence is the point.
    Folder() : m_Path(fs::temp_directory_path() / ("idlgen-" + std::to_string(getpid()))) {
        write("catalogue", "served by the business logic:\norg.test.A 1 operations 1 attributes\n");
        write("org/test/T.types", "types org.test.T\nrecord R(a: bool)\nenumeration E(X, Y)\n");
    }
    ~Folder() { fs::remove_all(m_Path); }

    // An existing file is replaced, so a test can put its own T.types in place of the
    // constructor's. The stream is a temporary and closes with the statement, before the generator
    // can run.
    void write(const fs::path& file, const std::string& text) const {
        fs::create_directories((m_Path / file).parent_path());
        std::ofstream(m_Path / file) << text;
    }

    /// What the generator prints; the folder's own name is left out.
    std::string generate() const {
        const std::string command =
            std::string(IDLGEN) + ' ' + m_Path.string() + ' ' + (m_Path / "out").string() + " 2>&1";
        std::FILE* const output = popen(command.c_str(), "r");
        std::string text;
        // An int, because EOF has to stay distinct from a byte of 0xFF.
        for (int c = std::fgetc(output); c != EOF; c = std::fgetc(output)) {
            text += static_cast<char>(c);
        }
        // pclose waits for the program, so its files are complete afterwards. Exit code 0 must go
        // with no output and a failure with a message; a test that expects "" thereby also expects
        // success.
        EXPECT_EQ(pclose(output) == 0, text.empty()) << text;
        // With the slash included, "/tmp/idlgen-42/org/test/A.interface:1:" becomes
        // "org/test/A.interface:1:", the same for every process.
        const std::string prefix = m_Path.string() + '/';
        for (std::size_t place = text.find(prefix); place != std::string::npos; place = text.find(prefix)) {
            text.erase(place, prefix.size());
        }
        return text;
    }

    fs::path operator/(const fs::path& file) const { return m_Path / file; }

private:
    const fs::path m_Path;
};

const std::string header = "interface org.test.A, served by the business logic\n";
const std::string members = "operation O()\nattribute B()\n";

// The problem is searched for within the output, so it may stop in the middle of a sentence. The
// folder org/test/ is put before it later.
struct Case {
    std::string text;     // of A.interface
    std::string problem;  // file:line: what is wrong
};

TEST(Problems, AreToldWithFileAndLine) {
    // After X = 0x7fffffff, Y would be 2147483648, one beyond a signed 32-bit number. With X = 1
    // and Y = 0, Z continues from Y and gets 1, which X already has. Names can also clash with
    // generated ones: attribute B brings subscribeB and A::BStatus with it. An unfinished line is
    // reported itself, not the later line where the next text stands.
    const Case cases[] = {
        // what can't be read
        {"interfaces org.test.A\n", "A.interface:1: expected 'interface' or 'types', found 'interfaces'"},
        {"interface A, served by the business logic",
         "A.interface:1: expected '.', because a full name begins with its"},
        {header + "operation O(a: bool b: bool)", "A.interface:2: expected ',' or ')', found 'b'"},
        {header + "operation O(a: bool", "A.interface:2: expected ',' or ')', found the end of the file"},
        {header + "operation O(a)", "A.interface:2: expected ':', found ')'"},
        {header + "operation O()  # does it\n", "A.interface:2: put the comment on its own line"},
        {header + "operation O(), refused by E",
         "A.interface:2: expected 'refused with' or 'called back as', found 'refused'"},
        {header + "operation O(a: bool\n\nattribute B()",
         "A.interface:2: expected ',' or ')', found the end of the line"},
        {header + "alias R =\n\nattribute B()", "A.interface:2: expected a name, found the end of the line"},
        {header + "operation O(a: bool,\n    7: bool)", "A.interface:3: expected a name, found '7'"},
        {header + "operation O() attribute B()", "A.interface:2: expected the end of the line, found 'attribute'"},
        {header + "# Lost.\n\n" + members, "A.interface:2: this comment isn't attached to anything"},
        {header + members + "# Lost.\n", "A.interface:4: this comment isn't attached to anything"},
        {header + "operation O(a: bool,\n    # Lost.\n)", "A.interface:3: this comment isn't attached to anything"},
        // names
        {header + members + "record S(a: E)", "A.interface:4: there is no type 'E'; did you mean T::E?\n"},
        {header + members + "record IListener()", "A.interface:4: 'IListener' is reserved for generated code"},
        {header + "operation subscribeB()\nattribute B()",
         "A.interface:2: 'subscribeB' is reserved for generated code"},
        {header + "operation O(context: bool, callContext: bool)", "A.interface:2: 'callContext' is reserved for"},
        {header + members + "operation P(), called back as onO", "A.interface:4: 'P' and 'O' are both called back as"},
        {header + members + "record R(a: Unknown)", "A.interface:4: there is no type 'Unknown'"},
        {header + members + "record R(a: T::Unknown)", "A.interface:4: there is no type 'T::Unknown'"},
        {header + members + "record R(a: bool,\n    a: bool)", "A.interface:5: 'a' is already defined in line 4"},
        {header + members + "record R()\nenumeration R(X)", "A.interface:5: 'R' is already defined in line 4"},
        {header + members + "enumeration E(X, X)", "A.interface:4: 'X' is already defined in line 4"},
        {header + members + "record O()", "A.interface:2: 'O' is already defined in line 4"},
        {header + members + "record BStatus()", "A.interface:4: 'A::BStatus' is already defined in line 3"},
        {header + members + "record R(delete: bool)", "A.interface:4: 'delete' is a C++ keyword"},
        {header + members + "record string()", "A.interface:4: 'string' is a built-in type"},
        {header + members + "record R(), platform name Z::R", "A.interface:4: there is no interface 'Z'"},
        // meanings
        {header + members + "record R(a: list)",
         "A.interface:4: wrong number of types in < > after 'list': 0 instead of 1"},
        {header + members + "record R(a: T::R<bool>)",
         "A.interface:4: wrong number of types in < > after 'T::R': 1 instead of 0"},
        {header + members + "record R(a: map<uint32, bool>)", "A.interface:4: the key of a map must be a string or"},
        {header + members + "record R(a: T::E = Z)", "A.interface:4: 'T::E' has no enumerator 'Z'"},
        {header + members + "record R(a: uint32 or one)", "A.interface:4: 'or one' needs a list"},
        {header + members + "record R(a: list<bool> or one)", "A.interface:4: 'or one' needs a list"},
        {header + members + "variant V(a: list<int32> or one)", "A.interface:4: an alternative of a variant can't be"},
        {header + members + "enumeration E(X = 0x80000000)", "A.interface:4: 'X' needs a signed 32-bit number"},
        {header + members + "enumeration E(X = 0x7fffffff, Y)", "A.interface:4: 'Y' needs a signed 32-bit number"},
        {header + members + "enumeration E(X = 1, Y = 0, Z)", "A.interface:4: 'Z' has the same value as 'X'"},
        {header + members + "enumeration E(X = many, Y, Z)", "A.interface:4: 'X' needs a signed 32-bit number"},
        {header + "operation O(), refused with T::R\nattribute B()",
         "A.interface:2: 'refused with' needs an enumeration"},
        {header + members + "record R(a: S)\nrecord S(a: list<R>)", "A.interface:4: 'R' contains itself: R -> S -> R"},
        {header + members + "alias R = R", "A.interface:4: 'R' contains itself: R -> R"},
        {header + members + "variant V(a: bool, b: bool)", "A.interface:4: two alternatives of 'V' have the same type"},
        {header + members + "variant V(a: bool)\nvariant W(b: bool)",
         "A.interface:5: 'W' has the same alternatives as 'V'"},
        // the whole
        {header + "operation O()", "A.interface:1: 'A' has 0 attributes, the catalogue says 1"},
        {header + members + "operation P()", "A.interface:1: 'A' has 2 operations, the catalogue says 1"},
        {"interface org.test.A, served by the application\n" + members,
         "A.interface:1: the catalogue says 'served by the business"},
        {"interface org.test.A, arguments by value\n" + members,
         "A.interface:1: the catalogue doesn't say 'arguments by"},
        {"interface org.test.B, served by the business logic\n" + members, "A.interface:1: 'org.test.B' belongs in"},
    };
    for (const Case& one : cases) {
        const Folder folder;
        folder.write("org/test/A.interface", one.text);
        EXPECT_THAT(folder.generate(), HasSubstr("org/test/" + one.problem)) << one.text;
        // A problem must keep the generator from writing anything: not even the output folder may
        // appear.
        EXPECT_FALSE(fs::exists(folder / "out")) << one.text;
    }
}

TEST(Problems, ANestedTypeThatACollectionNeedsFirst) {
    const Folder folder;
    folder.write("org/test/A.interface", header + "operation O(r: T::R)\nattribute B()\nrecord N()");
    folder.write("org/test/T.types", "types org.test.T\nrecord R(\n    n: A::N)\n");
    EXPECT_THAT(folder.generate(), HasSubstr("org/test/T.types:3: 'N' is defined in 'A', which needs 'T' itself"));
}

TEST(Problems, APlatformNameThatAnotherFileHasGiven) {
    const Folder folder;
    folder.write("org/test/A.interface", header + members);
    folder.write("org/test/T.types", "types org.test.T\nrecord R(), platform name A::OArg\n");
    EXPECT_THAT(folder.generate(),
                HasSubstr("org/test/T.types:2: 'A::OArg' is already defined in org/test/A.interface, line 2"));
}

TEST(Problems, AnInterfaceOfTheCatalogueWithoutADefinition) {
    EXPECT_EQ(Folder().generate(), "catalogue:2: 'org.test.A' has no definition\n");
}

// T and U need each other, as the R of each holds the other's Leaf. A and C use T::Leaf, but
// nothing needs them in return, so Leaf must not be defined in their headers.
TEST(Generator, MovesTypesOnlyBetweenCollectionsThatNeedEachOther) {
    const Folder folder;
    folder.write("org/test/A.interface", header + "operation O(t: T::Leaf)\nattribute B()");
    folder.write("org/test/C.types", "types org.test.C\nrecord R(t: T::Leaf)");
    folder.write("org/test/T.types", "types org.test.T\nrecord Leaf()\nrecord R(u: U::Leaf)");
    folder.write("org/test/U.types", "types org.test.U\nrecord Leaf()\nrecord R(t: T::Leaf)");
    ASSERT_EQ(folder.generate(), "");
    for (const std::string name : {"A", "C"}) {
        std::string text;
        std::getline(std::ifstream(folder / ("out/sdk/qo/sdk/org/test/" + name + ".h")), text, '\0');
        // Guards the next check, which an empty text from a file that can't be opened would pass
        // too.
        EXPECT_THAT(text, testing::StartsWith("// Generated by idlgen from org/test/" + name + '.'));
        EXPECT_THAT(text, testing::Not(HasSubstr("struct Leaf")));
    }
}

// Builds that go by file times compile whatever includes a rewritten header again, so a header
// with the same text must keep its time.
TEST(Generator, LeavesFilesAloneThatStayTheSame) {
    const Folder folder;
    folder.write("org/test/A.interface", header + members);
    ASSERT_EQ(folder.generate(), "");
    const fs::path untouched = folder / "out/sdk/qo/sdk/org/test/T.h";
    const fs::path changed = folder / "out/sdk/qo/sdk/org/test/A.h";
    // An hour is far more than file times are rounded by, so writing a file again is sure to show.
    const fs::file_time_type longAgo = fs::last_write_time(untouched) - std::chrono::hours(1);
    fs::last_write_time(untouched, longAgo);
    fs::last_write_time(changed, longAgo);

    folder.write("org/test/A.interface", header + "# Says more.\n" + members);
    ASSERT_EQ(folder.generate(), "");
    EXPECT_EQ(fs::last_write_time(untouched), longAgo);
    EXPECT_GT(fs::last_write_time(changed), longAgo);
}

}  // namespace

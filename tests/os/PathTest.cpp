/*
 * Checks how paths are joined, split and classified as text, and where the directory for temporary
 * files comes from. Most cases stand in tables with the expected results beside the input. The
 * last test changes the settings and the environment of the process, so it puts the variables back
 * at its end.
 */
#include <qo/base/config/Configuration.h>
#include <qo/base/os/Directory.h>
#include <qo/base/os/Environment.h>
#include <qo/base/os/File.h>
#include <qo/base/os/Path.h>

#include <gmock/gmock.h>

#include <map>

namespace qo::base::os {

using testing::ElementsAre;

TEST(Path, PartsAreJoined) {
    const struct {
        const char *first, *second, *joined, *appended;
    } cases[] = {
        {"a", "b", "a/b", "a/b"}, {"a/", "/b", "a/b", "a/b"}, {"/", "b", "/b", "/b"},
        {"", "/b", "/b", "b"},    {"a", "", "a", "a/"},       {"a", ".txt", "a.txt", "a/.txt"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Path::join(c.first, c.second), c.joined);
        EXPECT_EQ(Path::joinAll({c.first, c.second}), c.appended);
    }
    EXPECT_EQ(Path::joinAll({}), "");
    EXPECT_EQ(Directory::withSuffix("/a/b/", ".old"), "/a/b.old");
}

TEST(Path, IsTakenApart) {
    EXPECT_THAT(Path::split("/a//b/"), ElementsAre("/", "a", "b"));
    EXPECT_THAT(Path::split(""), ElementsAre());
    EXPECT_EQ(Directory::getName("/a/b/"), "b");
    EXPECT_EQ(Directory::getName("/"), "");

    // The parts are written with a bar between them. Only the last dot of the name begins the
    // extension, so a dot in a directory's name doesn't count, and ".json" is all extension and no
    // name.
    const struct {
        const char *path, *parts, *mimeType;
    } cases[] = {
        {"a\\photo.JPG", "a/|photo|.JPG", "image/jpeg"},
        {"/archive.tar.gz", "/|archive.tar|.gz", "application/octet-stream"},
        {"dir.png/README", "dir.png/|README|", "application/octet-stream"},
        {".json", "||.json", "application/json"},
        {"", "||", "application/octet-stream"},
    };
    for (const auto& c : cases) {
        const auto [directory, name, extension] = File::splitPath(c.path);
        EXPECT_EQ(directory + "|" + name + "|" + extension, c.parts);
        EXPECT_EQ(File::getMimeType(c.path), c.mimeType);
    }
}

TEST(Path, UniqueNamesDiffer) {
    const std::string pattern = "a-%%%%%%%%%%%%%%%%.b";
    // Each percent sign becomes one hexadecimal digit, here 16 of them.
    EXPECT_THAT(Path::makeUnique(pattern), testing::MatchesRegex("a-[0-9a-f]{16}\\.b"));
    EXPECT_NE(Path::makeUnique(pattern), Path::makeUnique(pattern));
}

TEST(Path, TheTemporaryDirectoryComesFromTheSettingsThenFromTheEnvironment) {
    // An empty optional marks a variable that wasn't set, so that it is unset again at the end and
    // not left as an empty one.
    std::map<std::string, std::optional<std::string>> before;
    for (const std::string name : {"TMPDIR", "TMP", "TEMP"}) {
        before[name] = Environment::find(name);
        // Each variable holds its own name, so the result shows which one was used.
        ASSERT_TRUE(Environment::set(name, "/" + name));
    }
    config::Configuration::loadString("path_temp=/setting");
    EXPECT_EQ(Path::getTempDirectory(), "/setting");
    config::Configuration::clear();
    EXPECT_EQ(Path::getTempDirectory(), "/TMPDIR");
    // An empty variable is passed over like a missing one.
    Environment::set("TMPDIR", "");
    EXPECT_EQ(Path::getTempDirectory(), "/TMP");
    Environment::unset("TMP");
    EXPECT_EQ(Path::getTempDirectory(), "/TEMP");
    Environment::unset("TEMP");
    EXPECT_EQ(Path::getTempDirectory(), "/tmp");

    for (const auto& [name, value] : before) {
        value ? Environment::set(name, *value) : Environment::unset(name);
    }
}

}  // namespace qo::base::os

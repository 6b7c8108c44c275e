/*
 * Checks the file and directory functions against a real temporary directory. The fixture's
 * write() creates a file and returns its path, which most tests hand straight to the function
 * under test. Failures show as false, -1 or an empty result, and the tests then look at the disk
 * again to see that a refused operation has left the old content in place.
 */
#include "TemporaryDirectory.h"

#include <qo/base/os/Directory.h>
#include <qo/base/os/DirectoryIterator.h>
#include <qo/base/os/File.h>

#include <gmock/gmock.h>

#include <filesystem>

namespace qo::base::os {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class FilesTest : public testing::Test, protected TemporaryDirectory {};

TEST_F(FilesTest, FilesAndDirectoriesAreToldApart) {
    const std::string file = write("file", "12345");
    EXPECT_TRUE(File::exists(file) && Directory::exists(path()));
    EXPECT_FALSE(File::exists(path()) || File::exists("") || Directory::exists(file) || Directory::exists(""));
    EXPECT_EQ(File::size(file), 5);
    // A missing file has the size -1, which tells it from an empty one with 0.
    EXPECT_EQ(File::size(path("missing")), -1);

    ASSERT_TRUE(Directory::create(path("empty")));
    EXPECT_FALSE(File::remove(path("empty")) || File::rename(path("empty"), path("x")));
    EXPECT_FALSE(Directory::remove(file) || Directory::removeContents(file) || Directory::rename(file, path("x")));
    EXPECT_FALSE(Directory::remove(""));
    EXPECT_TRUE(File::remove(file));
    EXPECT_FALSE(File::remove(file));
}

TEST_F(FilesTest, AFileIsReadWholeOrNotAtAll) {
    const std::string content(100000, 'x');
    EXPECT_EQ(File::read(write("a", content), content.size()), content);
    // With a limit of 99999 for 100000 characters there is no result at all, not the first 99999.
    EXPECT_FALSE(File::read(path("a"), content.size() - 1));
    EXPECT_EQ(File::read(write("empty", "")), "");
    // The last of them has no end, so reading on until the end would never return.
    for (const std::string& unreadable : {path(), path("missing"), std::string("/dev/zero")}) {
        EXPECT_FALSE(File::read(unreadable)) << unreadable;
    }
}

TEST_F(FilesTest, RenamingReplacesNothing) {
    EXPECT_FALSE(File::rename(write("one/a", "a"), write("two/b", "b")));
    EXPECT_EQ(File::read(path("two/b")), "b");
    ASSERT_TRUE(Directory::create(path("empty")));
    // The system's own rename would replace an empty directory, so the refusal has to come from
    // the library.
    EXPECT_FALSE(Directory::rename(path("one"), path("empty")));

    EXPECT_TRUE(File::rename(path("one/a"), path("one/c")));
    EXPECT_TRUE(Directory::rename(path("one"), path("three")));
    EXPECT_EQ(File::read(path("three/c")), "a");
}

TEST_F(FilesTest, CopyingReplacesAFileButNeverItsSource) {
    const std::string content(70000, 'x');
    const std::string source = write("source", content);
    EXPECT_TRUE(File::copy(source, write("target", "old")));
    // The target must survive a missing source, so it may not be emptied before the source is
    // open. The next line still finds all 70000 characters.
    EXPECT_FALSE(File::copy(path("missing"), path("target")));
    EXPECT_EQ(File::read(path("target")), content);
    EXPECT_TRUE(File::copy(write("empty", ""), path("target")));
    EXPECT_EQ(File::size(path("target")), 0);

    EXPECT_FALSE(File::copy(source, path()));
    // Another spelling of the same file. Opening it as a target would empty the source before it
    // is read, so comparing the two strings isn't enough.
    EXPECT_FALSE(File::copy(source, path("./source")));
    EXPECT_EQ(File::read(source), content);
}

TEST_F(FilesTest, DirectoriesAreCreatedListedAndMeasured) {
    EXPECT_TRUE(Directory::create(path(".hidden//below/")));
    // What exists already isn't created, and that counts as a failure.
    EXPECT_FALSE(Directory::create(path(".hidden/below")));
    EXPECT_TRUE(Directory::isEmpty(path(".hidden/below")));
    EXPECT_FALSE(Directory::isEmpty(path()));
    EXPECT_FALSE(Directory::create(write("a.TXT", "1") + "/below"));
    write("b.txt", "22");
    write(".hidden/below/.c", "4444");
    // The sum of 1, 2 and 4 bytes: hidden files in hidden directories count too.
    EXPECT_EQ(Directory::size(path()), 7u);

    // The link leads back to the directory that holds it, so following it would go round in
    // circles. It is listed among the files, not among the directories.
    std::filesystem::create_directory_symlink(path(), path("link"));
    EXPECT_THAT(Directory::listFiles(path()), UnorderedElementsAre("a.TXT", "b.txt", "link"));
    EXPECT_THAT(Directory::listDirectories(path()), ElementsAre(".hidden"));
    EXPECT_THAT(Directory::listEnding(path(), ".txt"), ElementsAre("b.txt"));
    EXPECT_EQ(Directory::listEnding(path(), ".txt", strings::Case::insensitive).size(), 2u);
    EXPECT_THAT(Directory::listFiles(path("missing")), IsEmpty());

    DirectoryIterator nothing(path(), false, false);
    nothing.next();
    EXPECT_FALSE(nothing.isValid());

    std::uint64_t free = 0, capacity = 0, available = 0;
    EXPECT_TRUE(Directory::getSpace(path(), free, capacity, available));
    // Space that the system reserves for privileged users is free but not available, so the last
    // number may be the smaller one.
    EXPECT_TRUE(capacity > 0 && capacity >= free && free >= available);
    EXPECT_FALSE(Directory::getSpace(path("missing"), free, capacity, available));
    // A failure sets all three to zero, so the numbers of the call before can't be mistaken for an
    // answer.
    EXPECT_EQ(free + capacity + available, 0u);
}

TEST_F(FilesTest, RemovingFollowsNoLinkAndLeavesTheWorkingDirectoryFirst) {
    const std::string kept = write("kept/file", "");
    write("emptied/.hidden/file", "");
    std::filesystem::create_directory_symlink(path("kept"), path("emptied/link"));
    EXPECT_TRUE(Directory::removeContents(path("emptied")));
    EXPECT_TRUE(Directory::exists(path("emptied")) && Directory::isEmpty(path("emptied")));
    std::filesystem::create_directory_symlink(path("kept"), path("link"));
    EXPECT_TRUE(Directory::remove(path("link")));
    // Both links to its directory have been removed by now, one with the contents around it and
    // one by its own path.
    EXPECT_TRUE(File::exists(kept));

    const std::string before = Directory::getCurrent();
    ASSERT_TRUE(Directory::setCurrent(path("kept")));
    // The path is relative to the very directory that is removed, so it has to be resolved before
    // the process moves to the root.
    EXPECT_TRUE(Directory::remove("../kept"));
    EXPECT_EQ(Directory::getCurrent(), "/");
    EXPECT_FALSE(Directory::exists(path("kept")));
    // The working directory belongs to the whole process, and the one of this test no longer
    // exists.
    Directory::setCurrent(before);
}

}  // namespace qo::base::os

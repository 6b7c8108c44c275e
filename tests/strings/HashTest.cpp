/*
 * Checks two text algorithms against tables of known results. The hash is computed through each of
 * its entry points and must come out the same, while one edit-distance object per row is asked
 * twice, so that storage left by the first question would show up in the second.
 */
#include <qo/base/strings/Hash.h>
#include <qo/base/strings/Levenshtein.h>

#include <gtest/gtest.h>

#include <string>

namespace qo::base::strings {

TEST(Hash, IsThePublishedLookup2) {
    struct Case {
        std::string text;
        std::uint32_t hash;
        std::uint32_t hashFromOne;
    };
    const Case cases[] = {
        {"", 0xbd49d10d, 0x6ddfb8c9},
        {"a", 0x29eec818, 0x75f1faad},
        {"abcdefghijk", 0xe52b8e4c, 0x8a486e4f},    // the tail alone
        {"abcdefghijkl", 0x0b1b3ea5, 0xdcf533f6},   // one block
        {"abcdefghijklm", 0x3122b031, 0x9cf6da4e},  // a block and a tail
        {"NDltTender.DltTender", 0xe0c34238, 0x3f6a9da4},
        {std::string(25, '\xff'), 0x78f6794e, 0x5f337997},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(hashString(c.text), c.hash) << c.text;
        // The second argument is the start value: started from 1, the same text gives another
        // hash.
        EXPECT_EQ(hashText(c.text.c_str(), 1), c.hashFromOne) << c.text;
        EXPECT_EQ(hashBytes(c.text.data(), c.text.size()), c.hash) << c.text;
    }
    // A null pointer counts as empty text, whatever length is passed with it.
    EXPECT_EQ(hashBytes(nullptr, 12), hashString(""));
    // The number is hashed as its four bytes, lowest first: 0x61 is 'a', 0x64 is 'd'.
    EXPECT_EQ(hashUInt32(0x64636261), hashString("abcd"));
}

TEST(Levenshtein, CountsEditsWithinTheMaximumLength) {
    struct Case {
        std::size_t maximumLength;
        std::string first;
        std::string second;
        int distance;
    };
    // Characters beyond the maximum length are ignored, so "abcdX" and "abcdY" are equal at 4.
    // Distances stop at 255, even for 300 replaced characters.
    const Case cases[] = {
        {10, "kitten", "sitting", 3},
        {10, "kitten", "kitten", 0},
        {10, "", "abc", 3},
        {10, "abc", "", 3},
        {10, "abc", "xabc", 1},
        {10, "abc", "ABC", 3},
        {4, "abcdX", "abcdY", 0},
        {0, "ab", "ac", 0},  // taken as 1
        {300, std::string(300, 'a'), std::string(300, 'b'), 255},
        {300, std::string(300, 'a'), "", 255},
    };
    for (const Case& c : cases) {
        Levenshtein metric(c.maximumLength);
        EXPECT_EQ(metric.distance(c.first, c.second), c.distance) << c.first << " / " << c.second;
        EXPECT_EQ(metric.distanceRaw(c.second.c_str(), c.first.c_str()), c.distance)
            << "the other way round, with used storage";
    }
}

}  // namespace qo::base::strings

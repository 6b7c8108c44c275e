/*
 * Checks the UTF-8 functions from single characters up to whole names, and then the Japanese ones
 * built for sorting and telling scripts apart. Decoding moves its argument forward, so the tests
 * look at what remains as well as at the character returned. Comparisons are tried in both
 * directions, since an order that holds one way only would break sorting. Broken, cut and null
 * input is given on purpose, and has to end in a defined result.
 */
#include <qo/base/strings/Japanese.h>
#include <qo/base/strings/Utf8.h>

#include <gtest/gtest.h>

#include <utility>
#include <vector>

namespace qo::base::strings {

TEST(Utf8, IsDecodedAndEncoded) {
    const std::pair<const char*, char32_t> cases[] = {{"a", U'a'}, {"é", U'é'}, {"カ", U'カ'}, {"🚗", U'🚗'}};
    for (const auto& [text, codePoint] : cases) {
        std::string_view rest = text;
        EXPECT_EQ(utf8Decode(rest), codePoint) << text;
        EXPECT_TRUE(rest.empty()) << text;
        EXPECT_EQ(utf8EncodeToString(codePoint), text);
    }
    // The last code point is 0x10FFFF; one more can't be encoded and gives nothing.
    EXPECT_EQ(utf8EncodeToString(0x110000), "");
    EXPECT_EQ(utf8Length("aéカ🚗"), 4u);
}

TEST(Utf8, EndsWhereACharacterIsCutShort) {
    // The last two bytes begin a character of three. Decoding gives 0 for them, and again when
    // asked once more, so a loop that runs until 0 ends.
    std::string_view rest = "a\xE3\x82";
    EXPECT_EQ(utf8Decode(rest), U'a');
    EXPECT_EQ(utf8Decode(rest), 0u);
    EXPECT_EQ(utf8Decode(rest), 0u);
}

TEST(Utf8, IsValidOnlyWithCompleteCharacters) {
    // The last text is U+10FFFF, the highest code point.
    for (const char* const valid : {"", "aéカ🚗", "\xF4\x8F\xBF\xBF"}) {
        EXPECT_TRUE(utf8IsValid(valid)) << valid;
    }
    // In order: a continuation byte alone, "/" in two bytes instead of one, a missing second byte,
    // a wrong second byte, a missing third byte, a value above U+10FFFF, and a byte that UTF-8
    // never uses.
    for (const char* const invalid : {"\x80", "\xC0\xAF", "\xC3", "\xC3(", "\xE3\x82", "\xF4\x90\x80\x80", "\xFF"}) {
        EXPECT_FALSE(utf8IsValid(invalid)) << invalid;
    }
}

TEST(Utf8, ChangesTheCaseOfLettersOnly) {
    // In Latin-1 the two cases lie 0x20 apart, but so do × and ÷, which are no letters. ß and ÿ
    // have no capital in that range and stay.
    EXPECT_EQ(utf8ToUpper("3×4÷2 straße é ÿ ｚ カ 🚗"), "3×4÷2 STRAßE É ÿ Ｚ カ 🚗");
    EXPECT_EQ(utf8ToLower("3×4÷2 ÀÞ Ｚ"), "3×4÷2 àþ ｚ");
    EXPECT_EQ(utf8ToLower("A\xE3"), "a\xE3") << "what can't be read stays";
    EXPECT_EQ(toggleCaseCodePoint(U'É'), U'é');
    EXPECT_EQ(toggleCaseCodePoint(U'é'), U'É');
}

TEST(Utf8, NamesAreCapitalized) {
    // Words such as "van" and "de" become small only behind another word: "VAN GOGH" keeps its
    // capital. "IV", "BMW" and "AG" stay as they are, and so do double blanks.
    const std::pair<const char*, const char*> cases[] = {
        {"NEW YORK", "New York"},
        {"ludwig VAN beethoven", "Ludwig van Beethoven"},
        {"VAN GOGH", "Van Gogh"},
        {"DE GAULLE", "De Gaulle"},
        {"MARIE DE LA TOUR", "Marie de la Tour"},
        {"HENRY IV", "Henry IV"},
        {"BMW AG", "BMW AG"},
        {"O'NEIL", "O'Neil"},
        {"ÉCOLE  DES ÉTUDES", "École  des Études"},
        {"", ""},
    };
    for (const auto& [text, expected] : cases) {
        EXPECT_EQ(capitalize(text), expected);
    }
}

TEST(Utf8, IsComparedByCodePointOrLikeInAPhoneBook) {
    EXPECT_EQ(utf8Compare("a", "a"), 0);
    EXPECT_EQ(utf8Compare("a", "ab"), -1);
    EXPECT_EQ(utf8Compare("b", "ab"), 1);
    EXPECT_EQ(utf8Compare("z", "à"), -1);

    // Letters come first, then digits, then other characters. Each entry is compared with its
    // neighbour only, so a new one must go exactly where it sorts.
    const std::vector<std::string> phoneBook = {"",  "A", "Aa", "a", "Áa", "B", "Ñ", "O",
                                                "Y", "ÿ", "Z",  "0", "9",  " ", "÷"};
    for (std::size_t i = 0; i + 1 < phoneBook.size(); ++i) {
        EXPECT_EQ(utf8CompareCollated(phoneBook[i], phoneBook[i + 1]), -1) << phoneBook[i];
        EXPECT_EQ(utf8CompareCollated(phoneBook[i + 1], phoneBook[i]), 1) << phoneBook[i];
    }
    // An accented capital ranks with the small letter, not with "A", which is why "Áa" follows "a"
    // above.
    EXPECT_EQ(utf8CompareCollated("a", "À"), 0);
    EXPECT_EQ(utf8CompareCollated(U'a', U'À'), 0);
}

TEST(Utf8, SurvivesUtf16) {
    EXPECT_EQ(utf8ToUtf16("aカ🚗"), u"aカ🚗");
    EXPECT_EQ(utf16ToUtf8(u"aカ🚗"), "aカ🚗");
    EXPECT_EQ(removeCharacters("aカb🚗c", U"bカ"), "a🚗c");
}

TEST(Japanese, ScriptsAreToldApart) {
    struct Case {
        const char* text;
        bool isKatakana, isHalfWidthKatakana, containsKana, containsKanji, containsJapanese;
    };
    // Empty text passes as katakana but contains nothing. Full-width Latin letters count as
    // Japanese, though they are neither kana nor kanji.
    const Case cases[] = {
        {"", true, false, false, false, false},           {"カナ", true, false, true, false, true},
        {"ｶﾅ", false, true, true, false, true},           {"かな", false, false, true, false, true},
        {"x東京", false, false, false, true, true},       {"Tokyo", false, false, false, false, false},
        {"Ｔｏｋｙｏ", false, false, false, false, true},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(isKatakana(c.text), c.isKatakana) << c.text;
        EXPECT_EQ(isHalfWidthKatakana(c.text), c.isHalfWidthKatakana) << c.text;
        EXPECT_EQ(containsKana(c.text), c.containsKana) << c.text;
        EXPECT_EQ(containsKanji(c.text), c.containsKanji) << c.text;
        EXPECT_EQ(containsJapanese(c.text), c.containsJapanese) << c.text;
    }
}

TEST(Japanese, KanaSortLikeInAnIndex) {
    // Voiced and small forms matter only between their neighbours: "ァ" precedes "ア", yet "アイ"
    // precedes "ァウ" because the second character decides. The long mark sorts as the vowel before
    // it, so "キー" is read as "キイ" and precedes "キウ".
    const std::pair<const char*, const char*> ascending[] = {
        {"", "ア"},       {"ア", "イ"},     {"カ", "ガ"},     {"ガ", "キ"},     {"ハ", "パ"},
        {"ヲ", "ン"},     {"ァ", "ア"},     {"ァイ", "アウ"}, {"アイ", "ァウ"}, {"ｶﾞ", "ガ"},
        {"カー", "カイ"}, {"キー", "キウ"}, {"カ", "カー"},   {"ｱ", "イ"},      {"ンー", "ンァ"},
    };
    for (const auto& [first, second] : ascending) {
        EXPECT_LT(compareJapanese(first, second), 0) << first << " " << second;
        EXPECT_GT(compareJapanese(second, first), 0) << first << " " << second;
    }
    // Half-width forms equal the full-width ones.
    for (const auto& [left, right] : {std::pair{"カー", "カア"}, {"ｶｰ", "カー"}, {"ｦﾝ", "ヲン"}}) {
        EXPECT_EQ(compareJapanese(left, right), 0) << left << " " << right;
    }
}

TEST(Utf8, WorksOnPointersThatMayBeNull) {
    char buffer[8] = {};
    char* output = buffer;
    utf8Encode(0x1F697, output);
    utf8Encode(0x20AC, output);
    // Four bytes for the first character and three for the second.
    ASSERT_EQ(output, buffer + 7);
    // Overwrites the last byte of the second character. Decoding must then stop on this terminator
    // and not step over it.
    buffer[6] = '\0';
    const char* input = buffer;
    EXPECT_EQ(utf8Decode(input), 0x1F697u);
    EXPECT_EQ(utf8Decode(input), 0u) << "cut short";
    EXPECT_EQ(input, buffer + 6);

    input = nullptr;
    EXPECT_EQ(utf8Decode(input), 0u);
    EXPECT_FALSE(utf8IsValid(input));
    // Null sorts before empty text, and equals itself.
    EXPECT_EQ(utf8Compare(input, ""), -1);
    EXPECT_EQ(utf8CompareCollated("", input), 1);
    EXPECT_EQ(utf8Compare(input, input), 0);
    const std::u16string empty;
    EXPECT_LT(compareKana(nullptr, &empty), 0);
}

}  // namespace qo::base::strings

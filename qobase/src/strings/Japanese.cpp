/*
 * Detects Japanese characters in UTF-8 text and compares texts in kana order. For a comparison,
 * weights() turns each text into a string of sortable units, in which a katakana is represented by
 * its place in the table kana. This happens at up to three levels, from coarse to exact, and a
 * finer one decides only when the coarser ones found the texts equal.
 */
#include <qo/base/strings/Japanese.h>
#include <qo/base/strings/Utf8.h>

#include <string>

namespace qo::base::strings {

namespace {

struct Range {
    char32_t first;
    char32_t last;

    constexpr bool contains(char32_t codePoint) const { return codePoint >= first && codePoint <= last; }
};

constexpr Range punctuation{0x3000, 0x303F};
constexpr Range hiragana{0x3040, 0x309F};
constexpr Range katakana{0x30A0, 0x30FF};
constexpr Range kanji{0x4E00, 0x9FFF};
// Ends earlier than kanji, so U+9FB0 satisfies containsKanji() but not containsJapanese().
constexpr Range commonKanji{0x4E00, 0x9FAF};
constexpr Range halfWidthKatakana{0xFF60, 0xFF9F};
constexpr Range halfAndFullWidthForms{0xFF00, 0xFFEF};

template <typename... Ranges>
bool containsAny(std::string_view text, Ranges... ranges) {
    // A code point of 0 ends the loop, so the text after an embedded null isn't examined.
    while (const char32_t codePoint = utf8Decode(text)) {
        if ((ranges.contains(codePoint) || ...)) {
            return true;
        }
    }
    return false;
}

bool consistsOf(std::string_view text, Range range) {
    while (const char32_t codePoint = utf8Decode(text)) {
        if (!range.contains(codePoint)) {
            return false;
        }
    }
    return true;
}

constexpr char16_t prolongedSoundMark = u'\u30FC';
constexpr char16_t halfWidthProlongedSoundMark = u'\uFF70';
constexpr char16_t halfWidthVoicedMark = u'\uFF9E';
constexpr char16_t halfWidthSemiVoicedMark = u'\uFF9F';

// The katakana in sorting order and, at the same place, the vowel that each ends in. A small kana stands right before
// its large form, a voiced one right after its plain one, a semi-voiced one after that.
constexpr std::u16string_view kana =
    u"ァアィイゥウヴェエォオ"
    u"ヵカガキギクグヶケゲコゴ"
    u"サザシジスズセゼソゾ"
    u"タダチヂッツヅテデトド"
    u"ナニヌネノ"
    u"ハバパヒビピフブプヘベペホボポ"
    u"マミムメモ"
    u"ャヤュユョヨ"
    u"ラリルレロ"
    u"ヮワヷヰヸヱヹヲヺン";
constexpr std::string_view kanaVowels =
    "aaiiuuueeoo"
    "aaaiiuueeeoo"
    "aaiiuueeoo"
    "aaiiuuueeoo"
    "aiueo"
    "aaaiiiuuueeeooo"
    "aiueo"
    "aauuoo"
    "aiueo"
    "aaaiieeoon";
static_assert(kana.size() == kanaVowels.size());

// In kana, each of these must stand right before its large form, because weights() gets from one
// to the other by adding 1.
constexpr std::u16string_view smallKana = u"ァィゥェォヵヶッャュョヮ";

// What the half-width katakana from U+FF66 on stand for.
constexpr char16_t firstHalfWidthKana = u'\uFF66';
constexpr std::u16string_view halfWidthKana =
    u"ヲァィゥェォャュョッーアイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワン";

// Kana weights start above ASCII and end below the Japanese blocks of Unicode, so kana sort after
// Latin letters and before kanji. Hiragana aren't in the table and keep their code units.
constexpr char16_t firstWeight = 0x81;
constexpr std::size_t notKana = std::u16string_view::npos;

std::size_t kanaIndex(char16_t unit) {
    // For units below U+FF66 the subtraction wraps to a huge number, so one comparison checks both
    // ends. U+FF76 gives 16, the place of カ.
    const std::size_t halfWidth = static_cast<std::size_t>(unit) - firstHalfWidthKana;
    return kana.find(halfWidth < halfWidthKana.size() ? halfWidthKana[halfWidth] : unit);
}

bool isSmall(std::size_t index) {
    return smallKana.find(kana[index]) != std::u16string_view::npos;
}

char16_t weightOf(std::size_t index) {
    return static_cast<char16_t>(firstWeight + index);
}

// A prolonged sound weighs like the vowel that it prolongs, after small kana like the small vowel: "カー" is "カア".
char16_t prolongedWeight(std::size_t index) {
    constexpr std::u16string_view smallVowels = u"ァィゥェォ";
    const std::size_t vowel = std::string_view("aiueo").find(kanaVowels[index]);
    // ン ends in no vowel; the mark after it gets a weight just below the first kana.
    if (vowel == std::string_view::npos) {
        return firstWeight - 1;
    }
    // The small vowel stands right before the large one, so adding 1 selects the large: after カ
    // the mark weighs like ア, after ャ like ァ.
    return static_cast<char16_t>(weightOf(kana.find(smallVowels[vowel])) + (isSmall(index) ? 0 : 1));
}

enum class Level { letters, sizeIgnored, everything };

std::u16string weights(std::u16string_view text, Level level) {
    std::u16string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        if (unit == halfWidthVoicedMark || unit == halfWidthSemiVoicedMark) {
            if (level != Level::letters && !result.empty()) {
                // Uses the order of the table: カ plus 1 is ガ, ハ plus 2 is パ. The half-width pair
                // thus weighs the same as the single full-width character.
                result.back() = static_cast<char16_t>(result.back() + (unit == halfWidthVoicedMark ? 1 : 2));
            }
        } else if (unit == prolongedSoundMark || unit == halfWidthProlongedSoundMark) {
            // At the start of the text, or right after something that isn't in the table, such as
            // another prolonged sound mark, the mark adds no weight.
            const std::size_t previous = result.empty() ? notKana : kanaIndex(text[i - 1]);
            if (previous != notKana) {
                result += prolongedWeight(previous);
            }
        } else if (const std::size_t index = kanaIndex(unit); index != notKana) {
            // Until the last level, ッ weighs the same as ツ.
            const bool weighsAsLarge = level != Level::everything && isSmall(index);
            result += weightOf(weighsAsLarge ? index + 1 : index);
        } else {
            result += unit;
        }
    }
    return result;
}

}  // namespace

// True for an empty text, unlike isHalfWidthKatakana().
bool isKatakana(std::string_view text) {
    return consistsOf(text, katakana);
}
bool isHalfWidthKatakana(std::string_view text) {
    return !text.empty() && consistsOf(text, halfWidthKatakana);
}
bool containsKana(std::string_view text) {
    return containsAny(text, hiragana, katakana, halfWidthKatakana);
}
bool containsKanji(std::string_view text) {
    return containsAny(text, kanji);
}
bool containsJapanese(std::string_view text) {
    // The last range also covers full-width Latin letters and digits, so "Ａ" counts as Japanese
    // here.
    return containsAny(text, punctuation, hiragana, katakana, commonKanji, halfAndFullWidthForms);
}

// "カッ" and "カツ" tie on the first two levels, and the last puts the small kana first. A half-width
// voiced mark first counts on the second level.
int compareKana(std::u16string_view left, std::u16string_view right) {
    for (const Level level : {Level::letters, Level::sizeIgnored, Level::everything}) {
        if (const int order = weights(left, level).compare(weights(right, level))) {
            return order;
        }
    }
    return 0;
}

// A null pointer sorts before any string, and two null pointers are equal.
int compareKana(const std::u16string* left, const std::u16string* right) {
    return left && right ? compareKana(*left, *right) : (left != nullptr) - (right != nullptr);
}

int compareJapanese(std::string_view left, std::string_view right) {
    return compareKana(utf8ToUtf16(left), utf8ToUtf16(right));
}

}  // namespace qo::base::strings

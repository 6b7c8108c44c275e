/*
 * Feeds each kind of message limiter a short list of texts and compares what passes, with its
 * summary, against a table. A row makes its own limiter through a function, since a limiter
 * remembers what it has seen from one call to the next. Limiting by time depends on a clock
 * instead of the texts, so it has a test of its own that sets the time by hand.
 */
#include <qo/base/log/Limiter.h>

#include <gmock/gmock.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace qo::base::log {
namespace {

using testing::ElementsAreArray;

std::uint64_t now = 0;  // the clock of LimitByTime

struct Case {
    const char* name;
    // A function and not a limiter, because the test suite copies the rows and a unique_ptr cannot
    // be copied.
    std::function<std::unique_ptr<Limiter>()> make;
    std::vector<std::string> texts;
    std::vector<std::string> passed;  // "text [summary]"
};

std::unique_ptr<Limiter> same() {
    return std::make_unique<LimitSame>();
}
std::unique_ptr<Limiter> exponentially() {
    return std::make_unique<LimitExponentially>();
}

const std::vector<std::string> tenTexts{"1", "2", "3", "4", "5", "6", "7", "8", "9", "10"};

// In "Same" the second a is dropped, so b reports 1 of 3 and the last a 2 of 5. The containers
// show every text to each child: in "Or" the c that passes is the fourth text, which the
// exponential limiter lets through as its number 4. Had it missed the repeated b, it would have
// counted 3 and dropped that c. Without children, "And" drops a text and "Or" passes it.
const Case cases[] = {
    {"ByCount",
     [] { return std::make_unique<LimitByCount>(3); },
     tenTexts,
     {"1 []", "3 [LimitByCount(3)]", "6 [LimitByCount(6)]", "9 [LimitByCount(9)]"}},
    {"ByCountOfOne", [] { return std::make_unique<LimitByCount>(1); }, {"a", "a"}, {"a []", "a []"}},
    {"ByCountOfZero", [] { return std::make_unique<LimitByCount>(0); }, {"a", "a"}, {"a []", "a []"}},
    {"Exponentially", exponentially, tenTexts, {"1 []", "2 []", "4 []", "8 []"}},
    {"Same", same, {"a", "a", "b", "b", "a"}, {"a []", "b [LimitSame 1/3]", "a [LimitSame 2/5]"}},
    {"Like",
     [] { return std::make_unique<LimitLike>(2); },
     {"abcdef", "abcdeg", "xyz"},
     {"abcdef []", "xyz [LimitLike(6>2) 1/3]"}},
    {"And",
     [] { return std::make_unique<LimiterANDContainer>(same(), nullptr, exponentially()); },
     {"a", "a", "a", "a"},
     {"a []", "a []", "a [LimitExponentially 2/3]"}},
    {"Or",
     [] { return std::make_unique<LimiterORContainer>(same(), exponentially()); },
     {"a", "b", "b", "c", "c", "d"},
     {"a []", "b []", "c [LimitExponentially 2/3]"}},
    {"EmptyAnd", [] { return std::make_unique<LimiterANDContainer>(); }, {"a"}, {}},
    {"EmptyOr", [] { return std::make_unique<LimiterORContainer>(); }, {"a"}, {"a []"}},
};

class LimiterTest : public testing::TestWithParam<Case> {};

TEST_P(LimiterTest, LetsThroughWhatItShouldAndTellsWhatItDropped) {
    const auto limiter = GetParam().make();
    std::vector<std::string> passed;
    for (const std::string& text : GetParam().texts) {
        // New for each text, so that a summary cannot show up again beside a later one.
        std::string summary;
        if (!limiter->suppress(text.c_str(), summary)) {
            passed.push_back(text + " [" + summary + ']');
        }
    }
    EXPECT_THAT(passed, ElementsAreArray(GetParam().passed));
}

// The names become parts of test names, so they must be unique and consist of letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(All, LimiterTest, testing::ValuesIn(cases),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(LimitByTimeTest, LetsAMessageThroughOnceTheIntervalIsOver) {
    LimitByTime limiter(1000, [] { return now; });
    const auto isDroppedAt = [&limiter](std::uint64_t time) {
        now = time;
        return limiter.suppress("text");
    };
    // The first text passes whatever the clock says. At 1000 only 999 have gone by since then; at
    // 1001 the interval of 1000 is exactly over. One of three texts was dropped, hence 1/3.
    EXPECT_FALSE(isDroppedAt(1));
    EXPECT_TRUE(isDroppedAt(1000));
    EXPECT_FALSE(isDroppedAt(1001));
    EXPECT_EQ(limiter.getSummary(), "LimitByTime(1000) 1/3");
}

}  // namespace
}  // namespace qo::base::log

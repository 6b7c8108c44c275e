/*
 * Checks that failed proofs and assertions write one line of the form place#line:KIND(expression)
 * to stderr and return, while a failed requirement ends the process.
 */
#include <qo/core/Assert.h>

#include <gtest/gtest.h>

namespace qo::core {

TEST(AssertTest, ReportsInOneLineAndGoesOnUnlessFatal) {
    testing::internal::CaptureStderr();
    stdAssert(CheckKind::Proof, false, "x > 0", "f", 12);
    stdAssert(CheckKind::Assertion, false, "y", "g", 1);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "f#12:PROOF(x > 0) failed\ng#1:ASSERTION(y) failed\n");
}

TEST(AssertDeathTest, ABrokenRequirementEndsTheProcess) {
    const bool kept = false;
    EXPECT_DEATH(QO_REQUIRE(kept), "#[0-9]+:REQUIRE\\(kept\\) failed");
}

}  // namespace qo::core

/*
 * Checks that the process id is right on both sides of a fork, and that a new process record
 * starts with values that fit no process.
 */
#include <qo/base/cpu/ProcessMon.h>
#include <qo/base/os/Process.h>

#include <gtest/gtest.h>
#include <unistd.h>

namespace qo::base::os {
namespace {

TEST(ProcessDeathTest, AForkedChildHasAnIdOfItsOwn) {
    const auto isRight = [] { return currentProcessId() == static_cast<std::uint32_t>(getpid()); };
    // The parent asks first, so an id remembered from this call would be wrong in the child.
    EXPECT_TRUE(isRight());
    testing::FLAGS_gtest_death_test_style = "fast";  // forks, and doesn't start the program anew
    EXPECT_EXIT(_exit(isRight() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(ProcessMon, ANewRecordNamesNoProcess) {
    cpu::ProcessMon process;
    EXPECT_EQ(process.id, -1);
    EXPECT_EQ(process.threads.emplace_back().userTime, 0);
}

}  // namespace
}  // namespace qo::base::os

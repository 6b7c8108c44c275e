/*
 * Checks that a mutex can be locked repeatedly by its owner, and that another thread gets it only
 * after as many unlocks.
 */
#include <qo/base/os/Mutex.h>

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace qo::base::os {

TEST(Mutex, ATimedLockWaitsItsTimeUntilEveryLockIsUndone) {
    Mutex mutex;
    // Needs a thread of its own, because the owner would get the lock at once. A lock that
    // succeeds is undone before the thread ends.
    const auto anotherThreadLocks = [&](std::uint32_t milliseconds) {
        bool isLocked = false;
        std::thread([&] { isLocked = mutex.timedLock(milliseconds) && mutex.unlock() == 0; }).join();
        return isLocked;
    };
    mutex.lock();
    ASSERT_TRUE(mutex.timedLock(0));
    mutex.unlock();

    const auto begin = std::chrono::system_clock::now();
    EXPECT_FALSE(anotherThreadLocks(999));  // nearly always carries into the seconds
    EXPECT_GE(std::chrono::system_clock::now() - begin, std::chrono::milliseconds(999));

    mutex.unlock();
    EXPECT_TRUE(anotherThreadLocks(0));
}

}  // namespace qo::base::os

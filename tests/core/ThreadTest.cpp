/*
 * Checks the thread wrappers: a thread can be created, named and joined once, a pool joins what it
 * has, and sleep() lasts long enough.
 */
#include "Events.h"

#include <qo/core/Thread.h>
#include <qo/core/Timestamp.h>

#include <gtest/gtest.h>

namespace qo::core::thread {

TEST(Thread, HasItsNameAndIsJoinedOnce) {
    Events events;
    pthread::Thread thread;
    EXPECT_FALSE(thread.join());
    // The body lasts until "end" is added, so the name is read from a living thread.
    ASSERT_TRUE(thread.create([&] { events.waitFor("end"); }, "qo::Main Worker *"));
    EXPECT_FALSE(thread.create([] {}));
    std::string name;
    EXPECT_TRUE(thread.readName(name));
    EXPECT_EQ(name, "Main Worker");
    events.add("end");
    EXPECT_TRUE(thread.join());
    EXPECT_FALSE(thread.join() || thread.detach() || thread.readName(name));
}

TEST(Thread, APoolJoinsAllThatItHas) {
    ThreadPool pool(3);
    std::string name;
    pool[1].create([&] {
        EXPECT_TRUE(setName(pthread_self(), "fifteen letters"));
        EXPECT_FALSE(setName(pthread_self(), "sixteen letters!"));
        readCurrentName(name);
    });
    // Only one of the three threads was created, so the pool doesn't count as started and
    // joinAll() reports false. It still joins that one, which makes reading name below sound.
    EXPECT_FALSE(pool.isStarted());
    EXPECT_FALSE(pool.joinAll());
    EXPECT_EQ(name, "fifteen letters");
}

TEST(Thread, SleepsInMilliseconds) {
    const std::int64_t begin = Timestamp::now();
    sleep(20);
    // A fiftieth of a second is 20 ms.
    EXPECT_GE(Timestamp::now() - begin, static_cast<std::int64_t>(Timestamp::frequency() / 50));
}

}  // namespace qo::core::thread

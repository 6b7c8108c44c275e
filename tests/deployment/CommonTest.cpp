/*
 * Checks call_drain(), which first waits for the component to be finished and then for it to be
 * drained. Both waits can give up with an error, and long ones are reported.
 */
#include "LogRecorder.h"

#include <qo/app/manager/Common.h>

#include <gmock/gmock.h>

#include <thread>

namespace qo::app::manager {
namespace {

using testing::ElementsAre;
using testing::IsSupersetOf;
using testing::StartsWith;

struct Component : Common {
    bool isDrained() override { return drained; }
    std::atomic<bool> drained{false};
};

TEST(Common, DrainingGivesUpInEitherPhase) {
    LogRecorder log;
    Component component;
    // With a timeout of 0 the first call gives up waiting for the finish, the second for the
    // draining. The third finds both done and logs nothing.
    component.call_drain("Map", 0);
    component.markFinished();
    component.call_drain("Map", 0);
    component.drained = true;
    component.call_drain("Map", 0);
    EXPECT_THAT(log.lines(), ElementsAre("ERROR Map::call_drain() wait for boot/finish exit after timeout",
                                         "ERROR Map::call_drain() exit after timeout"));
}

TEST(Common, ALongDrainIsReportedUnderTheNameOfItsThread) {
    LogRecorder log;
    Component component;
    component.drained = true;
    std::thread waiter([&] {
        pthread_setname_np(pthread_self(), "waiter");
        component.call_drain("", 60000);
    });
    // Finishing only after this report makes the first wait long enough to be noted. The empty
    // name is replaced by the thread's.
    log.waitFor("waiter::call_drain() wait for boot/finish time=");
    component.call_finish();
    waiter.join();
    EXPECT_THAT(log.lines(), IsSupersetOf({StartsWith("WARN waiter::call_drain() wait for boot/finish need "),
                                           StartsWith("WARN waiter::call_drain() need ")}));
}

}  // namespace
}  // namespace qo::app::manager

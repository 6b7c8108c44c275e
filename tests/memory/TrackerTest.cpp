// This program has a memory tracker and loads the library with dlopen, so the library's malloc isn't the process's.
#include "Events.h"
#include "TemporaryDirectory.h"

#include <qo/sdk/com/corvane/navigation/Lifecycle.h>
#include <qo/sdk/createDuvodarUD.h>

#include <BusinessLogic.h>
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstddef>
#include <cstdlib>

namespace {

std::atomic<int> allocations{0};
std::atomic<int> live{0};

/// The tracker's blocks can't be given to free, nor those of malloc to the tracker.
constexpr std::size_t header = alignof(std::max_align_t);

}  // namespace

extern "C" [[gnu::visibility("default")]] void* memtracker_malloc(std::size_t size) {
    ++allocations;
    ++live;
    return static_cast<char*>(std::malloc(header + size)) + header;
}

extern "C" [[gnu::visibility("default")]] void memtracker_free(void* block) {
    --live;
    std::free(static_cast<char*>(block) - header);
}

namespace {

namespace navigation = qo::sdk::com::corvane::navigation;

struct Listener final : navigation::Lifecycle::IListener {
    void onAvailable(navigation::Lifecycle*) override { events.add("available"); }
    void onDBVersionChanged(const std::string&) override { events.add("value"); }

    Events events;
};

TEST(MemoryTracker, GetsTheBlocksOfALibraryThatIsLoadedLater) {
    void* const library = dlopen(LIBRARY_PATH, RTLD_NOW);
    ASSERT_NE(nullptr, library) << dlerror();
    auto* const sdk =
        reinterpret_cast<decltype(&qo_sdk_createDuvodarUDClient)>(dlsym(library, "qo_sdk_createDuvodarUDClient"))();

    sample::BusinessLogic peer;
    ASSERT_TRUE(peer.listen());
    const TemporaryDirectory directory;
    const auto script = directory.write("deploy.json", R"({"Instances": [{"Names":
        ["JsonWsCommunication", "JsonWsFacadeBLLifecycle", "FCallCppProviderSDKLifecycle"]}]})");
    sdk->addArguments({"--bl_client.deploy=" + script, "--interface.json_port=0",
                       "--interface.json_remotes=ws://127.0.0.1:" + std::to_string(peer.port())});
    ASSERT_EQ(0, sdk->start());
    EXPECT_GT(live, 0) << "the task and the facade";

    Listener listener;
    auto* const lifecycle = sdk->getLifecycle();
    lifecycle->addListener(&listener);
    listener.events.waitFor("available");

    allocations = 0;
    lifecycle->subscribeDBVersion();
    EXPECT_EQ(2, allocations.exchange(0)) << "the subscription and its handler";
    lifecycle->GetDBVersion(nullptr);
    listener.events.waitFor("value");
    EXPECT_EQ(3, allocations) << "the call, its handler and the value";

    EXPECT_EQ(0, sdk->stop());
    EXPECT_GT(live, 0) << "the client object outlives its deployment";
    lifecycle->release();
    EXPECT_EQ(0, live);
}

}  // namespace

// This program has a memory tracker and loads the library with dlopen, so the library's malloc isn't the process's.
#include "Events.h"
#include "TemporaryDirectory.h"

#include <qo/sdk/com/corvane/navigation/Lifecycle.h>
#include <qo/sdk/createDuvodarUD.h>

#include <BusinessLogic.h>
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <functional>
#include <stdexcept>
#include <utility>

namespace {

std::atomic<int> allocations{0};
// Granted blocks that haven't come back yet. A refused one changes neither number.
std::atomic<int> live{0};

/// Asked for each block that the library wants on this thread. It may do something else before it answers.
thread_local std::function<bool()> isGranted = [] { return true; };

/// The tracker's blocks can't be given to free, nor those of malloc to the tracker.
constexpr std::size_t header = alignof(std::max_align_t);

}  // namespace

// The question comes before the counting, so a callback may call the library and ask for further
// blocks while the outer request waits. The header is as long as the strictest alignment, so the
// shifted address stays aligned: with 16, a block at 4096 is handed out as 4112.
extern "C" [[gnu::visibility("default")]] void* memtracker_malloc(std::size_t size) {
    if (!isGranted()) {
        return nullptr;
    }
    ++allocations;
    ++live;
    return static_cast<char*>(std::malloc(header + size)) + header;
}

// Takes the header off again, so that free gets the address that malloc returned. isGranted has no
// say here, so blocks can be given back while new ones are refused.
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

class MemoryTracker : public testing::Test {
protected:
    MemoryTracker() {
        EXPECT_TRUE(m_Peer.listen());
        const auto script = m_Directory.write("deploy.json", R"({"Instances": [{"Names":
            ["JsonWsCommunication", "JsonWsFacadeBLLifecycle", "FCallCppProviderSDKLifecycle"]}]})");
        m_Library.addArguments({"--bl_client.deploy=" + script, "--interface.json_port=0",
                                "--interface.json_remotes=ws://127.0.0.1:" + std::to_string(m_Peer.port())});
    }
    ~MemoryTracker() override {
        // A test's callback refers to local variables that are gone by now, and stop() could still
        // ask for a block.
        isGranted = [] { return true; };
        m_Library.stop();
    }

    // The declaration of the function serves only for its type, so the program needn't be linked
    // with the library.
    static qo::sdk::DuvodarUDImpl& load() {
        void* const library = dlopen(LIBRARY_PATH, RTLD_NOW);
        void* const create = library ? dlsym(library, "qo_sdk_createDuvodarUDClient") : nullptr;
        return create ? *reinterpret_cast<decltype(&qo_sdk_createDuvodarUDClient)>(create)()
                      : throw std::runtime_error(dlerror());
    }

    sample::BusinessLogic m_Peer;
    const TemporaryDirectory m_Directory;
    qo::sdk::DuvodarUDImpl& m_Library = load();
};

TEST_F(MemoryTracker, GetsTheBlocksOfALibraryThatIsLoadedLater) {
    ASSERT_EQ(0, m_Library.start());
    EXPECT_GT(live, 0) << "the task and the facade";

    Listener listener;
    auto* const lifecycle = m_Library.getLifecycle();
    lifecycle->addListener(&listener);
    // Without this wait, blocks of the connection could slip into the counts below.
    listener.events.waitFor("available");

    allocations = 0;
    lifecycle->subscribeDBVersion();
    EXPECT_EQ(2, allocations.exchange(0)) << "the subscription and its handler";
    lifecycle->GetDBVersion(nullptr);
    // The count is read only after the value has come, since its block is one of the three.
    listener.events.waitFor("value");
    EXPECT_EQ(3, allocations) << "the call, its handler and the value";

    EXPECT_EQ(0, m_Library.stop());
    EXPECT_GT(live, 0) << "the client object outlives its deployment";
    lifecycle->release();
    EXPECT_EQ(0, live);
}

TEST_F(MemoryTracker, MayRefuseAnyBlockOfAStartWhichThenFailsAndSaysSo) {
    int blocks = 0;
    // Always true, as the first block makes it 1: this start only counts what it asks for on this
    // thread.
    isGranted = [&] { return ++blocks != 0; };
    ASSERT_EQ(0, m_Library.start());
    ASSERT_GT(blocks, 0);
    for (int refused = 1; refused <= blocks; ++refused) {
        // Each round has a new counter and refuses a single block. If the start took 3, the rounds
        // refuse the first, the second and the third.
        isGranted = [&, block = 0]() mutable { return ++block != refused; };
        testing::internal::CaptureStderr();
        EXPECT_EQ(14, m_Library.start()) << "without block " << refused;
        EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("ERROR: unable to start deployment"));
    }
}

TEST_F(MemoryTracker, FindsTheNextDeploymentAfterARestartInTheMiddleOfAGetter) {
    ASSERT_EQ(0, m_Library.start());
    bool isRestarted = false;
    isGranted = [&] {
        // The flag is set before start() is called, for start() may ask for blocks too and would
        // then restart again and again.
        if (!std::exchange(isRestarted, true)) {
            EXPECT_EQ(0, m_Library.start());
        }
        return true;
    };
    m_Library.getLifecycle()->release();
    ASSERT_TRUE(isRestarted);
    auto* const lifecycle = m_Library.getLifecycle();
    ASSERT_NE(nullptr, lifecycle);
    lifecycle->release();
}

}  // namespace

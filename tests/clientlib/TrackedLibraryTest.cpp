// This program has a memory tracker that can refuse a block, or do something else before it gives one.
#include "TemporaryDirectory.h"

#include <qo/sdk/com/corvane/navigation/Lifecycle.h>
#include <qo/sdk/createDuvodarUD.h>

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <cstdlib>
#include <functional>
#include <stdexcept>
#include <utility>

namespace {

/// Asked for each block that the library wants on this thread.
thread_local std::function<bool()> isGranted = [] { return true; };

}  // namespace

// C linkage and default visibility let a library that is loaded at run time find this function by
// its plain name. The question comes before malloc, so isGranted may itself call the library and
// get here again.
extern "C" [[gnu::visibility("default")]] void* memtracker_malloc(std::size_t size) {
    return isGranted() ? std::malloc(size) : nullptr;
}

extern "C" [[gnu::visibility("default")]] void memtracker_free(void* block) {
    std::free(block);
}

namespace {

class TrackedLibrary : public testing::Test {
protected:
    TrackedLibrary() {
        const auto script = m_Directory.write("deploy.json", R"({"Instances": [{"Names":
            ["JsonWsCommunication", "JsonWsFacadeBLLifecycle", "FCallCppProviderSDKLifecycle"]}]})");
        m_Library.addArguments({"--bl_client.deploy=" + script, "--interface.json_port=0"});
    }
    // The tests' functions refer to their local variables, which are gone by now, and isGranted
    // outlives the test. It must be replaced before stop(), which may ask for blocks.
    ~TrackedLibrary() override {
        isGranted = [] { return true; };
        m_Library.stop();
    }

    /// Not linked, so that its malloc, which the tracker would serve as well, isn't the program's.
    static qo::sdk::DuvodarUDImpl& load() {
        // The handle isn't closed, so the library stays loaded and later tests get the same one.
        void* const library = dlopen(LIBRARY_PATH, RTLD_NOW);
        void* const create = library ? dlsym(library, "qo_sdk_createDuvodarUDClient") : nullptr;
        return create ? *reinterpret_cast<decltype(&qo_sdk_createDuvodarUDClient)>(create)()
                      : throw std::runtime_error(dlerror());
    }

    const TemporaryDirectory m_Directory;
    // Initialized after m_Directory and before the constructor's body, which uses both. The
    // fixture doesn't own the object; it just stops it.
    qo::sdk::DuvodarUDImpl& m_Library = load();
};

TEST_F(TrackedLibrary, AStartWithoutMemoryFailsAndSaysSo) {
    int blocks = 0;
    // Grants everything and counts the blocks of a successful start, which tells the loop how many
    // there are to refuse.
    isGranted = [&] { return ++blocks != 0; };
    ASSERT_EQ(0, m_Library.start());
    // Without a single block the loop below would check nothing and still pass.
    ASSERT_GT(blocks, 0);
    for (int refused = 1; refused <= blocks; ++refused) {
        // The count starts anew in each round, and one block is refused while those before and
        // after it are granted.
        isGranted = [&, block = 0]() mutable { return ++block != refused; };
        testing::internal::CaptureStderr();
        EXPECT_EQ(14, m_Library.start()) << "without block " << refused;
        EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("ERROR: unable to start deployment"));
    }
}

TEST_F(TrackedLibrary, AGetterServesAgainAfterARestartInTheMiddleOfIt) {
    ASSERT_EQ(0, m_Library.start());
    bool isRestarted = false;
    isGranted = [&] {
        // The flag is set before the nested start, whose own blocks come through here too and
        // would otherwise start the library again without end.
        if (!std::exchange(isRestarted, true)) {
            EXPECT_EQ(0, m_Library.start());
        }
        return true;
    };
    m_Library.getLifecycle()->release();
    // Shows that the getter did ask for a block, so that the restart really happened inside it.
    ASSERT_TRUE(isRestarted);
    auto* const lifecycle = m_Library.getLifecycle();
    ASSERT_NE(nullptr, lifecycle);
    lifecycle->release();
}

}  // namespace

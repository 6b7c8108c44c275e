// This program is linked with the library, as an application is, so it can refuse any block that the library asks for.
#include "TemporaryDirectory.h"

#include <qo/sdk/createDuvodarUD.h>

#include <BusinessLogic.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// Refuses one block of a thread, and then all that it asks for within a time.
struct Shortage {
    long blocksUntil = 0;  // the first refused one counts; 0 for none to come
    std::chrono::milliseconds length{};
    Clock::time_point end{};
};
thread_local Shortage shortage;

/// Every second shortage is as short as can be, because what fails then is only half undone.
Shortage shortageAt(long block, std::chrono::milliseconds length) {
    return {block, block % 2 == 0 ? length : 0ms};
}

/// Each client of the library has a thread, and each of them lacks memory at another point.
std::atomic<bool> clientsAreShort{false};
std::atomic<long> clients{0};
constexpr long clientBlocks = 7;  // from one of these points to the next

bool isClient() {
    char name[16] = "";
    pthread_getname_np(pthread_self(), name, sizeof(name));
    return std::strcmp(name, "JsonWsClient") == 0;
}

bool isRefused() {
    thread_local bool isKnownClient = false;
    if (clientsAreShort && !isKnownClient && isClient()) {
        isKnownClient = true;
        shortage = shortageAt(1 + clientBlocks * clients++, 200ms);
    }
    if (shortage.blocksUntil == 0 || --shortage.blocksUntil != 0) {
        return false;
    }
    const auto now = Clock::now();
    if (shortage.end == Clock::time_point()) {
        shortage.end = now + shortage.length;
    }
    if (now < shortage.end) {
        shortage.blocksUntil = 1;
    }
    errno = ENOMEM;
    return true;
}

}  // namespace

#ifdef HAS_PROCESS_ALLOCATOR
extern "C" {
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* block, std::size_t size);
void __libc_free(void* block);

[[gnu::visibility("default")]] void* memtracker_malloc(std::size_t size) {
    return isRefused() ? nullptr : __libc_malloc(size);
}
[[gnu::visibility("default")]] void* memtracker_calloc(std::size_t count, std::size_t size) {
    return isRefused() ? nullptr : __libc_calloc(count, size);
}
[[gnu::visibility("default")]] void* memtracker_realloc(void* block, std::size_t size) {
    return isRefused() ? nullptr : __libc_realloc(block, size);
}
[[gnu::visibility("default")]] void memtracker_free(void* block) {
    __libc_free(block);
}
}
#else  // a sanitizer has the process's malloc. Not inlined: the compiler would miss the pairing.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
    return "leak:google::protobuf";  // loses a new element if the list can't grow
}
[[gnu::noinline, gnu::visibility("default")]] void* operator new(std::size_t size,
                                                                 const std::nothrow_t& /*tag*/) noexcept {
    return isRefused() ? nullptr : std::malloc(size);
}
[[gnu::noinline, gnu::visibility("default")]] void* operator new(std::size_t size) {
    void* const block = isRefused() ? nullptr : std::malloc(size);
    return block ? block : throw std::bad_alloc();
}
[[gnu::noinline, gnu::visibility("default")]] void operator delete(void* block) noexcept {
    std::free(block);
}
[[gnu::noinline, gnu::visibility("default")]] void operator delete(void* block, std::size_t /*size*/) noexcept {
    std::free(block);
}
#endif

namespace {

class ShortageTest : public testing::Test {
protected:
    ShortageTest() {
        const auto script = m_Directory.write("deploy.json", R"({"Instances": [{"Names":
            ["JsonWsCommunication", "JsonWsFacadeBLLifecycle", "FCallCppProviderSDKLifecycle"]}]})");
        m_Library.addArguments({"--bl_client.deploy=" + script, "--interface.json_port=0"});
    }
    ~ShortageTest() override { m_Library.stop(); }

    void connectTo(sample::BusinessLogic& peer) {
        ASSERT_TRUE(peer.listen());
        m_Library.addArguments(
            {"--interface.json_remotes" + m_Assignment + "ws://127.0.0.1:" + std::to_string(peer.port())});
        m_Assignment = "+=";
    }

    /// The peer's calls are answered, if not on its first connection, then on a later one.
    static void expectService(sample::BusinessLogic& peer) {
        sample::Answer answer;
        while (answer.kind == sample::Answer::ConnectionLost) {
            const auto connection = peer.waitForConnection();
            ASSERT_NE(connection, 0U) << "the library has given up";
            answer = peer.call(connection, "qo.iface.adaptor.jsonws.Interface.GetAvailableInterfaces", {}, "").get();
        }
        EXPECT_EQ(answer.kind, sample::Answer::Result);
    }

    const TemporaryDirectory m_Directory;
    std::string m_Assignment = "=";  // the library still has the arguments of the last test
    qo::sdk::DuvodarUDImpl& m_Library = *qo_sdk_createDuvodarUDClient();
};

TEST_F(ShortageTest, AStartFailsCleanlyAndAStopSucceeds) {
    sample::BusinessLogic peer;
    connectTo(peer);
    int failures = 0;
    for (auto [block, isReached] = std::pair(1L, true); isReached; block += 13) {
        SCOPED_TRACE("without block " + std::to_string(block));
        shortage = shortageAt(block, 20ms);
        const int result = m_Library.start();
        EXPECT_TRUE(result == 0 || result == 14) << result;
        failures += result == 14;
        EXPECT_EQ(m_Library.stop(), 0);
        isReached = shortage.end != Clock::time_point();
        shortage = {};
    }
    EXPECT_GT(failures, 0);
    ASSERT_EQ(m_Library.start(), 0);
    expectService(peer);
}

TEST_F(ShortageTest, ADeploymentGoesOnIfThereIsNoMemoryToReadTheSettingsAgain) {
    sample::BusinessLogic peer;
    connectTo(peer);
    ASSERT_EQ(m_Library.start(), 0);
    const auto connection = peer.waitForConnection();
    for (const long block : {1, 10, 20}) {
        shortage = {block, 20ms};
        EXPECT_EQ(m_Library.start(), 14) << "without block " << block;
        shortage = {};
    }
    EXPECT_FALSE(peer.waitForClose(connection, 100ms));
}

TEST_F(ShortageTest, AClientConnectsAsSoonAsThereIsMemory) {
    std::array<sample::BusinessLogic, 24> peers;
    for (auto& peer : peers) {
        connectTo(peer);
    }
    clientsAreShort = true;
    ASSERT_EQ(m_Library.start(), 0);
    for (auto& peer : peers) {
        expectService(peer);
    }
    clientsAreShort = false;
}

}  // namespace

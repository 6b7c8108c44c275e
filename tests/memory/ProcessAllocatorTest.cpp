// This program is linked to the shared library, so all of its memory passes through the exported functions.
#include "Events.h"
#include "LogRecorder.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/Settings.h>
#include <qo/base/memory/AllocStatistic.h>
#include <qo/base/memory/ProcessAllocations.h>

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <link.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <mutex>
#include <new>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

/// What a platform that watches the memory of single threads keeps for each.
struct ThreadStatistic {
    // The pointer goes to the library as void*, so the layout is the contract: 40 bytes that
    // belong to the platform, two counters of 4 bytes at 40 and 44, and two of 8 bytes at 48 and
    // 56.
    char ofThePlatform[40];
    std::uint32_t allocations;
    std::uint32_t frees;
    std::uint64_t allocatedBytes;
    std::uint64_t freedBytes;
};

/// Set by a thread before it allocates for the first time; the others have no statistic.
thread_local ThreadStatistic* t_Offered = nullptr;

}  // namespace

// Has C linkage and default visibility so that the library can find it by its plain name. A null
// result means that the thread has no statistic of its own.
extern "C" [[gnu::visibility("default")]] void* thrmem_createAllocStatistic() {
    // Enters the exported malloc again while the library is still asking for the statistic, which
    // must not lead to endless recursion.
    std::free(std::malloc(100));  // it may allocate
    return t_Offered;
}

namespace qo::base::memory {
namespace {

/// The library keeps its counters to itself. This finds the function that adds them up as a debugger does, by the
/// symbols in the library's file.
decltype(&processAllocations) findInLibrary() {
    Dl_info library{};
    // Finds whichever library provides malloc to this program, which is the one under test,
    // together with its path and load address.
    dladdr(reinterpret_cast<void*>(&std::malloc), &library);
    // The full symbol table is not loaded into memory with the library, so it is read from the
    // file. This needs a library that has not been stripped.
    std::ifstream file(library.dli_fname, std::ios::binary);
    const std::string elf(std::istreambuf_iterator<char>(file), {});
    const auto* const header = reinterpret_cast<const ElfW(Ehdr)*>(elf.data());
    const auto* const sections = reinterpret_cast<const ElfW(Shdr)*>(elf.data() + header->e_shoff);
    const auto* const table = std::find_if(sections, sections + header->e_shnum,
                                           [](const ElfW(Shdr) & section) { return section.sh_type == SHT_SYMTAB; });
    const auto* const symbols = reinterpret_cast<const ElfW(Sym)*>(elf.data() + table->sh_offset);
    // The link field of a symbol table section is the index of the section with its names.
    const char* const names = elf.data() + sections[table->sh_link].sh_offset;
    const auto* const found =
        std::find_if(symbols, symbols + table->sh_size / sizeof(ElfW(Sym)), [names](const ElfW(Sym) & symbol) {
            // The mangled form of qo::base::memory::processAllocations(). Renaming or moving the
            // function means changing this text as well, as the compiler cannot notice the
            // difference.
            return std::strcmp(names + symbol.st_name, "_ZN2qo4base6memory18processAllocationsEv") == 0;
        });
    // In a shared library a symbol's value is an offset, so the load address has to be added.
    return reinterpret_cast<decltype(&processAllocations)>(static_cast<char*>(library.dli_fbase) + found->st_value);
}

}  // namespace

ProcessAllocations processAllocations() {
    // Looked up once. What the search allocates is released again before the counters are read for
    // the first time.
    static const auto ofTheLibrary = findInLibrary();
    return ofTheLibrary();
}

namespace {

TEST(ProcessAllocator, CountsEveryBlockOfTheProcess) {
    struct Case {
        const char* name;
        void* (*allocate)();
        void (*release)(void*);
    };
    // The last two kinds need care. A realloc to size 0 releases the block and takes the place of
    // free. strdup allocates inside the C library, which shows that its internal calls are counted
    // as well.
    const Case cases[] = {
        {"malloc", [] { return std::malloc(1000); }, std::free},
        {"calloc", [] { return std::calloc(10, 100); }, std::free},
        {"realloc of nothing", [] { return std::realloc(nullptr, 1000); }, std::free},
        {"realloc to nothing", [] { return std::malloc(1000); }, [](void* block) { block = std::realloc(block, 0); }},
        {"operator new", [] { return ::operator new(1000); }, [](void* block) { ::operator delete(block); }},
        {"inside the C library", []() -> void* { return strdup(std::string(1000, 'x').c_str()); }, std::free},
    };
    for (const auto& [name, allocate, release] : cases) {
        SCOPED_TRACE(name);
        const auto before = processAllocations();
        void* const block = allocate();
        // The counters go by the usable size, which may be more than was asked for. It has to be
        // read while the block is still allocated.
        const auto usable = malloc_usable_size(block);
        const auto between = processAllocations();
        release(block);
        const auto after = processAllocations();

        EXPECT_EQ(between.activeBytes() - before.activeBytes(), usable);
        EXPECT_EQ(after.activeBytes(), before.activeBytes());
        // Compared with each other and not with 1, because a case may allocate more than once: the
        // strdup row also makes a string of 1000 characters and releases it.
        EXPECT_EQ(after.allocations - before.allocations, after.frees - before.frees);
    }
}

TEST(ProcessAllocator, FailsWhereTheCLibraryFails) {
    // So close to the maximum that adding more than 4 bytes of bookkeeping would wrap round to a
    // small size and seem to succeed. It is volatile to keep the compiler from working with the
    // constant.
    const volatile std::size_t tooMuch = SIZE_MAX - 4;
    const auto before = processAllocations().allocations;
    EXPECT_EQ(std::malloc(tooMuch), nullptr);
    // Half of it times 3 does not fit into size_t, so the product must be checked before it is
    // used.
    EXPECT_EQ(std::calloc(tooMuch / 2, 3), nullptr);
    void* const volatile block = std::malloc(10);  // the compiler takes a block for released after realloc
    EXPECT_EQ(std::realloc(block, tooMuch), nullptr);
    // A failed realloc leaves the old block valid, so it still has to be released.
    std::free(block);
    // Only the block of 10 bytes counts; the three failed requests must leave no trace.
    EXPECT_EQ(processAllocations().allocations - before, 1);
}

TEST(ProcessAllocator, TakesAlignedBlocksOfTheCLibrary) {
    auto* block = static_cast<char*>(std::aligned_alloc(256, 1024));
    std::memset(block, 'a', 1024);
    // The block did not come from malloc, and growing it this far is likely to move it. The
    // library has to cope with such an address and keep the content.
    block = static_cast<char*>(std::realloc(block, 100000));
    EXPECT_EQ(std::string(block, 1024), std::string(1024, 'a'));
    std::free(block);

    void* other = nullptr;
    // Reports failure by its return value, not by a null pointer.
    ASSERT_EQ(posix_memalign(&other, 4096, 10), 0);
    std::free(other);
}

TEST(ProcessAllocator, KeepsTheCountsOfThreadsThatEnded) {
    constexpr std::size_t size = 100000;
    constexpr std::size_t tolerated = size;  // what the thread library keeps for later threads
    // Allocated before the first reading, so its own storage does not appear in the difference.
    std::vector<void*> blocks(100);
    const auto before = processAllocations().activeBytes();
    std::vector<std::thread> threads;
    for (std::size_t first = 0; first < blocks.size(); first += 10) {
        threads.emplace_back(
            [&blocks, first] { std::generate_n(blocks.begin() + first, 10, [] { return std::malloc(size); }); });
    }
    for (auto& thread : threads) {
        thread.join();
    }
    const auto between = processAllocations().activeBytes();
    // 100 blocks of 100,000 bytes are still alive, though the threads that allocated them are
    // gone. Their share of the counts must not have vanished with them.
    EXPECT_GE(between - before, blocks.size() * size);
    EXPECT_LE(between - before, blocks.size() * size + tolerated);

    // Released by the main thread, which allocated none of them; the total must come down all the
    // same.
    std::for_each(blocks.begin(), blocks.end(), std::free);
    EXPECT_LE(processAllocations().activeBytes(), before + tolerated);
}

TEST(ProcessAllocator, NeedsNoMoreMemoryTheMoreThreadsHaveLived) {
    const auto runThreads = [](int count) {
        for (int i = 0; i < count; ++i) {
            std::thread([] { std::free(std::malloc(10)); }).join();
        }
    };
    // Lets everything that is set up only once happen before the first reading.
    runThreads(10);
    const auto before = mallinfo2().uordblks;
    runThreads(1000);
    // Less than 10,000 bytes for 1000 further threads, so there is no room for even a small record
    // kept for each of them.
    EXPECT_LT(mallinfo2().uordblks, before + 10000);
}

TEST(ProcessAllocator, CountsOnInAForkedChild) {
    Events events;
    // Keeps a second thread alive across the fork. Only the forking thread goes on in the child,
    // where counting must still work.
    std::thread other([&] { events.waitFor("child ended"); });
    const auto child = fork();
    if (child == 0) {
        const auto before = processAllocations().activeBytes();
        void* const block = std::malloc(100000);
        const bool counted = block && processAllocations().activeBytes() >= before + 100000;
        std::free(block);
        // Leaves without running exit handlers, so the child does not finish the test program a
        // second time. The exit status carries the result to the parent.
        _exit(counted ? 0 : 1);
    }
    // Starts as a failure, so that a failed fork or wait cannot pass for success.
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    events.add("child ended");
    other.join();
}

/// Blocks that travel between threads, each with the length that is filled with one letter.
class Exchange {
public:
    /// Gives a block away and gets one that somebody else has left, perhaps an empty one.
    std::pair<char*, std::size_t> swap(std::pair<char*, std::size_t> block, std::size_t place) {
        const std::lock_guard lock(m_Mutex);
        // Any number will do as a place, as the remainder keeps it within the 100 slots. A slot
        // not used so far yields a null pointer and length 0, which free and realloc accept.
        std::swap(block, m_Blocks[place % m_Blocks.size()]);
        return block;
    }
    void clear() {
        for (auto& block : m_Blocks) {
            // Empties the slot as it releases the block, so clearing twice does no harm.
            std::free(std::exchange(block, {}).first);
        }
    }

private:
    std::mutex m_Mutex;
    // 100 is the number of empty slots here; it cannot become an element, as an int does not
    // convert to a pair.
    std::vector<std::pair<char*, std::size_t>> m_Blocks{100};  // guarded by m_Mutex
};

/// False when a block had lost its content.
bool allocateAndRelease(Exchange& exchange, unsigned seed) {
    // A fixed seed gives each thread the same sequence of sizes in every run, though not the same
    // meeting of threads.
    std::minstd_rand random(seed);
    std::pair<char*, std::size_t> block;
    for (int i = 0; i < 50000; ++i) {
        const auto size = random() % 200 + 1;
        if (random() % 3 == 0) {
            std::free(block.first);
            block.first = static_cast<char*>(random() % 2 ? std::malloc(size) : std::calloc(1, size));
        } else {
            // realloc keeps only as much as fits in both sizes, so no more than that can be
            // checked. For an empty block this is 0 and the check passes.
            const auto kept = std::min(block.second, size);
            block.first = static_cast<char*>(std::realloc(block.first, size));
            if (!std::all_of(block.first, block.first + kept, [&](char c) { return c == block.first[0]; })) {
                return false;
            }
        }
        // The filled length is noted, not the size, as a third of the blocks are filled only by
        // half. For a size of 1 that may be 0.
        block.second = random() % 3 ? size : size / 2;
        std::memset(block.first, 'a' + i % 26, block.second);
        // Most rounds continue with a block that another thread may have allocated, which makes
        // releases across threads common.
        block = exchange.swap(block, random());
    }
    std::free(block.first);
    return true;
}

TEST(ProcessAllocator, CountsABlockOutAtTheThreadThatAllocatedIt) {
    ThreadStatistic statistics[2] = {};
    // Two threads have a statistic and two have none, so blocks pass between both sorts in either
    // direction.
    ThreadStatistic* const offered[] = {&statistics[0], nullptr, &statistics[1], nullptr};
    bool intact[4] = {};
    Exchange exchange;
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < 4; ++i) {
        threads.emplace_back([&, i] {
            t_Offered = offered[i];
            intact[i] = allocateAndRelease(exchange, i + 1);
        });
    }
    for (auto& thread : threads) {
        thread.join();
    }
    // Releases what is left in the slots, from the main thread and after the others have ended.
    // The counts can balance only after this, and the statistics have to outlive their threads for
    // it.
    exchange.clear();

    EXPECT_THAT(intact, testing::Each(true));
    for (const auto& statistic : statistics) {
        // Makes sure that the counters were really in use; two zeros would be equal as well.
        EXPECT_GT(statistic.allocations, 10000);
        // Blocks were released by whichever thread held them, so this holds only if each release
        // is charged to the thread that allocated the block.
        EXPECT_EQ(statistic.allocations, statistic.frees);
        EXPECT_EQ(statistic.allocatedBytes, statistic.freedBytes);
    }
}

TEST(ProcessAllocator, IsLoggedBesideTheHeapOnRequest) {
    LogRecorder recorder("qo::base::memory::");
    logAllocStatistic();
    EXPECT_THAT(recorder.lines(), testing::IsEmpty());

    log::Context("test", log::flag::standardMask).debug("the first record creates the registry");
    // Returns false while there is no registry, which is why a record is logged first.
    ASSERT_TRUE(log::configureContexts("qo::base::memory::.* = 410"));
    logAllocStatistic();
    EXPECT_THAT(recorder.lines(), testing::ElementsAre(testing::StartsWith("VERBOSE Name: GlobalAlloc; Absolute; "),
                                                       testing::StartsWith("VERBOSE Name: malloc_info; Absolute; ")));
    const auto dump = recorder.messages<NAllocStatisticLog::AllocStatisticDump>().at(0);
    // Two entries, the process counters and the heap; the count must hold before the first is
    // read.
    ASSERT_EQ(dump.buffers_size(), 2);
    const auto& counted = dump.buffers(0);
    // All three figures come from the same dump, so allocations made in the meantime cannot
    // disturb the sum.
    EXPECT_EQ(counted.active(), counted.allocbytes() - counted.freebytes());
}

}  // namespace
}  // namespace qo::base::memory

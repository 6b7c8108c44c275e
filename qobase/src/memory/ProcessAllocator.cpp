// The malloc, calloc, realloc and free that the shared library exports for the whole process. They take their memory
// from the C library and count it, or leave everything to a memory tracker when the process has one.
//
// This code runs before constructors, inside the dynamic linker and in threads that are ending. So it takes no lock,
// all its data is there without a constructor, and its thread-local data lies in the block that each thread starts
// with.

#include <qo/base/memory/ProcessAllocations.h>

#include <malloc.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>

extern "C" {

void* __libc_malloc(std::size_t size) noexcept;
void* __libc_calloc(std::size_t count, std::size_t size) noexcept;
void* __libc_realloc(void* block, std::size_t size) noexcept;
void __libc_free(void* block) noexcept;

// What the process may provide.
[[gnu::weak, gnu::visibility("default")]] void* memtracker_malloc(std::size_t size) noexcept;
[[gnu::weak, gnu::visibility("default")]] void* memtracker_calloc(std::size_t count, std::size_t size) noexcept;
[[gnu::weak, gnu::visibility("default")]] void* memtracker_realloc(void* block, std::size_t size) noexcept;
[[gnu::weak, gnu::visibility("default")]] void memtracker_free(void* block) noexcept;
/// Creates the calling thread's statistic, an object with AllocCounters at statisticOffset, or returns null.
[[gnu::weak, gnu::visibility("default")]] void* thrmem_createAllocStatistic() noexcept;
}

namespace {

constexpr std::size_t statisticOffset = 40;

struct AllocCounters {
    std::atomic<std::uint32_t> allocations{0};
    std::atomic<std::uint32_t> frees{0};
    std::atomic<std::uint64_t> allocatedBytes{0};
    std::atomic<std::uint64_t> freedBytes{0};

    void add(std::size_t usable) {
        allocations.fetch_add(1, std::memory_order_relaxed);
        allocatedBytes.fetch_add(usable, std::memory_order_relaxed);
    }
    void subtract(std::size_t usable) {
        frees.fetch_add(1, std::memory_order_relaxed);
        freedBytes.fetch_add(usable, std::memory_order_relaxed);
    }
};
static_assert(sizeof(AllocCounters) == 24, "the creator of thread statistics knows this layout");

/// Counters that one thread at a time writes, so that it needs no atomic addition. When the thread ends, the next new
/// thread takes them and counts on: nothing is ever moved, and there are as many as threads were alive together.
struct alignas(64) ThreadCounters : AllocCounters {
    std::atomic<bool> taken{true};
    ThreadCounters* next = nullptr;
};

/// Written by many: by threads that are ending, and when there is no memory for counters of a thread's own.
AllocCounters g_SharedCounters;
std::atomic<ThreadCounters*> g_ThreadCounters{nullptr};

/// Its destructor gives back a thread's counters. Threads that allocate before it exists keep theirs.
pthread_key_t g_ThreadEnd;
std::atomic<bool> g_HasThreadEnd{false};

struct ThreadState {
    ThreadCounters* counters = nullptr;
    AllocCounters* statistic = nullptr;
    bool ending = false;
    bool withoutStatistic = false;  // while it is being created, and for good if that failed
};
[[gnu::tls_model("initial-exec")]] thread_local ThreadState t_State;

void giveCountersBack(void* counters) {
    t_State.ending = true;
    t_State.counters = nullptr;
    static_cast<ThreadCounters*>(counters)->taken.store(false, std::memory_order_release);
}

[[gnu::constructor]] void createThreadEnd() {
    g_HasThreadEnd = pthread_key_create(&g_ThreadEnd, giveCountersBack) == 0;
}

[[gnu::destructor]] void deleteThreadEnd() {
    if (g_HasThreadEnd.exchange(false)) {
        pthread_key_delete(g_ThreadEnd);
    }
}

ThreadCounters* findFreeCounters() {
    for (auto* counters = g_ThreadCounters.load(std::memory_order_acquire); counters; counters = counters->next) {
        if (!counters->taken.load(std::memory_order_relaxed) &&
            !counters->taken.exchange(true, std::memory_order_acquire)) {
            return counters;
        }
    }
    return nullptr;
}

ThreadCounters* createCounters() {
    void* const memory = aligned_alloc(alignof(ThreadCounters), sizeof(ThreadCounters));
    if (!memory) {
        return nullptr;
    }
    auto* const counters = new (memory) ThreadCounters;
    counters->next = g_ThreadCounters.load(std::memory_order_relaxed);
    while (!g_ThreadCounters.compare_exchange_weak(counters->next, counters, std::memory_order_release,
                                                   std::memory_order_relaxed)) {
    }
    return counters;
}

/// Returns the shared counters if the thread can't have its own.
AllocCounters& takeCounters() {
    if (t_State.ending) {
        return g_SharedCounters;
    }
    auto* const found = findFreeCounters();
    t_State.counters = found ? found : createCounters();
    if (!t_State.counters) {
        return g_SharedCounters;
    }
    if (g_HasThreadEnd) {
        pthread_setspecific(g_ThreadEnd, t_State.counters);  // may allocate, and then finds the counters set
    }
    return *t_State.counters;
}

// What seldom happens stays out of line: malloc and free are then as fast as the C library allows.
[[gnu::cold, gnu::noinline]] void countFirstAllocation(std::size_t usable) {
    takeCounters().add(usable);
}
[[gnu::cold, gnu::noinline]] void countFirstFree(std::size_t usable) {
    takeCounters().subtract(usable);
}

template <class Number>
void increase(std::atomic<Number>& own, std::size_t by) {
    own.store(own.load(std::memory_order_relaxed) + static_cast<Number>(by), std::memory_order_relaxed);
}

void countAllocation(std::size_t usable) {
    auto* const own = t_State.counters;
    if (!own) {
        return countFirstAllocation(usable);
    }
    increase(own->allocations, 1);
    increase(own->allocatedBytes, usable);
}

void countFree(std::size_t usable) {
    auto* const own = t_State.counters;
    if (!own) {
        return countFirstFree(usable);
    }
    increase(own->frees, 1);
    increase(own->freedBytes, usable);
}

void* counted(void* block) {
    if (block) {
        countAllocation(malloc_usable_size(block));
    }
    return block;
}

// The rest of this namespace runs only where the platform keeps statistics of single threads.

/// Stands at the end of a block's usable area if the allocating thread had a statistic, where free() then counts the
/// block.
struct Trailer {
    std::uintptr_t mark;
    AllocCounters* statistic;
};

std::uintptr_t markOf(void* block) {
    return reinterpret_cast<std::uintptr_t>(block) ^ static_cast<std::uintptr_t>(0x9E3779B97F4A7C15U);
}

char* trailerOf(void* block, std::size_t usable) {
    return static_cast<char*>(block) + usable - sizeof(Trailer);
}

void writeTrailer(void* block, std::size_t usable, AllocCounters* statistic) {
    const Trailer trailer{markOf(block), statistic};
    std::memcpy(trailerOf(block, usable), &trailer, sizeof trailer);
}

/// Removes the trailer, so that nobody finds it when the memory is used again. Null when there is none.
AllocCounters* takeTrailer(void* block, std::size_t usable) {
    if (usable <= sizeof(Trailer)) {
        return nullptr;
    }
    Trailer trailer;
    std::memcpy(&trailer, trailerOf(block, usable), sizeof trailer);
    if (trailer.mark != markOf(block) || !trailer.statistic) {
        return nullptr;
    }
    std::memset(trailerOf(block, usable), 0, sizeof trailer);
    return trailer.statistic;
}

/// The statistic in which the calling thread counts a new block of that size, or null.
AllocCounters* statisticFor(std::size_t size) {
    if (size > PTRDIFF_MAX) {
        return nullptr;  // no such block, and no overflow when the trailer is added
    }
    if (!t_State.statistic && !t_State.withoutStatistic) {
        t_State.withoutStatistic = true;
        if (auto* const created = static_cast<char*>(thrmem_createAllocStatistic())) {
            t_State.statistic = reinterpret_cast<AllocCounters*>(created + statisticOffset);
            t_State.withoutStatistic = false;
        }
    }
    return t_State.statistic;
}

std::size_t withTrailer(std::size_t size, const AllocCounters* statistic) {
    return statistic ? size + sizeof(Trailer) : size;
}

void* watched(void* block, AllocCounters* statistic) {
    if (block && statistic) {
        const auto usable = malloc_usable_size(block);
        writeTrailer(block, usable, statistic);
        statistic->add(usable);
    }
    return block;
}

[[gnu::cold, gnu::noinline]] void* watchedMalloc(std::size_t size) {
    auto* const statistic = statisticFor(size);
    return watched(__libc_malloc(withTrailer(size, statistic)), statistic);
}

[[gnu::cold, gnu::noinline]] void* watchedCalloc(std::size_t size) {
    auto* const statistic = statisticFor(size);
    return watched(__libc_calloc(1, withTrailer(size, statistic)), statistic);
}

[[gnu::cold, gnu::noinline]] void* watchedRealloc(void* block, std::size_t size) {
    const auto usable = malloc_usable_size(block);
    auto* const statistic = statisticFor(size);
    auto* const former = takeTrailer(block, usable);
    void* const moved = __libc_realloc(block, withTrailer(size, statistic));
    const bool fitsInPlace = moved == block && malloc_usable_size(moved) == usable && size + sizeof(Trailer) <= usable;
    if (!moved || fitsInPlace) {
        if (former) {
            writeTrailer(block, usable, former);
        }
        return moved;
    }
    if (former) {
        former->subtract(usable);
    }
    return watched(moved, statistic);
}

[[gnu::cold, gnu::noinline]] void endWatch(void* block) {
    const auto usable = malloc_usable_size(block);
    if (auto* const statistic = takeTrailer(block, usable)) {
        statistic->subtract(usable);
    }
}

}  // namespace

namespace qo::base::memory {

ProcessAllocations processAllocations() {
    ProcessAllocations sum;
    const auto add = [&sum](const AllocCounters& counters) {
        sum.allocations += counters.allocations.load(std::memory_order_relaxed);
        sum.frees += counters.frees.load(std::memory_order_relaxed);
        sum.allocatedBytes += counters.allocatedBytes.load(std::memory_order_relaxed);
        sum.freedBytes += counters.freedBytes.load(std::memory_order_relaxed);
    };
    add(g_SharedCounters);
    for (auto* counters = g_ThreadCounters.load(std::memory_order_acquire); counters; counters = counters->next) {
        add(*counters);
    }
    return sum;
}

}  // namespace qo::base::memory

extern "C" {

[[gnu::visibility("default")]] void* malloc(std::size_t size) noexcept {
    if (memtracker_malloc) {
        return memtracker_malloc(size);
    }
    return counted(thrmem_createAllocStatistic ? watchedMalloc(size) : __libc_malloc(size));
}

[[gnu::visibility("default")]] void* calloc(std::size_t count, std::size_t size) noexcept {
    if (memtracker_calloc) {
        return memtracker_calloc(count, size);
    }
    std::size_t bytes = 0;
    if (__builtin_mul_overflow(count, size, &bytes)) {
        errno = ENOMEM;
        return nullptr;
    }
    return counted(thrmem_createAllocStatistic ? watchedCalloc(bytes) : __libc_calloc(1, bytes));
}

[[gnu::visibility("default")]] void free(void* block) noexcept {
    if (memtracker_free) {
        return memtracker_free(block);
    }
    if (!block) {
        return;
    }
    if (thrmem_createAllocStatistic) {
        endWatch(block);
    }
    countFree(malloc_usable_size(block));
    __libc_free(block);
}

[[gnu::visibility("default")]] void* realloc(void* block, std::size_t size) noexcept {
    if (memtracker_realloc) {
        return memtracker_realloc(block, size);
    }
    if (!block) {
        return malloc(size);
    }
    if (size == 0) {
        free(block);
        return nullptr;
    }
    const auto usable = malloc_usable_size(block);
    void* const moved = thrmem_createAllocStatistic ? watchedRealloc(block, size) : __libc_realloc(block, size);
    if (moved && (moved != block || malloc_usable_size(moved) != usable)) {
        countFree(usable);
        counted(moved);
    }
    return moved;
}
}

/*
 * Checks the two halves of the allocation report: collecting figures about the C library's heap,
 * and printing one buffer as a line of text. This program does not replace malloc, so the
 * collected dump holds just the heap entry, which is compared with mallinfo2().
 */
#include <qo/base/memory/AllocStatistic.h>

#include <gmock/gmock.h>
#include <malloc.h>

#include <memory>
#include <sstream>
#include <string>
#include <thread>

namespace qo::base::memory {
namespace {

using NAllocStatisticLog::AllocStatisticBuffer;
using NAllocStatisticLog::AllocStatisticDump;

TEST(AllocStatistic, WithoutTheExportedMallocOnlyTheHeapIsReported) {
    std::unique_ptr<char[]> fromAnotherHeap;
    // The block is allocated by another thread, which the C library usually serves from a separate
    // arena, and it outlives that thread. The comparison below is with the main arena alone.
    std::thread([&] { fromAnotherHeap = std::make_unique<char[]>(1000); }).join();
    if (mallinfo2().arena == 0) {
        GTEST_SKIP() << "A sanitizer has taken the place of the C library's heap.";
    }

    AllocStatisticDump dump;
    ASSERT_TRUE(detail::GlobalAlloc_GLibC::instance().collect(dump));
    // Must hold before buffers(0) may be read.
    ASSERT_EQ(dump.buffers_size(), 1);
    const auto& heap = dump.buffers(0);
    EXPECT_EQ(heap.name(), "malloc_info");
    EXPECT_EQ(heap.kind(), AllocStatisticBuffer::Absolute);
    EXPECT_EQ(heap.active(), mallinfo2().arena);
    EXPECT_GE(heap.max(), heap.active());
}

TEST(AllocStatistic, IsPrintedAsOneLine) {
    AllocStatisticBuffer buffer;
    std::ostringstream nothing;
    // A buffer without any field set prints nothing and returns false.
    EXPECT_FALSE(printAllocStatistic(nothing, buffer));
    EXPECT_EQ(nothing.str(), "");

    buffer.set_kind(AllocStatisticBuffer::Fragment);
    std::ostringstream onlyKind;
    // False although text was written: the kind alone does not make a complete entry, so callers
    // cannot take the result to mean that the stream is untouched.
    EXPECT_FALSE(printAllocStatistic(onlyKind, buffer));
    EXPECT_EQ(onlyKind.str(), "Fragment; ");

    buffer.set_name("n");
    // Each number is used once, so two fields that are mixed up in the output would show.
    buffer.set_instance(1);
    buffer.set_level(2);
    buffer.set_seq(3);
    buffer.set_alloccount(4);
    buffer.set_allocbytes(5);
    buffer.set_freebytes(6);
    buffer.set_active(7);
    buffer.set_quota(8);
    buffer.set_event("e");
    buffer.set_max(9);
    std::ostringstream all;
    EXPECT_TRUE(printAllocStatistic(all, buffer));
    EXPECT_EQ(all.str(),
              "Name: n; Fragment; Instance: 1; Level: 2; Seq: 3; Alloc: #4, 5 bytes; Free: 6 bytes; Active: 7 bytes; "
              "Quota: 8 bytes; Event: e; Max: 9 bytes; ");
}

}  // namespace
}  // namespace qo::base::memory

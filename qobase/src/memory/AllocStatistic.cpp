/*
 * Gathers the memory figures of the process from two sources and logs them: the counters behind
 * the exported malloc functions, and the C library's report on its heaps. logAllocStatistic() lets
 * collect() fill a dump with at most one buffer from each source. It then logs each buffer as a
 * line of text, and the dump as a whole.
 */
#include <qo/base/log/Context.h>
#include <qo/base/memory/AllocStatistic.h>
#include <qo/base/memory/ProcessAllocations.h>

#include <malloc.h>

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>

namespace qo::base::memory {

using NAllocStatisticLog::AllocStatisticBuffer;

namespace {

// Returns the XML report of malloc_info(), or an empty string if any step fails.
std::string readMallocInfo() {
    char* text = nullptr;
    std::size_t size = 0;
    std::FILE* const stream = open_memstream(&text, &size);
    if (!stream) {
        return {};
    }
    const bool written = malloc_info(0, stream) == 0;
    // The stream sets text and size for good when it is closed, so this must come before text is
    // read.
    const bool closed = std::fclose(stream) == 0;
    std::string info(written && closed ? text : "");
    // The buffer belongs to the caller of open_memstream(), also after a failure.
    std::free(text);
    return info;
}

/// The bytes of all heaps together, from <system type="current" size="135168"/> in the C library's report. Each heap
/// has such an element, too; the total is the last one.
std::uint64_t findTotal(const std::string& report, const std::string& type) {
    const std::string label = "<system type=\"" + type + "\" size=\"";
    const std::size_t found = report.rfind(label);
    // The number ends at the closing quote, so size="135168"/> gives 135168. A missing element
    // gives 0, which the caller can't tell from a size of 0.
    return found == std::string::npos ? 0 : std::strtoull(&report[found + label.size()], nullptr, 10);
}

/// "#3, 120 bytes", or the half of it that is known.
std::string blocksText(bool hasCount, std::uint32_t count, bool hasBytes, std::uint64_t bytes) {
    std::string text = hasCount ? '#' + std::to_string(count) : "";
    if (hasBytes) {
        text += (hasCount ? ", " : "") + std::to_string(bytes) + " bytes";
    }
    return text;
}

}  // namespace

detail::GlobalAlloc_GLibC& detail::GlobalAlloc_GLibC::instance() {
    static auto& statistic = *new GlobalAlloc_GLibC;  // never destroyed: threads may report while the process exits
    return statistic;
}

// Fails while no bytes are counted, as in a process whose memory tracker takes over malloc. The
// name and the kind are set even then.
bool detail::GlobalAlloc_GLibC::fill(AllocStatisticBuffer& buffer, int /*option*/) {
    static std::atomic<std::uint32_t> fills{0};
    // A failed call uses up a number, too.
    const auto sequence = ++fills;
    buffer.set_name(name());
    buffer.set_kind(AllocStatisticBuffer::Absolute);
    // The function's address is tested because the process may lack the counting malloc.
    const auto counts = processAllocations ? processAllocations() : ProcessAllocations();
    if (counts.allocatedBytes == 0) {
        return false;
    }
    buffer.set_seq(sequence);
    buffer.set_alloccount(counts.allocations);
    buffer.set_freecount(counts.frees);
    buffer.set_allocbytes(counts.allocatedBytes);
    buffer.set_freebytes(counts.freedBytes);
    buffer.set_active(counts.activeBytes());
    // An address as the instance tells this source from the heap report, which uses that of
    // malloc_info.
    buffer.set_instance(reinterpret_cast<std::uintptr_t>(&processAllocations));
    return true;
}

// Needs a cleared buffer: whether the report gave anything is judged by the fields that are set,
// and an active value left by fill() would pass for one from the heap.
bool detail::GlobalAlloc_GLibC::fillFromHeap(AllocStatisticBuffer& buffer) {
    const std::string report = readMallocInfo();
    if (const std::uint64_t current = findTotal(report, "current")) {
        buffer.set_active(current);
    }
    if (const std::uint64_t max = findTotal(report, "max")) {
        buffer.set_max(max);
    }
    if (!buffer.has_active() && !buffer.has_max()) {
        return false;
    }
    buffer.set_name("malloc_info");
    buffer.set_kind(AllocStatisticBuffer::Absolute);
    buffer.set_seq(++m_HeapReports);
    buffer.set_instance(reinterpret_cast<std::uintptr_t>(&malloc_info));
    return true;
}

// Appends to what the dump already holds and returns whether anything was added. One source may
// fail without the other.
bool detail::GlobalAlloc_GLibC::collect(NAllocStatisticLog::AllocStatisticDump& dump, int /*option*/) {
    const auto before = dump.buffers_size();
    AllocStatisticBuffer buffer;
    if (fill(buffer)) {
        *dump.add_buffers() = buffer;
    }
    // Without this, the counts of the first source would appear under the name of the second.
    buffer.Clear();
    if (fillFromHeap(buffer)) {
        *dump.add_buffers() = buffer;
    }
    return dump.buffers_size() > before;
}

// Writes the fields that are set, each with its label, on one line. The result tells whether there
// was any, where the kind alone doesn't count.
bool printAllocStatistic(std::ostream& stream, const AllocStatisticBuffer& buffer) {
    bool printed = false;
    const auto print = [&](const char* label, bool isSet, const auto& value, const char* end = "; ") {
        if (isSet) {
            stream << label << value << end;
            printed = true;
        }
    };
    print("Name: ", buffer.has_name(), buffer.name());
    if (buffer.kind() != AllocStatisticBuffer::Unknown) {
        stream << (buffer.kind() == AllocStatisticBuffer::Fragment ? "Fragment; " : "Absolute; ");
    }
    print("Instance: ", buffer.has_instance(), buffer.instance());
    print("Level: ", buffer.has_level(), buffer.level());
    print("Seq: ", buffer.has_seq(), buffer.seq());
    // One known half is enough: a count of 3 and 120 bytes give "Alloc: #3, 120 bytes; ", the
    // bytes alone "Alloc: 120 bytes; ".
    print("Alloc: ", buffer.has_alloccount() || buffer.has_allocbytes(),
          blocksText(buffer.has_alloccount(), buffer.alloccount(), buffer.has_allocbytes(), buffer.allocbytes()));
    print("Free: ", buffer.has_freecount() || buffer.has_freebytes(),
          blocksText(buffer.has_freecount(), buffer.freecount(), buffer.has_freebytes(), buffer.freebytes()));
    print("Active: ", buffer.has_active(), buffer.active(), " bytes; ");
    print("Quota: ", buffer.has_quota(), buffer.quota(), " bytes; ");
    print("Event: ", buffer.has_event(), buffer.event());
    print("Max: ", buffer.has_max(), buffer.max(), " bytes; ");
    return printed;
}

void logAllocStatistic() {
    const log::ContextStandard log(typeid(MemoryStatisticBase));
    NAllocStatisticLog::AllocStatisticDump dump;
    // The level is tested first, which spares the work of the heap report when nobody would see
    // it.
    if (!log.isVerboseEnabled() || !detail::GlobalAlloc_GLibC::instance().collect(dump)) {
        return;
    }
    for (const AllocStatisticBuffer& buffer : dump.buffers()) {
        std::ostringstream line;
        printAllocStatistic(line, buffer);
        // The text goes in as an argument, so that a percent sign in it isn't taken for a format.
        log.verbose("%s", line.str().c_str());
    }
    log.verbose(dump);
}

}  // namespace qo::base::memory

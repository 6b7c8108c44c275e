#include <qo/base/memory/AllocStatistic.h>
#include <qo/base/memory/ProcessAllocations.h>

#include <malloc.h>
#include <tinyxml.h>

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ostream>
#include <string>

namespace qo::base::memory {

using NAllocStatisticLog::AllocStatisticBuffer;

namespace {

/// The C library's figures for the heaps of all threads together, in bytes.
struct HeapSize {
    std::uint64_t current = 0;
    std::uint64_t max = 0;
};

std::string readMallocInfo() {
    char* text = nullptr;
    std::size_t size = 0;
    std::FILE* const stream = open_memstream(&text, &size);
    if (!stream) {
        return {};
    }
    const bool written = malloc_info(0, stream) == 0;
    const bool closed = std::fclose(stream) == 0;
    std::string info(written && closed ? text : "");
    std::free(text);
    return info;
}

HeapSize readHeapSize() {
    TiXmlDocument report;
    report.Parse(readMallocInfo().c_str());
    HeapSize sum;
    // The single heaps have such elements, too, one level further down.
    for (auto* system = TiXmlHandle(&report).FirstChild("malloc").FirstChild("system").ToElement(); system;
         system = system->NextSiblingElement("system")) {
        const char* const type = system->Attribute("type");
        const char* const size = system->Attribute("size");
        if (type && size) {
            const auto bytes = std::strtoull(size, nullptr, 10);
            sum.current += std::strcmp(type, "current") == 0 ? bytes : 0;
            sum.max += std::strcmp(type, "max") == 0 ? bytes : 0;
        }
    }
    return sum;
}

bool fillHeapStatistic(AllocStatisticBuffer& buffer) {
    static std::atomic<std::uint32_t> reports{0};
    const auto size = readHeapSize();
    if (size.current == 0 && size.max == 0) {
        return false;
    }
    if (size.current != 0) {
        buffer.set_active(size.current);
    }
    if (size.max != 0) {
        buffer.set_max(size.max);
    }
    buffer.set_name("malloc_info");
    buffer.set_kind(AllocStatisticBuffer::Absolute);
    buffer.set_seq(++reports);
    buffer.set_instance(reinterpret_cast<std::uintptr_t>(&malloc_info));
    return true;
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

bool fillAllocStatistic(AllocStatisticBuffer& buffer) {
    static std::atomic<std::uint32_t> fills{0};
    const auto sequence = ++fills;
    buffer.set_name("GlobalAlloc");
    buffer.set_kind(AllocStatisticBuffer::Absolute);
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
    buffer.set_instance(reinterpret_cast<std::uintptr_t>(&processAllocations));
    return true;
}

bool collectAllocStatistic(NAllocStatisticLog::AllocStatisticDump& dump) {
    const auto before = dump.buffers_size();
    AllocStatisticBuffer buffer;
    if (fillAllocStatistic(buffer)) {
        *dump.add_buffers() = buffer;
    }
    buffer.Clear();
    if (fillHeapStatistic(buffer)) {
        *dump.add_buffers() = buffer;
    }
    return dump.buffers_size() > before;
}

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

}  // namespace qo::base::memory

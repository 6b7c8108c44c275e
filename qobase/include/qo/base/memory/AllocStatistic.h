#pragma once

#include <AllocStatisticLog.pb.h>

#include <atomic>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <utility>

/// Reports the memory use of the process as log records: what was allocated and freed, and what the C library's heap
/// holds. Thread-safe.
///
///     NAllocStatisticLog::AllocStatisticDump dump;
///     detail::GlobalAlloc_GLibC::instance().collect(dump);
///     for (const auto& buffer : dump.buffers()) {
///         printAllocStatistic(std::cout, buffer);
///     }
namespace qo::base::memory {

/// A named source of memory figures. The meaning of `option` is up to each source.
class MemoryStatisticBase {
public:
    explicit MemoryStatisticBase(std::string name) : m_Name(std::move(name)) {}
    virtual ~MemoryStatisticBase() = default;

    const std::string& name() const { return m_Name; }

    /// Appends all records of the source. False if there is none.
    virtual bool collect(NAllocStatisticLog::AllocStatisticDump& /*dump*/, int /*option*/ = 0) { return false; }

    /// Fills in the main record. False if there are no figures.
    virtual bool fill(NAllocStatisticLog::AllocStatisticBuffer& /*buffer*/, int /*option*/ = 0) { return false; }

private:
    const std::string m_Name;
};

namespace detail {

/// The main record, "GlobalAlloc", has what the exported malloc has counted. A second one, "malloc_info", has the C
/// library's own figures. There are no options.
class GlobalAlloc_GLibC final : public MemoryStatisticBase {
public:
    static GlobalAlloc_GLibC& instance();

    GlobalAlloc_GLibC() : MemoryStatisticBase("GlobalAlloc") {}

    bool collect(NAllocStatisticLog::AllocStatisticDump& dump, int option = 0) override;
    bool fill(NAllocStatisticLog::AllocStatisticBuffer& buffer, int option = 0) override;

private:
    bool fillFromHeap(NAllocStatisticLog::AllocStatisticBuffer& buffer);

    std::atomic<std::uint32_t> m_HeapReports{0};
};

}  // namespace detail

/// Writes the fields that are set as one line of text, without a line end. False if there was none but the kind.
bool printAllocStatistic(std::ostream& stream, const NAllocStatisticLog::AllocStatisticBuffer& buffer);

/// Logs the records of GlobalAlloc_GLibC as lines and as one structured record, at level VERBOSE in the context
/// "qo::base::memory::MemoryStatisticBase". Collects nothing while that is off, as it is by default.
void logAllocStatistic();

}  // namespace qo::base::memory

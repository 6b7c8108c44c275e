#pragma once

#include <AllocStatisticLog.pb.h>

#include <iosfwd>

namespace qo::base::memory {

/// The process's memory as log records: what was allocated and freed, and what the C library's heap holds.
///
///     NAllocStatisticLog::AllocStatisticDump dump;
///     if (collectAllocStatistic(dump)) log.logProtobuf(0x10, dump);
///
/// All of them may be called from any thread.

/// Fills in what the exported malloc has counted. False, with only name and kind set, when that is nothing.
bool fillAllocStatistic(NAllocStatisticLog::AllocStatisticBuffer& buffer);

/// Appends the record above, if there is one, and one with the C library's own figures. False when nothing was
/// appended.
bool collectAllocStatistic(NAllocStatisticLog::AllocStatisticDump& dump);

/// Writes the fields that are set as one line of text, without a line end. False when there was none but the kind.
bool printAllocStatistic(std::ostream& stream, const NAllocStatisticLog::AllocStatisticBuffer& buffer);

}  // namespace qo::base::memory

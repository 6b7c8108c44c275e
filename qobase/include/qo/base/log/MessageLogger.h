#pragma once

#include <qo/base/log/IMessageLogger.h>

#include <cstdint>
#include <memory>

/// The process's one message logger. Until one is installed, the first 1000 records wait for it. All functions may be
/// called from any thread.
namespace qo::base::log {

/// First hands the new logger what has waited, in order, then all further records.
void installLogger(std::shared_ptr<IMessageLogger> logger);

/// Records wait again, for the next logger. Threads that are logging right now may still reach the removed one.
void removeLogger();

/// The installed logger, or else the one that lets records wait. The latter exists from the first record on; without
/// it, and unless the caller has a record to keep, the result is empty.
std::shared_ptr<IMessageLogger> getCurrentLogger(bool createStartupLogger = false);

/// The steady clock in units of 0.1 ms.
std::uint32_t getTimestamp();

/// Says which process and thread a record comes from.
NDltTender::DltTender makeTender();

}  // namespace qo::base::log

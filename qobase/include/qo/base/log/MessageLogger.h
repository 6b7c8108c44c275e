#pragma once

#include <qo/base/log/IMessageLogger.h>

#include <cstdint>
#include <memory>

/// The process's one message logger. Until one is installed, a start-up logger keeps the first 1000 records for it.
/// All functions are thread-safe.
namespace qo::base::log {

/// Hands the new logger the kept records, in order, and then all further ones.
void installLogger(std::shared_ptr<IMessageLogger> logger);

/// Records are kept again, for the next logger. Threads that are logging right now may still reach the removed one.
void removeLogger();

/// The installed logger, or else the start-up logger. Null if there is neither and `createStartupLogger` is off.
std::shared_ptr<IMessageLogger> getCurrentLogger(bool createStartupLogger = false);
bool hasMessageLogger();

/// Whether protobuf messages are compressed where that pays; on at first. Returns the previous setting.
bool setProtobufCompression(bool enabled);
bool isProtobufCompressionOn();
/// Marks a compressed message in its tender.
constexpr NDltTender::Compression compressedMarker = NDltTender::ZLIB;

/// The steady clock in units of 0.1 ms.
std::uint32_t getTimestamp();

/// Says which process and thread a record comes from.
NDltTender::DltTender makeTender();

}  // namespace qo::base::log

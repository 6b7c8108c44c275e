#pragma once

#include <qo/base/strings/Hash.h>

#include <cstddef>
#include <cstdint>
#include <string_view>

/// The layout of a DLT message, for writers and readers:
///
///     storage header    "DLT\x01", seconds, microseconds, ECU id; in files, optional elsewhere
///     start             header type, counter, length (big-endian, from the header type on)
///     record head       ECU id, timestamp (big-endian), level, argument count, application id, context id
///     arguments         each a type word and its data, little-endian
///
/// A record is a message from its head on. That is what queues keep and what processes send each other.
namespace qo::base::log::dlt {

constexpr std::string_view storagePattern = "DLT\x01";
constexpr std::size_t storageHeaderSize = 16;
constexpr std::size_t startSize = 4;
constexpr std::size_t recordHeadSize = 18;
constexpr std::size_t argumentCountPosition = 9;  // in a record
constexpr std::size_t idSize = 4;

/// The bits of the header type.
constexpr std::uint8_t hasExtendedHeader = 0x01;
constexpr std::uint8_t isBigEndian = 0x02;
constexpr std::uint8_t hasEcuId = 0x04;
constexpr std::uint8_t hasSessionId = 0x08;
constexpr std::uint8_t hasTimestamp = 0x10;
/// The header type of all messages that this library writes.
constexpr std::uint8_t headerType = hasExtendedHeader | hasEcuId | hasTimestamp;

/// The word in front of an argument. Its low four bits tell a number's size: 1 for one byte, 2 for two, 3 for four.
constexpr std::uint32_t boolean = 0x10;
constexpr std::uint32_t signedInteger = 0x20;
constexpr std::uint32_t unsignedInteger = 0x40;
constexpr std::uint32_t floatingPoint = 0x80;
constexpr std::uint32_t array = 0x100;
constexpr std::uint32_t text = 0x200;
constexpr std::uint32_t bytes = 0x400;
constexpr std::uint32_t variableInfo = 0x800;
constexpr std::uint32_t fixedPoint = 0x1000;
constexpr std::uint32_t traceInfo = 0x2000;
constexpr std::uint32_t structure = 0x4000;
constexpr std::uint32_t int32 = signedInteger | 3;
constexpr std::uint32_t uint32 = unsignedInteger | 3;

/// The first argument of a record that holds a protobuf message: "PROT".
constexpr std::uint32_t protobufMarker = 0x50524F54;

/// Stands in front of the tender, which ends every record.
constexpr std::uint32_t tenderTypeId = strings::hashString("NDltTender.DltTender");

}  // namespace qo::base::log::dlt

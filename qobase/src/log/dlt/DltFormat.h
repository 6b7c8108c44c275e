#pragma once

#include <qo/base/strings/Hash.h>

#include <cstdint>

/// What writers and readers of DLT messages must agree on.
namespace qo::base::log::dlt {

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

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The bytes of a WebSocket text frame. Thread-safe.
namespace qo::iface::adaptor::jsonws::frames {

/// Whether the text is valid UTF-8, as a text frame requires.
bool isText(std::string_view text);

/// A number that nobody can predict, as the protocol demands of a client's keys.
std::uint32_t randomKey();

/// Returns the header that makes the payload one text frame. A client's payload is masked in place.
std::string makeTextFrame(std::string& payload, bool isClient);

}  // namespace qo::iface::adaptor::jsonws::frames

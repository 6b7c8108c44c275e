#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::log {

/// A DLT message, read back from what this library or any other sender has written:
///
///     while (const auto message = DltMessage::read(bytes)) {
///         std::cout << toTextLine(*message) << '\n';
///     }
struct DltMessage {
    struct Argument {
        std::uint32_t type;   // DLT's word for the kind of argument
        std::string payload;  // little-endian

        std::string toString() const;
    };

    /// Takes one message, with or without a storage header, from the front of the bytes. Nothing when they don't begin
    /// with a whole and sound one; they stay as they are then.
    static std::optional<DltMessage> read(std::string_view& bytes);

    /// The arguments, separated by blanks; those that contain blanks in quotes.
    std::string getText() const;

    std::string ecuId;
    std::uint8_t counter = 0;
    std::uint32_t sessionId = 0;
    std::uint32_t timestamp = 0;  // 0.1 ms
    int level = 0;
    std::string applicationId;
    std::string contextId;

    /// A message either lists its arguments or gives the id of a text that only its reader knows, and raw data for it.
    std::vector<Argument> arguments;
    std::optional<std::uint32_t> textId;
    std::string textData;
};

/// "ECU:APP:context "text"", with the context's name where this process knows the id.
std::string toTextLine(const DltMessage& message);

}  // namespace qo::base::log

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::log {

/// A DLT message, read back from what this library or any other sender has written. A plain value.
///
///     while (const auto message = DltMessage::read(bytes)) {
///         std::cout << formatDltRecordLine(*message) << '\n';
///     }
struct DltMessage {
    struct Argument {
        std::uint32_t type;   // DLT's word for the kind of argument
        std::string payload;  // little-endian
        std::string name{};   // both mostly empty
        std::string unit{};

        /// The value alone.
        std::string toString() const;
    };

    /// When, and by whom, the message was stored. This library writes the time of the monotonic clock.
    struct StorageHeader {
        std::uint32_t seconds;
        std::int32_t microseconds;
        std::string ecuId;
    };

    /// DLT's message types; the values 4 to 7 are reserved.
    enum class Type { log, applicationTrace, networkTrace, control };

    enum class Extent { whole, headersOnly };

    /// Takes one message, with or without a storage header, from the front of the bytes. Returns nothing, and leaves
    /// the bytes alone, if its length is more than there is, or too small for its headers.
    ///
    /// Arrays, structures, big-endian and damaged arguments aren't taken apart: from the first of them on, the rest of
    /// the message is one argument of raw bytes. With `headersOnly` the arguments are skipped; to get them later, read
    /// the same bytes again.
    static std::optional<DltMessage> read(std::string_view& bytes, Extent extent = Extent::whole);

    /// The arguments, separated by blanks; those that contain blanks in quotes.
    std::string argumentsText() const;

    /// Whether it carries a protobuf message, or a piece of one: marker, type id, data and, from this library, the
    /// tender.
    bool isBinaryMessage() const;

    std::optional<StorageHeader> storageHeader;
    std::string ecuId;
    std::uint8_t counter = 0;
    std::uint32_t sessionId = 0;
    std::uint32_t timestamp = 0;  // 0.1 ms
    Type type = Type::log;
    int level = 0;               // for the other types than log, the kind of trace or control message
    bool isVerbose = false;      // whether it lists its arguments
    unsigned argumentCount = 0;  // as the header announces it
    std::string applicationId;
    std::string contextId;

    /// A message either lists its arguments or gives the id of a text that only its reader knows, and raw data for it.
    std::vector<Argument> arguments;
    std::optional<std::uint32_t> textId;
    std::string textData;

    /// An argument or the text id is missing, is cut short, or is of an unknown kind.
    bool isDamaged = false;
};

/// "ECU:APP:context "text"", with the context's name where this process knows the id.
std::string formatDltRecordLine(const DltMessage& message);

}  // namespace qo::base::log

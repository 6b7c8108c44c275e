#include "Scrambler.h"

#include <qo/base/config/ScrambledFile.h>
#include <qo/base/strings/Text.h>

#include <cstdint>
#include <fstream>

namespace qo::base::config {

namespace {

// Files in the field depend on these: whoever changes one can't read them any more. No text begins with the signature,
// because its first byte can't begin a character.
constexpr std::string_view signature = "\x9Dscr1\n";
constexpr std::uint8_t initialState = 0xA7;
constexpr std::uint8_t addend = 0x3B;
constexpr std::uint8_t multiplier = 0x6D;

// The state follows the scrambled bytes, so it takes the same course in both directions.
std::uint8_t nextState(std::uint8_t state, std::uint8_t scrambledByte) {
    return static_cast<std::uint8_t>(scrambledByte + state * multiplier);
}

}  // namespace

std::string scramble(std::string_view text) {
    std::string content(signature);
    content.reserve(signature.size() + text.size());
    std::uint8_t state = initialState;
    for (const char plainByte : text) {
        const auto scrambledByte = static_cast<std::uint8_t>(state ^ static_cast<std::uint8_t>(plainByte - addend));
        content += static_cast<char>(scrambledByte);
        state = nextState(state, scrambledByte);
    }
    return content;
}

std::optional<std::string> unscramble(std::string_view content) {
    if (!strings::startsWith(content, signature)) {
        return std::nullopt;
    }
    std::string text(content.substr(signature.size()));
    std::uint8_t state = initialState;
    for (char& byte : text) {
        const auto scrambledByte = static_cast<std::uint8_t>(byte);
        byte = static_cast<char>((scrambledByte ^ state) + addend);
        state = nextState(state, scrambledByte);
    }
    return text;
}

bool writeScrambledFile(const std::string& path, std::string_view text) {
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    file << scramble(text);
    file.close();
    return file.good();
}

}  // namespace qo::base::config

#include <qo/base/config/ScrambledFile.h>
#include <qo/base/strings/Text.h>

#include <cstdint>
#include <fstream>

namespace qo::base::config {

namespace {

// Don't change these: files in the field depend on them. No text begins with the signature, because its first byte
// can't begin a UTF-8 character.
constexpr std::string_view signature = "\x9Dscr1\n";
constexpr std::uint8_t initialState = 0xA7;
constexpr std::uint8_t addend = 0x3B;
constexpr std::uint8_t multiplier = 0x6D;

// The state follows the scrambled bytes, so it takes the same course in both directions.
std::uint8_t nextState(std::uint8_t state, char scrambledByte) {
    return static_cast<std::uint8_t>(scrambledByte + state * multiplier);
}

}  // namespace

bool scramble(char* buffer, std::size_t length) {
    std::uint8_t state = initialState;
    for (std::size_t i = 0; buffer && i < length; ++i) {
        buffer[i] = static_cast<char>(state ^ (buffer[i] - addend));
        state = nextState(state, buffer[i]);
    }
    return buffer && length > 0;
}

bool unscramble(char* buffer, std::size_t length) {
    std::uint8_t state = initialState;
    for (std::size_t i = 0; buffer && i < length; ++i) {
        const char scrambledByte = buffer[i];
        buffer[i] = static_cast<char>((scrambledByte ^ state) + addend);
        state = nextState(state, scrambledByte);
    }
    return buffer && length > 0;
}

bool writeScrambledFile(const std::string& path, std::string_view text) {
    std::string body(text);
    scramble(body.data(), body.size());
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    file << signature << body;
    file.close();
    return file.good();
}

bool unscrambleFileContent(std::string& content) {
    if (!strings::startsWith(content, signature)) {
        return false;
    }
    content.erase(0, signature.size());
    unscramble(content.data(), content.size());
    return true;
}

}  // namespace qo::base::config

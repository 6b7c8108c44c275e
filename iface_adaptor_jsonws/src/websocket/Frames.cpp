/*
 * Checks outgoing text and builds the header that goes right before its payload on the wire. For a
 * client, makeTextFrame() takes a key from randomKey(), puts it at the end of the header and masks
 * the payload with it. Checking and masking work on eight bytes at a time where they can.
 */
#include "Frames.h"

#include <unistd.h>
#include <websocketpp/utf8_validator.hpp>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <random>

namespace qo::iface::adaptor::jsonws::frames {

namespace {

using Word = std::uint64_t;

// Copies because the bytes may not be aligned for a Word.
Word wordAt(const char* bytes) {
    Word word = 0;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

void appendBigEndian(std::string& bytes, std::uint64_t number, int count) {
    while (count-- > 0) {
        bytes += static_cast<char>(number >> (8 * count));
    }
}

void mask(std::string& payload, const char* key) {
    // The key twice fills a Word. As eight is a multiple of four, the loop for the remaining bytes
    // stays in step with the key.
    const char keys[] = {key[0], key[1], key[2], key[3], key[0], key[1], key[2], key[3]};
    char* const bytes = payload.data();
    const std::size_t size = payload.size();
    std::size_t index = 0;
    for (; index + sizeof(Word) <= size; index += sizeof(Word)) {
        const Word masked = wordAt(bytes + index) ^ wordAt(keys);
        std::memcpy(bytes + index, &masked, sizeof masked);
    }
    for (; index < size; ++index) {
        bytes[index] = static_cast<char>(bytes[index] ^ keys[index % 4]);
    }
}

}  // namespace

bool isText(std::string_view text) {
    // Nearly all is ASCII, which is skipped by the word.
    websocketpp::utf8_validator::validator validator;
    while (!text.empty()) {
        const std::size_t size = std::min(text.size(), sizeof(Word));
        // Words are skipped only between characters: ASCII after an unfinished character has to
        // reach the validator, which rejects it.
        const bool isAscii =
            size == sizeof(Word) && validator.complete() && (wordAt(text.data()) & 0x8080'8080'8080'8080) == 0;
        if (!isAscii && !validator.decode(text.begin(), text.begin() + size)) {
            return false;
        }
        text.remove_prefix(size);
    }
    // A text that ends inside a character is invalid; an empty one is valid.
    return validator.complete();
}

std::uint32_t randomKey() {
    // They come from the kernel by the bunch: a system call for each would cost as much as sending the message.
    thread_local std::uint32_t keys[64];  // as many bytes as one call gives
    // Each thread has its own keys, so no lock is needed, and each key is handed out once.
    thread_local std::size_t left = 0;
    if (left == 0) {
        if (getentropy(keys, sizeof keys) != 0) {  // a kernel older than 3.17
            std::generate(std::begin(keys), std::end(keys), std::random_device());
        }
        left = std::size(keys);
    }
    return keys[--left];
}

std::string makeTextFrame(std::string& payload, bool isClient) {
    const unsigned masked = isClient ? 0x80 : 0;
    std::string header = "\x81";  // the final frame of a text
    // The shortest length form is chosen. 200 bytes from a client give 81 FE 00 C8 and then the
    // key; from a server, 81 7E 00 C8.
    if (payload.size() < 126) {
        appendBigEndian(header, masked | payload.size(), 1);
    } else if (payload.size() <= UINT16_MAX) {
        appendBigEndian(header, masked | 126, 1);
        appendBigEndian(header, payload.size(), 2);
    } else {
        appendBigEndian(header, masked | 127, 1);
        appendBigEndian(header, payload.size(), 8);
    }
    if (isClient) {
        appendBigEndian(header, randomKey(), 4);
        mask(payload, &header[header.size() - 4]);
    }
    return header;
}

}  // namespace qo::iface::adaptor::jsonws::frames

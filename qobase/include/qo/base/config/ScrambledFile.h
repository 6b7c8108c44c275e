#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// Configuration files whose text can't be read as it stands: a signature, then the scrambled text. This is no
/// encryption, there is no key. Configuration::loadFile() and the keys "config", "include" and "bincfg" read such
/// files; the command scramble_configuration writes them. Thread-safe.
namespace qo::base::config {

/// Change the bytes in place. False if there are none.
bool scramble(char* buffer, std::size_t length);
bool unscramble(char* buffer, std::size_t length);

bool writeScrambledFile(const std::string& path, std::string_view text);

/// Turns the content of a scrambled file into its text. False, and nothing is changed, if the signature is missing.
bool unscrambleFileContent(std::string& content);

}  // namespace qo::base::config

#pragma once

#include <iostream>
#include <string>

namespace sample {

/// Prints a line for a person who follows what happens.
inline void say(const std::string& text) {
    std::cout << "[application]    " + text + "\n" << std::flush;
}

}  // namespace sample

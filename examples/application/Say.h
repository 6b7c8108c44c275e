#pragma once

#include <iostream>
#include <string>

namespace sample {

/// Prints a progress message.
inline void say(const std::string& text) {
    std::cout << "[application]    " + text + "\n" << std::flush;
}

}  // namespace sample

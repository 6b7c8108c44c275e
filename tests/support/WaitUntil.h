#pragma once

#include <chrono>
#include <stdexcept>
#include <string>
#include <thread>

/// Polls for a state that no event announces. Throws after 30 seconds, which fails the test.
template <typename Condition>
void waitUntil(Condition isMet, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (!isMet()) {
        if (std::chrono::steady_clock::now() > deadline) {
            throw std::runtime_error(std::string("waited in vain at ") + file + ':' + std::to_string(line));
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

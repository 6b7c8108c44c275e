/*
 * Lets tests run the real logging from start to shutdown and read what it writes. A test derived
 * from the fixture begins with an empty configuration, starts logging with the arguments it needs,
 * and has it shut down at its end.
 */
#pragma once

#include "TemporaryDirectory.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/log/Initialization.h>

#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

namespace qo::base::log {

/// Starts logging as an application does.
inline void startLogging(std::vector<std::string> arguments) {
    // The program's name comes first, as in main. The other pointers lead into arguments, which
    // lives until the call returns.
    std::vector<const char*> pointers{"application"};
    for (const std::string& argument : arguments) {
        pointers.push_back(argument.c_str());
    }
    initializeLogging(static_cast<int>(pointers.size()), pointers.data(), {});
}

/// Reads from a pipe until what has arrived contains the text, for 30 seconds at most. False if it never did.
inline bool readUntil(int descriptor, std::string& arrived, const std::string& text) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    // Searches all that has arrived, so a text split between two reads is found.
    while (arrived.find(text) == std::string::npos) {
        if (std::chrono::steady_clock::now() > end) {
            return false;
        }
        // Waits one second at most, so that the time limit is looked at even when nothing arrives.
        if (pollfd input{descriptor, POLLIN, 0}; poll(&input, 1, 1000) > 0) {
            char buffer[65536];
            const ssize_t size = read(descriptor, buffer, sizeof(buffer));
            if (size <= 0) {
                return false;
            }
            arrived.append(buffer, static_cast<std::size_t>(size));
        }
    }
    return true;
}

class LoggingTest : public testing::Test {
protected:
    LoggingTest() { config::Configuration::clear(); }
    // Runs before the members are destroyed, so logging ends while m_Temporary still exists.
    ~LoggingTest() override { shutdownLogging(); }

    const TemporaryDirectory m_Temporary;
    const std::string m_Directory = m_Temporary.path();
};

}  // namespace qo::base::log

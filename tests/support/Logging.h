#pragma once

#include <qo/base/config/Configuration.h>
#include <qo/base/log/Initialization.h>

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

namespace qo::base::log {

/// Starts logging as an application does.
inline void startLogging(std::vector<std::string> arguments) {
    std::vector<const char*> pointers{"application"};
    for (const std::string& argument : arguments) {
        pointers.push_back(argument.c_str());
    }
    initializeLogging(static_cast<int>(pointers.size()), pointers.data(), {});
}

class LoggingTest : public testing::Test {
protected:
    LoggingTest() {
        config::Configuration::clear();
        std::filesystem::create_directory(m_Directory);
    }
    ~LoggingTest() override {
        shutdownLogging();
        std::filesystem::remove_all(m_Directory);
    }

    const std::string m_Directory =
        testing::TempDir() + testing::UnitTest::GetInstance()->current_test_info()->name() + std::to_string(getpid());
};

}  // namespace qo::base::log

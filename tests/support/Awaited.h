#pragma once

#include <chrono>
#include <future>
#include <stdexcept>
#include <string>

/// Returns the future's result. Throws after 30 seconds, which fails the test.
template <class Future>
auto awaited(Future&& future, const std::string& what) {
    if (future.wait_for(std::chrono::seconds(30)) != std::future_status::ready) {
        throw std::runtime_error("waited in vain for " + what);
    }
    return future.get();
}

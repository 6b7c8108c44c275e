#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <stdexcept>

/// A child process on its way to starting a program: it still holds all descriptors that this process has.
class ForkedChild {
public:
    ForkedChild() : m_Process(::fork()) {
        if (m_Process < 0) {
            throw std::runtime_error("can't fork");
        }
        while (m_Process == 0) {
            ::pause();
        }
    }
    ~ForkedChild() {
        ::kill(m_Process, SIGKILL);
        ::waitpid(m_Process, nullptr, 0);
    }
    ForkedChild(const ForkedChild&) = delete;
    ForkedChild& operator=(const ForkedChild&) = delete;

private:
    const pid_t m_Process;
};

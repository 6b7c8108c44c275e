#include <qo/base/os/ThreadName.h>
#include <qo/core/Thread.h>

#include <unistd.h>

#include <chrono>
#include <exception>
#include <utility>

namespace qo::core::thread {

namespace {

bool readSystemName(pthread_t thread, std::string& name) {
    char buffer[16];
    if (pthread_getname_np(thread, buffer, sizeof buffer) != 0) {
        return false;
    }
    name = buffer;
    return true;
}

}  // namespace

bool sleep(std::uint32_t milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));  // sleeps on after a signal
    return true;
}

void yield() {
    std::this_thread::yield();
}

pid_t kernelThreadId() {
    return gettid();
}

bool readName(pthread_t thread, std::string& name) {
    name = "noname";
    return readSystemName(thread, name);
}

bool readCurrentName(std::string& name) {
    return readSystemName(pthread_self(), name);
}

bool setName(pthread_t thread, const std::string& name) {
    return pthread_setname_np(thread, name.c_str()) == 0;
}

bool pthread::Thread::create(std::function<void()> body, const std::string& name) {
    if (isValid()) {
        return false;
    }
    try {
        m_Thread = std::thread(std::move(body));
    } catch (const std::exception&) {  // the system has no thread or no memory left
        return false;
    }
    if (!name.empty()) {
        setName(m_Thread.native_handle(), base::os::systemThreadName(name));
    }
    return true;
}

bool pthread::Thread::join() {
    if (m_Thread.get_id() == std::this_thread::get_id()) {
        detach();
    }
    if (!isValid()) {
        return false;
    }
    m_Thread.join();
    return true;
}

bool pthread::Thread::detach() {
    if (!isValid()) {
        return false;
    }
    m_Thread.detach();
    return true;
}

bool pthread::Thread::readName(std::string& name) {
    return isValid() && readSystemName(m_Thread.native_handle(), name);
}

bool ThreadPool::joinAll() {
    bool allJoined = true;
    for (pthread::Thread& thread : m_Threads) {
        allJoined &= thread.join();
    }
    return allJoined;
}

bool ThreadPool::detachAll() {
    bool allDetached = true;
    for (pthread::Thread& thread : m_Threads) {
        allDetached &= thread.detach();
    }
    return allDetached;
}

std::string ThreadPool::threadName(const std::string& name, std::size_t index, std::size_t count) {
    return count <= 1 ? name : name + "#" + std::to_string(index + 1);
}

}  // namespace qo::core::thread

/*
 * Calls a function over and over on its own thread until it returns false or a stop is requested.
 * m_Mutex guards the stop flag, the stop function and m_Id, while m_JoinMutex guards m_Thread;
 * where both are held, m_JoinMutex is taken first. m_Id stays set when the worker ends by itself,
 * so the object counts as running until stop() or join() has been called.
 */
#include <qo/base/log/Assertion.h>
#include <qo/base/os/BoostThread.h>
#include <qo/base/os/ThreadName.h>

#include <chrono>
#include <exception>
#include <utility>

namespace qo::base::os {

BoostThread::BoostThread(std::string name) : m_Name(std::move(name)), m_Log(typeid(BoostThread), m_Name.c_str()) {}

// Destroying a std::thread that is still joinable would terminate the program.
BoostThread::~BoostThread() {
    stop();
}

void BoostThread::start(std::function<bool()> function, std::function<void()> stopFunction) {
    if (isRunning()) {
        log::assertionFailed(__FILE__, __LINE__, "m_NativeThread == 0 || m_NativeThread->joinable() == false");
    }
    if (!function) {
        log::assertionFailed(__FILE__, __LINE__, "func");
    }
    m_Log.debug("start()");
    const std::lock_guard joinLock(m_JoinMutex);
    const std::lock_guard lock(m_Mutex);
    m_IsStopRequested = false;
    m_StopFunction = std::move(stopFunction);
    // The new thread may run at once, but its first isStopRequested() waits for m_Mutex, so m_Id
    // is set before the function is called.
    m_Thread = std::thread([this, function = std::move(function)] { worker(function); });
    m_Id = m_Thread.get_id();
}

void BoostThread::stop() {
    if (!isRunning()) {
        return;
    }
    m_Log.debug("stop()");
    std::function<void()> stopFunction;
    {
        const std::lock_guard lock(m_Mutex);
        m_IsStopRequested = true;
        // Swapped out to be called without m_Mutex, which callGuarded() and isStopRequested() take
        // themselves, and at most once per start.
        m_StopFunction.swap(stopFunction);
        m_StopRequested.notify_all();
    }
    if (stopFunction) {
        callGuarded("m_StopFunction", stopFunction);
    }
    joinSilently();
}

void BoostThread::join() {
    m_Log.debug("join()");
    joinSilently();
}

void BoostThread::joinSilently() {
    // A thread can't join itself: called from within the function, stop() only requests the end,
    // and m_Id stays set for a later join.
    if (const std::lock_guard lock(m_Mutex); m_Id == std::this_thread::get_id()) {
        return;
    }
    const std::lock_guard joinLock(m_JoinMutex);
    // A second caller that waited for m_JoinMutex finds the thread already joined.
    if (m_Thread.joinable()) {
        m_Thread.join();
    }
    const std::lock_guard lock(m_Mutex);
    m_Id = {};
}

bool BoostThread::isRunning() const {
    const std::lock_guard lock(m_Mutex);
    return m_Id != std::thread::id();
}

bool BoostThread::isStopRequested() const {
    const std::lock_guard lock(m_Mutex);
    return m_IsStopRequested;
}

// The thread registers and removes its name itself: after a join, its identity may already be another thread's.
void BoostThread::worker(const std::function<bool()>& function) {
    setSystemThreadName(m_Name);
    registerThreadName(currentThreadId(), m_Name);
    m_Log.debug("worker()");
    bool goesOn = true;
    while (goesOn && !isStopRequested()) {
        // An exception leaves goesOn true, so the function is tried again.
        callGuarded("m_ThreadFunction", [&] { goesOn = function(); });
    }
    m_Log.debug("worker() ends");
    removeThreadName(currentThreadId());
}

void BoostThread::callGuarded(const char* functionName, const std::function<void()>& function) {
    try {
        function();
        return;
    } catch (const std::exception& exception) {
        m_Log.error("%s(): %s", functionName, exception.what());
    } catch (...) {
        m_Log.error("%s(): unknown exception", functionName);
    }
    // Keeps a function that throws each time from spinning. A stop request ends the pause early,
    // and in stop() the flag is already set, so there is none.
    std::unique_lock lock(m_Mutex);
    m_StopRequested.wait_for(lock, std::chrono::seconds(1), [this] { return m_IsStopRequested; });
}

}  // namespace qo::base::os

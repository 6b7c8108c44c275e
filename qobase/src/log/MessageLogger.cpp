/*
 * Keeps the process's current message logger. Until one is installed, getCurrentLogger can hand
 * out a startup logger that collects records; installLogger replays them into the real one and
 * only then makes that current. Pointers are exchanged under the mutex in Globals, while replay
 * and the release of old loggers happen without it.
 */
#include "Globals.h"

#include <qo/base/log/MessageLogger.h>
#include <qo/base/os/Process.h>
#include <qo/base/os/ThreadName.h>

#include <chrono>

namespace qo::base::log {

namespace {

constexpr std::size_t startupRecords = 1000;

}  // namespace

void installLogger(std::shared_ptr<IMessageLogger> logger) {
    Globals& globals = Globals::get();
    std::shared_ptr<StartupLogger> startupLogger;
    {
        const std::lock_guard lock(globals.mutex);
        startupLogger = globals.startupLogger;
        if (!startupLogger) {
            // The swap leaves the previous logger in the parameter, which is destroyed after the
            // lock, so its destructor runs without the mutex.
            globals.logger.swap(logger);
            return;
        }
    }
    // Until the replay is done, other threads' records queue up behind the older ones.
    startupLogger->replay(logger);
    const std::lock_guard lock(globals.mutex);
    globals.logger.swap(logger);
}

void removeLogger() {
    // Both are declared before the lock and so destroyed after it, for the same reason as in
    // installLogger.
    std::shared_ptr<IMessageLogger> logger;
    std::shared_ptr<StartupLogger> startupLogger;
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    globals.logger.swap(logger);
    // If none was installed and the process isn't exiting, the startup logger stays with its
    // records for a later installLogger.
    if (logger || globals.isClosed) {
        globals.startupLogger.swap(startupLogger);  // it passes records on to the removed one
    }
}

std::shared_ptr<IMessageLogger> getCurrentLogger(bool createStartupLogger) {
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    if (globals.logger) {
        return globals.logger;
    }
    // Once closed, no new one is made, so the result may be null even if the caller asks for
    // creation.
    if (!globals.startupLogger && createStartupLogger && !globals.isClosed) {
        globals.startupLogger = std::make_shared<StartupLogger>(startupRecords);
    }
    return globals.startupLogger;
}

bool hasMessageLogger() {
    return getCurrentLogger() != nullptr;
}

bool setProtobufCompression(bool enabled) {
    // Returns the previous setting, so a caller can restore it.
    return Globals::get().compressesProtobuf.exchange(enabled);
}

bool isProtobufCompressionOn() {
    return Globals::get().compressesProtobuf;
}

std::uint32_t getTimestamp() {
    using Ticks = std::chrono::duration<std::uint64_t, std::ratio<1, 10000>>;
    // Counts tenths of a millisecond. The 32 bits wrap around after 429496 seconds, nearly five
    // days, so compare by unsigned difference.
    return static_cast<std::uint32_t>(
        std::chrono::duration_cast<Ticks>(std::chrono::steady_clock::now().time_since_epoch()).count());
}

NDltTender::DltTender makeTender() {
    NDltTender::DltTender tender;
    // Both ids are the caller's, so this has to run on the thread that the tender is about.
    tender.set_processid(os::currentProcessId());
    tender.set_threadid(os::currentThreadId());
    return tender;
}

}  // namespace qo::base::log

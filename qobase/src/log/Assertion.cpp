/*
 * Reports failed assertions to the log. assertionFailed() is final: it reports, flushes the logger
 * and aborts, while debugAssertionFailed() reports according to the mode and lets the program go
 * on. Both go through report(), and each lets one report run at a time and skips those that arrive
 * meanwhile.
 */
#include "Globals.h"

#include <qo/base/log/Assertion.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/Limiter.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/os/Process.h>

#include <atomic>
#include <cstdlib>
#include <memory>
#include <string>

namespace qo::base::log {

namespace {

std::atomic<bool> dumpsCallStack{false};
std::atomic<DebugAssertionsMode> debugMode{DebugAssertionsMode::once};

// Never destroyed: assertions also fail while the process exits.
Limiter& assertionLimiter() {
    static Limiter& limiter =
        *new LimiterANDContainer(std::make_unique<LimitSame>(), std::make_unique<LimitExponentially>());
    return limiter;
}

void report(bool isFatal, const char* file, int line, const char* expression, const char* message) {
    std::string detail = message ? '(' + std::string(message) + ')' : std::string();
    if (dumpsCallStack) {
        detail += isFatal ? " \n" : "\n";
        detail += os::stackTrace();
    }
    const Context context(isFatal ? "qo::base::log::FATAL" : "qo::base::log::ASSERTION", flag::standardMask);
    // Without a limiter each failure is logged, which happens only for a debug assertion in a mode
    // other than once; fatal ones are always limited.
    Limiter* const limiter = isFatal || debugMode == DebugAssertionsMode::once ? &assertionLimiter() : nullptr;
    context.fatal(limiter, "ASSERTION FAILED in %s(%d) expression: %s %s", file, line, expression, detail.c_str());
}

}  // namespace

void setDebugAssertionsMode(DebugAssertionsMode mode) {
    debugMode = mode;
}

void setDumpCallStackOnAssertion(bool on) {
    dumpsCallStack = on;
}

void assertionFailed(const char* file, int line, const char* expression, const char* message) {
    // The report itself may fail an assertion. Another thread isn't held up either: the report may need its locks.
    static std::atomic<bool> isReporting{false};
    if (isReporting.exchange(true)) {
        return;
    }
    report(true, file, line, expression, message);
    // abort() runs no destructors, so messages still waiting in the logger would be lost.
    if (const auto logger = getCurrentLogger()) {
        logger->flush();
    }
    std::abort();
}

// Returns 1 if the globals are closed, and nothing is logged then; otherwise 0, even if the report
// was left out.
int debugAssertionFailed(const char* file, int line, const char* expression, const char* message) {
    if (Globals::get().isClosed) {
        return 1;
    }
    static std::atomic<bool> isReporting{false};
    if (debugMode != DebugAssertionsMode::none && !isReporting.exchange(true)) {
        report(false, file, line, expression, message);
        // Released again, as the program continues and later failures must be reported too.
        isReporting = false;
    }
    return 0;
}

}  // namespace qo::base::log

#include <qo/base/log/Assertion.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/Limiter.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

namespace qo::base::log {

namespace {

std::atomic<bool> dumpsCallStack{false};

// Never destroyed: assertions also fail while the process exits.
Limiter& assertionLimiter() {
    static Limiter& limiter =
        *new LimiterANDContainer(std::make_unique<LimitSame>(), std::make_unique<LimitExponentially>());
    return limiter;
}

void report(const char* contextName, const char* file, int line, const char* expression, const char* message) {
    std::string detail = message ? '(' + std::string(message) + ')' : std::string();
    if (dumpsCallStack) {
        detail += "\nCreating callstack dump not implemented\n";
    }
    const Context context(contextName, flag::standardMask);
    context.fatal(&assertionLimiter(), "ASSERTION FAILED in %s(%d) expression: %s %s", file, line, expression,
                  detail.c_str());
}

}  // namespace

void setDumpCallStackOnAssertion(bool on) {
    dumpsCallStack = on;
}

void assertionFailed(const char* file, int line, const char* expression, const char* message) {
    // The report itself may fail an assertion. Another thread isn't held up either: the report may need its locks.
    static std::atomic<bool> isReporting{false};
    if (isReporting.exchange(true)) {
        return;
    }
    report("qo::base::log::FATAL", file, line, expression, message);
    std::fflush(stdout);
    std::abort();
}

void debugAssertionFailed(const char* file, int line, const char* expression, const char* message) {
    static std::atomic<bool> isReporting{false};
    if (isReporting.exchange(true)) {
        return;
    }
    report("qo::base::log::ASSERTION", file, line, expression, message);
    isReporting = false;
}

}  // namespace qo::base::log

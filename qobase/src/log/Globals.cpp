#include "Globals.h"

#include <qo/base/log/MessageLogger.h>

namespace qo::base::log {

namespace {

// Releases the registry and the message logger when the process exits.
struct ExitGuard {
    ~ExitGuard() {
        if (Globals& globals = Globals::get(); !globals.isInherited()) {
            globals.isClosed = true;
            setContextLogging({});
            removeLogger();
        }
    }
};

// Constructed before the other static objects, so destroyed after them: their destructors may still log.
[[gnu::init_priority(101)]] const ExitGuard exitGuard;

}  // namespace

Globals& Globals::get() {
    static Globals& globals = *new Globals;
    return globals;
}

ContextImplementation& Globals::findContext(std::string name, const char* subName, std::uint32_t mask) {
    if (subName) {
        name.append("::").append(subName);
    }
    const std::lock_guard lock(mutex);
    return contexts.try_emplace({name, mask}, name, mask).first->second;
}

}  // namespace qo::base::log

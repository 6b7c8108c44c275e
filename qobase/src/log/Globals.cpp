#include "Globals.h"

#include <qo/base/log/MessageLogger.h>

namespace qo::base::log {

namespace {

// Created with the globals, so it outlives every static context. It releases the registry and the message logger after
// the last of those, and not somewhere among the static destructors.
struct ExitGuard {
    Globals& globals;
    ~ExitGuard() {
        globals.isClosed = true;
        setContextLogging({});
        removeLogger();
    }
};

}  // namespace

Globals& Globals::get() {
    static Globals& globals = *new Globals;
    static const ExitGuard guard{globals};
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

#include "Globals.h"

#include "GlobalContextLogging.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/os/ThreadName.h>

#include <boost/make_shared.hpp>
#include <unistd.h>

#include <chrono>

namespace qo::base::log {

namespace {

constexpr std::size_t startupRecords = 1000;

// Made with the globals, so that it outlives every static context. What an application or an output has installed ends
// here, in order, and not in the middle of the static destructors.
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

ContextImplementation& Globals::findContext(const std::string& name, std::uint32_t mask) {
    GlobalLock lock(mutex);
    return contexts.try_emplace({name, mask}, name, mask).first->second;
}

void setIdentity(Identity identity) {
    Globals& globals = Globals::get();
    GlobalLock lock(globals.mutex);
    globals.identity = std::move(identity);
}

Identity getIdentity() {
    Globals& globals = Globals::get();
    GlobalLock lock(globals.mutex);
    return globals.identity;
}

void setOutputFlags(std::uint32_t flags) {
    Globals::get().outputFlags = flags;
}

std::uint32_t getOutputFlags() {
    return Globals::get().outputFlags;
}

void setLogContainerMaxSize(std::uint16_t size) {
    ContextStandard(typeid(Context)).debug("setLogContainerMaxSize(%u)", unsigned{size});
    Globals::get().containerMaxSize = size;
}

std::uint16_t getLogContainerMaxSize() {
    return Globals::get().containerMaxSize;
}

void setEarlyRegistration(bool on) {
    Globals& globals = Globals::get();
    globals.earlyRegistration = on;
    if (!on) {
        return;
    }
    std::vector<ContextImplementation*> contexts;
    {
        GlobalLock lock(globals.mutex);
        for (auto& [key, context] : globals.contexts) {
            if (context.isUsed()) {
                contexts.push_back(&context);
            }
        }
    }
    for (ContextImplementation* context : contexts) {
        context->ensureRegistered();
    }
}

void setContextLogging(const boost::shared_ptr<IContextLogging>& registry) {
    boost::shared_ptr<IContextLogging> previous = registry;  // released without the mutex: it may be the application's
    Globals& globals = Globals::get();
    GlobalLock lock(globals.mutex);
    globals.registry.swap(previous);
    ContextImplementation::setHasRegistry(globals.registry != nullptr);
    for (auto& [key, context] : globals.contexts) {
        context.forgetRegistration();
    }
}

boost::shared_ptr<IContextLogging> getContextLogging() {
    Globals& globals = Globals::get();
    GlobalLock lock(globals.mutex);
    return globals.registry;
}

boost::shared_ptr<IContextLogging> ensureContextLogging() {
    Globals& globals = Globals::get();
    GlobalLock lock(globals.mutex);
    if (!globals.registry && !globals.isClosed) {
        globals.registry = boost::make_shared<GlobalContextLogging>();
        ContextImplementation::setHasRegistry(true);
    }
    return globals.registry;
}

void installLogger(std::shared_ptr<IMessageLogger> logger) {
    Globals& globals = Globals::get();
    std::shared_ptr<StartupLogger> startupLogger;
    {
        GlobalLock lock(globals.mutex);
        startupLogger = globals.startupLogger;
        if (!startupLogger) {
            globals.logger.swap(logger);
            return;
        }
    }
    // Until the replay is done, other threads' records queue up behind the older ones.
    startupLogger->replay(logger);
    GlobalLock lock(globals.mutex);
    globals.logger.swap(logger);
}

void removeLogger() {
    std::shared_ptr<IMessageLogger> logger;
    std::shared_ptr<StartupLogger> startupLogger;
    Globals& globals = Globals::get();
    GlobalLock lock(globals.mutex);
    globals.logger.swap(logger);
    if (logger || globals.isClosed) {
        globals.startupLogger.swap(startupLogger);  // it passes records on to the removed one
    }
}

std::shared_ptr<IMessageLogger> getCurrentLogger(bool createStartupLogger) {
    Globals& globals = Globals::get();
    GlobalLock lock(globals.mutex);
    if (globals.logger) {
        return globals.logger;
    }
    if (!globals.startupLogger && createStartupLogger && !globals.isClosed) {
        globals.startupLogger = std::make_shared<StartupLogger>(startupRecords);
    }
    return globals.startupLogger;
}

std::uint32_t getTimestamp() {
    using Ticks = std::chrono::duration<std::uint64_t, std::ratio<1, 10000>>;
    return static_cast<std::uint32_t>(
        std::chrono::duration_cast<Ticks>(std::chrono::steady_clock::now().time_since_epoch()).count());
}

NDltTender::DltTender makeTender() {
    static const auto processId = static_cast<std::uint32_t>(getpid());  // asking costs as much as the rest of a record
    NDltTender::DltTender tender;
    tender.set_processid(processId);
    tender.set_threadid(os::currentThreadId());
    return tender;
}

}  // namespace qo::base::log

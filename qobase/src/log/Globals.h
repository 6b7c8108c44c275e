#pragma once

#include "ContextImplementation.h"
#include "StartupLogger.h"

#include <qo/base/log/IContextLogging.h>
#include <qo/base/log/IMessageLogger.h>
#include <qo/base/log/Settings.h>
#include <qo/base/os/Mutex.h>

#include <unistd.h>

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <utility>

namespace qo::base::log {

/// What all log contexts of the process share. Made at first use and never destroyed: contexts log from static
/// initialisers, from static destructors and from threads that outlive them.
struct Globals {
    static Globals& get();

    /// The context "name" or "name::subName", created if there is none. It never moves.
    ContextImplementation& findContext(std::string name, const char* subName, std::uint32_t mask);

    /// Whether this is a forked child with its parent's log. Leave that alone at exit: its threads don't exist here,
    /// and a lock that was held during the fork never becomes free.
    bool isInherited() const { return process != getpid(); }

    std::atomic<pid_t> process{getpid()};  // the last that has created a Logger, or else the first to log
    /// The process is exiting and its static objects have gone: nothing is logged any more.
    std::atomic<bool> isClosed{false};
    std::atomic<bool> earlyRegistration{true};
    std::atomic<bool> compressesProtobuf{true};
    std::atomic<std::uint32_t> outputFlags{flag::standardMask};
    std::atomic<std::uint16_t> containerMaxSize{1024};

    /// Guards all below, and the registration of every context. The registry's operations are called with it, a message
    /// logger's are not.
    os::Mutex mutex;
    boost::shared_ptr<IContextLogging> registry;
    std::shared_ptr<IMessageLogger> logger;
    std::shared_ptr<StartupLogger> startupLogger;
    std::map<std::pair<std::string, std::uint32_t>, ContextImplementation> contexts;  // by name and first mask
    Identity identity{"----", "----"};
};

}  // namespace qo::base::log

#pragma once

#include <boost/shared_ptr.hpp>

#include <memory>
#include <string>

namespace qo::base::log {

/// What a log context is called in the log. Shared by the context, its registry and the message logger; a context gets
/// a new one with each new registry.
struct Anchor {
    const std::string name;
    const std::string id;  // the four characters that stand for the name in a DLT record

    /// The message logger's own record of this context, empty until it registers the context. Threads share an anchor:
    /// use std::atomic_load and std::atomic_store.
    std::shared_ptr<void> loggerRegistration;
};

using AnchorPtr = boost::shared_ptr<Anchor>;

}  // namespace qo::base::log

#pragma once

#include <boost/shared_ptr.hpp>

#include <memory>
#include <string>

namespace qo::base::log {

/// The name and id of a log context. Shared by the context, its registry and the message logger. A context gets a new
/// anchor whenever the registry is replaced.
struct Anchor {
    const std::string name;
    const std::string id;  // the four characters that stand for the name in a DLT record

    /// Belongs to the library's message logger: don't change it. Read it with std::atomic_load only.
    std::shared_ptr<void> loggerRegistration;
};

using AnchorPtr = boost::shared_ptr<Anchor>;

}  // namespace qo::base::log

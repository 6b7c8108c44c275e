#pragma once

#include <boost/shared_ptr.hpp>

#include <memory>
#include <string>

namespace qo::base::log {

/// The name and id of a log context. The context shares its anchor with the registry and the log's output, and gets a
/// new one whenever the registry is replaced.
struct Anchor {
    const std::string name;
    const std::string id;  // the four characters that represent the name in a DLT record

    /// Reserved for the library. Don't change it, and read it only with std::atomic_load.
    std::shared_ptr<void> loggerRegistration;
};

using AnchorPtr = boost::shared_ptr<Anchor>;

}  // namespace qo::base::log

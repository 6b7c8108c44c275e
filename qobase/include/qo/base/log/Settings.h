#pragma once

#include <qo/base/log/IContextLogging.h>

#include <boost/shared_ptr.hpp>

#include <cstdint>
#include <string>
#include <vector>

/// The settings that all log contexts of the process share. All functions may be called from any thread.
namespace qo::base::log {

/// Who speaks in the log. Both are "----" until set.
struct Identity {
    std::string ecuId;
    std::string applicationId;
};
void setIdentity(Identity identity);
Identity getIdentity();

/// What contexts may do with their records, whatever their own flags say: flag::console and flag::dlt. Both at start.
void setOutputFlags(std::uint32_t flags);
std::uint32_t getOutputFlags();

/// The size of a log record; 1024 at start.
void setLogContainerMaxSize(std::uint16_t size);
std::uint16_t getLogContainerMaxSize();

/// Whether contexts register when they are built, or at their first use. Switching it on registers those that haven't.
void setEarlyRegistration(bool on);

/// Replaces the registry of the contexts; an empty handle brings back the library's own. All contexts register again,
/// with the new one, and start from the flags that they were built with.
void setContextLogging(const boost::shared_ptr<IContextLogging>& registry);
boost::shared_ptr<IContextLogging> getContextLogging();

/// Creates the library's own registry if none is installed.
boost::shared_ptr<IContextLogging> ensureContextLogging();

/// Sets the flags of contexts, now and when they are created later. A definition is a pattern (see IContextLogging), a
/// blank and a hexadecimal mask: "qo::core::.* 1f".
class LogBag {
public:
    static void apply(const std::vector<std::string>& definitions);
};

}  // namespace qo::base::log

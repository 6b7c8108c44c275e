#pragma once

#include <string>
#include <vector>

namespace qo::sdk {

/// Starting and stopping of what runs behind an SDK object.
///
/// Arguments are collected first and take effect with the next start. The library owns the object, it is never deleted.
/// start, stop and the argument operations are called from one thread at a time, never from a callback.
class __attribute__((visibility("default"))) QoApplication {
public:
    /// Has nothing to do; kept for applications that call it.
    virtual int initialize() = 0;

    /// Appends the program's own arguments, without its name.
    virtual int addCommandLine(int count, const char* const* arguments) = 0;
    virtual int addArguments(const std::vector<std::string>& arguments) = 0;

    /// Adds a configuration file to those that the start reads.
    virtual int addConfigFile(const std::string& fileName) = 0;

    /// Reads the configuration and starts what its deploy script lists. 0 when it runs, else 14, and the log says why.
    virtual int start() = 0;

    /// Ends all that was started, and returns when it has ended. Always 0.
    virtual int stop() = 0;

protected:
    virtual ~QoApplication() = default;
};

}  // namespace qo::sdk

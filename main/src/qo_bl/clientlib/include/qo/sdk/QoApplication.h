#pragma once

#include <string>
#include <vector>

namespace qo::sdk {

/// Starts and stops the library.
///
/// Add the arguments first; they take effect with the next start. Call start and stop from one thread at a time, never
/// from a callback. The library owns the object: don't delete it.
class __attribute__((visibility("default"))) QoApplication {
protected:
    // Applications are compiled against the order of the virtual functions, and this one is the first.
    virtual ~QoApplication() = default;

public:
    /// Does nothing and returns 0. Kept for applications that call it.
    virtual int initialize() = 0;

    /// Appends the program's arguments, skipping its name. Returns 0.
    virtual int addCommandLine(int count, const char* const* arguments) = 0;

    /// Appends arguments such as "--interface.json_port=0". Returns 0.
    virtual int addArguments(const std::vector<std::string>& arguments) = 0;

    /// Adds a configuration file to those that start reads. Returns 0.
    virtual int addConfigFile(const std::string& fileName) = 0;

    /// Reads the configuration and starts what the deploy script lists. Returns 0, or 14 and logs why.
    virtual int start() = 0;

    /// Stops all that was started, and waits until it has ended. Returns 0.
    virtual int stop() = 0;
};

}  // namespace qo::sdk

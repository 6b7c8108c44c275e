#pragma once

#include <string>
#include <vector>

namespace qo::sdk {

/// Starts and stops the library.
///
/// Add arguments and configuration files first. They take effect with the next start, and are read in the order in
/// which you added them, so the last value of a key wins. They stay for all later starts, so add them only once: if you
/// add `json_remotes += ...` before each start, each start makes one connection more.
///
/// Call start and stop from one thread at a time. If you call them from a callback or from one of your
/// implementations, they log an error and do nothing. The library owns this object, so don't delete it.
class __attribute__((visibility("default"))) QoApplication {
protected:
    // Applications are compiled against the order of the virtual functions, and this one is the first.
    virtual ~QoApplication() = default;

public:
    /// Does nothing and returns 0. It exists only for applications that already call it.
    virtual int initialize() = 0;

    /// Adds the arguments of main, skipping the program's name. Returns 0.
    virtual int addCommandLine(int count, const char* const* arguments) = 0;

    /// Adds arguments such as "--interface.json_port=0". Returns 0.
    virtual int addArguments(const std::vector<std::string>& arguments) = 0;

    /// Adds a configuration file, like the argument "--config+=FILE". Returns 0.
    virtual int addConfigFile(const std::string& fileName) = 0;

    /// Reads the configuration, and starts the components that the deploy script lists. If the library is already
    /// running, this restarts it, but the log keeps its outputs until stop. Returns 0 on success. On failure it returns
    /// 14 and logs the reason; if the log has no output, it prints the reason to standard error.
    virtual int start() = 0;

    /// Stops all components, and waits until they have finished. Returns 0.
    virtual int stop() = 0;
};

}  // namespace qo::sdk

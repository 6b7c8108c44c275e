#pragma once

#include "SdkInterfaces.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/base/log/Context.h>

#include <boost/shared_ptr.hpp>

#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace qo::sdk {

/// The SDK object: collects the arguments, and runs one deployment at a time. Its getters and setters stand in
/// SdkInterfaces.
///
/// Getters and setters may be called from any thread, also while another one starts or stops.
class SdkObject final : public SdkInterfaces {
public:
    SdkObject();

    int initialize() override { return 0; }
    int addCommandLine(int count, const char* const* arguments) override;
    int addArguments(const std::vector<std::string>& arguments) override;
    int addConfigFile(const std::string& fileName) override;
    int start() override;
    int stop() override;

    void setContextLogging(const boost::shared_ptr<base::log::IContextLogging>& registry) override;
    std::string getVersion() override;

private:
    struct Script {
        std::string name;
        std::string text;
    };

    /// Reads the configuration, starts the log, and reads the deploy script. Nothing if that can't be read; the log
    /// says why.
    std::optional<Script> readSettings();
    void stopDeployment();
    bool isCalledFromCallback(const char* operation) const;

    const base::log::ContextStandard m_Log{typeid(DuvodarUDImpl)};

    std::mutex m_Mutex;  // guards the deployer, and is held for a whole start or stop
    app::deploy::Deploy m_Deployer;

    std::mutex m_ArgumentsMutex;  // guards the arguments; a callback may add some while another thread waits for it
    std::vector<std::string> m_Arguments;
};

}  // namespace qo::sdk

#include "SdkObject.h"

#include "Managers.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/log/Initialization.h>
#include <qo/base/log/Settings.h>
#include <qo/base/log/UnseenProblems.h>
#include <qo/base/memory/Insist.h>
#include <qo/base/os/Directory.h>
#include <qo/base/os/File.h>
#include <qo/base/os/Path.h>
#include <qo/base/version/Version.h>
#include <qo/core/Agent.h>
#include <qo/iface/adaptor/fcallcpp/CallbackScope.h>
#include <qo/sdk/createDuvodarUD.h>

#include <boost/algorithm/string/join.hpp>

#include <exception>
#include <utility>

namespace qo::sdk {

namespace {

constexpr int started = 0;
constexpr int notStarted = 14;

constexpr char libraryName[] = "vu_da_zuruze";
constexpr char release[] = "add/release/Talmora_BL_200623.a_dev_for_target";

/// The log knows what a start does by this name.
base::log::Context mainLog() {
    return {"qo::bl_client::main", base::log::flag::standardMask};
}

const base::version::Tag tag({base::version::Version::Kind::application, libraryName, "ac834f4", release});

}  // namespace

SdkObject::SdkObject() : m_Arguments{libraryName} {}

int SdkObject::addCommandLine(int count, const char* const* arguments) {
    return count > 1 ? addArguments(std::vector<std::string>(arguments + 1, arguments + count)) : 0;
}

int SdkObject::addArguments(const std::vector<std::string>& arguments) {
    const std::lock_guard lock(m_ArgumentsMutex);
    m_Arguments.insert(m_Arguments.end(), arguments.begin(), arguments.end());
    return 0;
}

int SdkObject::addConfigFile(const std::string& fileName) {
    return addArguments({"--config+=" + fileName});
}

int SdkObject::start() {
    base::log::UnseenProblems problems;
    if (isCalledFromCallback("start")) {
        problems.report(libraryName);
        return notStarted;
    }
    const std::lock_guard lock(m_Mutex);
    std::optional<Script> script;
    try {
        script = readSettings();
    } catch (const std::exception& exception) {  // no memory
        m_Log.error("can't read the settings: %s", exception.what());
    }
    if (!script) {
        problems.report(libraryName);
        return notStarted;
    }
    try {
        stopDeployment();
        registerManagers();
        if (m_Deployer.start(script->name, script->text)) {
            return started;
        }
    } catch (const std::exception& exception) {  // no memory
        m_Log.error("can't deploy the components: %s", exception.what());
    }
    try {
        mainLog().error("unable to start deployment");
        problems.report(libraryName);
        stopDeployment();
        base::log::shutdownLogging();
    } catch (const std::exception&) {  // still no memory: the next start or stop ends what is left
    }
    return notStarted;
}

std::optional<SdkObject::Script> SdkObject::readSettings() {
    std::unique_lock argumentsLock(m_ArgumentsMutex);
    const auto texts = m_Arguments;
    argumentsLock.unlock();
    std::vector<const char*> arguments;
    for (const auto& text : texts) {
        arguments.push_back(text.c_str());
    }
    base::config::Configuration::clear();  // each start reads all of it, and lists would grow
    base::log::initializeLogging(static_cast<int>(arguments.size()), arguments.data(), {});

    const auto log = mainLog();
    log.debug("command line args: '%s'", boost::algorithm::join(texts, " ").c_str());

    const auto name = base::config::Configuration::getSection("bl_client").getString("deploy");
    if (auto text = base::os::File::read(name, app::deploy::Deploy::maximumScriptSize)) {
        return Script{name, std::move(*text)};
    }
    log.error("deploy script '%s' not loaded", name.c_str());
    if (name.empty()) {
        log.error("no deploy script is set: add --bl_client.deploy=FILE, or the key to a configuration file");
    } else if (base::os::File::exists(name)) {
        log.error("it can't be read, or is longer than %zu bytes", app::deploy::Deploy::maximumScriptSize);
    } else if (!base::os::Path::isAbsolute(name)) {
        log.error("there is no such file in the working directory %s", base::os::Directory::getCurrent().c_str());
    }
    return std::nullopt;
}

int SdkObject::stop() {
    if (isCalledFromCallback("stop")) {
        return 0;
    }
    const std::lock_guard lock(m_Mutex);
    // Goes on where it has lacked memory. Only another start or stop waits for the lock.
    base::memory::insistForever([this] { stopDeployment(); });
    base::log::shutdownLogging();
    return 0;
}

void SdkObject::setContextLogging(const boost::shared_ptr<base::log::IContextLogging>& registry) {
    base::log::setContextLogging(registry);
}

std::string SdkObject::getVersion() {
    return release;
}

void SdkObject::stopDeployment() {
    m_Deployer.savePersistency(false);
    m_Deployer.stop();
}

bool SdkObject::isCalledFromCallback(const char* operation) const {
    if (!core::Agent::isAgentThread() && !iface::adaptor::fcallcpp::CallbackScope::isActive()) {
        return false;
    }
    m_Log.error("%s was called from a callback and ignored, because it would deadlock", operation);
    return true;
}

}  // namespace qo::sdk

qo::sdk::DuvodarUDImpl* qo_sdk_createDuvodarUDClient() {
    // Never destroyed: the application may use it until the process has ended.
    static auto* const object = new qo::sdk::SdkObject;
    return object;
}

qo::sdk::DuvodarUDImpl* qo_sdk_createDuvodarUD() {
    return qo_sdk_createDuvodarUDClient();
}

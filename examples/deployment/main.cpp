// Starts the deployment that the configuration names, and stops it once its components have talked to each other:
//
//     cd examples/deployment && example_deployment --config+=deployment.cfg
//
// Add --DLT.Output=100 to see the log.
#include "Neighbours.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/base/config/Configuration.h>
#include <qo/base/log/Initialization.h>
#include <qo/base/log/UnseenProblems.h>
#include <qo/base/os/File.h>

#include <iostream>
#include <string>

int main(int argc, char** argv) {
    const qo::base::log::UnseenProblems problems;
    qo::base::log::initializeLogging(argc, argv, {});  // also reads the configuration
    const std::string scriptName = qo::base::config::Configuration::getSection("bl_client").getString("deploy");
    const std::string script = qo::base::os::File::read(scriptName).value_or("");

    example::registerNeighbours([](const std::string& sentence) { std::cout << sentence + "\n"; });
    qo::app::deploy::registerBuiltinManagers();

    qo::app::deploy::Deploy deployer;
    if (!deployer.start(scriptName, script)) {
        std::cerr << "'" << scriptName << "' can't be deployed\n";
        problems.report("example_deployment");
        return 1;
    }
    deployer.savePersistency(false);
    deployer.stop();
    return 0;
}

#pragma once

#include "DeployInfo.h"

#include <DeployLog.pb.h>

#include <string>
#include <vector>

namespace qo::app::deploy {

/// The record of one start, from which tools rebuild the deployment. Counts the starts of the process.
NDeployLog::DeployLog makeDeployLog(const std::string& scriptName, const std::vector<DeployInfo>& infos, bool success);

}  // namespace qo::app::deploy

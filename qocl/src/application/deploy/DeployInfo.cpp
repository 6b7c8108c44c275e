#include "DeployInfo.h"

namespace qo::app::deploy {

namespace {

std::string listRoles(const char* label, const std::vector<Role>& roles) {
    std::string text;
    for (const Role& role : roles) {
        text += (text.empty() ? label : ", ") + ("(" + role.name) + "::" + role.interfacePattern + ")";
    }
    return text.empty() ? text : text + "]";
}

}  // namespace

std::string longText(const DeployInfo& info) {
    const std::string alias = info.alias != info.name ? " alias:" + info.alias : "";
    const std::string details =
        alias + listRoles(" import:[", info.importRoles) + listRoles(" export:[", info.exportRoles);
    return "instance:" + info.name + (details.empty() ? "" : " [" + details + " ]");
}

}  // namespace qo::app::deploy

#pragma once

namespace qo::sdk {

/// Makes the components of this library known to the deployer: three for each interface, and "JsonWsCommunication".
/// Called before the first deployment starts; later calls do nothing.
void registerManagers();

}  // namespace qo::sdk

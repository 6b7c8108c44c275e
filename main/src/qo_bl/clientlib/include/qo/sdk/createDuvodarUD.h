#pragma once

#include <qo/sdk/DuvodarUD.h>

/// Both return the one SDK object of the process, which the first call creates. Thread-safe.
extern "C" {
__attribute__((visibility("default"))) qo::sdk::DuvodarUDImpl* qo_sdk_createDuvodarUDClient();
__attribute__((visibility("default"))) qo::sdk::DuvodarUDImpl* qo_sdk_createDuvodarUD();
}

#pragma once

#include <qo/sdk/DuvodarUD.h>

/// The way into the library: both give the one SDK object of the process, made by the first call. From any thread.
extern "C" {
__attribute__((visibility("default"))) qo::sdk::DuvodarUDImpl* qo_sdk_createDuvodarUDClient();
__attribute__((visibility("default"))) qo::sdk::DuvodarUDImpl* qo_sdk_createDuvodarUD();
}

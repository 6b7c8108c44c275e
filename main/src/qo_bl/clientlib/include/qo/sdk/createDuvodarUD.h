#pragma once

#include <qo/sdk/DuvodarUD.h>

// Linking this library replaces malloc, calloc, realloc and free for the whole process. The replacements count the
// allocations and pass them on to the C library, or to a memory tracker if the process has one.

extern "C" {

/// Returns the SDK object. There is one for each process: the first call creates it, and it is never destroyed.
/// Thread-safe.
__attribute__((visibility("default"))) qo::sdk::DuvodarUDImpl* qo_sdk_createDuvodarUDClient();

/// Returns the same object as qo_sdk_createDuvodarUDClient.
__attribute__((visibility("default"))) qo::sdk::DuvodarUDImpl* qo_sdk_createDuvodarUD();
}

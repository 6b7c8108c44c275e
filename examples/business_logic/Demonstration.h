#pragma once

#include "BusinessLogic.h"

#include <functional>

namespace sample {

/// Plays the business logic's part of the demonstration, and prints each step. `appear` brings it to where the
/// application looks for it, and gives false when that fails; it is called a second time after it has gone away.
/// The application is expected to subscribe to StateOfOperation, ask for the version and set the language; to serve
/// VicsOnHorizon, and report a TrafficUpdate when its scope changes; to ask for the version again when the business
/// logic is back; and then to leave. False when something didn't happen, which has been printed then.
bool demonstrate(BusinessLogic& self, const std::function<bool()>& appear);

/// Prints a line for a person who follows what happens.
void say(const std::string& text);

}  // namespace sample

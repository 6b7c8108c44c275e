#pragma once

#include "BusinessLogic.h"

#include <functional>

namespace sample {

/// Plays the business logic's part of a drive, and prints each step. `appear` brings it to where the application looks
/// for it, and gives false when that fails. The application is expected to set a destination, have a route calculated,
/// serve VicsOnHorizon for that, start the guidance, stop it after the arrival, and leave. False when something didn't
/// happen or was against the protocol, which has been printed then.
bool demonstrate(BusinessLogic& self, const std::function<bool()>& appear);

/// Prints a line for a person who follows what happens.
void say(const std::string& text);

}  // namespace sample

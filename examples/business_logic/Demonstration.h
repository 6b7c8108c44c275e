#pragma once

#include "BusinessLogic.h"

#include <functional>

namespace sample {

/// Plays the business logic's part in a drive, and prints each step. `appear` must start listening or connecting, and
/// return false if that fails. The application is expected to set a destination, request a route, serve VicsOnHorizon
/// for the calculation, start the guidance, stop it on arrival, and disconnect. If a step is missing or violates the
/// protocol, this prints the reason and returns false.
bool demonstrate(BusinessLogic& self, const std::function<bool()>& appear);

/// Prints a progress message.
void say(const std::string& text);

}  // namespace sample

#pragma once

#include <string>

namespace qo::core {
class Agents;
}

namespace qo::app::deploy {

/// Executes a command in JSON from outside, on these agents if there are any, and gives the answer.
std::string executeCommand(const std::string& request, core::Agents* agents);

}  // namespace qo::app::deploy

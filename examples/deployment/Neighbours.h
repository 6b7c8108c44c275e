#pragma once

#include <functional>
#include <string>

namespace example {

/// Called on any of the components' agents.
using Listener = std::function<void(const std::string& sentence)>;

/// Makes the manager types "Routing" and "Traffic" known. Each serves an interface and asks the other one a question
/// as soon as it can be reached; the listener gets the answers.
void registerNeighbours(Listener listener);

}  // namespace example

#pragma once

#include <functional>
#include <string>

namespace example {

/// May be called on the agent of either component.
using Listener = std::function<void(const std::string& sentence)>;

/// Registers the manager types "Routing" and "Traffic". Each serves an interface, and asks the other a question as soon
/// as the other is available. The listener receives the answers.
void registerNeighbours(Listener listener);

}  // namespace example

#pragma once

namespace sample {

/// What Lifecycle answers and which attributes change with its operations, in the form that `BusinessLogic::serve`
/// takes.
extern const char* const LifecycleBehaviour;

}  // namespace sample

#pragma once

namespace sample {

/// The results of Lifecycle's operations and the attributes that they change, in the format of `BusinessLogic::serve`.
extern const char* const LifecycleBehaviour;

}  // namespace sample

#pragma once

namespace sample {

/// What the business logic serves as Lifecycle, in the form that `BusinessLogic::serve` takes.
extern const char* const LifecycleDefinition;

}  // namespace sample

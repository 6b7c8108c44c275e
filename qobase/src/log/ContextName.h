#pragma once

#include <string>

namespace qo::base::log {

/// The name of a type's log context, from the type's raw name: without template arguments, blanks and the mark of an
/// anonymous namespace.
std::string prepareContextName(const char* rawName);

}  // namespace qo::base::log

#pragma once

#include <string>

namespace qo::base::log {

/// The name of a type's log context, from `typeid(Type).name()`: without template arguments, blanks and the mark of an
/// anonymous namespace. A name that can't be demangled is returned as it is, with a line on standard error.
std::string prepareContextName(const char* rawName);

}  // namespace qo::base::log

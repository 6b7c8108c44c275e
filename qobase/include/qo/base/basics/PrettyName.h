#pragma once

#include <string>
#include <typeinfo>

namespace qo::base::basics {

/// The demangled name of a type, with its template arguments. Thread-safe.
std::string prettyName(const std::type_info& type);

}  // namespace qo::base::basics

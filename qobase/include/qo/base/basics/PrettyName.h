#pragma once

#include <string>
#include <typeinfo>

namespace qo::base::basics {

/// A type's name as a person would write it, template arguments and all. From any thread.
std::string prettyName(const std::type_info& type);

}  // namespace qo::base::basics

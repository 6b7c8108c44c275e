#include <qo/base/basics/PrettyName.h>

#include <boost/core/demangle.hpp>

namespace qo::base::basics {

std::string prettyName(const std::type_info& type) {
    return boost::core::demangle(type.name());
}

}  // namespace qo::base::basics

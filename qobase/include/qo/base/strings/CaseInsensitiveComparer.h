#pragma once

#include <string_view>

namespace qo::base::strings {

/// Orders names without regard to the case of ASCII letters, for maps in which "DLT" and "dlt" are one key. Such a map
/// finds a name by std::string_view without making a string of it.
struct CaseInsensitiveComparer {
    using is_transparent = void;
    bool operator()(std::string_view left, std::string_view right) const;
};

}  // namespace qo::base::strings

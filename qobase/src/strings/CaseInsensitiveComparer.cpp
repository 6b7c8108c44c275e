/*
 * Orders strings by their bytes in lower case, so that "ABC" and "abc" are the same key in a
 * sorted container.
 */
#include <qo/base/strings/CaseInsensitiveComparer.h>
#include <qo/base/strings/Text.h>

#include <algorithm>

namespace qo::base::strings {

bool CaseInsensitiveComparer::operator()(std::string_view left, std::string_view right) const {
    return std::lexicographical_compare(left.begin(), left.end(), right.begin(), right.end(), [](char l, char r) {
        // Where char is signed, bytes from 0x80 up would otherwise sort before ASCII.
        return static_cast<unsigned char>(toLower(l)) < static_cast<unsigned char>(toLower(r));
    });
}

}  // namespace qo::base::strings

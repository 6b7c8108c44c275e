#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace qo::base::strings {

/// Computes how many bytes must be inserted, deleted or replaced to turn one text into another: 3 for "kitten" and
/// "sitting". Texts are compared on their first `maximumLength` bytes only, which bounds the cost of a comparison.
///
/// Keeps its working storage between calls: use it from one thread at a time.
class Levenshtein {
public:
    explicit Levenshtein(std::size_t maximumLength);  // 0 counts as 1

    /// Allocates nothing. A distance above 255 gives 255.
    std::uint8_t distance(std::string_view first, std::string_view second);

    /// The same for C strings. Ends the process if one is null.
    std::uint8_t distanceRaw(const char* s1, const char* s2);

private:
    const std::size_t m_MaximumLength;
    std::vector<std::uint8_t> m_Row;
};

}  // namespace qo::base::strings

/*
 * Computes how many single-byte edits turn one string into another, keeping one row of the usual
 * table. The row is a member that distance() overwrites, which saves an allocation per call but
 * means that threads can't share an object. Only the first m_MaximumLength bytes of each string
 * count, and results stop at 255.
 */
#include <qo/base/log/Assertion.h>
#include <qo/base/strings/Levenshtein.h>

#include <algorithm>

namespace qo::base::strings {

namespace {

// A plain cast would turn 256 into 0 and make very different strings look equal.
std::uint8_t saturated(std::size_t distance) {
    return static_cast<std::uint8_t>(std::min<std::size_t>(distance, 255));
}

}  // namespace

// The row has one place more than the maximum length, for the empty prefix. Its size is read from
// m_MaximumLength, which must therefore be declared first.
Levenshtein::Levenshtein(std::size_t maximumLength)
    : m_MaximumLength(std::max<std::size_t>(maximumLength, 1)),
      m_Row(m_MaximumLength + 1) {}

std::uint8_t Levenshtein::distance(std::string_view first, std::string_view second) {
    first = first.substr(0, m_MaximumLength);
    second = second.substr(0, m_MaximumLength);

    // m_Row[j] is the distance between what has been read of `first` and the first j bytes of `second`.
    for (std::size_t j = 0; j <= second.size(); ++j) {
        m_Row[j] = saturated(j);
    }
    for (std::size_t i = 0; i < first.size(); ++i) {
        // Keeps the value from the previous round that is about to be overwritten, which a
        // replacement builds on. For "ab" and "b" the row goes from 0 1 to 1 1 and then 2 1, so
        // the distance is 1.
        std::size_t diagonal = m_Row[0];
        m_Row[0] = saturated(i + 1);
        for (std::size_t j = 1; j <= second.size(); ++j) {
            const std::size_t replaced = diagonal + (first[i] == second[j - 1] ? 0 : 1);
            const std::size_t insertedOrDeleted = std::min(m_Row[j], m_Row[j - 1]) + std::size_t{1};
            diagonal = m_Row[j];
            m_Row[j] = saturated(std::min(replaced, insertedOrDeleted));
        }
    }
    return m_Row[second.size()];
}

std::uint8_t Levenshtein::distanceRaw(const char* s1, const char* s2) {
    QO_ASSERT(s1);
    QO_ASSERT(s2);
    return distance(s1, s2);
}

}  // namespace qo::base::strings

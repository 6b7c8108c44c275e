#pragma once

#include <boost/regex_fwd.hpp>

#include <cstddef>
#include <memory>
#include <string>

namespace qo::base::strings {

/// A regular expression from a script or a setting, in Perl's syntax. A few bytes of one can ask for minutes of
/// backtracking, so the work is limited: for each match, and for all expressions that share a Budget. Use those from
/// one thread at a time.
///
/// Both operations throw std::runtime_error if the expression is invalid or takes too much work.
class Regex {
public:
    struct Budget {
        static constexpr std::size_t capacity = 20'000'000;  // a usual expression takes a few hundred steps for a name

        /// Steps that are added before each operation, so that a budget in use for years lasts for usual expressions.
        std::size_t income = 0;
        std::size_t stepsLeft = capacity;
    };

    /// The budget outlives the expression.
    Regex(const std::string& expression, Budget& budget);
    ~Regex();

    /// True if the whole name matches.
    bool matches(const std::string& name) const;

private:
    Budget& m_Budget;
    std::unique_ptr<const boost::regex> m_Compiled;
};

}  // namespace qo::base::strings

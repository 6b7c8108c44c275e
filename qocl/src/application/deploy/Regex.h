#pragma once

#include <boost/regex_fwd.hpp>

#include <cstddef>
#include <memory>
#include <string>

namespace qo::app::deploy {

/// A regular expression of a deploy script, in Perl's syntax. A few bytes of one can ask for minutes of backtracking,
/// so the work is counted: for each match, and for all expressions that share a Budget. For one thread.
///
/// Both operations throw std::runtime_error if the expression is invalid or takes too much work.
class Regex {
public:
    struct Budget {
        std::size_t stepsLeft = 20'000'000;  // a usual expression takes a few hundred for a name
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

}  // namespace qo::app::deploy

#include <qo/base/strings/Regex.h>

#include <boost/iterator/iterator_adaptor.hpp>
#include <boost/regex.hpp>

#include <algorithm>
#include <stdexcept>

namespace qo::base::strings {

namespace {

constexpr std::size_t maximumLength = 8192;
constexpr std::size_t stepsPerMatch = 200'000;

void spend(std::size_t& stepsLeft, std::size_t steps) {
    if (steps > stepsLeft) {
        throw std::runtime_error("the expression takes too much work");
    }
    stepsLeft -= steps;
}

void addIncome(Regex::Budget& budget) {
    budget.stepsLeft = std::min(budget.stepsLeft + budget.income, Regex::Budget::capacity);
}

struct Meter {
    Regex::Budget& budget;
    std::size_t stepsLeft = stepsPerMatch;
};

/// Counts a step whenever the matcher compares two positions, as it does before each character and each choice. Boost's
/// own limit grows with the square of the expression's length.
class MeteredIterator : public boost::iterator_adaptor<MeteredIterator, const char*> {
public:
    MeteredIterator() = default;
    MeteredIterator(const char* position, Meter& meter) : iterator_adaptor(position), m_Meter(&meter) {}

private:
    friend class boost::iterator_core_access;

    bool equal(const MeteredIterator& other) const {
        if (m_Meter) {
            spend(m_Meter->stepsLeft, 1);
            spend(m_Meter->budget.stepsLeft, 1);
        }
        return base() == other.base();
    }

    Meter* m_Meter = nullptr;  // lives until the match ends
};

}  // namespace

Regex::Regex(const std::string& expression, Budget& budget) : m_Budget(budget) {
    if (expression.size() > maximumLength) {
        throw std::runtime_error("the expression is too long");
    }
    addIncome(m_Budget);
    spend(m_Budget.stepsLeft, expression.size() * expression.size() / 64);  // compiling takes quadratic time at worst
    m_Compiled = std::make_unique<boost::regex>(expression);
}

Regex::~Regex() = default;

bool Regex::matches(const std::string& name) const {
    addIncome(m_Budget);
    Meter meter{m_Budget};
    return boost::regex_match(MeteredIterator(name.data(), meter), MeteredIterator(name.data() + name.size(), meter),
                              *m_Compiled);
}

}  // namespace qo::base::strings

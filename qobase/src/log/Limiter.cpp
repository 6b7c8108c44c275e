/*
 * Decides which messages of a busy log call are dropped. Each limiter's suppress returns true to
 * drop a message, and the first one let through after a gap gets a summary of what happened.
 * LimiterContainer combines up to three limiters. Calls nest while m_Mutex is held, so it has to
 * be recursive.
 */
#include <qo/base/log/Limiter.h>

#include <chrono>

namespace qo::base::log {

namespace {

std::string ratio(std::uint32_t part, std::uint32_t whole) {
    return std::to_string(part) + '/' + std::to_string(whole);
}

}  // namespace

std::string Limiter::getSummary() {
    const std::lock_guard lock(m_Mutex);
    return m_Summary;
}

// Holds the mutex over both steps, so the summary belongs to this message and not to another
// thread's. It is left unchanged if the message is dropped.
bool Limiter::suppress(const char* text, std::string& summary) {
    const std::lock_guard lock(m_Mutex);
    if (suppress(text)) {
        return true;
    }
    summary = getSummary();
    return false;
}

bool Limiter::drop() {
    m_HasDropped = true;
    return true;
}

bool Limiter::pass(std::string summary) {
    // Without a drop since the last passed message there is nothing to tell, and the summary is
    // empty.
    m_Summary = m_HasDropped ? std::move(summary) : std::string();
    m_HasDropped = false;
    return false;
}

bool LimitByCount::suppress(const char*) {
    const std::lock_guard lock(m_Mutex);
    ++m_Total;
    // With a count of 3, messages 1, 3, 6 and 9 pass.
    if (m_Total != 1 && m_Total % m_Count != 0) {
        return drop();
    }
    return pass("LimitByCount(" + std::to_string(m_Total) + ')');
}

bool LimitByTime::suppress(const char*) {
    const std::lock_guard lock(m_Mutex);
    ++m_Total;
    const std::uint64_t now = m_Clock();
    // Zero means that no message has passed yet, so the first isn't held back.
    if (m_Last != 0 && now - m_Last < m_Interval) {
        return drop();
    }
    m_Last = now;
    // The number is that of messages passed before this one: one passed, four dropped and now the
    // sixth gives "1/6".
    return pass("LimitByTime(" + std::to_string(m_Interval) + ") " + ratio(m_Passed++, m_Total));
}

std::uint64_t LimitByTime::steadyClock() {
    using namespace std::chrono;
    // The added 1 keeps the clock off 0, which m_Last uses for "none yet".
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count() + 1;
}

bool LimitExponentially::suppress(const char*) {
    const std::lock_guard lock(m_Mutex);
    ++m_Total;
    // Starting from exponent 0, messages 1, 2, 4, 8 and 16 pass. Shifting by 32 would be
    // undefined, hence the fixed mask from there on.
    const std::uint32_t mask = m_Exponent < 32 ? (std::uint32_t{1} << m_Exponent) - 1 : UINT32_MAX;
    if ((m_Total & mask) == 0) {
        ++m_Exponent;
        m_Summary.clear();
        return false;
    }
    // Already told here, so that a container finds it when it lets the next message through.
    m_Summary = "LimitExponentially " + ratio(m_Exponent, m_Total);
    return true;
}

bool LimitSame::suppress(const char* text) {
    const std::lock_guard lock(m_Mutex);
    ++m_Total;
    if (m_Last == text) {
        return drop();
    }
    m_Last = text;
    return pass("LimitSame " + ratio(m_Passed++, m_Total));
}

bool LimitLike::suppress(const char* text) {
    const std::lock_guard lock(m_Mutex);
    ++m_Total;
    // Compared with the last passed text, not the last dropped one, so a text that drifts slowly
    // passes in the end.
    const unsigned distance = m_Distance.distance(m_Last, text);
    if (distance <= m_Threshold) {
        return drop();
    }
    m_Last = text;
    return pass("LimitLike(" + std::to_string(distance) + '>' + std::to_string(m_Threshold) + ") " +
                ratio(m_Passed++, m_Total));
}

LimiterContainer::LimiterContainer(Rule rule, Member first, Member second, Member third) : m_Rule(rule) {
    for (Member* member : {&first, &second, &third}) {
        if (*member) {
            m_Members.push_back(std::move(*member));
        }
    }
}

bool LimiterContainer::suppress(const char* text) {
    const std::lock_guard lock(m_Mutex);
    std::size_t dropping = 0;
    for (const Member& member : m_Members) {
        // Asks every member even if the result is already clear, as their counters and clocks must
        // see each message.
        dropping += member->suppress(text);
    }
    // And drops only if all members drop; Or drops as soon as one does.
    if (m_Rule == Rule::And ? dropping < m_Members.size() : dropping == 0) {
        // The first message after dropped ones carries what the members told when they dropped.
        if (!m_HasDropped) {
            m_Summary.clear();
        }
        m_HasDropped = false;
        return false;
    }
    m_Summary.clear();
    for (const Member& member : m_Members) {
        const std::string summary = member->getSummary();
        if (!summary.empty()) {
            m_Summary += (m_Summary.empty() ? "" : m_Rule == Rule::And ? " AND " : " OR ") + summary;
        }
    }
    return drop();
}

}  // namespace qo::base::log

#pragma once

#include <qo/base/os/Mutex.h>
#include <qo/base/strings/Levenshtein.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace qo::base::log {

/// Drops messages that would flood the log. Pass one with a log call; the next message that gets through tells how much
/// was left out:
///
///     LimitExponentially m_Limiter;
///     m_Log.error(&m_Limiter, "can't connect to %s", host);
///
/// Thread-safe: one limiter may serve several contexts. It never resets itself.
class Limiter {
public:
    Limiter() = default;
    Limiter(const Limiter&) = delete;
    Limiter& operator=(const Limiter&) = delete;
    virtual ~Limiter() = default;

    /// True when this message is to be dropped.
    virtual bool suppress(const char* text) = 0;
    /// Describes the messages dropped before the last one that passed; empty if there were none.
    virtual std::string getSummary();

    /// Both as one atomic step. Sets the summary if the message passes.
    bool suppress(const char* text, std::string& summary);

protected:
    /// The results of suppress. `pass` keeps the summary only if messages were dropped before.
    bool drop();
    bool pass(std::string summary);

    os::Mutex m_Mutex;  // guards the state of the limiter, that of the subclasses too
    bool m_HasDropped = false;
    std::string m_Summary;
};

/// Lets the first message through, and then every one whose number is a multiple of `count`.
class LimitByCount final : public Limiter {
public:
    explicit LimitByCount(std::uint32_t count) : m_Count(count ? count : 1) {}
    using Limiter::suppress;
    bool suppress(const char* text) override;

private:
    const std::uint32_t m_Count;
    std::uint32_t m_Total = 0;
};

/// Lets a message through when the last one is at least an interval ago.
class LimitByTime final : public Limiter {
public:
    using Clock = std::uint64_t();  // milliseconds, never 0
    explicit LimitByTime(std::uint32_t milliseconds, Clock* clock = steadyClock)
        : m_Interval(milliseconds),
          m_Clock(clock) {}
    using Limiter::suppress;
    bool suppress(const char* text) override;

private:
    static std::uint64_t steadyClock();

    const std::uint32_t m_Interval;
    Clock* const m_Clock;
    std::uint64_t m_Last = 0;  // 0 for none yet
    std::uint32_t m_Total = 0;
    std::uint32_t m_Passed = 0;
};

/// Lets messages 1, 2, 4, 8, 16 and so on through.
class LimitExponentially final : public Limiter {
public:
    using Limiter::suppress;
    bool suppress(const char* text) override;

private:
    std::uint32_t m_Total = 0;
    std::uint32_t m_Exponent = 0;
};

/// Drops what repeats the last message that got through.
class LimitSame final : public Limiter {
public:
    using Limiter::suppress;
    bool suppress(const char* text) override;

private:
    std::string m_Last;
    std::uint32_t m_Total = 0;
    std::uint32_t m_Passed = 0;
};

/// Drops what differs in at most `threshold` characters from the last message that got through. Compares the first 50
/// characters.
class LimitLike final : public Limiter {
public:
    explicit LimitLike(std::uint8_t threshold) : m_Threshold(threshold) {}
    using Limiter::suppress;
    bool suppress(const char* text) override;

private:
    const std::uint8_t m_Threshold;
    strings::Levenshtein m_Distance{50};
    std::string m_Last;
    std::uint32_t m_Total = 0;
    std::uint32_t m_Passed = 0;
};

/// Combines up to three limiters; all of them see every message.
class LimiterContainer : public Limiter {
public:
    using Limiter::suppress;
    bool suppress(const char* text) override;

protected:
    enum class Rule { And, Or };
    using Member = std::unique_ptr<Limiter>;
    LimiterContainer(Rule rule, Member first, Member second, Member third);

private:
    const Rule m_Rule;
    std::vector<Member> m_Members;
};

/// Drops a message when every member does.
class LimiterANDContainer final : public LimiterContainer {
public:
    explicit LimiterANDContainer(Member first = {}, Member second = {}, Member third = {})
        : LimiterContainer(Rule::And, std::move(first), std::move(second), std::move(third)) {}
};

/// Drops a message when at least one member does.
class LimiterORContainer final : public LimiterContainer {
public:
    explicit LimiterORContainer(Member first = {}, Member second = {}, Member third = {})
        : LimiterContainer(Rule::Or, std::move(first), std::move(second), std::move(third)) {}
};

}  // namespace qo::base::log

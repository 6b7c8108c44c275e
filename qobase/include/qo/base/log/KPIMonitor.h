#pragma once

#include <qo/base/log/Context.h>
#include <qo/base/os/Mutex.h>

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <typeinfo>

namespace NPerfLog {
class Item;
class PerfLog;
}  // namespace NPerfLog

namespace qo::base::log {

/// Measures durations and rates of one activity. Comments may be null. A call in the wrong state logs an error and
/// changes nothing.
class KPIMonitorApi {
public:
    virtual ~KPIMonitorApi() = default;

    /// Notes a point in time.
    virtual void info(const char* comment) = 0;

    /// `intermediate` and `stop` note the time since `start`.
    virtual void start(const char* comment) = 0;
    virtual void intermediate(const char* comment) = 0;
    virtual void stop(const char* comment) = 0;
    virtual bool isStarted() const = 0;

    /// Measures how often rateTick is called, as a mean over about `windowSize` ticks. The first tick after each period
    /// logs the rate, and so does rateOff.
    virtual void rateOn(unsigned windowSize, unsigned periodMilliseconds, const char* comment) = 0;
    virtual void rateTick() = 0;
    virtual void rateOff() = 0;
    virtual bool isRateOn() const = 0;

    /// Logs the items collected so far.
    virtual void flush() = 0;
};

/// Collects measurements and logs them in batches, at DEBUG (see PerfLog.proto). A batch goes out with its 100th item,
/// with the first item after the threshold, with a rate, and when the monitor ends. With DEBUG on for the context
/// "qo::base::log::KPIMonitor::Trace", each item is logged as text too. Thread-safe.
class KPIMonitor final : public KPIMonitorApi {
public:
    using Clock = std::uint64_t();  // microseconds

    /// The name of `output` must end in "::KPI". `result`, unless null, gets a copy of each End and Frequency item:
    /// keep it alive as long as the monitor.
    KPIMonitor(const Context& output, std::string name, unsigned thresholdMilliseconds = 1000,
               NPerfLog::Item* result = nullptr, Clock* clock = steadyClock);
    ~KPIMonitor() override;
    KPIMonitor(const KPIMonitor&) = delete;
    KPIMonitor& operator=(const KPIMonitor&) = delete;

    void info(const char* comment = nullptr) override;
    void start(const char* comment = nullptr) override;
    void intermediate(const char* comment = nullptr) override;
    void stop(const char* comment = nullptr) override;
    bool isStarted() const override;
    void rateOn(unsigned windowSize, unsigned periodMilliseconds, const char* comment = nullptr) override;
    void rateTick() override;
    void rateOff() override;
    bool isRateOn() const override;
    void flush() override;

private:
    struct Rate {
        unsigned windowSize;
        std::uint64_t period;
        std::string comment;
        unsigned ticks = 0;  // up to the window's size
        double frequency = 0;
        std::uint64_t lastTick = 0;
        std::optional<std::uint64_t> periodStart{};
    };

    static std::uint64_t steadyClock();

    /// Call these with the mutex held.
    NPerfLog::Item& addItem(int type, const char* comment);
    NPerfLog::Item* addDuration(int type, const char* comment);
    void keepResult(const NPerfLog::Item& item);
    void logRate();
    void flushIfDue();

    const ContextStandard m_Log{typeid(KPIMonitor)};
    const Context m_Trace{typeid(KPIMonitor), "Trace", flag::standardMask & ~(flag::debug | flag::warn | flag::error)};
    const Context m_Output;
    const std::string m_Name;
    const std::uint64_t m_Threshold;  // microseconds, as all times here
    Clock* const m_Clock;

    /// Guards all below.
    mutable os::Mutex m_Mutex;
    NPerfLog::Item* const m_Result;
    const std::unique_ptr<NPerfLog::PerfLog> m_Batch;
    std::optional<std::uint64_t> m_StartTime;
    std::optional<Rate> m_Rate;
};

/// Measures the time from its construction to its destruction, on the context "Owner::KPI":
///
///     const KPIScope scope(typeid(Loader), "ProcessFile", fileName);
class KPIScope {
public:
    KPIScope(const std::type_info& owner, std::string name, const std::string& comment = {});
    ~KPIScope();

private:
    KPIMonitor m_Monitor;
};

/// Gives monitors by name.
class KPIMonitorCollectionAPI {
public:
    /// Creates the monitor at the first call. It lives as long as the collection.
    virtual KPIMonitorApi& get(const std::string& name) = 0;

protected:
    ~KPIMonitorCollectionAPI() = default;
};

/// Monitors that log on the context "qo::base::log::KPIMonitors::KPI". Thread-safe.
class KPIMonitors final : public KPIMonitorCollectionAPI {
public:
    KPIMonitorApi& get(const std::string& name) override;

private:
    const ContextStandard m_Output{typeid(KPIMonitors), "KPI"};
    std::mutex m_Mutex;  // guards the map
    std::map<std::string, KPIMonitor> m_Monitors;
};

}  // namespace qo::base::log

/*
 * Measures durations and rates and logs them as protobuf batches. Each measurement becomes an item
 * in m_Batch through addItem, and flush sends the batch when it is full, when its oldest item is
 * older than the threshold, or at the end. A duration needs start before intermediate or stop, and
 * a rate needs rateOn before its ticks. Public methods take m_Mutex and the private helpers rely
 * on that; logRate calls flush with it held, so the mutex has to be recursive.
 */
#include <qo/base/log/KPIMonitor.h>
#include <qo/base/strings/Hash.h>
#include <qo/base/strings/Text.h>

#include <PerfLog.pb.h>

#include <chrono>
#include <cinttypes>
#include <new>

namespace qo::base::log {

namespace {

// Keeps 24 bits of the hash, so the id is never negative as an int32.
constexpr std::uint32_t idMask = 0xFFFFFF;
constexpr int batchSize = 100;

void trace(const Context& output, const std::string& name, const NPerfLog::Item& item) {
    const char* const kind = NPerfLog::ItemType_Name(item.type()).c_str();
    if (item.type() == NPerfLog::Frequency) {
        output.debug("%s %s %" PRIu64 "us %lfHz %s", name.c_str(), kind, item.timestamp(), item.frequency(),
                     item.comment().c_str());
    } else {
        output.debug("%s %s %" PRIu64 "us %" PRIu64 "us %s", name.c_str(), kind, item.timestamp(), item.duration(),
                     item.comment().c_str());
    }
}

// addItem leaves the comment field unset for null, whereas an empty string would set it.
const char* nullIfEmpty(const std::string& text) {
    return text.empty() ? nullptr : text.c_str();
}

}  // namespace

KPIMonitor::KPIMonitor(const Context& output, std::string name, unsigned thresholdMilliseconds, NPerfLog::Item* result,
                       Clock* clock)
    : m_Output(output),
      m_Name(std::move(name)),
      m_Threshold(thresholdMilliseconds * std::uint64_t{1000}),
      m_Clock(clock),
      m_Result(result),
      m_Batch(std::make_unique<NPerfLog::PerfLog>()) {
    // Only reported; the monitor works with such a context all the same.
    if (!strings::endsWith(output.getName(), "::KPI")) {
        m_Log.error("Missing postfix '::KPI' at context '%s'", output.getName().c_str());
    }
}

KPIMonitor::~KPIMonitor() {
    flush();
}

std::uint64_t KPIMonitor::steadyClock() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

void KPIMonitor::info(const char* comment) {
    const std::lock_guard lock(m_Mutex);
    addItem(NPerfLog::Info, comment);
    flushIfDue();
}

void KPIMonitor::start(const char* comment) {
    const std::lock_guard lock(m_Mutex);
    // A second start is reported and adds no item: the time runs on from the first.
    if (m_StartTime) {
        m_Log.error("Already started");
    } else {
        m_StartTime = addItem(NPerfLog::Start, comment).timestamp();
    }
    flushIfDue();
}

void KPIMonitor::intermediate(const char* comment) {
    const std::lock_guard lock(m_Mutex);
    // Adds the time since start and leaves the monitor running, so it may be called repeatedly.
    addDuration(NPerfLog::Mean, comment);
    flushIfDue();
}

void KPIMonitor::stop(const char* comment) {
    const std::lock_guard lock(m_Mutex);
    if (const NPerfLog::Item* const item = addDuration(NPerfLog::End, comment)) {
        // The item lives in the batch, so it has to be copied out before flushIfDue may clear
        // that.
        keepResult(*item);
        m_StartTime.reset();
    }
    flushIfDue();
}

bool KPIMonitor::isStarted() const {
    const std::lock_guard lock(m_Mutex);
    return m_StartTime.has_value();
}

void KPIMonitor::rateOn(unsigned windowSize, unsigned periodMilliseconds, const char* comment) {
    const std::lock_guard lock(m_Mutex);
    // If a rate is already on, its last value is logged before the new one replaces it.
    if (m_Rate) {
        logRate();
    }
    m_Rate = Rate{windowSize, periodMilliseconds * std::uint64_t{1000}, comment ? comment : ""};
}

void KPIMonitor::rateTick() {
    const std::lock_guard lock(m_Mutex);
    if (!m_Rate) {
        return;
    }
    Rate& rate = *m_Rate;
    const std::uint64_t now = m_Clock();
    // The first tick has no predecessor and gives no frequency, only a starting time.
    if (rate.ticks > 0) {
        // Two ticks within one microsecond count as 0 Hz instead of dividing by zero. Ticks 20000
        // us apart give 50 Hz.
        const double latest = now > rate.lastTick ? 1e6 / static_cast<double>(now - rate.lastTick) : 0;
        // A running mean that keeps no old ticks. With 50 Hz so far and 100 Hz now, ticks = 2
        // gives (100 + 50) / 2 = 75, and ticks = 10 gives (100 + 9 * 50) / 10 = 55.
        rate.frequency = (latest + (rate.ticks - 1) * rate.frequency) / rate.ticks;
    }
    // Stops at the window size, so from then on a new tick always weighs 1 / windowSize.
    rate.ticks += rate.ticks < rate.windowSize;
    rate.lastTick = now;
    rate.periodStart = rate.periodStart.value_or(now);
    // Only checked on a tick: when ticks cease, nothing is logged until the next one or rateOff.
    if (now - *rate.periodStart >= rate.period) {
        rate.periodStart = now;
        logRate();
    }
}

void KPIMonitor::rateOff() {
    const std::lock_guard lock(m_Mutex);
    if (!m_Rate) {
        m_Log.error("Rate already off");
        return;
    }
    logRate();
    m_Rate.reset();
}

bool KPIMonitor::isRateOn() const {
    const std::lock_guard lock(m_Mutex);
    return m_Rate.has_value();
}

void KPIMonitor::flush() {
    const std::lock_guard lock(m_Mutex);
    if (m_Batch->items().empty()) {
        return;
    }
    m_Output.debug(*m_Batch);
    // Writes the same items once more as readable text, to the same output, if the monitor's own
    // trace context has debug on.
    if (m_Trace.isDebugEnabled()) {
        for (const NPerfLog::Item& item : m_Batch->items()) {
            trace(m_Output, m_Name, item);
        }
    }
    m_Batch->Clear();
}

NPerfLog::Item& KPIMonitor::addItem(int type, const char* comment) {
    // Clear also drops the lookup, so each batch states again which name its id stands for and can
    // be read without the earlier ones.
    if (m_Batch->lookups().empty()) {
        NPerfLog::StringLookup& lookup = *m_Batch->add_lookups();
        lookup.set_id(static_cast<std::int32_t>(strings::hashString(m_Name) & idMask));
        lookup.set_text(m_Name);
    }
    NPerfLog::Item& item = *m_Batch->add_items();
    item.set_type(static_cast<NPerfLog::ItemType>(type));
    item.set_timestamp(m_Clock());
    item.set_id(m_Batch->lookups(0).id());
    if (comment) {
        item.set_comment(comment);
    }
    return item;
}

// Null when the monitor isn't started.
NPerfLog::Item* KPIMonitor::addDuration(int type, const char* comment) {
    if (!m_StartTime) {
        m_Log.error("Not started");
        return nullptr;
    }
    NPerfLog::Item& item = addItem(type, comment);
    item.set_duration(item.timestamp() - *m_StartTime);
    return &item;
}

void KPIMonitor::keepResult(const NPerfLog::Item& item) {
    if (m_Result) {
        *m_Result = item;
    }
}

void KPIMonitor::logRate() {
    NPerfLog::Item& item = addItem(NPerfLog::Frequency, nullIfEmpty(m_Rate->comment));
    item.set_frequency(m_Rate->frequency);
    // Has to precede the flush, which clears the item.
    keepResult(item);
    flush();
}

void KPIMonitor::flushIfDue() {
    const auto& items = m_Batch->items();
    // A threshold of 0 is reached at once, so every item goes out by itself. Items are in order of
    // time, so the first is the oldest.
    if (items.size() >= batchSize || (!items.empty() && m_Clock() - items[0].timestamp() >= m_Threshold)) {
        flush();
    }
}

KPIScope::KPIScope(const std::type_info& owner, std::string name, const std::string& comment)
    : m_Monitor(ContextStandard(owner, "KPI"), std::move(name)) {
    m_Monitor.start(nullIfEmpty(comment));
}

KPIScope::~KPIScope() {
    // An exception that left the destructor would end the process. The monitor's own destructor
    // then flushes what is still in the batch.
    try {
        m_Monitor.stop();
    } catch (const std::bad_alloc&) {  // the time is lost
    }
}

KPIMonitorApi& KPIMonitors::get(const std::string& name) {
    const std::lock_guard lock(m_Mutex);
    // Constructs a monitor only for a new name; later calls with that name share it.
    return m_Monitors.try_emplace(name, m_Output, name).first->second;
}

}  // namespace qo::base::log

/*
 * Drives the KPI monitor, its scope form and its collection against a clock that the tests move by
 * hand, and checks what comes out: the result item, the trace lines and the batches of binary
 * records. Trace lines show up after a test has applied a definition for the trace context.
 * Batches reach the recording logger on a flush, when enough records or time have gathered, or
 * when a monitor is destroyed. As time stands still between the explicit steps, expected durations
 * are plain sums of those steps.
 */
#include "RecordingLogger.h"

#include <qo/base/log/KPIMonitor.h>
#include <qo/base/strings/Hash.h>

#include <PerfLog.pb.h>

namespace qo::base::log {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class KPIMonitorTest : public LogTest {
protected:
    // Members are built before this body runs, so m_Monitor already exists when the clock is set.
    // The tests see 1000 because the time is read later, in start(). The clock is static and would
    // otherwise keep the value that the previous test left.
    KPIMonitorTest() {
        installLogger(m_Logger);
        s_Now = 1000;
    }

    std::vector<NPerfLog::PerfLog> batches() const { return m_Logger->messages<NPerfLog::PerfLog>(); }

    // Static, so that the clock lambda of m_Monitor can read it without a capture.
    inline static std::uint64_t s_Now;  // microseconds
    NPerfLog::Item m_Result;
    KPIMonitor m_Monitor{Context("t::KPI", flag::standardMask), "step", 1000, &m_Result, [] { return s_Now; }};
};

TEST_F(KPIMonitorTest, MeasuresFromTheStart) {
    LogBag::apply({"qo::base::log::KPIMonitor::Trace d0f"});
    m_Monitor.start("why");
    s_Now += 20;
    m_Monitor.intermediate("half");
    m_Monitor.info();
    s_Now += 30;
    EXPECT_TRUE(m_Monitor.isStarted());
    m_Monitor.stop();
    // 20 + 30, counted from the start; the intermediate mark does not restart the measurement.
    EXPECT_EQ(m_Result.duration(), 50);
    EXPECT_THAT(batches(), IsEmpty());

    m_Monitor.flush();
    // The second flush has nothing left to send and must not produce an empty batch.
    m_Monitor.flush();
    ASSERT_THAT(batches(), SizeIs(1));
    const NPerfLog::PerfLog batch = batches()[0];
    ASSERT_THAT(batch.lookups(), SizeIs(1));
    EXPECT_EQ(batch.lookups(0).text(), "step");
    // Start, intermediate, info and stop gave items 0 to 3. An item carries only the low 24 bits
    // of the name's hash; the lookup beside it gives the text.
    EXPECT_EQ(batch.items(3).id(), strings::hashString("step") & 0xFFFFFF);
    EXPECT_THAT(m_Logger->takeTexts(),
                ElementsAre("DEBUG t::KPI: step Start 1000us 0us why", "DEBUG t::KPI: step Mean 1020us 20us half",
                            "DEBUG t::KPI: step Info 1020us 0us ", "DEBUG t::KPI: step End 1050us 50us "));
}

TEST_F(KPIMonitorTest, SendsABatchWhenItIsFullOrOld) {
    for (int i = 1; i <= 100; ++i) {
        // Checked before the call, so the last check sees 99 records still held back; the 100th
        // sends them.
        EXPECT_THAT(batches(), IsEmpty());
        m_Monitor.info();
    }
    EXPECT_THAT(batches(), SizeIs(1));

    m_Monitor.info();
    // One microsecond short of a second, so the next record still waits. After one more, the third
    // record goes out together with the two before it.
    s_Now += 999'999;
    m_Monitor.info();
    EXPECT_THAT(batches(), SizeIs(1));
    s_Now += 1;
    m_Monitor.info();
    ASSERT_THAT(batches(), SizeIs(2));
    EXPECT_EQ(batches()[1].items_size(), 3);
}

TEST_F(KPIMonitorTest, ReportsARateAfterEachPeriod) {
    LogBag::apply({"qo::base::log::KPIMonitor::Trace d0f"});
    // The ticks fall at 1000, 11000, 21000, 31000 and 36000 us. At 31000 the period of 30 ms is
    // over, with steps of 10 ms or 100 Hz. The last step of 5 ms is 200 Hz, and the mean of both
    // rates is 150; the mean interval of 7.5 ms would give 133.
    m_Monitor.rateOn(2, 30, "frames");
    for (const int interval : {0, 10, 10, 10, 5}) {
        s_Now += interval * 1000;
        m_Monitor.rateTick();
    }
    EXPECT_TRUE(m_Monitor.isRateOn());
    m_Monitor.rateOff();
    // A tick after rateOff() must add no line.
    m_Monitor.rateTick();
    EXPECT_DOUBLE_EQ(m_Result.frequency(), 150);
    EXPECT_THAT(m_Logger->takeTexts(), ElementsAre("DEBUG t::KPI: step Frequency 31000us 100.000000Hz frames",
                                                   "DEBUG t::KPI: step Frequency 36000us 150.000000Hz frames"));
}

TEST_F(KPIMonitorTest, MisuseIsLoggedAndChangesNothing) {
    {
        // The inner block destroys the monitor before the checks, which sends its records. Only
        // the first start() leaves an item; the refused calls leave just their error lines.
        KPIMonitor monitor(Context("plain", flag::standardMask), "step");
        monitor.stop();
        monitor.start();
        monitor.start();
        monitor.rateOff();
    }
    const std::string error = "ERROR qo::base::log::KPIMonitor: ";
    EXPECT_THAT(m_Logger->takeTexts(),
                ElementsAre(error + "Missing postfix '::KPI' at context 'plain'", error + "Not started",
                            error + "Already started", error + "Rate already off"));
    ASSERT_THAT(batches(), SizeIs(1));
    EXPECT_EQ(batches()[0].items_size(), 1);
}

TEST_F(KPIMonitorTest, AScopeAndACollectionSendWhatTheyHaveAtTheirEnd) {
    {
        // Declared before the collection and so destroyed after it: batch 0 comes from "a" and
        // batch 1 from the scope.
        const KPIScope scope(typeid(KPIMonitorTest), "scope", "why");
        KPIMonitors monitors;
        monitors.get("a").start(nullptr);
        // True only because get() returns the same monitor again for the same name.
        EXPECT_TRUE(monitors.get("a").isStarted());
        EXPECT_FALSE(monitors.get("b").isStarted());
    }
    const auto sent = batches();
    ASSERT_THAT(sent, SizeIs(2));
    EXPECT_EQ(sent[0].lookups(0).text(), "a");
    EXPECT_EQ(sent[1].items(0).comment(), "why");
    EXPECT_EQ(sent[1].items(1).type(), NPerfLog::End);
    EXPECT_THAT(m_Logger->takeTexts(), IsEmpty());
}

}  // namespace
}  // namespace qo::base::log

#pragma once

#include <qo/base/log/Context.h>

#include <PerfLog.pb.h>

#include <string>
#include <typeinfo>

namespace qo::base::log {

/// Measures how long a step takes, from its construction to its destruction, and logs it as a performance record on the
/// context "<owner>::KPI":
///
///     const KPIMonitor monitor(typeid(Loader), "ProcessFile", fileName);
///
/// The context "qo::base::log::KPIMonitor::Trace" says at DEBUG whether the same is logged as text too.
class KPIMonitor {
public:
    KPIMonitor(const std::type_info& owner, const std::string& name, const std::string& comment = {});
    ~KPIMonitor();
    KPIMonitor(const KPIMonitor&) = delete;
    KPIMonitor& operator=(const KPIMonitor&) = delete;

private:
    NPerfLog::Item& addItem(NPerfLog::ItemType type);
    void traceItems() const;

    const Context m_Output;
    NPerfLog::PerfLog m_Record;
};

}  // namespace qo::base::log

#include <qo/base/log/KPIMonitor.h>
#include <qo/base/strings/Hash.h>

#include <chrono>

namespace qo::base::log {

namespace {

constexpr std::uint32_t idMask = 0xFFFFFF;

std::uint64_t nowInMicroseconds() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

}  // namespace

KPIMonitor::KPIMonitor(const std::type_info& owner, const std::string& name, const std::string& comment)
    : m_Output(owner, "KPI", flag::standardMask) {
    NPerfLog::StringLookup& lookup = *m_Record.add_lookups();
    lookup.set_id(static_cast<std::int32_t>(strings::hashString(name) & idMask));
    lookup.set_text(name);
    NPerfLog::Item& start = addItem(NPerfLog::Start);
    if (!comment.empty()) {
        start.set_comment(comment);
    }
}

KPIMonitor::~KPIMonitor() {
    NPerfLog::Item& end = addItem(NPerfLog::End);
    end.set_duration(end.timestamp() - m_Record.items(0).timestamp());
    m_Output.debug(m_Record);
    if (Context(typeid(KPIMonitor), "Trace", flag::standardMask & ~0x7u).isDebugEnabled()) {
        traceItems();
    }
}

NPerfLog::Item& KPIMonitor::addItem(NPerfLog::ItemType type) {
    NPerfLog::Item& item = *m_Record.add_items();
    item.set_type(type);
    item.set_timestamp(nowInMicroseconds());
    item.set_id(m_Record.lookups(0).id());
    return item;
}

void KPIMonitor::traceItems() const {
    for (const NPerfLog::Item& item : m_Record.items()) {
        m_Output.debug("%s %s %lluus %lluus %s", m_Record.lookups(0).text().c_str(),
                       item.type() == NPerfLog::Start ? "Start" : "End",
                       static_cast<unsigned long long>(item.timestamp()),
                       static_cast<unsigned long long>(item.duration()), item.comment().c_str());
    }
}

}  // namespace qo::base::log

/*
 * Turns each call into a local DltRecord, closed with the head's tender and written to the queue,
 * so that calls share only the identity and the queue.
 */
#include "DltStreamLogger.h"

#include <qo/base/log/DltFormat.h>
#include <qo/base/log/DltRecord.h>

namespace qo::base::log {

bool DltStreamLogger::announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) {
    // Goes out under the context id "CTXT" instead of the context's own, which is part of the
    // content.
    DltRecord record(m_Identity, head, "CTXT");
    record.addText(head.anchor->name);
    record.addText(head.anchor->id);
    record.addInt32(mask);
    record.addText(pattern);
    m_Queue->write(record.finish(head.tender));
    return true;
}

void DltStreamLogger::sendText(const RecordHead& head, std::string_view text, std::string_view summary) {
    DltRecord record(m_Identity, head, head.anchor->id);
    record.addText(text);
    if (!summary.empty()) {
        record.addText(summary);
    }
    m_Queue->write(record.finish(head.tender));
}

void DltStreamLogger::sendBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) {
    DltRecord record(m_Identity, head, head.anchor->id);
    // DltMessage::isBinaryMessage() looks for this marker in the first argument and for at least
    // three arguments.
    record.addInt32(dlt::protobufMarker);
    record.addInt32(typeId);
    record.addBytes(data);
    m_Queue->write(record.finish(head.tender));
}

}  // namespace qo::base::log

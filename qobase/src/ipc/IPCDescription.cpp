#include <qo/base/ipc/IPCDescription.h>
#include <qo/base/log/Assertion.h>

namespace qo::base::ipc {

void IPCDataList::add(IPC::DataDescription::Type type) {
    m_DataDescription.emplace_back().set_type(type);
}

void IPCDataList::addMessage(const google::protobuf::MessageLite& prototype) {
    add(IPC::DataDescription::TYPE_MESSAGE);
    m_DataDescription.back().set_message_key(static_cast<std::uint32_t>(m_Prototypes.size()));
    m_Prototypes.emplace_back(prototype.New());
}

const IPC::DataDescription& IPCDataList::get(std::size_t i) const {
    if (i >= size()) {
        log::assertionFailed(__FILE__, __LINE__, "i < m_DataDescription->size()");
    }
    return m_DataDescription[i];
}

std::unique_ptr<google::protobuf::MessageLite> IPCDataList::createMessage(std::size_t i) const {
    const IPC::DataDescription& item = get(i);
    if (!item.has_message_key()) {
        return nullptr;
    }
    return std::unique_ptr<google::protobuf::MessageLite>(m_Prototypes[item.message_key()]->New());
}

const IPCEvent* IPCInterface::findEvent(std::uint32_t id) const {
    const auto found = m_Events.find(id);
    return found == m_Events.end() ? nullptr : &found->second;
}

const IPCRequest* IPCInterface::findRequest(std::uint32_t id) const {
    const auto found = m_Requests.find(id);
    return found == m_Requests.end() ? nullptr : &found->second;
}

}  // namespace qo::base::ipc

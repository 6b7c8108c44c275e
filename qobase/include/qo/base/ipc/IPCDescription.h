#pragma once

#include <IPC.pb.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// Describes the events and requests of an interface between two processes. These are plain values: fill them on one
/// thread, then read them from any.
///
///     IPCRequest add{"Add", 1, {}, {}};
///     add.arguments.add(IPC::DataDescription::TYPE_UINT32);
///     IPCInterface calculator;
///     calculator.addRequest(add);
namespace qo::base::ipc {

/// The types of a message's items, in their order.
class IPCDataList {
public:
    void add(IPC::DataDescription::Type type);

    /// Adds an item that is a protobuf message of the prototype's class.
    void addMessage(const google::protobuf::MessageLite& prototype);

    std::size_t size() const { return m_DataDescription.size(); }

    /// `i` must be less than size().
    const IPC::DataDescription& get(std::size_t i) const;

    /// An empty message of the class of item `i`. Null if the item wasn't added with addMessage.
    std::unique_ptr<google::protobuf::MessageLite> createMessage(std::size_t i) const;

private:
    std::vector<IPC::DataDescription> m_DataDescription;
    std::vector<std::shared_ptr<const google::protobuf::MessageLite>> m_Prototypes;  // by message_key
};

struct IPCEvent {
    std::string name;
    std::uint32_t id = 0;
    IPCDataList items;
};

struct IPCRequest {
    std::string name;
    std::uint32_t id = 0;
    IPCDataList arguments;
    IPCDataList results;
};

class IPCInterface {
public:
    /// An id that is there already keeps its first entry.
    void addEvent(const IPCEvent& event) { m_Events.emplace(event.id, event); }
    void addRequest(const IPCRequest& request) { m_Requests.emplace(request.id, request); }

    /// Null for an unknown id.
    const IPCEvent* findEvent(std::uint32_t id) const;
    const IPCRequest* findRequest(std::uint32_t id) const;

private:
    std::map<std::uint32_t, IPCEvent> m_Events;
    std::map<std::uint32_t, IPCRequest> m_Requests;
};

}  // namespace qo::base::ipc

#pragma once

#include <qo/iface/adaptor/jsonws/ProviderBase.h>

#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace qo::iface::adaptor::jsonws {

/// Lists the available interfaces for a peer that asks, and sends each change to the peers that registered for it. A
/// peer asks first and registers then; what changed in between is sent when it registers.
class InterfaceStatusProvider final : public ProviderBase {
public:
    static constexpr const char* Interface = "qo.iface.adaptor.jsonws.Interface";
    static constexpr const char* Method = "GetAvailableInterfaces";
    static constexpr const char* Signal = "UpdateInterface";

    explicit InterfaceStatusProvider(const std::shared_ptr<JsonWsCommunicationTask>& task)
        : ProviderBase(task, "", Interface) {}

    void registered() override { setConnected(true); }

    /// Thread-safe. Publish the changes of one provider from one thread.
    void publish(const ProviderBase& provider, bool available);

    void connectionClosed(ConnectionId connection) override { unregisterClient(Signal, connection); }

private:
    Outcome request(const std::string& method, JsonView args, const JsonText& token, ConnectionId connection,
                    Backlog::Entry entry) override;
    bool registerClient(const std::string& signal, bool forceSend, ConnectionId connection) override;
    bool unregisterClient(const std::string& signal, ConnectionId connection) override;

    struct Client {
        bool isRegistered = false;
        std::map<const ProviderBase*, std::string> missed;  // the latest change of each provider, until then
    };

    std::mutex m_Mutex;
    std::map<ConnectionId, Client> m_Clients;  // guarded by m_Mutex
};

}  // namespace qo::iface::adaptor::jsonws

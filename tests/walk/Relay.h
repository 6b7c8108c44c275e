#pragma once

#include <qo/comm/DynamicProxy.h>
#include <qo/core/ResourcesBinder.h>
#include <qo/iface/adaptor/jsonws/CalledInterface.h>
#include <qo/iface/adaptor/jsonws/ServedInterface.h>

#include <functional>
#include <ostream>
#include <vector>

// All four adaptors of each interface, for a test that doesn't know its types. Emitter.cpp writes the table.
namespace walk {

namespace jsonws = qo::iface::adaptor::jsonws;

/// A function-call facade whose implementation is a client object of the same interface.
struct JoinedCalls {
    qo::comm::DynamicProxy proxy;  // of the facade
    std::function<void()> end;     // keeps both alive; call it once, to release the client object
};

/// The client object passes on to `target` whatever the facade gets.
template <auto createFacade, auto createClient>
JoinedCalls joinCalls(const qo::comm::DynamicProxy& target, const qo::core::ResourcesBinder& ofFacade,
                      const qo::core::ResourcesBinder& ofClient) {
    const auto facade = createFacade(ofFacade);
    auto* const client = createClient(target, ofClient);
    facade->setListener(client);
    return {facade->proxy(), [facade, client] {
                facade->setListener(nullptr);
                client->release();
            }};
}

struct Relay {
    const jsonws::ServedInterface& provider;
    const jsonws::CalledInterface& facade;
    JoinedCalls (*joinCalls)(const qo::comm::DynamicProxy&, const qo::core::ResourcesBinder&,
                             const qo::core::ResourcesBinder&);
};

inline std::ostream& operator<<(std::ostream& stream, const Relay& relay) {
    return stream << relay.facade.interface.name;
}

/// One for each interface that has a definition.
const std::vector<Relay>& relays();

}  // namespace walk

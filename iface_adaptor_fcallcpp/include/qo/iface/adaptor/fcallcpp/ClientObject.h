#pragma once

#include <qo/core/Allocator.h>
#include <qo/iface/Members.h>
#include <qo/iface/adaptor/fcallcpp/ClientBase.h>

#include <new>
#include <type_traits>
#include <utility>

namespace qo::iface::adaptor::fcallcpp {

/// Implements the SDK interface's four common functions with ClientBase. The generated client class adds the
/// operations.
template <class Sdk>
class ClientObject : public Sdk, public ClientBase {
public:
    using Listener = typename Sdk::IListener;

    ClientObject(const ClientType& type, const comm::DynamicProxy& proxy, const core::ResourcesBinder& resources)
        : ClientBase(type, static_cast<Sdk*>(this), proxy, resources) {}

    void release() final { close(); }
    bool addListener(Listener* listener) final { return attach(listener); }
    bool removeListener(Listener* listener) final { return detach(listener); }
    bool deliverNext(Listener* listener) final { return deliver(listener); }
};

/// A new client object that belongs to the application until its release; null when there is no memory for it.
template <class Client>
Client* openClient(const comm::DynamicProxy& proxy, const core::ResourcesBinder& resources) {
    try {
        const auto client = core::makeShared<Client>(resources.model, proxy, resources);
        client->open();
        return client.get();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

/// Makes an operation's entry in a client's table from its result, its three callbacks and, where it has one, its
/// error.
template <class Listener, class Result, auto Answered, auto Refused, auto Released, class Error = void>
constexpr ClientType::Operation operation() {
    return {[](void* listener, const comm::PendingCall& call) {
        auto& target = *static_cast<Listener*>(listener);
        switch (call.status()) {
            case comm::CallStatus::Answered:
                Members<Result>::with(*static_cast<const Result*>(call.outcome()),
                                      [&](auto... member) { (target.*Answered)(call.context(), member.value...); });
                break;
            case comm::CallStatus::Refused:
                if constexpr (std::is_void_v<Error>) {
                    (target.*Refused)(call.context());
                } else {
                    (target.*Refused)(call.context(), *static_cast<const Error*>(call.outcome()));
                }
                break;
            case comm::CallStatus::Released:
                (target.*Released)(call.context());
                break;
        }
    }};
}

/// Makes an attribute's entry from its status and its two callbacks.
template <class Listener, class Status, auto Changed, auto Closed>
constexpr ClientType::Attribute attribute() {
    return {[](void* listener, const void* status) {
                Members<Status>::with(*static_cast<const Status*>(status), [&](auto... member) {
                    (static_cast<Listener*>(listener)->*Changed)(member.value...);
                });
            },
            [](void* listener) { (static_cast<Listener*>(listener)->*Closed)(); }};
}

template <class Sdk>
constexpr ClientType clientType(const comm::InterfaceType& interface, const ClientType::Operation* operations,
                                const ClientType::Attribute* attributes) {
    using Listener = typename Sdk::IListener;
    return {
        interface,
        operations,
        attributes,
        [](void* listener, void* source) { static_cast<Listener*>(listener)->onAvailable(static_cast<Sdk*>(source)); },
        [](void* listener, void* source) {
            static_cast<Listener*>(listener)->onUnavailable(static_cast<Sdk*>(source));
        },
        [](void* listener, void* source) { static_cast<Listener*>(listener)->drain(static_cast<Sdk*>(source)); }};
}

}  // namespace qo::iface::adaptor::fcallcpp

#pragma once

#include <qo/core/Allocator.h>
#include <qo/iface/Members.h>
#include <qo/iface/adaptor/fcallcpp/Facade.h>

#include <utility>

namespace qo::iface::adaptor::fcallcpp {

/// A Facade that is also the listener to which an implementation of the SDK interface reports. The generated facade
/// class adds the callbacks.
template <class Sdk>
class ImplementationFacade : public Sdk::IListener, public Facade {
public:
    using Facade::Facade;
    ~ImplementationFacade() override { setListener(nullptr); }

    /// Attaches the application's implementation, or detaches it with null. False when one is attached already.
    bool setListener(Sdk* implementation) {
        return attach(implementation, static_cast<typename Sdk::IListener*>(this));
    }

    void onAvailable(Sdk*) final { setAvailable(true); }
    void onUnavailable(Sdk*) final { setAvailable(false); }

protected:
    template <class Result, class... Members>
    void answer(std::size_t operation, void* context, const Members&... members) {
        if (auto call = take(operation, context)) {
            call.template result<Result>() = Result{members...};
            call.answer();
        }
    }

    void refuse(std::size_t operation, void* context) {
        if (auto call = take(operation, context)) {
            call.refuse();
        }
    }
    template <class Error>
    void refuse(std::size_t operation, void* context, const Error& error) {
        if (auto call = take(operation, context)) {
            *static_cast<Error*>(call.error()) = error;
            call.refuse();
        }
    }

    void drop(std::size_t operation, void* context) { take(operation, context).release(); }

    template <class Status, class... Members>
    void changed(std::size_t attribute, const Members&... members) {
        if (const auto value = makeValue(attribute)) {
            value->template as<Status>() = Status{members...};
            publish(attribute, value);
        }
    }
};

/// Makes an operation's entry in a facade's table from its argument and the implementation's function.
template <class Sdk, class Argument, auto Function>
constexpr FacadeType::Operation forward() {
    return {[](void* implementation, const void* argument, void* context) {
        Members<Argument>::with(*static_cast<const Argument*>(argument), [&](auto... member) {
            (static_cast<Sdk*>(implementation)->*Function)(member.value..., context);
        });
    }};
}

/// Makes an attribute's entry from the implementation's subscribe and unsubscribe.
template <class Sdk, auto Subscribe, auto Unsubscribe>
constexpr FacadeType::Attribute switches() {
    return {[](void* implementation) { (static_cast<Sdk*>(implementation)->*Subscribe)(); },
            [](void* implementation) { (static_cast<Sdk*>(implementation)->*Unsubscribe)(); }};
}

template <class Sdk>
constexpr FacadeType facadeType(const FacadeType::Operation* operations, const FacadeType::Attribute* attributes) {
    using Listener = typename Sdk::IListener;
    return {operations, attributes,
            [](void* implementation, void* listener) {
                static_cast<Sdk*>(implementation)->addListener(static_cast<Listener*>(listener));
            },
            [](void* implementation, void* listener) {
                static_cast<Sdk*>(implementation)->removeListener(static_cast<Listener*>(listener));
            }};
}

}  // namespace qo::iface::adaptor::fcallcpp

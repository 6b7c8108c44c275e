#pragma once

#include <qo/comm/Call.h>
#include <qo/comm/InterfaceType.h>
#include <qo/iface/adaptor/jsonws/JsonView.h>

#include <cstddef>
#include <memory>

namespace qo::iface {
struct Shape;
}

namespace qo::iface::adaptor::jsonws {

/// What became of a request whose arguments were to be read and handed to the implementation.
enum class Placement { Placed, Unreadable, Unreachable };

/// An operation that this process serves.
struct ServedOperation {
    /// Reads the arguments and calls the implementation with them. Adds their heap memory to `memory`.
    Placement (*place)(JsonView args, const comm::DynamicProxy& implementation, const comm::OperationType& operation,
                       std::shared_ptr<comm::ICaller> caller, std::size_t& memory);
    const Shape* result;
    const Shape* error;  // null where a refusal carries nothing
    bool secret;         // logs show its messages without their content
};

/// The record of an attribute that this process serves.
struct ServedAttribute {
    const Shape* status;
    bool secret;
};

/// What a Provider needs to know of an interface. There is one generated constant for each interface, such as
/// com::corvane::navigation::LifecycleProvider.
struct ServedInterface {
    const comm::InterfaceType& interface;
    const ServedOperation* operations;  // in the order of the type's tables
    const ServedAttribute* attributes;
};

}  // namespace qo::iface::adaptor::jsonws

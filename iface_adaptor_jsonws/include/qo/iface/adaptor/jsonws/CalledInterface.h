#pragma once

#include <qo/comm/InterfaceType.h>

namespace qo::iface {
struct Shape;
}

namespace qo::iface::adaptor::jsonws {

/// The records of an operation that a peer serves.
struct CalledOperation {
    const Shape* argument;
    const Shape* result;
    const Shape* error;  // null where a refusal carries nothing
    bool secret;         // logs show its messages without their content
};

/// The record of an attribute that a peer serves.
struct CalledAttribute {
    const Shape* status;
    bool secret;
};

/// What a Facade needs to know of an interface. There is one generated constant for each interface, such as
/// com::corvane::navigation::LifecycleFacade.
struct CalledInterface {
    const comm::InterfaceType& interface;
    const CalledOperation* operations;  // in the order of the type's tables
    const CalledAttribute* attributes;
};

}  // namespace qo::iface::adaptor::jsonws

#pragma once

#include <qo/comm/InterfaceType.h>

#include <json/value.h>

namespace qo::iface::adaptor::jsonws {

/// How an operation that a peer serves travels: arguments go out, a result or an error comes back.
struct CalledOperation {
    bool (*writeArgument)(const void* argument, Json::Value& args);
    bool (*readResult)(const Json::Value& args, void* result);
    bool (*readError)(const Json::Value& customError, void* error);  // null where a refusal carries nothing
    bool secret;                                                     // logs show its messages without their args
};

/// How an attribute that a peer serves travels.
struct CalledAttribute {
    bool (*readStatus)(const Json::Value& args, void* status);
    bool secret;
};

/// An interface that a peer serves, as a Facade needs it: beside each line of the interface's type, how its records are
/// written and read. There is one generated constant an interface, such as com::corvane::navigation::LifecycleFacade.
struct CalledInterface {
    const comm::InterfaceType& interface;
    const CalledOperation* operations;  // in the order of the type's tables
    const CalledAttribute* attributes;
};

}  // namespace qo::iface::adaptor::jsonws

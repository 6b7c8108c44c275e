#pragma once

#include <qo/comm/Call.h>
#include <qo/comm/InterfaceType.h>

#include <json/value.h>

#include <memory>

namespace qo::iface::adaptor::jsonws {

/// What became of a request whose arguments were to be read and handed to the implementation.
enum class Placement { Placed, Unreadable, Unreachable };

/// How an operation that this process serves travels: arguments come in, a result or an error goes back.
struct ServedOperation {
    Placement (*place)(const Json::Value& args, const comm::DynamicProxy& implementation,
                       const comm::OperationType& operation, std::shared_ptr<comm::ICaller> caller);
    bool (*writeResult)(const void* result, Json::Value& args);
    bool (*writeError)(const void* error, Json::Value& customError);  // null where a refusal carries nothing
    bool secret;                                                      // logs show its messages without their args
};

/// How an attribute that this process serves travels.
struct ServedAttribute {
    bool (*writeStatus)(const void* status, Json::Value& args);
    bool secret;
};

/// An interface that this process serves to its peers, as a Provider needs it: beside each line of the interface's
/// type, how its records are read and written. There is one generated constant an interface, such as
/// com::corvane::navigation::LifecycleProvider.
struct ServedInterface {
    const comm::InterfaceType& interface;
    const ServedOperation* operations;  // in the order of the type's tables
    const ServedAttribute* attributes;
};

}  // namespace qo::iface::adaptor::jsonws

/*
 * Turns record types into constant table lines whose fields are plain pointers and a flag, so the
 * record types no longer show in them. Lines for called interfaces hold only shapes; a served
 * operation swaps its argument shape for an instance of place, which decodes a request and sends
 * it on.
 */
#pragma once

#include <qo/iface/adaptor/jsonws/CalledInterface.h>
#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/adaptor/jsonws/ServedInterface.h>

#include <type_traits>
#include <utility>

// Makes the lines of an interface's tables from the types of its records:
//
//     constexpr CalledOperation operations[] = {
//         calledOperation<Lifecycle::GetVersionArg, Lifecycle::GetVersionRes>(),
//         secret(calledOperation<Lifecycle::SetConfigItemsArg, Lifecycle::SetConfigItemsRes>()),
//     };
namespace qo::iface::adaptor::jsonws {

template <class Error>
constexpr const Shape* errorShape() {
    // void stands for a refusal without content and has no shape to point to.
    if constexpr (std::is_void_v<Error>) {
        return nullptr;
    } else {
        return &shapeOf<Error>();
    }
}

// Adds the decoded argument's heap memory to `memory`, which the caller initialises.
template <class Argument>
Placement place(JsonView args, const comm::DynamicProxy& implementation, const comm::OperationType& operation,
                std::shared_ptr<comm::ICaller> caller, std::size_t& memory) {
    Argument argument{};
    if (!fromJson(args, shapeOf<Argument>(), &argument, memory)) {
        // The argument may be partly filled here; it is dropped and nothing is sent.
        return Placement::Unreadable;
    }
    const bool sent =
        comm::PendingCall::send<Argument>(implementation, operation, std::move(caller), nullptr, std::move(argument));
    return sent ? Placement::Placed : Placement::Unreachable;
}

template <class Argument, class Result, class Error = void>
constexpr CalledOperation calledOperation() {
    // Initialised by position: argument and result share a type, so swapping them would still
    // compile.
    return {&shapeOf<Argument>(), &shapeOf<Result>(), errorShape<Error>(), false};
}

template <class Status>
constexpr CalledAttribute calledAttribute() {
    return {&shapeOf<Status>(), false};
}

template <class Argument, class Result, class Error = void>
constexpr ServedOperation servedOperation() {
    return {place<Argument>, &shapeOf<Result>(), errorShape<Error>(), false};
}

template <class Status>
constexpr ServedAttribute servedAttribute() {
    return {&shapeOf<Status>(), false};
}

/// Marks a line whose records have secret members.
template <class Line>
constexpr Line secret(Line line) {
    // Changes only the by-value copy, so the call works inside a constexpr table.
    line.secret = true;
    return line;
}

}  // namespace qo::iface::adaptor::jsonws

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
//         secret(calledOperation<Lifecycle::LogInArg, Lifecycle::LogInRes, Lifecycle::LogInErr>()),
namespace qo::iface::adaptor::jsonws {

template <class Record>
bool write(const void* record, Json::Value& json) {
    return toJson(json, *static_cast<const Record*>(record));
}

template <class Record>
bool read(const Json::Value& json, void* record) {
    return fromJson(json, *static_cast<Record*>(record));
}

template <class Argument>
Placement place(const Json::Value& args, const comm::DynamicProxy& implementation, const comm::OperationType& operation,
                std::shared_ptr<comm::ICaller> caller) {
    Argument argument{};
    if (!fromJson(args, argument)) {
        return Placement::Unreadable;
    }
    const bool sent =
        comm::PendingCall::send<Argument>(implementation, operation, std::move(caller), nullptr, std::move(argument));
    return sent ? Placement::Placed : Placement::Unreachable;
}

template <class Argument, class Result, class Error = void>
constexpr CalledOperation calledOperation() {
    if constexpr (std::is_void_v<Error>) {
        return {write<Argument>, read<Result>, nullptr, false};
    } else {
        return {write<Argument>, read<Result>, read<Error>, false};
    }
}

template <class Status>
constexpr CalledAttribute calledAttribute() {
    return {read<Status>, false};
}

template <class Argument, class Result, class Error = void>
constexpr ServedOperation servedOperation() {
    if constexpr (std::is_void_v<Error>) {
        return {place<Argument>, write<Result>, nullptr, false};
    } else {
        return {place<Argument>, write<Result>, write<Error>, false};
    }
}

template <class Status>
constexpr ServedAttribute servedAttribute() {
    return {write<Status>, false};
}

/// Marks a line whose records have secret members.
template <class Line>
constexpr Line secret(Line line) {
    line.secret = true;
    return line;
}

}  // namespace qo::iface::adaptor::jsonws

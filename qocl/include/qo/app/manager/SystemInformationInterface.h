#pragma once

#include <qo/comm/InterfaceType.h>

#include <string>

namespace qo::app::manager {

/// The interface of the component "SystemInformationServer": the deployer's operations as asynchronous calls.
///
///     comm::PendingCall::send<SystemInformationInterface::SavePersistencyArg>(
///         proxy, SystemInformationInterface::SavePersistency, self, nullptr);
struct SystemInformationInterface {
    struct SavePersistencyArg {};
    struct SavePersistencyResult {
        double seconds = 0;  // until all components had saved
    };
    static const comm::OperationType SavePersistency;

    /// See Deploy::runtimeCommand().
    struct RuntimeCommandArg {
        std::string request;
    };
    struct RuntimeCommandResult {
        std::string answer;
    };
    static const comm::OperationType RuntimeCommand;
};

}  // namespace qo::app::manager

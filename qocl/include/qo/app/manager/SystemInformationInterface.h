#pragma once

#include <qo/comm/InterfaceType.h>

#include <string>

namespace qo::app::manager {

/// What the component "SystemInformationServer" offers to the others of its deployment: the deployer's own operations,
/// without waiting for them.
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

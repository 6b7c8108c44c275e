// A sample application. It gets guidance to a destination, and reports the traffic on the way to the navigation:
//     cd examples/application && sample_application --config+=navigation.cfg

#include "Drive.h"
#include "Say.h"
#include "TrafficService.h"

#include <qo/sdk/createDuvodarUD.h>

#include <cstdlib>
#include <iostream>

namespace {

/// Returns an empty string on success, or else the reason for the failure.
std::string driveToTheMuseum(qo::sdk::DuvodarUD& sdk) {
    sample::navigation::LocationInfos::ExternalLocation destination;
    destination.name = "the Harbour Museum";
    destination.coordinate.latitude = 54.3233;
    destination.coordinate.longitude = 10.1394;

    sample::say("has started the library, and waits for the navigation");
    return sample::Drive(sdk, destination).run(std::chrono::seconds(60));
}

}  // namespace

int main(int count, char** arguments) {
    auto* const sdk = qo_sdk_createDuvodarUDClient();
    sdk->addCommandLine(count, arguments);

    sample::TrafficService traffic;
    sdk->setVicsOnHorizonImplementation(&traffic);

    const std::string failure = sdk->start() == 0 ? driveToTheMuseum(*sdk) : "the library failed to start";

    sdk->stop();
    sdk->setVicsOnHorizonImplementation(nullptr);  // otherwise the library would keep it for the next start
    if (!failure.empty()) {
        std::cerr << "[application]    gives up: " << failure << '\n';
        return EXIT_FAILURE;
    }
    return EXIT_SUCCESS;
}

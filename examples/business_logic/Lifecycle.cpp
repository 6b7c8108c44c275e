/*
 * Holds a JSON text that pairs each listed operation with either the "result" it returns or the
 * "signals" it emits, so this behaviour is data rather than code.
 */
#include "Lifecycle.h"

namespace sample {

// The declaration in Lifecycle.h gives this constant external linkage; without that include, a
// const at namespace scope would be private to this file. The compiler sees only a raw string, so
// a JSON mistake passes the build and shows when the text is parsed.
const char* const LifecycleBehaviour = R"json(
{
    "operations": {
        "GetVersion": {"result": {"apiVersion":
            {"MajorNum": 3, "MinorNum": 2, "MicroNum": 1, "VersionString": "3.2.1"}}},
        "GetSystemVersion": {"result": {"SystemVersion": "sample system 1.0"}},
        "GetNavigationVersion": {"result": {"navigationVersion":
            {"MajorNum": 1, "MinorNum": 0, "MicroNum": 0, "VersionString": "sample business logic 1.0.0"}}},
        "GetDBVersion": {"signals": {"DBVersion": {"DBVersion": "sample map 2024.1"}}},
        "Initialize": {"signals": {"StateOfOperation": {"stateOfOperation": "STARTED"}}},
        "Stop": {"signals": {"StateOfOperation": {"stateOfOperation": "STOPPED"}}},
        "Restart": {"signals": {"StateOfOperation": {"stateOfOperation": "STARTED"}}},
        "SetLanguage": {"signals": {"SystemLanguageChanged": {"LanguageCode": "$languageCodeHMI"}}},
        "SetDistanceUnit": {"signals": {"DistanceUnitChanged": {"distanceUnit": "$distanceUnit"}}},
        "SetConfigItems": {"signals": {"SetConfigResult": {"configResultCode": "SUCCESS"}}},
        "GetVehicleFuelType": {"result": {"vehicleFuelType": "$vehicleFuelType"}},
        "GetVehicleModeType": {"result": {"vehicleModeType": "$vehicleModeType"}},
        "SetWindowMode": {"signals": {"NotifyWindowModeChange": {"windowId": "$windowId", "windowMode": "$windowMode"}}},
        "GetWindowMode": {"result": {"windowMode": "$windowMode"}}
    }
}
)json";

}  // namespace sample

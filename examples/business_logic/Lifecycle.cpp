#include "Lifecycle.h"

namespace sample {

// An operation says what its requests look like, what it answers, and which attributes change with it. A "$name" stands
// for what the last request said under that name, and for what stands here before the first. An attribute says what a
// peer gets that asks for its value before there is one.
const char* const LifecycleDefinition = R"json(
{
    "operations": {
        "GetVersion": {"result": {"apiVersion":
            {"MajorNum": 3, "MinorNum": 2, "MicroNum": 1, "VersionString": "3.2.1"}}},
        "GetSystemVersion": {"result": {"SystemVersion": "sample system 1.0"}},
        "GetNavigationVersion": {"result": {"navigationVersion":
            {"MajorNum": 1, "MinorNum": 0, "MicroNum": 0, "VersionString": "sample business logic 1.0.0"}}},
        "GetDBVersion": {"signals": {"DBVersion": {"DBVersion": "sample map 2024.1"}}},
        "Initialize": {
            "args": {"configurationInfos": {
                "softwareVariant": "TOSK",
                "screenSize": {"width": 0, "height": 0, "displayAspectRatio": "DISPLAY_ASPECT_RATIO__15_9"},
                "userProfile": "USER_PROFILE__ANONYMOUS",
                "hmiLanguageCodeAsString": "",
                "sdsLanguageCodeAsString": "",
                "trafficTextLanguageCodeAsString": "",
                "clusterLanguageCodeAsString": "",
                "hmiLanguageCode": "UNKNOWN",
                "sdsLanguageCode": "UNKNOWN",
                "trafficTextLanguageCode": "UNKNOWN",
                "clusterLanguageCode": "UNKNOWN",
                "distanceUnitSystem": "METRIC",
                "distanceUnit": "METERS",
                "dateFormat": "UNSET",
                "timeFormat": "UNSET",
                "regionType": "UNKNOWN",
                "vehicleType": "UNKNOWN",
                "vehicleBrandType": "UNKNOWN",
                "limitedFeatureMode": {"requiredFeatures": [], "isActive": false},
                "lightMode": "DAY",
                "navigationUnitIdentifier": "",
                "defaultVehicleProfile": {
                    "optionVehicleType": "PASSENGER_CAR",
                    "unitSystemForVehicleProfile": "METRIC",
                    "maxSpeed": 0,
                    "heightOfVehicle": 0,
                    "widthOfVehicle": 0,
                    "lengthOfVehicle": 0,
                    "maxWeightOfVehicle": 0,
                    "maxLoadPerAxleOfVehicle": 0,
                    "ecoVehicleType": 0,
                    "ecoEngineType": 0,
                    "optionRoofLoad": "USE_NO_ROOFLOAD",
                    "optionTrailer": "USE_NO_TRAILER",
                    "optionCargoType": "WATER_POLLUTING"
                },
                "systemPowerMode": "IGNITION_ON",
                "systemType": "UNKNOWN",
                "tcuStatus": "UNKNOWN",
                "systemState": "BACKGROUND",
                "defaultPosition": {"latitude": 0, "longitude": 0},
                "defaultPositionHeading": 0,
                "displayTimeOffset": 0,
                "timeZoneAndDSTConsideration": "NOT_REQUIRED",
                "implicitMapViewCreationFlag": false,
                "isTrafficRegion": false,
                "genericConfiguration": []
            }},
            "signals": {"StateOfOperation": {"stateOfOperation": "STARTED"}}
        },
        "Stop": {"signals": {"StateOfOperation": {"stateOfOperation": "STOPPED"}}},
        "Restart": {
            "args": {"configurationInfos": {}},
            "signals": {"StateOfOperation": {"stateOfOperation": "STARTED"}}
        },
        "RestoreFactorySettings": {"args": {"restoreType": "USER_DATA", "userProfileGroup": "CURRENT_USER"}},
        "ApplySettings": {},
        "RestoreDefaultSettings": {"args": {"settingsGroup": "ALL"}},
        "ActivateLimitedMode": {"args": {"requiredFeatures": []}},
        "DeactivateLimitedMode": {},
        "SetLanguage": {
            "args": {
                "languageCodeHMIAsString": "", "languageCodeHMI": "UNKNOWN",
                "languageCodeSDSAsString": "", "languageCodeSDS": "UNKNOWN",
                "languageCodeTrafficTextAsString": "", "languageCodeTrafficText": "UNKNOWN",
                "languageCodeClusterAsString": "", "languageCodeCluster": "UNKNOWN"
            },
            "signals": {"SystemLanguageChanged": {"LanguageCode": "$languageCodeHMI"}}
        },
        "SetDisplayTimeOffset": {"args": {"displayTimeOffset": 0, "timeZoneAndDSTConsideration": "NOT_REQUIRED"}},
        "SetDistanceUnitSystem": {"args": {"unitSystem": "METRIC"}},
        "SetDistanceUnit": {
            "args": {"distanceUnit": "METERS"},
            "signals": {"DistanceUnitChanged": {"distanceUnit": "$distanceUnit"}}
        },
        "SetDateFormat": {"args": {"dateFormat": "UNSET"}},
        "SetTimeFormat": {"args": {"timeFormat": "UNSET"}},
        "SetDefaultPosition": {"args": {"coordinate": {"latitude": 0, "longitude": 0}, "defaultPositionHeading": 0}},
        "ConfigureLightMode": {"args": {"lightMode": "DAY"}},
        "SetSystemPowerMode": {"args": {"systemPowerMode": "IGNITION_ON"}},
        "SetTCUStatus": {"args": {"tcuStatus": "UNKNOWN"}},
        "SetUserProfile": {"args": {"userProfile": "USER_PROFILE__ANONYMOUS"}},
        "CopyUserProfileToUser": {"args": {"targetUserProfile": "USER_PROFILE__ANONYMOUS"}},
        "SetSystemState": {"args": {"systemState": "BACKGROUND"}},
        "SetConfigItems": {
            "args": {"configItemGroupName": "", "configItems": []},
            "signals": {"SetConfigResult": {"configResultCode": "SUCCESS"}}
        },
        "SetVehicleFuelType": {"args": {"vehicleFuelType": "PETROL"}},
        "SetVehicleModeType": {"args": {"vehicleModeType": "NORMAL_VEHICLE"}},
        "GetVehicleFuelType": {"result": {"vehicleFuelType": "$vehicleFuelType"}},
        "GetVehicleModeType": {"result": {"vehicleModeType": "$vehicleModeType"}},
        "SetWindowMode": {
            "args": {"windowId": "WINDOWID_MAIN", "windowMode": "WINDOWMODE_FULL_SCREEN"},
            "signals": {"NotifyWindowModeChange": {"windowId": "$windowId", "windowMode": "$windowMode"}}
        },
        "GetWindowMode": {"args": {"windowId": "WINDOWID_MAIN"}, "result": {"windowMode": "$windowMode"}},
        "FCallConnectTest": {}
    },
    "attributes": {
        "NotifyWindowModeChange": {"windowId": "WINDOWID_MAIN", "windowMode": "WINDOWMODE_FULL_SCREEN"},
        "StateOfOperation": {"stateOfOperation": "UNKNOWN"},
        "ConfigItemsToBeRegistered": {"registeredConfigItemsList": {"registeredConfigItemsList": []}},
        "ConfigItems": {
            "configItemGroupName": "",
            "configItemsGetResult": {"resultCode": "UNKNOWN", "configItems": []}
        },
        "SetConfigResult": {"configResultCode": "UNKNOWN"},
        "SystemLanguageChanged": {"LanguageCode": "UNKNOWN"},
        "DistanceUnitChanged": {"distanceUnit": "METERS"},
        "DBVersion": {"DBVersion": ""},
        "NotifyMarket": {"market": "UNKNOWN"},
        "NotifyIsEngineerMode": {"isEngineerMode": false}
    }
}
)json";

}  // namespace sample

// Records into JSON values and back: the generated codec against jsoncpp code written by hand for the same record.

#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/mgr/com/corvane/navigation/CommonTypes.h>
#include <qo/iface/mgr/com/corvane/navigation/ConfigurationInfos.h>

#include <benchmark/benchmark.h>
#include <json/value.h>

#include <cstdlib>
#include <cstring>
#include <string>

namespace {

using qo::iface::adaptor::jsonws::fromJson;
using qo::iface::adaptor::jsonws::toJson;
using namespace qo::sdk::com::corvane::navigation::ConfigurationInfos;
using qo::sdk::com::corvane::navigation::CommonTypes::Version;

Version sample(Version*) {
    return {4, 12, 1, "4.12.1"};
}
VehicleProfile sample(VehicleProfile*) {
    VehicleProfile profile;
    profile.maxSpeed = 130;
    profile.heightOfVehicle = 160;
    profile.widthOfVehicle = 180;
    profile.lengthOfVehicle = 450;
    profile.maxWeightOfVehicle = 1900;
    profile.optionVehicleType = VehicleCategory::TAXI;
    profile.optionRoofLoad = RoofLoadOption::USE_ROOFLOAD_SMALL;
    profile.optionCargoType = CargoType::NO_LOAD;
    return profile;
}
ConfigItemsGetResult sample(ConfigItemsGetResult*) {
    return {ConfigResultCode::SUCCESS, {100, ConfigItem{"AudioGuidanceVolume", "medium, a little more in the city"}}};
}

// ---- By hand

constexpr const char* categories[] = {"PASSENGER_CAR", "TRUCK",       "BUS",       "RESIDENT", "HEAVYDUTY",
                                      "PUBLIC_BUS",    "PRIVATE_BUS", "EMERGENCY", "TAXI",     "MILITARY",
                                      "MOTORCYCLE",    "MOPED",       "BIKE",      "FARM"};
constexpr const char* unitSystems[] = {"METRIC", "IMPERIAL", "BRITISH_IMPERIAL"};
constexpr const char* roofLoads[] = {"USE_NO_ROOFLOAD", "USE_ROOFLOAD_SMALL", "USE_ROOFLOAD_MID", "USE_ROOFLOAD_LARGE"};
constexpr const char* trailers[] = {"USE_NO_TRAILER", "USE_TRAILER_SMALL", "USE_TRAILER_MID", "USE_TRAILER_LARGE"};
constexpr const char* cargoTypes[] = {"WATER_POLLUTING",
                                      "EXPLOSIVE",
                                      "OTHER_DANGEROUS_GOODS",
                                      "NO_LOAD",
                                      "SPECIAL_LOAD",
                                      "GASSES",
                                      "FLAMMABLE_LIQUIDS",
                                      "FLAMMABLE_SOLIDS",
                                      "OXIDIZERS_AND_ORGANIC_PEROXIDES",
                                      "TOXIC_AND_INFECTIOUS_SUBSTANCES",
                                      "RADIOACTIVE_SUBSTANCES",
                                      "CORROSIVE_SUBSTANCES"};
constexpr const char* resultCodes[] = {"UNKNOWN", "SUCCESS", "FAILED", "UNKNOWN_GROUP_NAME"};

template <std::size_t Size>
bool find(const Json::Value& json, const char* const (&names)[Size], int& index) {
    if (!json.isString()) {
        return false;
    }
    const char* const text = json.asCString();
    for (index = 0; index < static_cast<int>(Size); ++index) {
        if (std::strcmp(text, names[index]) == 0) {
            return true;
        }
    }
    return false;
}

template <class Enumeration, std::size_t Size>
bool get(const Json::Value& json, const char* const (&names)[Size], Enumeration& target) {
    int index = 0;
    const bool found = find(json, names, index);
    target = static_cast<Enumeration>(index);
    return found;
}

/// For those that count 0, 33, 66, 100.
template <class Enumeration>
bool getShare(const Json::Value& json, const char* const (&names)[4], Enumeration& target) {
    int index = 0;
    const bool found = find(json, names, index);
    target = static_cast<Enumeration>(index == 3 ? 100 : index * 33);
    return found;
}

bool get(const Json::Value& json, std::uint32_t& target) {
    if (!json.isUInt()) {
        return false;
    }
    target = json.asUInt();
    return true;
}

bool get(const Json::Value& json, std::uint8_t& target) {
    std::uint32_t number = 0;
    if (!get(json, number) || number > 255) {
        return false;
    }
    target = static_cast<std::uint8_t>(number);
    return true;
}

bool get(const Json::Value& json, std::string& target) {
    if (!json.isString()) {
        return false;
    }
    target = json.asString();
    return true;
}

void writeByHand(Json::Value& json, const Version& version) {
    json["MajorNum"] = version.MajorNum;
    json["MinorNum"] = version.MinorNum;
    json["MicroNum"] = version.MicroNum;
    json["VersionString"] = version.VersionString;
}

bool readByHand(const Json::Value& json, Version& version) {
    return json.isObject() && get(json["MajorNum"], version.MajorNum) && get(json["MinorNum"], version.MinorNum) &&
           get(json["MicroNum"], version.MicroNum) && get(json["VersionString"], version.VersionString);
}

void writeByHand(Json::Value& json, const VehicleProfile& profile) {
    json["optionVehicleType"] = categories[static_cast<int>(profile.optionVehicleType)];
    json["unitSystemForVehicleProfile"] = unitSystems[static_cast<int>(profile.unitSystemForVehicleProfile)];
    json["maxSpeed"] = profile.maxSpeed;
    json["heightOfVehicle"] = profile.heightOfVehicle;
    json["widthOfVehicle"] = profile.widthOfVehicle;
    json["lengthOfVehicle"] = profile.lengthOfVehicle;
    json["maxWeightOfVehicle"] = profile.maxWeightOfVehicle;
    json["maxLoadPerAxleOfVehicle"] = profile.maxLoadPerAxleOfVehicle;
    json["ecoVehicleType"] = profile.ecoVehicleType;
    json["ecoEngineType"] = profile.ecoEngineType;
    json["optionRoofLoad"] = roofLoads[static_cast<int>(profile.optionRoofLoad) / 33];
    json["optionTrailer"] = trailers[static_cast<int>(profile.optionTrailer) / 33];
    json["optionCargoType"] = cargoTypes[static_cast<int>(profile.optionCargoType)];
}

bool readByHand(const Json::Value& json, VehicleProfile& profile) {
    return json.isObject() && get(json["optionVehicleType"], categories, profile.optionVehicleType) &&
           get(json["unitSystemForVehicleProfile"], unitSystems, profile.unitSystemForVehicleProfile) &&
           get(json["maxSpeed"], profile.maxSpeed) && get(json["heightOfVehicle"], profile.heightOfVehicle) &&
           get(json["widthOfVehicle"], profile.widthOfVehicle) &&
           get(json["lengthOfVehicle"], profile.lengthOfVehicle) &&
           get(json["maxWeightOfVehicle"], profile.maxWeightOfVehicle) &&
           get(json["maxLoadPerAxleOfVehicle"], profile.maxLoadPerAxleOfVehicle) &&
           get(json["ecoVehicleType"], profile.ecoVehicleType) && get(json["ecoEngineType"], profile.ecoEngineType) &&
           getShare(json["optionRoofLoad"], roofLoads, profile.optionRoofLoad) &&
           getShare(json["optionTrailer"], trailers, profile.optionTrailer) &&
           get(json["optionCargoType"], cargoTypes, profile.optionCargoType);
}

void writeByHand(Json::Value& json, const ConfigItemsGetResult& result) {
    json["resultCode"] = resultCodes[static_cast<int>(result.resultCode)];
    Json::Value& items = json["configItems"];
    items = Json::Value(Json::arrayValue);
    for (const auto& item : result.configItems) {
        Json::Value& entry = items.append(Json::Value(Json::objectValue));
        entry["key"] = item.key;
        entry["Value"] = item.Value;
    }
}

bool readByHand(const Json::Value& json, ConfigItemsGetResult& result) {
    if (!json.isObject() || !get(json["resultCode"], resultCodes, result.resultCode) ||
        !json["configItems"].isArray()) {
        return false;
    }
    result.configItems.clear();
    for (const auto& entry : json["configItems"]) {
        ConfigItem item;
        if (!entry.isObject() || !get(entry["key"], item.key) || !get(entry["Value"], item.Value)) {
            return false;
        }
        result.configItems.push_back(item);
    }
    return true;
}

// ---- The contest

template <class Record, auto write>
void writing(benchmark::State& state) {
    const Record record = sample(static_cast<Record*>(nullptr));
    for (auto _ : state) {
        Json::Value json;
        write(json, record);
        benchmark::DoNotOptimize(json);
    }
}

template <class Record, auto read>
void reading(benchmark::State& state) {
    Json::Value json;
    toJson(json, sample(static_cast<Record*>(nullptr)));
    for (auto _ : state) {
        Record record;
        if (!read(json, record)) {
            std::abort();
        }
        benchmark::DoNotOptimize(record);
    }
}

template <class Record>
constexpr void (*byHandTo)(Json::Value&, const Record&) = writeByHand;
template <class Record>
constexpr bool (*byHandFrom)(const Json::Value&, Record&) = readByHand;

template <class Record>
void contest(const std::string& name) {
    benchmark::RegisterBenchmark((name + " written by hand").c_str(), writing<Record, byHandTo<Record>>);
    benchmark::RegisterBenchmark((name + " written").c_str(), writing<Record, toJson<Record>>);
    benchmark::RegisterBenchmark((name + " read by hand").c_str(), reading<Record, byHandFrom<Record>>);
    benchmark::RegisterBenchmark((name + " read").c_str(), reading<Record, fromJson<Record>>);
}

const bool registered = [] {
    contest<Version>("Version");
    contest<VehicleProfile>("VehicleProfile");
    contest<ConfigItemsGetResult>("100 ConfigItems");
    return true;
}();

}  // namespace

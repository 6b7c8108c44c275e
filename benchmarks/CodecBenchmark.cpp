// Records into text and back. Beside each stands what jsoncpp needs for the same text and its Json::Value alone, before
// any record is touched.

#include <qo/iface/adaptor/jsonws/Codec.h>
#include <qo/iface/adaptor/jsonws/JsonDocument.h>
#include <qo/iface/mgr/com/corvane/navigation/CommonTypes.h>
#include <qo/iface/mgr/com/corvane/navigation/InfoTypes.h>
#include <qo/iface/mgr/com/corvane/navigation/LocationInfos.h>

#include <benchmark/benchmark.h>
#include <json/reader.h>
#include <json/writer.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <random>
#include <string>

namespace {

using namespace qo::iface::adaptor::jsonws;
using namespace qo::sdk::com::corvane::navigation;

// Times the conversion of three sample records, a small one, a repetitive one and one large blob,
// each through four benchmarks. The sample functions are template arguments, so each benchmark
// builds its own input before its loop starts. The jsoncpp variants begin with the text that
// toJson makes of the same sample, so both sides work on the same content. Registration happens
// while the constant at the end is initialised, before any benchmark runs.
CommonTypes::Version version() {
    return {4, 12, 1, "4.12.1"};
}

LocationInfos::LocationInfos locations() {
    LocationInfos::LocationInfo location;
    location.elementName = "Hauptstraße 12";
    location.description = "Hildesheim, Lower Saxony, Germany";
    location.distance = "12 km";
    location.distanceMeter = 12034;
    location.coordinate = {52.154778, 9.957965};
    location.attributes.attributes.resize(2);
    location.iconPath = "icons/categories/restaurant.png";
    LocationInfos::LocationInfos list;
    list.locationInfos.assign(100, location);
    return list;
}

InfoTypes::Image image() {
    InfoTypes::Image image;
    image.imageDataBlob.resize(1024 * 1024);
    // The generator has its default seed, so each run gets the same data and the figures stay
    // comparable.
    std::generate(image.imageDataBlob.begin(), image.imageDataBlob.end(), std::minstd_rand());
    return image;
}

template <auto sample>
void written(benchmark::State& state) {
    const auto record = sample();
    for (auto _ : state) {
        benchmark::DoNotOptimize(toJson(record));
    }
}

template <auto sample>
void read(benchmark::State& state) {
    const JsonText text = toJson(sample());
    for (auto _ : state) {
        // A new record each time, so that no iteration profits from memory that an earlier one
        // left in it. Its construction and destruction are part of the time.
        decltype(sample()) record;
        // A failed read ends the process, as its time would pass for a very fast one.
        if (!fromJson(JsonDocument(text.view()).root(), record)) {
            std::abort();
        }
    }
}

Json::Value parse(std::string_view text) {
    // Made at the first call and kept, so that building a reader isn't timed with each text. It is
    // shared by all benchmarks here, which run one after the other.
    static const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    Json::Value value;
    if (!reader->parse(text.data(), text.data() + text.size(), &value, nullptr)) {
        std::abort();
    }
    return value;
}

template <auto sample>
void writtenByJsoncpp(benchmark::State& state) {
    // Parsed once, outside the loop: only the writing is timed.
    const Json::Value value = parse(toJson(sample()).view());
    Json::FastWriter writer;
    for (auto _ : state) {
        benchmark::DoNotOptimize(writer.write(value));
    }
}

template <auto sample>
void readByJsoncpp(benchmark::State& state) {
    const JsonText text = toJson(sample());
    for (auto _ : state) {
        benchmark::DoNotOptimize(parse(text.view()));
    }
}

template <auto sample>
void add(const std::string& name) {
    benchmark::RegisterBenchmark((name + " written").c_str(), written<sample>);
    benchmark::RegisterBenchmark((name + " written, jsoncpp alone").c_str(), writtenByJsoncpp<sample>);
    benchmark::RegisterBenchmark((name + " read").c_str(), read<sample>);
    benchmark::RegisterBenchmark((name + " read, jsoncpp alone").c_str(), readByJsoncpp<sample>);
}

// The value is of no use in itself; initialising it is what runs the registrations.
const bool registered = [] {
    add<version>("Version");
    add<locations>("100 locations");
    add<image>("Image of 1 MB");
    return true;
}();

}  // namespace

// What a log call costs while its level is off, which is what most of them are.

#include <qo/base/log/Context.h>
#include <qo/base/log/LogContextStream.h>

#include <benchmark/benchmark.h>

namespace {

void logWhileOff(benchmark::State& state) {
    const qo::base::log::ContextStandard log(typeid(benchmark::State));
    unsigned port = 22529;
    for (auto _ : state) {
        benchmark::DoNotOptimize(port);
        log.verbose("port %u in use", port);
    }
}
BENCHMARK(logWhileOff);

void logStreamWhileOff(benchmark::State& state) {
    const qo::base::log::ContextStandard log(typeid(benchmark::State));
    unsigned port = 22529;
    for (auto _ : state) {
        benchmark::DoNotOptimize(port);
        qo::base::log::VerboseStream(&log) << "port " << port << " in use";
    }
}
BENCHMARK(logStreamWhileOff);

}  // namespace

#include <qo/base/log/Settings.h>

#include <benchmark/benchmark.h>

int main(int count, char** arguments) {
    qo::base::log::setOutputFlags(0);  // the log would get between the figures
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}

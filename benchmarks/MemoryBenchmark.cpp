// The shared library's malloc and free against the C library's own, which it replaces in this program.
#include <benchmark/benchmark.h>

#include <cstddef>
#include <cstdlib>

extern "C" {
void* __libc_malloc(std::size_t size);
void __libc_free(void* block);
}

namespace {

template <void* (*allocate)(std::size_t), void (*release)(void*)>
void mallocAndFree64Bytes(benchmark::State& state) {
    for (auto _ : state) {
        void* block = allocate(64);
        benchmark::DoNotOptimize(block);
        release(block);
    }
}

BENCHMARK(mallocAndFree64Bytes<__libc_malloc, __libc_free>)->Name("malloc and free, C library's")->ThreadRange(1, 4);
BENCHMARK(mallocAndFree64Bytes<std::malloc, std::free>)->Name("malloc and free, exported")->ThreadRange(1, 4);

}  // namespace

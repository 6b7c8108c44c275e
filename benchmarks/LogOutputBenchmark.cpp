// Writing one line to the log, from the call to the output.

#include <qo/base/log/Context.h>
#include <qo/base/log/Initialization.h>

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

namespace {

void logLines(benchmark::State& state, const std::string& output) {
    const char* const arguments[] = {"benchmark", "--DLT.Output=400", output.c_str()};
    qo::base::log::initializeLogging(3, arguments, {});
    const qo::base::log::Context log("benchmark", qo::base::log::flag::standardMask);
    int number = 0;
    for (auto _ : state) {
        log.debug("position %d has been passed on to the guidance", ++number);
    }
    qo::base::log::shutdownLogging();
}

/// Through the queue to a function that does nothing.
void logIntoQueue(benchmark::State& state) {
    void (*const ignore)(const char*, std::size_t) = [](const char*, std::size_t) {};
    logLines(state, "--DLT.LogCallback=" + std::to_string(reinterpret_cast<std::uintptr_t>(ignore)));
}

/// Into a FIFO that another thread empties, as the DLT daemon does.
void logThroughFifo(benchmark::State& state) {
    std::string directory = std::filesystem::temp_directory_path() / "benchmarkXXXXXX";
    if (!mkdtemp(directory.data()) || mkfifo((directory + "/dlt").c_str(), 0600) != 0) {
        state.SkipWithError("there is no place for a FIFO");
        return;
    }
    setenv("DLT_PIPE_DIR", directory.c_str(), true);
    const int fifo = open((directory + "/dlt").c_str(), O_RDONLY | O_NONBLOCK);
    fcntl(fifo, F_SETFL, 0);  // from here on a read waits
    const int writer = open((directory + "/dlt").c_str(), O_WRONLY);
    std::thread daemon([fifo] {
        char buffer[10024];
        while (read(fifo, buffer, sizeof(buffer)) > 0) {
        }
    });
    logLines(state, "--DLT.Logger=daemon");
    close(writer);  // the last one: the reader ends
    daemon.join();
    close(fifo);
    std::filesystem::remove_all(directory);
}

BENCHMARK(logIntoQueue);
BENCHMARK(logThroughFifo);

}  // namespace

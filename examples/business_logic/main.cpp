/*
 * Runs the business logic as a command-line program that either listens on a port or connects to a
 * URL. It registers all interfaces first and only then becomes reachable, through a function that
 * the demonstration receives as an argument and normal operation calls directly. In normal
 * operation, the main thread then just waits for signals, while connections are handled on a
 * link's thread.
 */
#include "BusinessLogic.h"
#include "Demonstration.h"

#include <csignal>
#include <cstdlib>
#include <iostream>
#include <string>

namespace {

struct Options {
    std::string port;
    std::string url;
    bool isDemonstration = false;
};

bool readOptions(int count, char** arguments, Options& options) {
    for (int i = 1; i < count; ++i) {
        const std::string option = arguments[i];
        const bool hasValue = i + 1 < count;
        if (option == "--listen" && hasValue) {
            options.port = arguments[++i];
        } else if (option == "--connect" && hasValue) {
            options.url = arguments[++i];
        } else if (option == "--demo") {
            options.isDemonstration = true;
        } else {
            return false;
        }
    }
    // The length and digit tests come before the conversion, so stoul can neither throw nor
    // overflow. "70000" passes them and fails the range test.
    const bool isPort = !options.port.empty() && options.port.size() <= 5 &&
                        options.port.find_first_not_of("0123456789") == std::string::npos &&
                        std::stoul(options.port) <= 65535;
    // True if exactly one of the two is given: with both or neither, the sides are equal and the
    // usage is shown.
    return isPort != !options.url.empty();
}

}  // namespace

int main(int count, char** arguments) {
    Options options;
    if (!readOptions(count, arguments, options)) {
        std::cerr << "usage: " << arguments[0] << " --listen PORT | --connect ws://HOST:PORT  [--demo]\n"
                  << "Serves all interfaces to applications until SIGINT or SIGTERM. Port 0 picks a free port.\n"
                  << "On SIGUSR1, it sends an example value of every attribute to its subscribers.\n"
                  << "With --demo, it plays its part in the demonstration instead, and then exits.\n";
        return EXIT_FAILURE;
    }

    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    sigaddset(&signals, SIGUSR1);
    if (!options.isDemonstration) {
        // New threads inherit the mask. The demonstration leaves it alone, so SIGINT ends it as
        // usual.
        pthread_sigmask(SIG_BLOCK, &signals, nullptr);  // before any thread starts, so that only sigwait gets them
    }

    sample::BusinessLogic self;
    self.serveAll();
    const auto appear = [&] {
        if (!options.url.empty()) {
            if (!self.connectTo(options.url)) {
                std::cerr << "[business logic] can't connect to '" << options.url << "': expected ws://HOST:PORT\n";
                return false;
            }
            sample::say("looks for an application at " + options.url);
            return true;
        }
        if (!self.listen(std::stoul(options.port))) {
            std::cerr << "[business logic] can't listen on port " << options.port << ": is it already in use?"
                      << std::endl;
            return false;
        }
        sample::say("waits for applications on port " + std::to_string(self.port()));
        return true;
    };

    if (options.isDemonstration) {
        return sample::demonstrate(self, appear) ? EXIT_SUCCESS : EXIT_FAILURE;
    }
    if (!appear()) {
        return EXIT_FAILURE;
    }
    int signal = 0;
    // SIGUSR1 repeats the loop; SIGINT, SIGTERM or a failed wait ends it. Returning from main then
    // destroys `self`, which a default signal action would skip.
    while (sigwait(&signals, &signal) == 0 && signal == SIGUSR1) {
        self.emitExamples();
    }
    return EXIT_SUCCESS;
}

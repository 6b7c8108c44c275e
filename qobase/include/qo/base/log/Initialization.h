#pragma once

#include <string>

// Starts and ends the process's log output. Before the first start and after each end, records wait for the next one.
// Both functions are for one thread at a time; all others may log meanwhile.
namespace qo::base::log {

// Reads the command line into the configuration (see Configuration::loadCommandLine) and sets up logging as its section
// "DLT" says. While an output is in place, a further call only adds to the configuration.
// name: what the calling thread is called in the log; empty for the program's name.
void initializeLogging(int argc, const char* const* argv, const std::string& name);

// Closes the output. Happens by itself when the process exits.
void shutdownLogging();

}  // namespace qo::base::log

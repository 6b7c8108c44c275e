#pragma once

#include <string>

/// Starts and ends the process's log output. Before the first start and after each end, records wait for the next one.
/// Both functions are for one thread at a time; all others may log meanwhile.
namespace qo::base::log {

/// Reads the command line into the configuration (see Configuration::loadCommandLine) and sets up logging as its
/// section "DLT" says. While an output is in place, a further call only adds to the configuration. The calling thread
/// gets the name in the log, or the program's name when it is empty.
///
///     Logger              where the log goes, one of
///                             file PATH [off]         "off" leaves out the storage headers
///                             server PORT [on]        DLT messages over TCP; "on" adds storage headers
///                             client HOST:PORT [on]
///                             ipc-client HOST:PORT    to another process's Logger-IPC-Server
///                             daemon [FIFO]           the DLT daemon; DLT_PIPE_DIR overrules the path
///                             genivi                  the DLT daemon, through the DLT library
///     LogCallback         address of a function, see LogCallbackStream; on the command line only
///     Logger-IPC-Server   a port that takes in the log of other processes
///     Output              hexadecimal: 100 copies records to standard output, 400 lets them go to the DLT daemon
///     Context             any number of "PATTERN MASK", see LogBag
///     ECU, Application    who speaks, in the DLT messages
///     AppDescription      the same for people
///     ContainerSize       bytes in a record
///     Buffer              records kept for a peer that isn't there yet
///     LogContextHash, EnableExternalDltConfiguration, DumpCallStackOnAssertion, PrintConfig: on or off
void initializeLogging(int argc, const char* const* argv, const std::string& name);

/// Closes the output. Happens by itself when the process exits.
void shutdownLogging();

}  // namespace qo::base::log

#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// Starts and ends the process's log output. Before the first start and after each end, records are kept for the next
/// one. Call these functions from one thread at a time; all others may log meanwhile.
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
///     Output              hexadecimal: 100 copies records to standard output; "daemon" and "genivi" need 400
///     Context             any number of "PATTERN MASK", see LogBag
///     ECU, Application    the sender's ids in the DLT messages
///     AppDescription      the sender's name for people
///     ContainerSize       bytes in a record
///     Buffer              records kept for a peer that isn't there yet
///     DebugAssertions     none, once or all, see Assertion.h
///     LogContextHash, EnableExternalDltConfiguration, DumpCallStackOnAssertion, PrintConfig: on or off
void initializeLogging(int argc, const char* const* argv, const std::string& name);

/// The same with a configuration file, with the text of one, or with the configuration as it is.
void initializeLoggingFromFile(const std::string& path, const std::string& name);
void initializeLoggingFromText(std::string_view text, const std::string& name);
void initializeLogging(const std::string& name);

/// The records that wait for a peer to connect.
std::size_t pendingLogCount();

/// Closes the output, unless somebody else has created the Logger. Happens by itself when the process exits.
void shutdownLogging();

}  // namespace qo::base::log

#pragma once

/// Checks of the library's own invariants. Don't use them on outside input: refuse that instead.
///
///     QO_ASSERT(!m_Receiver);          // logs at FATAL and ends the process
///     QO_DEBUG_ASSERT(isStarted);      // logs and goes on
///
/// Both are active in every build, thread-safe, and usable at any time.
namespace qo::base::log {

/// Reports the failed expression, gives the log up to a second to reach its peer, and aborts the process. Returns only
/// while another failure is being reported, which then ends the process.
void assertionFailed(const char* file, int line, const char* expression, const char* message = nullptr);

/// Reports the failed expression as the mode says. Returns 1 if the process has ended its logging, otherwise 0.
int debugAssertionFailed(const char* file, int line, const char* expression, const char* message = nullptr);

/// Which failed debug assertions are reported. With `once`, the first setting, a repeated one is reported ever less
/// often.
enum class DebugAssertionsMode { none, once, all };
void setDebugAssertionsMode(DebugAssertionsMode mode);

/// Whether reports of failed assertions ask for the call stack; off at first.
void setDumpCallStackOnAssertion(bool on);

}  // namespace qo::base::log

#define QO_ASSERT(expression) \
    ((expression) ? void() : ::qo::base::log::assertionFailed(__FILE__, __LINE__, #expression))

#define QO_DEBUG_ASSERT(expression) \
    ((expression) ? void() : void(::qo::base::log::debugAssertionFailed(__FILE__, __LINE__, #expression)))

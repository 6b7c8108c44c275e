#pragma once

/// Checks of what must hold because of how this library is built. Outside input is checked and refused instead.
///
///     QO_ASSERT(!m_Receiver);          // logs at FATAL and ends the process
///     QO_DEBUG_ASSERT(m_Agents.start());  // logs and goes on; the expression is always evaluated
///
/// Both may be used from any thread and at any time.
namespace qo::base::log {

/// Reports the failed expression and ends the process. Returns only while another failure is being reported, which then
/// ends the process.
void assertionFailed(const char* file, int line, const char* expression, const char* message = nullptr);

/// Reports the failed expression; one that repeats itself is reported ever less often.
void debugAssertionFailed(const char* file, int line, const char* expression, const char* message = nullptr);

/// Whether reports of failed assertions ask for the call stack; off at start.
void setDumpCallStackOnAssertion(bool on);

}  // namespace qo::base::log

#define QO_ASSERT(expression) \
    ((expression) ? void() : ::qo::base::log::assertionFailed(__FILE__, __LINE__, #expression))

#define QO_DEBUG_ASSERT(expression) \
    ((expression) ? void() : ::qo::base::log::debugAssertionFailed(__FILE__, __LINE__, #expression))

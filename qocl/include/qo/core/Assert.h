#pragma once

namespace qo::core {

/// Named in the report of a failed check.
enum class CheckKind { Assertion, Require, Proof, Check, Unreachable };

/// Reports a check that failed, in one line on standard error, and ends the process when it was fatal. Thread-safe.
void stdAssert(CheckKind kind, bool fatal, const char* expression, const char* file, int line);

}  // namespace qo::core

/// Ends the process unless the expression is true. For the library's own invariants, never for outside input.
#define QO_REQUIRE(expression) \
    ((expression) ? void()     \
                  : ::qo::core::stdAssert(::qo::core::CheckKind::Require, true, #expression, __FILE__, __LINE__))

#pragma once

namespace qo::core {

/// What a check stands for; its line on standard error names it.
enum class CheckKind { Assertion, Require, Proof, Check, Unreachable };

/// Reports a check that failed, in one line on standard error, and ends the process when it was fatal. From any thread.
void stdAssert(CheckKind kind, bool fatal, const char* expression, const char* file, int line);

}  // namespace qo::core

/// What must hold because of how this library is built; outside input is checked and refused instead.
#define QO_REQUIRE(expression) \
    ((expression) ? void()     \
                  : ::qo::core::stdAssert(::qo::core::CheckKind::Require, true, #expression, __FILE__, __LINE__))

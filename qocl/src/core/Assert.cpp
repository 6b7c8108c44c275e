#include <qo/core/Assert.h>

#include <cstdio>
#include <cstdlib>

namespace qo::core {

namespace {

const char* textOf(CheckKind kind) {
    switch (kind) {
        case CheckKind::Require:
            return "REQUIRE";
        case CheckKind::Proof:
            return "PROOF";
        case CheckKind::Check:
            return "CHECK";
        case CheckKind::Unreachable:
            return "UNREACHABLE";
        case CheckKind::Assertion:
            break;
    }
    return "ASSERTION";
}

}  // namespace

void stdAssert(CheckKind kind, bool fatal, const char* expression, const char* file, int line) {
    std::fprintf(stderr, "%s#%d:%s(%s) failed\n", file, line, textOf(kind), expression);
    std::fflush(stderr);
    if (fatal) {
        std::abort();
    }
}

}  // namespace qo::core

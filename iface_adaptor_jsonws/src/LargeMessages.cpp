#include "LargeMessages.h"

#include <malloc.h>

#include <mutex>

namespace qo::iface::adaptor::jsonws {

void noteMessageSize(std::size_t size) {
    // Lower thresholds would make a message of 1 MB several times slower: each one would have to map its pages anew.
    constexpr int megabyte = 1024 * 1024;
    constexpr int mappedFrom = 4 * megabyte;
    constexpr int keptAtMost = 8 * megabyte;
    static std::once_flag once;
    if (size >= megabyte) {
        std::call_once(once, [] {
            mallopt(M_MMAP_THRESHOLD, mappedFrom);
            mallopt(M_TRIM_THRESHOLD, keptAtMost);
        });
    }
}

}  // namespace qo::iface::adaptor::jsonws

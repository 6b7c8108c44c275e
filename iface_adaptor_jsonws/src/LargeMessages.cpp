#include "LargeMessages.h"

#include <malloc.h>

#include <mutex>

namespace qo::iface::adaptor::jsonws {

namespace {

constexpr int megabyte = 1024 * 1024;
constexpr int keptAtMost = 8 * megabyte;

}  // namespace

void noteMessageSize(std::size_t size) {
    // Lower thresholds would make a message of 1 MB several times slower: each one would have to map its pages anew.
    constexpr int mappedFrom = 4 * megabyte;
    static std::once_flag once;
    if (size >= megabyte) {
        std::call_once(once, [] {
            mallopt(M_MMAP_THRESHOLD, mappedFrom);
            mallopt(M_TRIM_THRESHOLD, keptAtMost);
        });
    }
}

void QueueTrimmer::grew(std::size_t bytes) {
    if (bytes > keptAtMost) {
        m_WasLong = true;
    }
}

void QueueTrimmer::shrank(std::size_t bytes) {
    if (bytes < megabyte && m_WasLong && m_WasLong.exchange(false)) {
        malloc_trim(0);
    }
}

}  // namespace qo::iface::adaptor::jsonws

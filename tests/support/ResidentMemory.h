#pragma once

#include <unistd.h>

#include <fstream>

/// The memory that this process holds now. Always 0 under a sanitizer, which has an allocator of its own.
inline long residentMegabytes() {
    long pages = 0;
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    std::ifstream("/proc/self/statm") >> pages >> pages;
#endif
    return pages / (1024 * 1024 / sysconf(_SC_PAGESIZE));
}

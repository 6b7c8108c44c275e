#pragma once

#include <atomic>
#include <cstddef>

namespace qo::iface::adaptor::jsonws {

/// Call it with the size of each text that is read or written, from any thread. From the first large one on, the C
/// library gives the memory of large messages back to the system.
///
/// By itself it raises its thresholds with each large block that is freed, and then keeps up to 64 MB for each thread's
/// heap, where malloc_trim doesn't reach. The thresholds set here hold for the whole process, so a process that never
/// sees a large message is left alone.
void noteMessageSize(std::size_t size);

/// Gives the memory of a long queue back to the system when the queue has drained. By itself the C library keeps all of
/// it for as long as one block above it lives. Thread-safe.
class QueueTrimmer {
public:
    /// Pass the bytes that wait now.
    void grew(std::size_t bytes);

    /// Call it after freeing. It may take some milliseconds.
    void shrank(std::size_t bytes);

private:
    std::atomic<bool> m_WasLong{false};
};

}  // namespace qo::iface::adaptor::jsonws

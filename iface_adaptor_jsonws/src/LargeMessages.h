#pragma once

#include <cstddef>

namespace qo::iface::adaptor::jsonws {

/// Call it with the size of each text that is read or written, from any thread. From the first large one on, the C
/// library gives the memory of large messages back to the system.
///
/// By itself it raises its thresholds with each large block that is freed, and then keeps up to 64 MB for each thread's
/// heap, where malloc_trim doesn't reach. The thresholds set here hold for the whole process, so a process that never
/// sees a large message is left alone.
void noteMessageSize(std::size_t size);

}  // namespace qo::iface::adaptor::jsonws

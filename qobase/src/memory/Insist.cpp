/*
 * Repeats work that runs out of memory, with pauses of 10 ms. Unless told to go on forever, it
 * passes on the 100th std::bad_alloc, after 99 pauses. Other exceptions pass at once.
 */
#include <qo/base/memory/Insist.h>

#include <chrono>
#include <new>
#include <thread>

namespace qo::base::memory {

void detail::insist(void (*work)(void*), void* context, bool forever) {
    constexpr int attempts = 100;
    for (int attempt = 1;; ++attempt) {
        try {
            return work(context);
        } catch (const std::bad_alloc&) {
            if (attempt >= attempts && !forever) {
                throw;
            }
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

}  // namespace qo::base::memory

/*
 * Lends a slot's wiring to getters as a copy made under the mutex, so the slot empties once the
 * deployment's owner goes.
 */
#include "Interfaces.h"

namespace qo::sdk {

void ClientSlot::offer(const std::shared_ptr<const Wiring>& wiring) {
    const std::lock_guard lock(m_Mutex);
    if (m_Wiring.expired()) {
        m_Wiring = wiring;
    }
}

std::optional<ClientSlot::Wiring> ClientSlot::copyWiring() {
    const std::lock_guard lock(m_Mutex);
    const auto original = m_Wiring.lock();
    return original ? std::optional(*original) : std::nullopt;
}

}  // namespace qo::sdk

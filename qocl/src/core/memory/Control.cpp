#include <qo/core/memory/Control.h>

namespace qo::core::memory::control {

void BlockControl::destroyBlock(BlockControl* control) noexcept {
    if (!control) {
        return;
    }
    Model* const owner = control->m_Owner;
    control->~BlockControl();
    if (owner) {
        owner->deallocate(control);
    }
}

// The two are never destroyed, because a pointer may outlive the static objects.

Control& unique::instance() {
    static auto& control = *new Implementation(nullptr);
    return control;
}

Control& none::instance() {
    static auto& control = *new Implementation;
    return control;
}

}  // namespace qo::core::memory::control

/*
 * Finishes a component and lets a caller block, within a time limit, until it is finished and then
 * drained.
 */
#include "../Patience.h"

#include <qo/app/manager/Common.h>
#include <qo/base/log/Assertion.h>
#include <qo/base/log/Context.h>
#include <qo/core/Thread.h>

namespace qo::app::manager {

void Common::call_finish() {
    finish();
    // Set only after finish() has returned, so that nobody waiting sees the component as finished
    // too early.
    m_IsFinished = true;
}

void Common::markFinished() {
    // Sets the flag without running finish(), which is allowed only once the agent is no longer
    // available.
    QO_ASSERT(!getAgent().isAvailable());
    m_IsFinished = true;
}

void Common::call_drain(std::string name, std::uint32_t timeoutMilliseconds) {
    if (name.empty()) {
        core::thread::readCurrentName(name);
    }
    const base::log::ContextStandard log(typeid(Common));
    // Shared by both phases: the second doesn't start with fresh patience.
    Patience patience{std::chrono::milliseconds(timeoutMilliseconds)};
    const auto waitUntil = [&](const char* phase, const auto& isDone) {
        const std::string label = name + "::call_drain()" + phase;
        while (!isDone()) {
            if (!patience.pause([&](double seconds) { log.warn("%s time=%.1f", label.c_str(), seconds); })) {
                log.error("%s exit after timeout", label.c_str());
                return false;
            }
        }
        if (patience.seconds() > 1) {
            log.warn("%s need %.2lfs", label.c_str(), patience.seconds());
        }
        return true;
    };
    // If the first wait times out, draining isn't waited for at all.
    if (waitUntil(" wait for boot/finish", [this] { return isFinished(); })) {
        waitUntil("", [this] { return isDrained(); });
    }
}

}  // namespace qo::app::manager

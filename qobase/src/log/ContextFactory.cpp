/*
 * Hands out counted handles to the shared context of a name, for users that hold a pointer instead
 * of a Context.
 */
#include "Globals.h"

#include <qo/base/log/ContextFactory.h>
#include <qo/base/log/ContextName.h>

namespace qo::base::log {

ContextHandle createContext(const std::type_info& owner, const char* subName, std::uint32_t mask) {
    return createContext(prepareContextName(owner.name()), subName, mask);
}

ContextHandle createContext(const std::string& name, const char* subName, std::uint32_t mask) {
    ContextImplementation& context = Globals::get().findContext(name, subName, mask);
    context.acquire();
    // The deleter gives back the use acquired above and leaves the context itself alive.
    return {&context, [](ContextImplementation* used) { used->release(); }};
}

}  // namespace qo::base::log

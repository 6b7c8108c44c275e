/*
 * Looks up what a component was given by value type, name and optionally default role. The getters
 * hand out copies, and each has its own way to say that nothing was found.
 */
#include <qo/app/manager/Conjunctions.h>

namespace qo::app::manager {

const char* kindName(Kind kind) {
    switch (kind) {
        case Kind::Proxy:
            return "PROXY";
        case Kind::Pointer:
            return "POINTER";
        case Kind::Agent:
            return "AGENT";
        case Kind::String:
            return "STRING";
    }
    return "?";
}

template <class T>
const T* Conjunctions::find(const std::string& name, const std::string& defaultRole) const {
    // The first fitting entry wins. Entries of the same name but another value type are skipped,
    // and an empty default role accepts any.
    for (const Conjunction& entry : m_Entries) {
        const T* value = std::get_if<T>(&entry.getValue());
        if (value && entry.getName() == name && (defaultRole.empty() || entry.getDefaultRole() == defaultRole)) {
            return value;
        }
    }
    return nullptr;
}

std::optional<comm::DynamicProxy> Conjunctions::getProxy(const std::type_info& interface,
                                                         const std::string& defaultRole) const {
    const auto* proxy = find<comm::DynamicProxy>(interface.name(), defaultRole);
    return proxy ? std::make_optional(*proxy) : std::nullopt;
}

// Null if nothing fits; otherwise the result shares ownership with the entry.
std::shared_ptr<void> Conjunctions::getPointer(const std::type_info& type, const std::string& defaultRole) const {
    const auto* pointer = find<std::shared_ptr<void>>(type.name(), defaultRole);
    return pointer ? *pointer : nullptr;
}

// An absent agent comes back as an empty one, which the caller can test as a bool.
core::Agent Conjunctions::getAgent(const std::string& name) const {
    const auto* agent = find<core::Agent>(name);
    return agent ? *agent : core::Agent();
}

// The optional keeps an empty text apart from a missing one.
std::optional<std::string> Conjunctions::getString(const std::string& name) const {
    const auto* text = find<std::string>(name);
    return text ? std::make_optional(*text) : std::nullopt;
}

}  // namespace qo::app::manager

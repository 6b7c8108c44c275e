#pragma once

#include <qo/base/log/IContext.h>

#include <cstdint>
#include <memory>
#include <string>
#include <typeinfo>

/// Log contexts for code that knows nothing but the interface IContext. All functions are thread-safe.
namespace qo::base::log {

using ContextHandle = std::shared_ptr<IContext>;

/// Names and mask are those of Context's constructors. The context stays registered while a copy of the handle lives.
ContextHandle createContext(const std::type_info& owner, const char* subName, std::uint32_t mask);
ContextHandle createContext(const std::string& name, const char* subName, std::uint32_t mask);

/// Empties the handle, as its end would.
inline void destroyContext(ContextHandle& handle) {
    handle.reset();
}

/// The release of the logging code.
constexpr const char* getVersionText() {
    return "other/palu/release/1915.1a_dev_talmora";
}

}  // namespace qo::base::log

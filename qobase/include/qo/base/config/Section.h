#pragma once

#include <qo/base/config/Value.h>
#include <qo/base/strings/CaseInsensitiveComparer.h>

#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace qo::base::config {

/// One section of the configuration, as it was when Configuration::getSection() gave it: later loads don't change it.
/// The case of keys doesn't matter. A missing key reads like one without elements, so that the defaults apply.
///
/// Copying is cheap, the settings are shared. May be read from any thread.
class Section {
public:
    using Values = std::map<std::string, Value, strings::CaseInsensitiveComparer>;

    Section() = default;  // without any keys
    explicit Section(std::shared_ptr<const Values> values) : m_Values(std::move(values)) {}

    bool hasKey(std::string_view key) const;
    Value getValue(std::string_view key) const { return find(key); }

    /// The first element of the key's value, read by Value's getter of the same name.
    std::string getString(std::string_view key, std::string_view defaultValue = {}) const;
    bool getBool(std::string_view key, bool defaultValue) const;
    std::int32_t getInt(std::string_view key, std::int32_t defaultValue) const;
    std::uint32_t getUInt(std::string_view key, std::uint32_t defaultValue) const;
    std::uint16_t getUInt16(std::string_view key, std::uint16_t defaultValue) const;
    std::uint32_t getHex(std::string_view key, std::uint32_t defaultValue) const;

private:
    const Value& find(std::string_view key) const;

    std::shared_ptr<const Values> m_Values;
};

}  // namespace qo::base::config

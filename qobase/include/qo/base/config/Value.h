#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace qo::base::config {

/// What the configuration holds under one key: a list of texts, most often of one. Every getter takes the default that
/// it gives when there is no such element or when it can't be read as what is asked for; none fails.
///
/// A plain value: copy it, keep it, read it from any thread.
class Value {
public:
    using const_iterator = std::vector<std::string>::const_iterator;

    Value() = default;
    explicit Value(std::vector<std::string> elements) : m_Elements(std::move(elements)) {}

    bool isEmpty() const { return m_Elements.empty(); }
    std::size_t getCount() const { return m_Elements.size(); }
    const_iterator begin() const { return m_Elements.begin(); }
    const_iterator end() const { return m_Elements.end(); }

    std::string getString(std::size_t index, std::string_view defaultValue = {}) const;

    /// "true", "on", "yes" and "false", "off", "no" in any case, or a number, which is true unless it is 0.
    bool getBool(std::size_t index, bool defaultValue) const;

    /// The number that the element begins with: "8080x" is 8080. An unsigned getter takes -1 as its greatest value.
    std::int32_t getInt(std::size_t index, std::int32_t defaultValue) const;
    std::uint32_t getUInt(std::size_t index, std::uint32_t defaultValue) const;
    std::uint16_t getUInt16(std::size_t index, std::uint16_t defaultValue) const;  // here -1 gives the default
    std::uint64_t getUInt64(std::size_t index, std::uint64_t defaultValue) const;
    std::uint32_t getHex(std::size_t index, std::uint32_t defaultValue) const;  // with or without "0x"

    /// {"first","second"}, for the log.
    std::string toString() const;

private:
    friend class ConfigurationImpl;

    std::vector<std::string> m_Elements;
};

}  // namespace qo::base::config

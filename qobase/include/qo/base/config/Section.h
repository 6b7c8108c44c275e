#pragma once

#include <qo/base/config/Value.h>
#include <qo/base/strings/CaseInsensitiveComparer.h>

#include <iosfwd>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

namespace qo::base::config {

/// A handle to one section of a configuration: values by key. The case of keys doesn't matter. A missing key reads like
/// one without elements, so that the defaults apply.
///
/// Copies share the section, and keep it alive when its configuration is cleared. Thread-safe.
class Section {
public:
    using Values = std::map<std::string, Value, strings::CaseInsensitiveComparer>;

    /// A new section that belongs to no configuration.
    explicit Section(std::string name = {});

    const std::string& getName() const;
    bool isEmpty() const { return getValueCount() == 0; }
    bool hasKey(std::string_view key) const;
    Value getValue(std::string_view key) const;

    /// In the order of the keys. An index out of range gives an empty key and a default-constructed value.
    Values getValues() const;
    std::size_t getValueCount() const;
    std::pair<std::string, Value> getValueAt(std::size_t index) const;

    /// The first element of the key's value, read by Value's getter of the same name.
    std::string getString(std::string_view key, std::string_view defaultValue = {}) const;
    bool getBool(std::string_view key, bool defaultValue) const;
    std::uint16_t getUInt16(std::string_view key, std::uint16_t defaultValue) const;
    std::int32_t getInt(std::string_view key, std::int32_t defaultValue) const;
    std::uint32_t getUInt(std::string_view key, std::uint32_t defaultValue) const;
    std::int64_t getInt64(std::string_view key, std::int64_t defaultValue) const;
    std::uint64_t getUInt64(std::string_view key, std::uint64_t defaultValue) const;
    std::uint32_t getHex(std::string_view key, std::uint32_t defaultValue) const;
    float getFloat(std::string_view key, float defaultValue) const;
    double getDouble(std::string_view key, double defaultValue) const;
    Color getColor(std::string_view key, Color defaultValue) const;

    /// Makes the text the key's only element. Without `overwrite`, a key that is there keeps its value.
    void set(std::string_view key, std::string text, bool overwrite = true);

    /// Adds an element, and the key if it is missing.
    void append(std::string_view key, std::string text);

    /// Logs all values.
    void dump() const;

    /// Writes "[name]" and the values, in the format of a configuration file. The texts are written as they are: '#',
    /// '%' and "${" take on their meaning when they are read again.
    void writeTo(std::ostream& stream, bool skipIncludeKeys) const;

    /// True for "config", "include" and "bincfg" in section "main": their values name files to read.
    bool isIncludeKey(std::string_view key) const;

private:
    struct Content;

    std::shared_ptr<Content> m_Content;  // never null
};

}  // namespace qo::base::config

#pragma once

#include <qo/base/config/Section.h>

#include <map>
#include <string>
#include <string_view>

namespace qo::base::config {

/// All sections with their keys, while they are being read. The Loader fills it; Configuration then publishes it to the
/// readers and changes it no more. For one thread at a time.
class ConfigurationImpl {
public:
    class Loader;
    using Sections = std::map<std::string, Section::Values, strings::CaseInsensitiveComparer>;
    using NamedSection = Sections::value_type;

    /// Created when there is none. Stays where it is.
    NamedSection& getSection(std::string_view name);
    const Sections& getSections() const { return m_Sections; }

    /// Null if the section or the key is missing.
    const Value* findValue(std::string_view section, std::string_view key) const;

    static void set(Section::Values& section, std::string_view key, std::string text, bool overwrite);
    static void append(Section::Values& section, std::string_view key, std::string text);

    void dump() const;

private:
    Sections m_Sections;
};

}  // namespace qo::base::config

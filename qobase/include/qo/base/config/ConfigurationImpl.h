#pragma once

#include <qo/base/config/Section.h>

#include <iosfwd>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace qo::base::config {

/// One configuration: sections by name, whatever its case. The process has a main one, which Configuration's functions
/// of the same names work on and describe. Make another one to read a file apart from it, or to pass it to
/// Configuration::addExternal(). Thread-safe.
class ConfigurationImpl {
public:
    using Sections = std::map<std::string, Section, strings::CaseInsensitiveComparer>;

    ConfigurationImpl() = default;
    explicit ConfigurationImpl(Sections sections) : m_Sections(std::move(sections)) {}

    std::optional<Section> findSection(std::string_view name) const;
    bool hasSection(std::string_view name) const { return findSection(name).has_value(); }
    Section getSection(std::string_view name) const { return findSection(name).value_or(Section()); }

    /// In the order of the names. An index out of range gives an empty name and no section.
    Sections getSections() const;
    std::size_t getSectionCount() const;
    std::pair<std::string, std::optional<Section>> getSectionAt(std::size_t index) const;

    void loadCommandLine(int argc, const char* const* argv, bool resolveUnknownToEmpty = true,
                         bool expandEnvironment = true);
    bool loadFile(const std::string& path, bool scrambled = false);
    bool loadString(std::string_view text);
    bool loadStream(std::istream& stream, bool resolveUnknownToEmpty = true, bool expandEnvironment = true);
    void clear();

    void dump(bool withValues) const;
    void writeTo(std::ostream& stream, bool skipIncludeKeys) const;

private:
    class Loader;

    Section findOrCreateSection(std::string_view name);

    mutable std::mutex m_Mutex;  // guards the map; never held while logging
    Sections m_Sections;
};

}  // namespace qo::base::config

#pragma once

#include <qo/base/config/ConfigurationImpl.h>
#include <qo/base/config/Section.h>

#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>

namespace qo::base::config {

/// The settings of the process: sections of keys, filled from the command line and from files.
///
///     Configuration::loadCommandLine(argc, argv);  // --interface.json_port=8080 --config+=/etc/app/navigation.cfg
///     Configuration::getSection("interface").getUInt16("json_port", 22529);
///
/// A file holds one setting a line:
///
///     # a comment, also behind a setting
///     key=value            in section "main", or in the one that a line "[name]" has opened
///     section.key=value    in that section, in all forms
///     key+=value           one more element
///     key?=value           unless the key is there
///     key=?value           unless the value is empty or refers to something that isn't there
///     path=%HOME%/${key}   environment variables and settings made before; "%%" stands for "%"
///     include=other.cfg    in section "main", also as "config", or as "bincfg" for a scrambled file
///
/// Each load adds to the main configuration. It logs and skips what it can't read, and ends after about 16 MB of text
/// or 65,000 lines, counting what it includes and inserts.
///
/// Thread-safe. A thread that reads during a load sees the settings appear one by one.
class Configuration {
public:
    /// The section of the main configuration, or else of the first external one that has it; values are never mixed.
    /// A missing section is empty, so that the defaults apply, and setting a key in it has no effect on the
    /// configuration.
    static Section getSection(std::string_view name);
    static Section getSection(const ConfigurationImpl& configuration, std::string_view name);
    static bool hasSection(std::string_view name);

    /// All sections that getSection() finds, shared and not copied.
    static ConfigurationImpl::Sections getSections();
    static std::shared_ptr<ConfigurationImpl> getMerged();

    /// Skips the first argument, the program's name. "--section.key=value" sets a key, "--key=value" one of section
    /// "main"; an argument "--name" is ignored.
    ///
    /// Without `resolveUnknownToEmpty`, an unknown "${key}" becomes "key". Without `expandEnvironment`, '%' has no
    /// meaning. Both hold for included files, too.
    static void loadCommandLine(int argc, const char* const* argv, bool resolveUnknownToEmpty = true,
                                bool expandEnvironment = true);

    /// These return false unless all was read. A scrambled file is recognised; `scrambled` refuses a plain one.
    static bool loadFile(const std::string& path, bool scrambled = false);
    static bool loadString(std::string_view text);
    static bool loadStream(std::istream& stream, bool resolveUnknownToEmpty = true, bool expandEnvironment = true);

    /// These work on the main configuration alone. dump() logs it; for writeTo() see Section.
    static void clear();
    static void dump();
    static void writeTo(std::ostream& stream, bool skipIncludeKeys);

    /// Adds a configuration behind the others. False if it is null or was added before.
    static bool addExternal(const std::shared_ptr<const ConfigurationImpl>& configuration);
    static void removeExternal(const std::shared_ptr<const ConfigurationImpl>& configuration);
};

}  // namespace qo::base::config

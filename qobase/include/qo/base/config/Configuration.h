#pragma once

#include <qo/base/config/Section.h>

#include <string>
#include <string_view>

namespace qo::base::config {

/// The settings of the process: sections of keys, filled from the command line and from files, read by everybody.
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
/// Each load adds to what is there. All functions may be called from any thread; whoever reads while another thread
/// loads sees the settings as they were before. What can't be read is logged and skipped.
class Configuration {
public:
    /// The case of the name doesn't matter. A missing section has no keys, so that the defaults apply.
    static Section getSection(std::string_view name);

    /// Skips the first argument, the program's name. "--section.key=value" sets a key, "--key=value" one of section
    /// "main"; an argument "--name" belongs to somebody else and is ignored.
    static void loadCommandLine(int argc, const char* const* argv);

    /// False if the file couldn't be read. A scrambled file is recognised; `scrambled` refuses a plain one.
    static bool loadFile(const std::string& path, bool scrambled = false);

    /// The text has the format of a configuration file.
    static void loadString(std::string_view text);

    static void clear();

    /// Logs all settings.
    static void dump();
};

}  // namespace qo::base::config

#pragma once

#include <qo/base/config/ConfigurationImpl.h>

#include <cstddef>
#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>

namespace qo::base::config {

/// Reads settings into a ConfigurationImpl, from one source and what it includes; Configuration.h describes the format.
/// Logs what is wrong with its place, and skips it. Time and memory are bounded for any text. For one thread.
class ConfigurationImpl::Loader {
public:
    struct Options {
        bool resolveUnknownToEmpty = true;
        bool expandEnvironment = true;
    };

    /// The includer, if there is one, outlives the new loader.
    Loader(ConfigurationImpl& configuration, Options options, const Loader* includer = nullptr);

    void loadCommandLine(int argc, const char* const* argv);
    bool loadFile(const std::string& path, bool scrambled);
    bool loadStream(std::istream& stream);
    bool loadString(std::string_view text);

private:
    enum class Condition { none, isAbsent, isResolved };
    struct Allowance;

    void processArgument(std::string_view argument);
    void processLine(std::string_view line);
    void processSetting(std::string_view key, std::string_view value, Condition condition);
    void include(const std::string& path, bool scrambled);

    std::string expand(std::string_view value, bool& isResolved);
    Value findReferenced(std::string_view reference);
    bool spend(std::size_t bytes);

    std::string position() const;

    ConfigurationImpl& m_Configuration;
    const Options m_Options;
    const std::shared_ptr<Allowance> m_Allowance;  // shared by all that one load includes
    const Loader* const m_Includer;
    Section m_Section;             // the one that keys without a section go to
    std::string m_FileName;        // empty for the command line and for texts
    const char* m_Unit = "line ";  // what m_LineNumber counts
    int m_LineNumber = 0;
};

}  // namespace qo::base::config

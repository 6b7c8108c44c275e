#pragma once

#include "ConfigurationImpl.h"

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

namespace qo::base::config {

/// Reads settings into a ConfigurationImpl, from one source and what it includes; Configuration.h describes the format.
/// What is wrong is logged with its place and skipped. Whatever the text holds, the work and the memory stay bounded.
class ConfigurationImpl::Loader {
public:
    /// The includer, if there is one, outlives the new loader.
    explicit Loader(ConfigurationImpl& configuration, const Loader* includer = nullptr);

    void loadCommandLine(int argc, const char* const* argv);
    bool loadFile(const std::string& path, bool scrambled);
    bool loadString(std::string_view text);

private:
    enum class Condition { none, isAbsent, isResolved };
    struct Allowance;

    void processArgument(std::string_view argument);
    void processLine(std::string_view line);
    void processSetting(std::string_view key, std::string_view value, Condition condition);
    void include(const std::string& path, bool scrambled);

    std::string expand(std::string_view value, bool& isResolved) const;
    const std::string* findReferenced(std::string_view reference) const;
    bool spend(std::size_t bytes) const;

    std::string getPosition() const;

    ConfigurationImpl& m_Configuration;
    const std::shared_ptr<Allowance> m_Allowance;  // shared by all that one load includes
    const Loader* const m_Includer;
    NamedSection* m_Section;       // the one that keys without a section go to
    std::string m_FileName;        // empty for the command line and for texts
    const char* m_Unit = "line ";  // what m_LineNumber counts
    int m_LineNumber = 0;
};

}  // namespace qo::base::config

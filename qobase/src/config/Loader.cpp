#include "Loader.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/config/ScrambledFile.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/KPIMonitor.h>
#include <qo/base/os/Environment.h>
#include <qo/base/os/File.h>
#include <qo/base/os/Path.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace qo::base::config {

using namespace std::string_view_literals;

namespace {

constexpr auto& configurationLog = log::contextOf<Configuration>;

constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
constexpr std::string_view blanks = " \t";
constexpr std::string_view whitespace = " \t\r\n";

constexpr int maximumIncludeDepth = 30;

// Read beyond the allowance, so that a text that is too long is refused instead of cut. More than a file's signature.
constexpr std::size_t excess = 64;

bool isSameFile(const std::string& left, const std::string& right) {
    std::error_code error;
    return std::filesystem::equivalent(left, right, error);
}

}  // namespace

// A few lines can ask for endless work: a value that doubles itself in each line, files that include each other a
// thousand times, a device without an end. So a load may use this much for all the text that it reads and inserts.
struct ConfigurationImpl::Loader::Allowance {
    static constexpr std::size_t perLine = 256;  // what a short setting or a section needs in memory, roughly
    static constexpr std::size_t perInclude = 4096;

    std::size_t bytesLeft = 16 * 1024 * 1024;
    bool isExceeded = false;
};

ConfigurationImpl::Loader::Loader(ConfigurationImpl& configuration, Options options, const Loader* includer)
    : m_Configuration(configuration),
      m_Options(options),
      m_Allowance(includer ? includer->m_Allowance : std::make_shared<Allowance>()),
      m_Includer(includer),
      m_Section(configuration.findOrCreateSection("main")) {}

void ConfigurationImpl::Loader::loadCommandLine(int argc, const char* const* argv) {
    m_Unit = "argument ";
    for (m_LineNumber = 1; m_LineNumber < argc; ++m_LineNumber) {
        m_Allowance->isExceeded = false;  // the next argument may still fit into what is left
        processArgument(argv[m_LineNumber]);
    }
}

bool ConfigurationImpl::Loader::loadFile(const std::string& path, bool scrambled) {
    m_FileName = path;
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        configurationLog().error("Can't open configuration file '%s'", path.c_str());
        return false;
    }
    const log::KPIScope monitor(typeid(Loader), "load_buffered", path);
    std::string content = os::File::readUpTo(file, m_Allowance->bytesLeft + excess);
    if (file.bad()) {
        configurationLog().error("Can't read configuration file '%s'", path.c_str());
        return false;
    }
    if (!unscrambleFileContent(content) && scrambled) {
        spend(content.size());
        configurationLog().error("configuration file '%s' has to be scrambled, and isn't", path.c_str());
        return false;
    }
    return loadString(content);
}

bool ConfigurationImpl::Loader::loadStream(std::istream& stream) {
    const std::string text = os::File::readUpTo(stream, m_Allowance->bytesLeft + excess);
    return !stream.bad() && loadString(text);
}

bool ConfigurationImpl::Loader::loadString(std::string_view text) {
    const log::KPIScope monitor(typeid(Loader), "ProcessFile", m_FileName);
    if (!spend(text.size())) {
        return false;
    }
    if (strings::startsWith(text, byteOrderMark)) {
        text.remove_prefix(byteOrderMark.size());
    }
    while (!text.empty() && !m_Allowance->isExceeded) {
        ++m_LineNumber;
        const std::string_view line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        processLine(line);
    }
    return !m_Allowance->isExceeded;
}

void ConfigurationImpl::Loader::processArgument(std::string_view argument) {
    if (argument.empty()) {
        return;
    }
    if (!strings::startsWith(argument, "--")) {
        configurationLog().warn("skipping invalid command line option: '%s'", argument.data());
        return;
    }
    const std::size_t equalSign = argument.find('=');
    if (equalSign != std::string_view::npos) {
        processSetting(argument.substr(2, equalSign - 2), argument.substr(equalSign + 1), Condition::none);
    }
}

void ConfigurationImpl::Loader::processLine(std::string_view line) {
    // A NUL, which no text has, ends a line like a comment: names and log messages stay whole.
    line = strings::trim(line.substr(0, line.find_first_of("#\0"sv)), whitespace);
    if (line.empty() || !spend(Allowance::perLine)) {
        return;
    }
    if (line.front() == '[') {
        m_Section = m_Configuration.findOrCreateSection(strings::trim(line, "[]"));
        return;
    }
    const std::size_t equalSign = line.find('=');
    if (equalSign == std::string_view::npos) {
        const std::string text(line);
        if (m_FileName.empty()) {
            configurationLog().error("missing '=' sign in \"%s\"", text.c_str());
        } else {
            configurationLog().error("missing '=' sign line %d file \"%s\"", m_LineNumber, m_FileName.c_str());
        }
        return;
    }
    const std::string_view key = line.substr(0, equalSign);
    const std::string_view value = line.substr(equalSign + 1);
    if (strings::endsWith(key, "?")) {
        processSetting(key.substr(0, key.size() - 1), value, Condition::isAbsent);
    } else if (strings::startsWith(value, "?")) {
        processSetting(key, value.substr(1), Condition::isResolved);
    } else {
        processSetting(key, value, Condition::none);
    }
}

void ConfigurationImpl::Loader::processSetting(std::string_view key, std::string_view value, Condition condition) {
    const bool isAppended = strings::endsWith(key, "+");
    key = strings::trimRight(strings::trimRight(key, "+"), blanks);

    Section section = m_Section;
    if (const std::size_t dot = key.rfind('.'); dot != std::string_view::npos) {
        section = m_Configuration.findOrCreateSection(strings::trim(key.substr(0, dot), blanks));
        key.remove_prefix(dot + 1);
    }

    bool isResolved = true;
    const std::string text = expand(strings::trimLeft(value, blanks), isResolved);
    if (m_Allowance->isExceeded) {
        return;  // the text isn't complete
    }
    if (condition != Condition::isResolved || (isResolved && !text.empty())) {
        if (isAppended) {
            section.append(key, text);
        } else {
            section.set(key, text, condition != Condition::isAbsent);
        }
    }

    if (section.isIncludeKey(key) && !text.empty()) {
        include(text, key == "bincfg");
    }
}

std::string ConfigurationImpl::Loader::expand(std::string_view value, bool& isResolved) {
    const auto insert = [&](std::string text) { return spend(text.size()) ? text : std::string(); };
    const auto insertVariable = [&](std::string_view name) {
        const auto variable = os::Environment::find(std::string(strings::trimRight(name, blanks)));
        isResolved = isResolved && variable;
        return insert(variable.value_or(""));
    };
    const auto insertSetting = [&](std::string_view reference) {
        const Value referenced = findReferenced(reference);
        isResolved = isResolved && !referenced.isEmpty();
        return insert(referenced.getString(0, m_Options.resolveUnknownToEmpty ? "" : reference));
    };
    const std::string text =
        m_Options.expandEnvironment ? strings::replaceDelimited(value, "%", "%", insertVariable) : std::string(value);
    return strings::replaceDelimited(text, "${", "}", insertSetting);
}

Value ConfigurationImpl::Loader::findReferenced(std::string_view reference) {
    if (m_Allowance->isExceeded) {
        return {};  // copying the value for each further reference would take quadratic time
    }
    const std::size_t dot = reference.find('.');
    if (dot == std::string_view::npos) {
        return m_Section.getValue(reference);
    }
    const std::string_view name = reference.substr(0, dot);
    if (!m_Configuration.hasSection(name) && !spend(Allowance::perLine)) {
        return {};
    }
    return m_Configuration.findOrCreateSection(name).getValue(reference.substr(dot + 1));
}

void ConfigurationImpl::Loader::include(const std::string& path, bool scrambled) {
    if (!spend(Allowance::perInclude)) {
        return;
    }
    const std::string fullPath =
        os::Path::isAbsolute(path) ? path : os::Path::joinAll({os::File::splitPath(m_FileName).directory, path});

    int depth = 0;
    std::string chain = "'" + fullPath + "'";
    for (const Loader* includer = this; includer; includer = includer->m_Includer, ++depth) {
        chain.insert(0, "'" + includer->m_FileName + "' -> ");
        if (isSameFile(fullPath, includer->m_FileName)) {
            configurationLog().error("configuration file includes itself, ignored: %s", chain.c_str());
            return;
        }
    }
    if (depth > maximumIncludeDepth) {
        configurationLog().error("configuration files include each other too deeply, ignored: '%s'", fullPath.c_str());
    } else if (!Loader(m_Configuration, m_Options, this).loadFile(fullPath, scrambled)) {
        configurationLog().error("'%s' is included by %s", fullPath.c_str(), position().c_str());
    }
}

bool ConfigurationImpl::Loader::spend(std::size_t bytes) {
    if (bytes <= m_Allowance->bytesLeft) {
        m_Allowance->bytesLeft -= bytes;
        return true;
    }
    if (!m_Allowance->isExceeded) {
        m_Allowance->isExceeded = true;
        configurationLog().error("configuration is too large, reading ends at %s", position().c_str());
    }
    return false;
}

std::string ConfigurationImpl::Loader::position() const {
    const std::string place = m_Unit + std::to_string(m_LineNumber);
    return m_FileName.empty() ? place : place + " of file \"" + m_FileName + "\"";
}

}  // namespace qo::base::config

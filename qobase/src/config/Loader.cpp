#include "Loader.h"

#include "Scrambler.h"

#include <qo/base/config/Configuration.h>
#include <qo/base/log/Context.h>
#include <qo/base/log/KPIMonitor.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace qo::base::config {

using namespace std::string_view_literals;

namespace {

const log::ContextStandard configurationLog{typeid(Configuration)};

constexpr std::string_view mainSection = "main";
constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
constexpr std::string_view blanks = " \t";
constexpr std::string_view whitespace = " \t\r\n";

constexpr int maximumIncludeDepth = 30;

// One more than `maximum` bytes tell that there is more.
std::string readUpTo(std::istream& stream, std::size_t maximum) {
    constexpr std::size_t chunk = 65536;
    std::string content;
    while (stream && content.size() <= maximum) {
        const std::size_t size = content.size();
        content.resize(size + chunk);
        stream.read(&content[size], chunk);
        content.resize(size + static_cast<std::size_t>(stream.gcount()));
    }
    return content;
}

bool isSameFile(const std::string& left, const std::string& right) {
    std::error_code error;
    return std::filesystem::equivalent(left, right, error);
}

}  // namespace

// A few lines can ask for endless work: a value that doubles itself in each line, files that include each other a
// thousand times, a device without an end. So a load may use this much for all the text that it reads and inserts.
struct ConfigurationImpl::Loader::Allowance {
    static constexpr std::size_t perLine = 64;  // what a short setting needs in memory, roughly
    static constexpr std::size_t perInclude = 4096;

    std::size_t bytesLeft = 16 * 1024 * 1024;
    bool isExceeded = false;
};

ConfigurationImpl::Loader::Loader(ConfigurationImpl& configuration, const Loader* includer)
    : m_Configuration(configuration),
      m_Allowance(includer ? includer->m_Allowance : std::make_shared<Allowance>()),
      m_Includer(includer),
      m_Section(&configuration.getSection(mainSection)) {}

void ConfigurationImpl::Loader::loadCommandLine(int argc, const char* const* argv) {
    m_Unit = "argument ";
    for (m_LineNumber = 1; m_LineNumber < argc; ++m_LineNumber) {
        *m_Allowance = {};  // a file that is too large doesn't spoil the next argument
        processArgument(argv[m_LineNumber]);
    }
}

bool ConfigurationImpl::Loader::loadFile(const std::string& path, bool scrambled) {
    m_FileName = path;
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        configurationLog.error("Can't open configuration file '%s'", path.c_str());
        return false;
    }
    const log::KPIMonitor monitor(typeid(Loader), "load_buffered", path);
    const std::string content = readUpTo(file, m_Allowance->bytesLeft);
    if (file.bad()) {
        configurationLog.error("Can't read configuration file '%s'", path.c_str());
        return false;
    }
    if (const auto text = unscramble(content)) {
        return loadString(*text);
    }
    if (scrambled) {
        configurationLog.error("configuration file '%s' has to be scrambled, and isn't", path.c_str());
        return false;
    }
    return loadString(content);
}

bool ConfigurationImpl::Loader::loadString(std::string_view text) {
    const log::KPIMonitor monitor(typeid(Loader), "ProcessFile", m_FileName);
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
        configurationLog.warn("skipping invalid command line option: '%s'", argument.data());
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
        m_Section = &m_Configuration.getSection(strings::trim(line, "[]"));
        return;
    }
    const std::size_t equalSign = line.find('=');
    if (equalSign == std::string_view::npos) {
        const std::string text(line);
        if (m_FileName.empty()) {
            configurationLog.error("missing '=' sign in \"%s\"", text.c_str());
        } else {
            configurationLog.error("missing '=' sign line %d file \"%s\"", m_LineNumber, m_FileName.c_str());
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

    NamedSection* section = m_Section;
    if (const std::size_t dot = key.rfind('.'); dot != std::string_view::npos) {
        section = &m_Configuration.getSection(strings::trim(key.substr(0, dot), blanks));
        key.remove_prefix(dot + 1);
    }

    bool isResolved = true;
    const std::string text = expand(strings::trimLeft(value, blanks), isResolved);
    if (m_Allowance->isExceeded) {
        return;  // the text isn't complete
    }
    if (condition != Condition::isResolved || (isResolved && !text.empty())) {
        if (isAppended) {
            append(section->second, key, text);
        } else {
            set(section->second, key, text, condition != Condition::isAbsent);
        }
    }

    const bool isInclude = key == "config" || key == "include" || key == "bincfg";
    if (isInclude && !text.empty() && section == &m_Configuration.getSection(mainSection)) {
        include(text, key == "bincfg");
    }
}

std::string ConfigurationImpl::Loader::expand(std::string_view value, bool& isResolved) const {
    const auto insert = [&](const std::string_view text) {
        return spend(text.size()) ? std::string(text) : std::string();
    };
    const auto insertVariable = [&](std::string_view name) {
        const char* const variable = std::getenv(std::string(strings::trimRight(name, blanks)).c_str());
        isResolved = isResolved && variable;
        return insert(variable ? variable : "");
    };
    const auto insertSetting = [&](std::string_view reference) {
        const std::string* const text = findReferenced(reference);
        isResolved = isResolved && text;
        return insert(text ? *text : "");
    };
    return strings::replaceDelimited(strings::replaceDelimited(value, "%", "%", insertVariable), "${", "}",
                                     insertSetting);
}

const std::string* ConfigurationImpl::Loader::findReferenced(std::string_view reference) const {
    const std::size_t dot = reference.find('.');
    const bool hasSection = dot != std::string_view::npos;
    const Value* const value = hasSection
                                   ? m_Configuration.findValue(reference.substr(0, dot), reference.substr(dot + 1))
                                   : m_Configuration.findValue(m_Section->first, reference);
    return value ? &*value->begin() : nullptr;
}

void ConfigurationImpl::Loader::include(const std::string& path, bool scrambled) {
    if (!spend(Allowance::perInclude)) {
        return;
    }
    const std::string fullPath = (std::filesystem::path(m_FileName).parent_path() / path).string();

    int depth = 0;
    std::string chain = "'" + fullPath + "'";
    for (const Loader* includer = this; includer; includer = includer->m_Includer, ++depth) {
        chain.insert(0, "'" + includer->m_FileName + "' -> ");
        if (isSameFile(fullPath, includer->m_FileName)) {
            configurationLog.error("configuration file includes itself, ignored: %s", chain.c_str());
            return;
        }
    }
    if (depth > maximumIncludeDepth) {
        configurationLog.error("configuration files include each other too deeply, ignored: '%s'", fullPath.c_str());
    } else if (!Loader(m_Configuration, this).loadFile(fullPath, scrambled)) {
        configurationLog.error("'%s' is included by %s", fullPath.c_str(), getPosition().c_str());
    }
}

bool ConfigurationImpl::Loader::spend(std::size_t bytes) const {
    if (bytes <= m_Allowance->bytesLeft) {
        m_Allowance->bytesLeft -= bytes;
        return true;
    }
    if (!m_Allowance->isExceeded) {
        m_Allowance->isExceeded = true;
        configurationLog.error("configuration is too large, reading ends at %s", getPosition().c_str());
    }
    return false;
}

std::string ConfigurationImpl::Loader::getPosition() const {
    const std::string position = m_Unit + std::to_string(m_LineNumber);
    return m_FileName.empty() ? position : position + " of file \"" + m_FileName + "\"";
}

}  // namespace qo::base::config

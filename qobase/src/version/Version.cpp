#include <qo/base/log/Context.h>
#include <qo/base/log/ContextFactory.h>
#include <qo/base/version/Version.h>

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>

namespace qo::base::version {

namespace {

constexpr const char* buildStamp = "Jun 23 2020 00:00:00";
constexpr const char* baseRevision = "57275fb";
constexpr const char* baseTag = log::getVersionText();

struct Registry {
    const Version baseVersion{Version::Kind::library, "qobase", baseRevision, baseTag};
    const Version loggingVersion{Version::Kind::library, "qo_logging", baseRevision, baseTag};

    std::mutex mutex;                                                     // guards the list
    std::vector<const Version*> versions{&baseVersion, &loggingVersion};  // a Tag owns its own
};

// Never destroyed: the list may be read while the process exits.
Registry& registry() {
    static Registry& instance = *new Registry;
    return instance;
}

std::string nameOf(Version::Kind kind) {
    constexpr const char* names[] = {"UNDEFINED", "CLASS",   "FILE",      "LIBRARY",    "DLL",
                                     "FUNIT",     "MANAGER", "INTERFACE", "APPLICATION"};
    const auto index = static_cast<std::size_t>(kind);
    return index < std::size(names) ? names[index] : "UNKNOWN<" + std::to_string(static_cast<int>(kind)) + ">";
}

std::string labelled(const char* label, const std::string& text) {
    return text.empty() ? text : label + text;
}

}  // namespace

std::string toString(const Version& version) {
    return nameOf(version.kind) + ": " + version.name + " | " + buildStamp +
           labelled(" |", labelled(" Revision:", version.revision) + labelled(" Tag:", version.tag)) +
           labelled(" | ", version.comment);
}

Tag::Tag(Version version) : m_Version(std::move(version)) {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    all.versions.push_back(&m_Version);
}

Tag::~Tag() {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    all.versions.erase(std::find(all.versions.begin(), all.versions.end(), &m_Version));
}

std::vector<Version> getVersions() {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    std::vector<Version> versions;
    for (const Version* const version : all.versions) {
        versions.push_back(*version);
    }
    return versions;
}

Version getVersion(std::size_t index) {
    const std::vector<Version> versions = getVersions();
    return index < versions.size() ? versions[index] : Version();
}

void printVersions() {
    const log::ContextStandard log{typeid(Version)};
    const std::vector<Version> versions = getVersions();
    for (std::size_t i = 0; i < versions.size(); ++i) {
        log.debug("VERSION [%zu/%zu] %s", i + 1, versions.size(), toString(versions[i]).c_str());
    }
}

}  // namespace qo::base::version

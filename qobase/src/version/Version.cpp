#include <qo/base/log/Context.h>
#include <qo/base/version/Version.h>

#include <algorithm>
#include <mutex>

namespace qo::base::version {

namespace {

constexpr const char* buildStamp = "Jun 23 2020 00:00:00";
constexpr const char* baseRevision = "57275fb";
constexpr const char* baseTag = "other/palu/release/1915.1a_dev_talmora";

constexpr Version baseVersion{Version::Kind::library, "qobase", baseRevision, baseTag};
constexpr Version loggingVersion{Version::Kind::library, "qo_logging", baseRevision, baseTag};

struct Registry {
    std::mutex mutex;
    std::vector<const Version*> versions{&baseVersion, &loggingVersion};  // guarded by mutex; a Tag owns its own
};

// Created by the first static Tag that needs it, and therefore destroyed after it.
Registry& registry() {
    static Registry instance;
    return instance;
}

}  // namespace

std::string toString(const Version& version) {
    std::string text = version.kind == Version::Kind::application ? "APPLICATION: " : "LIBRARY: ";
    text.append(version.name).append(" | ").append(buildStamp);
    const std::string revision = version.revision;
    const std::string tag = version.tag;
    if (!revision.empty() || !tag.empty()) {
        text += " |";
    }
    if (!revision.empty()) {
        text += " Revision:" + revision;
    }
    if (!tag.empty()) {
        text += " Tag:" + tag;
    }
    return text;
}

Tag::Tag(const Version& version) : m_Version(version) {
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

void printVersions() {
    static const log::ContextStandard log{typeid(Version)};
    const std::vector<Version> versions = getVersions();
    for (std::size_t i = 0; i < versions.size(); ++i) {
        log.debug("VERSION [%zu/%zu] %s", i + 1, versions.size(), toString(versions[i]).c_str());
    }
}

}  // namespace qo::base::version

#pragma once

#include <string>
#include <vector>

namespace qo::base::version {

/// Says which build of a library or of the application is running.
struct Version {
    enum class Kind { library, application };

    Kind kind;
    const char* name;
    const char* revision;  // of the sources
    const char* tag;       // of the release
};

/// "LIBRARY: name | date time | Revision:57275fb Tag:release"
std::string toString(const Version& version);

/// Puts a version on the process's list for as long as the tag lives. Each library and the application define a static
/// one; the base libraries are always on the list, and first.
///
///     const version::Tag tag({Version::Kind::application, "navigation", "ac834f4", "release/1.0"});
class Tag {
public:
    explicit Tag(const Version& version);
    ~Tag();
    Tag(const Tag&) = delete;
    Tag& operator=(const Tag&) = delete;

private:
    const Version m_Version;
};

/// These may be called from any thread.
std::vector<Version> getVersions();
void printVersions();  // to the log

}  // namespace qo::base::version

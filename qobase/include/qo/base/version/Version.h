#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

/// The list of the builds that make up the process, for the log. Thread-safe.
namespace qo::base::version {

struct Version {
    enum class Kind : std::int32_t { undefined, class_, file, library, dll, funit, manager, interface, application };

    Kind kind = Kind::undefined;
    std::string name{};
    std::string revision{};  // of the sources
    std::string tag{};       // of the release
    std::string comment{};
};

/// "LIBRARY: name | date time | Revision:57275fb Tag:release | comment"
std::string toString(const Version& version);

/// Puts a version on the list for as long as the tag lives. Each library and the application define a static one; the
/// base libraries are always on the list, and first.
///
///     const Tag tag({Version::Kind::application, "navigation", "ac834f4", "release/1.0"});
class Tag {
public:
    explicit Tag(Version version);
    ~Tag();
    Tag(const Tag&) = delete;
    Tag& operator=(const Tag&) = delete;

private:
    const Version m_Version;
};

/// In the order of registration. An index out of range gives an empty record.
std::vector<Version> getVersions();
Version getVersion(std::size_t index);

/// Logs the list.
void printVersions();

}  // namespace qo::base::version

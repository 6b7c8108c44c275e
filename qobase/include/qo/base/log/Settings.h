#pragma once

#include <qo/base/log/IContextLogging.h>

#include <boost/shared_ptr.hpp>

#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

/// The settings that all log contexts of the process share. All functions are thread-safe.
namespace qo::base::log {

/// How records name their sender. Both are "----" until set.
struct Identity {
    std::string ecuId;
    std::string applicationId;
};
void setIdentity(Identity identity);
Identity getIdentity();

/// The process-wide switches for flag::console and flag::dlt: a context's own bit counts only while it is on here too.
/// Both are on at first.
void setOutputFlags(std::uint32_t flags);
std::uint32_t getOutputFlags();

/// The greatest size of a record, in bytes; 1024 at first.
void setLogContainerMaxSize(std::uint16_t size);
std::uint16_t getLogContainerMaxSize();

/// Whether contexts register when they are built, or at their first use. Switching it on registers those that haven't.
void setEarlyRegistration(bool on);

/// Replaces the registry of the contexts; an empty handle brings back the library's own. All contexts register again,
/// with the new one, and start from the flags that they were built with.
void setContextLogging(const boost::shared_ptr<IContextLogging>& registry);
void resetContextLogging();
boost::shared_ptr<IContextLogging> getContextLogging();

/// Creates the library's own registry if none is installed.
boost::shared_ptr<IContextLogging> ensureContextLogging();

/// Gives a mask to the contexts whose whole name matches a regular expression; the last matching pattern wins. Contexts
/// that have registered already get it with reapplyContextMasks. Both do nothing without a registry. A pattern
/// that is invalid, or takes too much work for a name (see strings::Regex), doesn't match.
void setContextMask(const std::string& pattern, std::uint32_t mask);
void reapplyContextMasks();

/// Replaces all patterns by those of the text and applies them. A line is "qo::core::.* = d1f", as dumpConfiguration
/// writes it. False without a registry.
bool configureContexts(std::string_view text);

/// Write the patterns; all known names with their ids; the contexts in use with their masks. Nothing without a
/// registry.
void dumpConfiguration(std::ostream& stream);
void dumpContextNames(std::ostream& stream);
void dumpContexts(std::ostream& stream);

/// Adds patterns and applies them, as the setting "Context" does. A definition is a pattern, a blank and a hexadecimal
/// mask: "qo::core::.* d1f". A mask that can't be read stands for flag::standardMask.
class LogBag {
public:
    /// Warns of a definition without a mask.
    static void apply(const std::vector<std::string>& definitions);
    /// One definition a line. Skips lines that begin with '#' or have no mask.
    static void applyText(std::string_view text);
};

}  // namespace qo::base::log

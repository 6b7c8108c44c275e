/*
 * Holds the process-wide log settings and the way from configuration text to context masks. Flags
 * and sizes are atomics in Globals; identity and registry are guarded by its mutex. A definition
 * is parsed into a pattern and a mask and stored with setContextMask, and takes effect on existing
 * contexts with reapplyContextMasks. The dump functions print the registry's state.
 */
#include "GlobalContextLogging.h"
#include "Globals.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/Settings.h>
#include <qo/base/strings/Text.h>

#include <boost/make_shared.hpp>

#include <cstdlib>
#include <map>
#include <ostream>

namespace qo::base::log {

namespace {

constexpr std::string_view blanks = " \t";
// The dumps show only the lower 16 bits of a mask: 0x1007F appears as 0x7f.
constexpr std::uint32_t shownBits = 0xFFFF;

std::uint32_t toMask(const std::string& text) {
    char* end = nullptr;
    // Base 16 with or without "0x", and leading blanks are skipped. Reading stops at the first
    // other character: "1Fz" gives 0x1F.
    const unsigned long mask = std::strtoul(text.c_str(), &end, 16);
    // Nothing was read, as with "xyz" or an empty text. An explicit "0" is read and gives a mask
    // of 0.
    return end == text.c_str() ? flag::standardMask : static_cast<std::uint32_t>(mask);
}

std::vector<std::string> toLines(std::string_view text) {
    return strings::split(text, "\n", strings::EmptyPieces::skip, " \t\r");
}

// False if the definition lacks its mask.
bool applyDefinition(const std::string& definition) {
    const std::size_t patternEnd = definition.find_first_of(blanks);
    if (patternEnd == std::string::npos) {
        return false;
    }
    // The mask text still starts with its blanks; strtoul skips them.
    setContextMask(definition.substr(0, patternEnd), toMask(definition.substr(patternEnd)));
    return true;
}

}  // namespace

void setIdentity(Identity identity) {
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    globals.identity = std::move(identity);
}

Identity getIdentity() {
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    return globals.identity;
}

void setOutputFlags(std::uint32_t flags) {
    Globals::get().outputFlags = flags;
}

std::uint32_t getOutputFlags() {
    return Globals::get().outputFlags;
}

void setLogContainerMaxSize(std::uint16_t size) {
    ContextStandard(typeid(Context)).debug("setLogContainerMaxSize(%u)", unsigned{size});
    Globals::get().containerMaxSize = size;
}

std::uint16_t getLogContainerMaxSize() {
    return Globals::get().containerMaxSize;
}

void setEarlyRegistration(bool on) {
    Globals& globals = Globals::get();
    globals.earlyRegistration = on;
    // Switching it off leaves contexts that are already registered as they are.
    if (!on) {
        return;
    }
    std::vector<ContextImplementation*> contexts;
    {
        const std::lock_guard lock(globals.mutex);
        for (auto& [key, context] : globals.contexts) {
            // Contexts without a handle are left out.
            if (context.handleCount() != 0) {
                contexts.push_back(&context);
            }
        }
    }
    // Done after the lock is released. The pointers remain good, as a std::map doesn't move its
    // elements when others are added.
    for (ContextImplementation* context : contexts) {
        context->ensureRegistered();
    }
}

void setContextLogging(const boost::shared_ptr<IContextLogging>& registry) {
    boost::shared_ptr<IContextLogging> previous = registry;  // released without the mutex: it may be the application's
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    globals.registry.swap(previous);
    // Has to change together with the pointer, under the same lock, so that the contexts' flag
    // agrees with it.
    ContextImplementation::setHasRegistry(globals.registry != nullptr);
    for (auto& [key, context] : globals.contexts) {
        // What the contexts have registered belongs to the previous registry, so they have to
        // start afresh with the new one.
        context.forgetRegistration();
    }
}

void resetContextLogging() {
    setContextLogging({});
}

boost::shared_ptr<IContextLogging> getContextLogging() {
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    // A shared pointer of the caller's own: the registry lives on during its calls, even if
    // another thread replaces it.
    return globals.registry;
}

boost::shared_ptr<IContextLogging> ensureContextLogging() {
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    // An application's registry is kept. While the process exits none is made, so callers must
    // expect null.
    if (!globals.registry && !globals.isClosed) {
        globals.registry = boost::make_shared<GlobalContextLogging>();
        ContextImplementation::setHasRegistry(true);
    }
    return globals.registry;
}

void setContextMask(const std::string& pattern, std::uint32_t mask) {
    // Without a registry the mask is lost, not kept for later; the LogBag functions therefore call
    // ensureContextLogging first.
    if (const auto registry = getContextLogging()) {
        registry->setPattern(pattern, mask);
    }
}

void reapplyContextMasks() {
    if (const auto registry = getContextLogging()) {
        registry->reapplyPatterns();
    }
}

bool configureContexts(std::string_view text) {
    const auto registry = getContextLogging();
    if (!registry) {
        return false;
    }
    // The text replaces the earlier patterns, unlike LogBag::applyText, which adds to them.
    registry->clearPatterns();
    for (const std::string& line : toLines(text)) {
        // Lines that lack a name or a mask are skipped without a message. The mask may start with
        // "0x", as dumpConfiguration writes it.
        if (const auto pieces = strings::split(line, "=", strings::EmptyPieces::skip, blanks); pieces.size() >= 2) {
            registry->setPattern(pieces[0], toMask(pieces[1]));
        }
    }
    // Once at the end, so existing contexts go straight from the old set of patterns to the new
    // one.
    registry->reapplyPatterns();
    return true;
}

void dumpConfiguration(std::ostream& stream) {
    std::vector<std::pair<std::string, std::uint32_t>> patterns;
    if (const auto registry = getContextLogging()) {
        registry->listPatterns(patterns);
    }
    for (const auto& [pattern, mask] : patterns) {
        stream << pattern << " = 0x" << std::hex << (mask & shownBits) << std::dec << '\n';
    }
}

void dumpContextNames(std::ostream& stream) {
    const auto registry = getContextLogging();
    if (!registry) {
        return;
    }
    std::vector<std::pair<std::string, std::string>> contexts;
    registry->listContexts(contexts);
    stream << "index\tname\thash\n";
    unsigned index = 0;
    for (const auto& [name, id] : contexts) {
        stream << ++index << '\t' << name << '\t' << id << '\n';
    }
}

void dumpContexts(std::ostream& stream) {
    const auto registry = getContextLogging();
    if (!registry) {
        return;
    }
    std::vector<IContext*> instances;
    registry->listInstances(instances);
    struct Row {
        const ContextImplementation* first;
        unsigned count;
    };
    // One row for each name, sorted by it.
    std::map<std::string, Row> rows;
    for (const IContext* instance : instances) {
        // Instances of other classes are left out, as they have no handle count to show.
        if (const auto* const context = dynamic_cast<const ContextImplementation*>(instance)) {
            // Contexts may share a name and differ in their first mask. Two of them with 2 and 3
            // handles make one row with 5; its hash, flags and pattern are those of the first.
            rows.try_emplace(context->getName(), Row{context, 0}).first->second.count += context->handleCount();
        }
    }
    stream << "index\tinstances\tname\thash\tenable\tby\n";
    unsigned index = 0;
    for (const auto& [name, row] : rows) {
        stream << ++index << '\t' << row.count << '\t' << name << '\t' << row.first->anchor()->id << "\t0x" << std::hex
               << (row.first->flags() & shownBits) << std::dec << "\t\"" << row.first->pattern() << "\"\n";
    }
}

void LogBag::apply(const std::vector<std::string>& definitions) {
    // Has to come first, as setContextMask does nothing without a registry.
    ensureContextLogging();
    for (const std::string& definition : definitions) {
        if (!applyDefinition(definition)) {
            ContextStandard(typeid(LogBag)).warn("Invalid 'Context' definition: %s", definition.c_str());
        }
    }
    // Needed once after the last definition: setting a pattern is one step, bringing existing
    // contexts in line with it another.
    reapplyContextMasks();
}

void LogBag::applyText(std::string_view text) {
    ensureContextLogging();
    for (const std::string& line : toLines(text)) {
        // Lines that start with "#" are comments. A line without a mask is passed over silently,
        // whereas apply warns about it.
        if (!strings::startsWith(line, "#")) {
            applyDefinition(line);
        }
    }
    reapplyContextMasks();
}

}  // namespace qo::base::log

/*
 * Keeps the flags, id and registration of one context name and emits its records. A record first
 * makes sure that the context is registered, then goes to the registry, which may call back the
 * emit methods; these announce the context, write to the message logger and, if asked to, to the
 * console. The flags are atomic so that they can be read without a lock, but they are changed
 * under the mutex of Globals, which also guards the anchor and the pattern. When the last handle
 * goes or the registry is lost, the flags return to the first mask.
 */
#include "ContextImplementation.h"

#include "Console.h"
#include "Globals.h"

#include <qo/base/log/Bytes.h>
#include <qo/base/log/Limiter.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>
#include <qo/base/log/TextLine.h>
#include <qo/base/log/UnseenProblems.h>
#include <qo/base/memory/Insist.h>
#include <qo/base/strings/Hash.h>

#include <google/protobuf/message_lite.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <new>

namespace qo::base::log {

namespace {

// Either bit keeps a context from starting its registration again.
constexpr std::uint32_t registrationState = flag::registered | flag::registering;
constexpr std::uint32_t announceInterval = 5 * 60 * 1000;
// Includes the terminating zero, so 1023 characters fit.
constexpr std::size_t formatLimit = 1024;

AnchorPtr makeAnchor(const std::string& name, const std::string& id) {
    return AnchorPtr(new Anchor{name, id, {}});
}

// Four printable characters, '0' to 'o', of 6 bits each.
std::string makeId(const std::string& name, std::uint32_t seed) {
    const std::uint32_t hash = strings::hashString(name, seed);
    std::string id;
    for (unsigned shift = 0; shift < 24; shift += 6) {
        id += static_cast<char>('0' + getBits(hash, shift, 6));
    }
    return id;
}

int mostVerboseLevel(std::uint32_t flags) {
    // Goes from the most to the least verbose, so debug and error together give debug. With none
    // of the bits set, the result is verbose.
    for (const std::uint32_t bit : {flag::verbose, flag::debug, flag::warn, flag::error, flag::fatal}) {
        if (flags & bit) {
            return flag::toLevel(bit);
        }
    }
    return level::verbose;
}

// Milliseconds of the steady clock, never 0 but once in 49 days.
std::uint32_t announceClock() {
    using namespace std::chrono;
    // The 1 added keeps a clock that starts at 0 from giving 0, which stands for "not announced
    // yet".
    return static_cast<std::uint32_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count() + 1);
}

}  // namespace

// The mask is cut to the enable bits, so that a caller can't mark the context as registered. Until
// the registration finds the real id, the first four characters of the name serve as one.
ContextImplementation::ContextImplementation(const std::string& name, std::uint32_t mask)
    : m_Flags(mask & flag::enableMask),
      m_Mask(mask & flag::enableMask),
      m_Name(name),
      m_Anchor(makeAnchor(name, name.substr(0, 4))) {}

void ContextImplementation::setEnableMask(std::uint32_t mask) {
    const std::lock_guard lock(Globals::get().mutex);
    // Reading and writing back are two steps even on an atomic, so without the mutex a
    // registration bit set in between could get lost. m_Mask stays, and a later reset returns to
    // it.
    m_Flags = (m_Flags & ~flag::enableMask) | (mask & flag::enableMask);
}

std::string ContextImplementation::pattern() const {
    const std::lock_guard lock(Globals::get().mutex);
    return m_ByPattern;
}

void ContextImplementation::acquire() {
    m_Handles.fetch_add(1, std::memory_order_relaxed);
    if (Globals::get().earlyRegistration) {
        ensureRegistered();
    }
}

void ContextImplementation::release() {
    // fetch_sub returns the count before the decrement, so 1 means that this was the last handle.
    if (m_Handles.fetch_sub(1, std::memory_order_relaxed) != 1) {
        return;
    }
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    // Another thread may have taken a new handle before the mutex was locked; the context then
    // stays registered.
    if (handleCount() != 0) {
        return;
    }
    if (globals.registry && (m_Flags & flag::registered)) {
        globals.registry->removeInstance(this);
    }
    resetFlags();
}

std::uint32_t ContextImplementation::ensureRegistered() {
    // Asked for each record, so it does without the mutex. While a registration is running, the
    // flags are returned as they are, which lets the registry's own records pass.
    if (!s_HasRegistry || (m_Flags & registrationState) != 0) {
        return m_Flags;
    }
    try {
        if (registerAtRegistry() && Globals::get().earlyRegistration) {
            announce(getCurrentLogger().get());
        }
    } catch (const std::bad_alloc&) {  // the next record tries again
        const std::lock_guard lock(Globals::get().mutex);
        // Memory may have run out at any step, so both bits go. Trying again does no harm to the
        // instance list of GlobalContextLogging, which skips duplicates.
        m_Flags &= ~registrationState;
    }
    return m_Flags;
}

bool ContextImplementation::registerAtRegistry() {
    Globals& globals = Globals::get();
    boost::shared_ptr<IContextLogging> registry;
    std::string id;
    bool isNewName = false;
    {
        const std::lock_guard lock(globals.mutex);
        registry = globals.registry;
        // Checked again under the mutex, because another thread may have registered the context or
        // the registry may have gone since the first look.
        if (!registry || (m_Flags & registrationState)) {
            return false;
        }
        m_Flags |= flag::registering;  // what the registry logs meanwhile mustn't come here again
        registry->addInstance(this);
        // A name that the registry knows keeps its id, also when its context comes back after its
        // last handle had gone.
        isNewName = !registry->findContextId(m_Name, id);
        if (isNewName) {
            id = makeId(m_Name, registry->hashSeed());
        }
        if (m_Anchor->id != id) {
            m_Anchor = makeAnchor(m_Name, id);
        }
        // Locks the same mutex once more, which therefore has to be a recursive one.
        applyPatterns();
        m_Flags = (m_Flags & ~flag::registering) | flag::registered;
    }
    if (isNewName) {
        // The local pointer keeps the registry alive although the mutex is free again.
        registry->addContext(m_Name, id);  // without the mutex: it logs when another name has this id
    }
    return true;
}

void ContextImplementation::forgetRegistration() {
    const std::lock_guard lock(Globals::get().mutex);
    resetFlags();
    // A new one, because the next message logger mustn't know it.
    memory::insist([this] { m_Anchor = makeAnchor(m_Name, m_Name.substr(0, 4)); });
}

// The caller must hold the mutex, which guards the pattern.
void ContextImplementation::resetFlags() {
    m_Flags = m_Mask;
    m_ByPattern.clear();
}

void ContextImplementation::applyPatterns() {
    Globals& globals = Globals::get();
    const std::lock_guard lock(globals.mutex);
    std::uint32_t flags = m_Flags;
    if (globals.registry && globals.registry->matchPattern(m_Name, m_ByPattern, flags)) {
        // A match replaces the flags by the pattern's mask. The registration bits are carried over
        // from before, since a mask says nothing about them.
        m_Flags = (flags & ~registrationState) | (m_Flags & registrationState);
    }
}

AnchorPtr ContextImplementation::anchor() const {
    const std::lock_guard lock(Globals::get().mutex);
    return m_Anchor;
}

void ContextImplementation::announce(IMessageLogger* logger) {
    // Must come before the anchor is fetched, as registering can replace it.
    const std::uint32_t flags = ensureRegistered();
    const auto registry = getContextLogging();
    if (!registry) {
        return;
    }
    const AnchorPtr anchor = this->anchor();
    if (flag::allow(flags, flag::dlt)) {
        const int level = mostVerboseLevel(flags);
        registry->registerContext(anchor, level, true);
        // Not left to the registry: an application's own can't reach the message logger.
        if (logger && (getOutputFlags() & flag::dlt)) {
            logger->registerContext(anchor, level, true);
        }
    }
    const std::uint32_t last = registry->getAnnounceTime(anchor->id);
    // The unsigned difference stays right when the clock wraps: from 0xFFFFFFF0 to 0x10 it is 32
    // ms. The exchange is reached only when an announcement is due, so a thread that returns early
    // for the interval doesn't set the flag.
    const std::uint32_t now = announceClock();
    // One thread announces; the others needn't wait for it with their records.
    if ((last != 0 && now - last <= announceInterval) || m_IsAnnouncing.exchange(true)) {
        return;
    }
    const std::string pattern = this->pattern();
    if (registry->announceContext(anchor, static_cast<std::uint16_t>(flags),
                                  pattern.empty() ? nullptr : pattern.c_str())) {
        // Set after a success only, so that a failed announcement is tried again with the next
        // record.
        registry->setAnnounceTime(anchor->id, now);
    }
    m_IsAnnouncing = false;
}

bool ContextImplementation::echoes() const {
    return flag::allow(m_Flags, flag::console & getOutputFlags());
}

void ContextImplementation::logFormat(std::uint32_t levelBit, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    logFormatV(levelBit, format, arguments);
    va_end(arguments);
}

void ContextImplementation::logFormatV(std::uint32_t levelBit, const char* format, va_list arguments) {
    if (!flag::allow(ensureRegistered(), levelBit)) {
        return;
    }
    // The path leads through the registry, even though GlobalContextLogging just calls emitFormat
    // of this object.
    if (const auto registry = ensureContextLogging()) {
        registry->logFormatV(this, nullptr, flag::toLevel(levelBit), format, arguments);
    }
}

void ContextImplementation::logBinary(std::uint32_t levelBit, const google::protobuf::MessageLite& message) {
    if (!flag::allow(ensureRegistered(), levelBit)) {
        return;
    }
    if (const auto registry = ensureContextLogging()) {
        registry->logBinary(this, flag::toLevel(levelBit), message);
    }
}

void ContextImplementation::emitFormat(Limiter* limiter, int level, const char* format, va_list arguments) {
    char buffer[formatLimit];
    const int length = std::vsnprintf(buffer, sizeof(buffer), format, arguments);
    // Drops empty texts as well as formatting errors, which give a negative length.
    if (length <= 0) {
        return;
    }
    std::string text(buffer);
    // vsnprintf returns the length that the whole text would have had. At 2000, the first 1023
    // characters are kept and followed by "...size error:2000".
    if (static_cast<std::size_t>(length) >= formatLimit) {
        text += "...size error:" + std::to_string(length);
    }
    emitText(text, limiter, level);
}

void ContextImplementation::emitText(const std::string& text, Limiter* limiter, int level) {
    std::string summary;
    // Asked first, so that a suppressed record reaches neither the logger nor the console and
    // causes no announcement.
    if (limiter && limiter->suppress(text.c_str(), summary)) {
        return;
    }
    const auto logger = getCurrentLogger(true);
    announce(logger.get());
    if (logger) {
        logger->logText({anchor(), level, getTimestamp(), makeTender()}, text, summary);
    }
    if (echoes()) {
        writeToConsole(*this, level, formatTextLine(m_Name, level, text, limiter ? &summary : nullptr));
    } else {
        // Noted when the console doesn't show the text, whether or not a message logger took it.
        UnseenProblems::note(level, text);
    }
}

void ContextImplementation::emitBinary(int level, const google::protobuf::MessageLite& message) {
    const auto logger = getCurrentLogger(true);
    announce(logger.get());
    if (logger) {
        logger->logProtobuf({anchor(), level, getTimestamp(), makeTender()}, message);
    }
    if (echoes()) {
        writeToConsole(*this, level, formatBinaryLine(m_Name, message));
    }
}

}  // namespace qo::base::log

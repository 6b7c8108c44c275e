#pragma once

#include <qo/base/log/Anchor.h>
#include <qo/base/log/IContext.h>
#include <qo/base/log/Level.h>

#include <atomic>
#include <cstdint>
#include <string>

namespace qo::base::log {

/// What the contexts of one name share: the flags word, the registration and the road of their records. Made by the
/// first of them and never destroyed, so that neither a registry nor a static context can hold a dead one. Classes log
/// through Context.
class ContextImplementation final : public IContext {
public:
    ContextImplementation(const std::string& name, std::uint32_t mask);

    /// True if any of these bits is on. Registers the context when it isn't.
    bool isEnabled(std::uint32_t bits) {
        std::uint32_t flags = m_Flags.load(std::memory_order_relaxed);
        if ((flags & (flag::registered | flag::registering)) == 0 && s_HasRegistry.load(std::memory_order_relaxed)) {
            flags = ensureRegistered();
        }
        return (flags & bits) != 0 && (flags & flag::muted) == 0;
    }

    /// Counts the handles. With the last one the context leaves the registry, until the next one comes.
    void acquire() { m_Handles.fetch_add(1, std::memory_order_relaxed); }
    void release();
    bool isUsed() const { return m_Handles.load(std::memory_order_relaxed) != 0; }

    /// Tells all contexts whether there is a registry to register with.
    static void setHasRegistry(bool hasRegistry) { s_HasRegistry = hasRegistry; }

    /// Gives the flags afterwards. Does nothing while there is no registry.
    std::uint32_t ensureRegistered();
    /// The registry is gone: starts again from the flags of the beginning.
    void forgetRegistration();

    AnchorPtr getAnchor() const;

    [[gnu::format(printf, 3, 4)]] void logFormat(std::uint32_t levelBit, const char* format, ...) override;
    [[gnu::format(printf, 3, 0)]] void logFormatV(std::uint32_t levelBit, const char* format,
                                                  va_list arguments) override;
    void logBinary(std::uint32_t levelBit, const google::protobuf::MessageLite& message) override;
    [[gnu::format(printf, 4, 0)]] void emitFormat(Limiter* limiter, int level, const char* format,
                                                  va_list arguments) override;
    void emitText(const std::string& text, Limiter* limiter, int level) override;
    void emitBinary(int level, const google::protobuf::MessageLite& message) override;
    const std::string& getName() const override { return m_Name; }
    void applyPatterns() override;

private:
    bool registerAtRegistry();
    void resetFlags();
    /// Tells the message logger, and now and then the log's readers, about this context.
    void announce();
    bool echoes() const;

    inline static std::atomic<bool> s_HasRegistry{false};

    std::atomic<std::uint32_t> m_Flags;
    const std::uint32_t m_Mask;
    const std::string m_Name;
    std::atomic<std::uint32_t> m_Handles{0};
    std::atomic<bool> m_IsAnnouncing{false};

    /// Guarded by the mutex of the logging core.
    AnchorPtr m_Anchor;
    std::string m_ByPattern;  // the pattern that set the flags; empty when none did
};

}  // namespace qo::base::log

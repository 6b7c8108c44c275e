#pragma once

#include <qo/base/log/Anchor.h>
#include <qo/base/log/IContext.h>
#include <qo/base/log/Level.h>

#include <atomic>
#include <cstdint>
#include <string>

namespace qo::base::log {

class IMessageLogger;

/// The state that the contexts of one name share: flags, registration, and the emitting of their records. Created by
/// the first of them and never destroyed, so that no registry can hold a dead one. Classes log through Context.
/// Thread-safe.
class ContextImplementation final : public IContext {
public:
    ContextImplementation(const std::string& name, std::uint32_t mask);

    const std::atomic<std::uint32_t>& flags() const { return m_Flags; }
    void setEnableMask(std::uint32_t mask);
    /// The pattern that set the flags; empty when none did.
    std::string pattern() const;

    /// Count the handles. With the last one the context leaves the registry, until the next one comes.
    void acquire();
    void release();
    std::uint32_t handleCount() const { return m_Handles.load(std::memory_order_relaxed); }

    /// Tells all contexts whether there is a registry to register with.
    static void setHasRegistry(bool hasRegistry) { s_HasRegistry = hasRegistry; }

    /// Returns the flags. Registers nothing while there is no registry.
    std::uint32_t ensureRegistered();
    /// Call when the registry is gone: restores the first mask and takes a new anchor.
    void forgetRegistration();

    AnchorPtr anchor() const;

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
    /// Registers at the message logger, if there is one, and now and then tells the log's readers the context's name.
    void announce(IMessageLogger* logger);
    bool echoes() const;

    inline static std::atomic<bool> s_HasRegistry{false};

    std::atomic<std::uint32_t> m_Flags;
    const std::uint32_t m_Mask;
    const std::string m_Name;
    std::atomic<std::uint32_t> m_Handles{0};
    std::atomic<bool> m_IsAnnouncing{false};

    /// Guarded by the mutex of the logging core.
    AnchorPtr m_Anchor;
    std::string m_ByPattern;
};

}  // namespace qo::base::log

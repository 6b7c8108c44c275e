#pragma once

#include <qo/base/log/IContext.h>
#include <qo/base/log/Level.h>

#include <atomic>
#include <cstdint>
#include <string>

namespace qo::base::log {

class ContextImplementation final : public IContext {
public:
    ContextImplementation(std::string name, std::uint32_t mask) : m_Flags(mask), m_Name(std::move(name)) {}

    bool isEnabled(std::uint32_t bits) {
        const std::uint32_t flags = m_Flags.load(std::memory_order_relaxed);
        return (flags & bits) != 0 && (flags & flag::muted) == 0;
    }

    void logFormat(std::uint32_t levelBit, const char* format, ...) override;
    void logFormatV(std::uint32_t levelBit, const char* format, va_list arguments) override;
    void logBinary(std::uint32_t levelBit, const google::protobuf::MessageLite& message) override;
    void emitFormat(Limiter* limiter, int level, const char* format, va_list arguments) override;
    void emitText(const std::string& text, Limiter* limiter, int level) override;
    void emitBinary(int level, const google::protobuf::MessageLite& message) override;
    const std::string& getName() const override { return m_Name; }
    void applyPatterns() override;

private:
    std::atomic<std::uint32_t> m_Flags;
    const std::string m_Name;
};

}  // namespace qo::base::log

/*
 * Keeps the library's registry in memory: patterns with their masks, context names with ids and
 * announce times, and pointers to the contexts that exist. Patterns are set first, and
 * reapplyPatterns then brings existing instances in line with them, so changing a pattern takes
 * both steps. One mutex guards all these tables.
 */
#pragma once

#include <qo/base/log/IContextLogging.h>
#include <qo/base/strings/Regex.h>

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace qo::base::log {

/// The library's own registry. Thread-safe.
class GlobalContextLogging final : public IContextLogging {
public:
    void registerContext(const AnchorPtr&, int, bool) override {}  // the context tells the message logger itself
    bool announceContext(const AnchorPtr& anchor, std::uint16_t mask, const char* pattern) override;
    std::uint32_t hashSeed() override;

    // The attribute counts "this" as argument 1, so the format is number 5. The 0 says that the
    // arguments come as a va_list and can't be checked against it.
    [[gnu::format(printf, 5, 0)]] void logFormatV(IContext* context, Limiter* limiter, int level, const char* format,
                                                  va_list arguments) override;
    void logText(IContext* context, const std::string& text, Limiter* limiter, int level) override;
    void logBinary(IContext* context, int level, const google::protobuf::MessageLite& message) override;

    void addContext(const std::string& name, const std::string& id) override;
    bool findContextId(const std::string& name, std::string& id) override;
    bool findContextName(const std::string& id, std::string& name) override;
    void listContexts(std::vector<std::pair<std::string, std::string>>& contexts) override;
    std::uint32_t getAnnounceTime(const std::string& id) override;
    void setAnnounceTime(const std::string& id, std::uint32_t time) override;

    void setPattern(const std::string& pattern, std::uint32_t mask) override;
    bool matchPattern(const std::string& name, std::string& pattern, std::uint32_t& flags) override;
    void clearPatterns() override;
    void listPatterns(std::vector<std::pair<std::string, std::uint32_t>>& patterns) override;

    void addInstance(IContext* context) override;
    void removeInstance(IContext* context) override;
    void reapplyPatterns() override;
    // Hands out raw pointers, so a caller may use them only while the contexts exist.
    void listInstances(std::vector<IContext*>& contexts) override;

private:
    /// What matching may take on average. Contexts register for as long as the process runs.
    static constexpr std::size_t stepsPerPatternAndName = 2000;

    struct Id {
        std::string firstName;
        std::uint32_t announceTime;
    };
    struct Pattern {
        std::string text;
        std::uint32_t mask;
        // Being a unique_ptr, it makes Pattern movable but not copyable.
        std::unique_ptr<const strings::Regex> expression;  // null if the text is invalid or too long
        bool matches(const std::string& name) const;
    };

    /// Guards all below; never held while calling something else.
    std::mutex m_Mutex;
    std::map<std::string, std::string> m_IdsByName;
    std::map<std::string, Id> m_Ids;
    // Declared before m_Patterns, so it is constructed earlier and destroyed later than the
    // expressions in there.
    strings::Regex::Budget m_PatternBudget{stepsPerPatternAndName};
    std::vector<Pattern> m_Patterns;
    // Not owned: a context has to stay alive until removeInstance has taken it out.
    std::vector<IContext*> m_Instances;
};

}  // namespace qo::base::log

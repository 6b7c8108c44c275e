/*
 * Stands in for the application's side of logging and turns what is logged into plain lines that a
 * test can wait for or take. Formatted records are first made into text and then go the same way
 * as finished ones, through the level check into the list, where a waiting test is woken. One
 * mutex guards that list, since the code under test may log from other threads. The rest of the
 * interface is answered with fixed values.
 */
#pragma once

#include <qo/base/log/IContextLogging.h>

#include <chrono>
#include <condition_variable>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

/// A registry of log contexts as an application may install it: keeps errors and warnings, and lets a test wait for
/// them. For tests of the shared library, whose message logger can't be reached. Thread-safe.
class RecordingRegistry final : public qo::base::log::IContextLogging {
public:
    /// The first line since the last clear that contains the text; empty when there was none for too long.
    std::string waitFor(const std::string& text) {
        std::unique_lock lock(m_Mutex);
        std::string found;
        // The condition is checked before the first wait too, so a line that came earlier is found
        // at once. It runs with the mutex held, which makes reading the lines here possible.
        m_Added.wait_for(lock, std::chrono::seconds(20), [&] {
            for (const auto& line : m_Lines) {
                if (line.find(text) != std::string::npos) {
                    // Copied, and left in the list: waiting for the same text again gives the same
                    // line until take empties it.
                    found = line;
                    return true;
                }
            }
            return false;
        });
        return found;
    }
    std::vector<std::string> take() {
        const std::lock_guard lock(m_Mutex);
        return std::exchange(m_Lines, {});
    }

private:
    using AnchorPtr = qo::base::log::AnchorPtr;
    using IContext = qo::base::log::IContext;
    using Limiter = qo::base::log::Limiter;

    void logFormatV(IContext* context, Limiter*, int level, const char* format, va_list arguments) override {
        char text[1024];
        // Longer texts are cut to 1023 characters and still end with a terminator.
        std::vsnprintf(text, sizeof text, format, arguments);
        // The limiter is not passed on and never asked, so repeated warnings are all kept.
        logText(context, text, nullptr, level);
    }
    void logText(IContext*, const std::string& text, Limiter*, int level) override {
        constexpr int warning = 3;
        // Lower numbers are more severe: 3 is kept as "WARN ...", 2 as "ERROR ...", and 4 is
        // dropped.
        if (level <= warning) {
            const std::lock_guard lock(m_Mutex);
            m_Lines.push_back((level == warning ? "WARN " : "ERROR ") + text);
            m_Added.notify_all();
        }
    }
    void logBinary(IContext*, int, const google::protobuf::MessageLite&) override {}

    void registerContext(const AnchorPtr&, int, bool) override {}
    bool announceContext(const AnchorPtr&, std::uint16_t, const char*) override { return true; }
    std::uint32_t hashSeed() override { return 0; }
    void addContext(const std::string&, const std::string&) override {}
    // False tells the caller that nothing was found; the output argument is left untouched.
    bool findContextId(const std::string&, std::string&) override { return false; }
    bool findContextName(const std::string&, std::string&) override { return false; }
    void listContexts(std::vector<std::pair<std::string, std::string>>&) override {}
    std::uint32_t getAnnounceTime(const std::string&) override { return 0; }
    void setAnnounceTime(const std::string&, std::uint32_t) override {}
    void setPattern(const std::string&, std::uint32_t) override {}
    bool matchPattern(const std::string&, std::string&, std::uint32_t&) override { return false; }
    void clearPatterns() override {}
    void listPatterns(std::vector<std::pair<std::string, std::uint32_t>>&) override {}
    void addInstance(IContext*) override {}
    void removeInstance(IContext*) override {}
    void reapplyPatterns() override {}
    void listInstances(std::vector<IContext*>&) override {}

    std::mutex m_Mutex;  // guards the lines
    std::condition_variable m_Added;
    std::vector<std::string> m_Lines;
};

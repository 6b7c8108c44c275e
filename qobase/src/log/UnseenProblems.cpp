/*
 * Collects warnings and worse per thread and prints them to stderr if the log doesn't deliver.
 * Live objects form a stack through newest and m_Outer: note() adds to the innermost only, and
 * they must be destroyed in reverse order on their own thread.
 */
#include <qo/base/log/Level.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/UnseenProblems.h>

#include <cstdio>
#include <new>
#include <utility>

namespace qo::base::log {

namespace {

constexpr std::size_t maxLines = 100;

thread_local UnseenProblems* newest = nullptr;

bool isLogDelivered() {
    const auto logger = getCurrentLogger();
    if (!logger) {
        return false;
    }
    logger->flush();  // a connection may still be on its way
    return logger->isDelivering();
}

}  // namespace

UnseenProblems::UnseenProblems() : m_Outer(std::exchange(newest, this)) {}

UnseenProblems::~UnseenProblems() {
    newest = m_Outer;
}

void UnseenProblems::note(int level, const std::string& text) {
    // Once the list is full, the earliest lines stay and later ones are dropped.
    if (level <= level::warn && newest && newest->m_Lines.size() < maxLines) {
        newest->m_Lines.push_back(levelName(level) + (": " + text));
    }
}

void UnseenProblems::report(std::string_view prefix) const {
    // Testing for lines first spares the flush when there is nothing to report.
    if (m_Lines.empty() || isLogDelivered()) {
        return;
    }
    std::string text;
    try {
        for (const std::string& line : m_Lines) {
            text.append(prefix).append(": ").append(line) += '\n';
        }
    } catch (const std::bad_alloc&) {  // what fits has to do
    }
    std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace qo::base::log

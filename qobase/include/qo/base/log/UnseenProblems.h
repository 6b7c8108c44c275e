#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qo::base::log {

/// Explains a failure to somebody who hasn't set up the log. While it lives, it keeps the first warnings and errors
/// that its own thread logs and that the console doesn't show.
///
///     UnseenProblems problems;
///     if (!setUp()) {
///         problems.report("my_program");
///     }
///
/// Use it as a local variable. If a thread has several, the newest gets the records.
class UnseenProblems {
public:
    UnseenProblems();
    ~UnseenProblems();
    UnseenProblems(const UnseenProblems&) = delete;
    UnseenProblems& operator=(const UnseenProblems&) = delete;

    /// Writes them to standard error, each after the prefix, unless the log's output delivers records. It may take a
    /// second to find out whether a peer answers.
    void report(std::string_view prefix) const;

    /// For the contexts: takes a record that the console doesn't show.
    static void note(int level, const std::string& text);

private:
    UnseenProblems* const m_Outer;  // further up this thread's stack, or null
    std::vector<std::string> m_Lines;
};

}  // namespace qo::base::log

#include "LargeMessages.h"

#include <qo/iface/adaptor/jsonws/Backlog.h>

#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

/// What a message takes beside its text's worth: its record's block, a job, a place in a queue.
constexpr std::size_t overhead = 256;

/// An implementation may keep a few requests open for long, however large; they alone don't make reading pause.
constexpr std::size_t few = 64;

QueueTrimmer trimmer;

}  // namespace

class Backlog::Counted {
public:
    Counted(std::shared_ptr<Backlog> backlog, std::size_t bytes) : m_Backlog(std::move(backlog)), m_Bytes(bytes) {
        trimmer.grew(*m_Backlog->m_Total += m_Bytes);
        m_Backlog->m_Bytes += m_Bytes;
        ++m_Backlog->m_Count;
    }
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

    ~Counted() {
        trimmer.shrank(*m_Backlog->m_Total -= m_Bytes);
        m_Backlog->m_Bytes -= m_Bytes;
        if (--m_Backlog->m_Count < m_Backlog->m_ResumeBelow) {
            m_Backlog->resume();
        }
    }

private:
    const std::shared_ptr<Backlog> m_Backlog;
    const std::size_t m_Bytes;
};

Backlog::Backlog(std::shared_ptr<IMessageQueue> queue, const BacklogLimits& limits, Total total)
    : m_Queue(std::move(queue)),
      m_Limits(limits),
      m_Total(std::move(total)) {}

bool Backlog::mayRead(bool isAnswerOwed) {
    const std::size_t count = m_Count;
    const std::size_t bytes = m_Bytes;
    const bool isFull = bytes >= m_Limits.utmost || *m_Total >= m_Limits.ofAll;
    const bool isUsual = !isFull && (bytes < m_Limits.usual || count < few);
    if (!isFull) {
        m_CountWhenFull = SIZE_MAX;
    }
    m_HasStalled = !isUsual && (m_HasStalled || (isFull && isAnswerOwed && isStalled(count)));
    m_IsRefusing = isFull && isAnswerOwed && m_HasStalled;
    if (isUsual || (isAnswerOwed && !isFull) || m_IsRefusing) {
        m_ResumeBelow = 0;
        return true;
    }
    const std::size_t resumeBelow = count * 3 / 4 + 1;
    m_ResumeBelow = resumeBelow;
    if (count != 0 && m_Count < resumeBelow) {  // they have gone meanwhile
        resume();
    }
    return false;
}

bool Backlog::isStalled(std::size_t count) {
    const auto now = Clock::now();
    if (std::exchange(m_CountWhenFull, count) != count) {
        m_FullSince = now;
    }
    return now - m_FullSince >= m_Limits.patience;
}

Backlog::Entry Backlog::admit(std::size_t size) {
    return m_IsRefusing ? nullptr : std::make_shared<Counted>(shared_from_this(), size + overhead);
}

void Backlog::resume() {
    if (m_ResumeBelow != 0 && m_ResumeBelow.exchange(0) != 0) {
        m_Queue->resumeReading();
    }
}

}  // namespace qo::iface::adaptor::jsonws

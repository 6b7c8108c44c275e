#include "LargeMessages.h"

#include <qo/iface/adaptor/jsonws/Backlog.h>

#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

/// What a message takes beside its content: the header of its block, a job, a place in a queue.
constexpr std::size_t overhead = 256;

/// An implementation may keep a few requests open for long, however large; they alone don't make reading pause.
constexpr std::size_t few = 64;

QueueTrimmer trimmer;

}  // namespace

Backlog::Share::Share(std::shared_ptr<Backlog> backlog, Kind kind, std::size_t size)
    : m_Backlog(std::move(backlog)),
      m_Kind(kind),
      m_Size(size) {
    m_Backlog->add(m_Size + overhead);
    ++m_Backlog->m_Count;
    if (m_Kind == Kind::Request) {
        ++m_Backlog->m_Requests;
    }
}

Backlog::Share::~Share() {
    trimmer.shrank(*m_Backlog->m_Total -= m_Size + overhead);
    m_Backlog->m_Bytes -= m_Size + overhead;
    if (m_Kind == Kind::Request) {
        --m_Backlog->m_Requests;
    }
    if (--m_Backlog->m_Count < m_Backlog->m_ResumeBelow) {
        m_Backlog->resume();
    }
}

void Backlog::Share::raiseTo(std::size_t size) {
    if (size > m_Size) {
        m_Backlog->add(size - m_Size);
        m_Size = size;
    }
}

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
        m_PausedSince.reset();
        return true;
    }
    const std::size_t resumeBelow = count * 3 / 4 + 1;
    m_ResumeBelow = resumeBelow;
    if (count != 0 && m_Count < resumeBelow) {  // they have gone meanwhile
        resume();
    }
    return false;
}

std::optional<Backlog::Pause> Backlog::takeLongPause() {
    const auto now = Clock::now();
    if (!m_PausedSince) {
        m_PausedSince = now;
        m_IsPauseReported = false;
    }
    if (now - *m_PausedSince < m_Limits.patience || std::exchange(m_IsPauseReported, true)) {
        return std::nullopt;
    }
    const std::size_t count = m_Count;  // read first: both can only fall meanwhile
    const std::size_t requests = m_Requests;
    return Pause{count - requests, requests, m_Bytes, *m_Total};
}

bool Backlog::isStalled(std::size_t count) {
    const auto now = Clock::now();
    if (std::exchange(m_CountWhenFull, count) != count) {
        m_FullSince = now;
    }
    return now - m_FullSince >= m_Limits.patience;
}

Backlog::Entry Backlog::admit(Kind kind, std::size_t size) {
    return m_IsRefusing ? nullptr : std::make_shared<Share>(shared_from_this(), kind, size);
}

void Backlog::add(std::size_t bytes) {
    trimmer.grew(*m_Total += bytes);
    m_Bytes += bytes;
}

void Backlog::resume() {
    if (m_ResumeBelow != 0 && m_ResumeBelow.exchange(0) != 0) {
        m_Queue->resumeReading();
    }
}

}  // namespace qo::iface::adaptor::jsonws

/*
 * Connects the record cutting of DltLogger with a shared LogContentQueue: the base divides content
 * and calls the private send functions, which put it into the queue, while flushing and the
 * delivery state are left to the queue itself.
 */
#pragma once

#include "DltLogger.h"

#include <qo/base/log/LogContentQueue.h>
#include <qo/base/log/Settings.h>

#include <memory>

namespace qo::base::log {

/// Writes all records, as bodies of DLT messages, into the queue of the process's log stream. Thread-safe.
class DltStreamLogger final : public DltLogger {
public:
    // The identity is taken here, so setIdentity() has to be called before. Later changes don't
    // reach this logger.
    DltStreamLogger(std::shared_ptr<LogContentQueue> queue, std::size_t recordSize)
        : DltLogger(recordSize),
          m_Identity(getIdentity()),
          m_Queue(std::move(queue)) {}

    void registerContext(const AnchorPtr&, int, bool) override {}
    bool announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) override;
    void flush() override { m_Queue->finish(); }
    bool isDelivering() const override { return m_Queue->isStreamDelivering(); }

private:
    void sendText(const RecordHead& head, std::string_view text, std::string_view summary) override;
    void sendBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) override;

    const Identity m_Identity;
    const std::shared_ptr<LogContentQueue> m_Queue;
};

}  // namespace qo::base::log

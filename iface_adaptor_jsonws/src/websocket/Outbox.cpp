#include "Outbox.h"

#include "Frames.h"
#include "LargeMessages.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <websocketpp/error.hpp>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <iterator>
#include <numeric>
#include <set>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

constexpr std::size_t blockSize = 16 * 1024;

/// A message that follows another this closely, with none from the peer in between, is taken for part of a burst.
constexpr std::chrono::microseconds burstGap{20};

std::atomic<std::size_t> memoryOfAll{0};
QueueTrimmer trimmer;

/// The bytes for which the peer has no space yet.
int unsentInKernel(int socket) {
    int bytes = 0;
    if (ioctl(socket, SIOCOUTQNSD, &bytes) == 0) {
        return bytes;
    }
    // qemu-user has only this request, which also counts what is sent but not yet acknowledged. Small amounts are
    // ignored, or our own pings would make a halted peer look busy.
    return ioctl(socket, SIOCOUTQ, &bytes) == 0 && bytes > static_cast<int>(blockSize) ? bytes : 0;
}

}  // namespace

/// All outboxes of the process, which share one bound.
class Outbox::Registry {
public:
    static Registry& instance() {
        static auto* const one = new Registry;  // a connection may outlive the static objects
        return *one;
    }

    void add(Outbox& outbox) {
        const std::lock_guard lock(m_Mutex);
        m_Outboxes.insert(&outbox);
    }

    void remove(Outbox& outbox) {
        const std::lock_guard lock(m_Mutex);
        m_Outboxes.erase(&outbox);
    }

    /// Ends the fullest until the rest fits. Call it without any outbox's mutex.
    static void enforce(std::size_t bound) {
        if (memoryOfAll > bound) {
            instance().endFullest(bound);
        }
    }

private:
    void endFullest(std::size_t bound) {
        const std::lock_guard lock(m_Mutex);
        for (std::size_t round = 0; round < m_Outboxes.size() && memoryOfAll > bound; ++round) {
            Outbox* fullest = nullptr;
            std::size_t most = 0;
            for (auto* const outbox : m_Outboxes) {
                const std::lock_guard outboxLock(outbox->m_Mutex);
                if (outbox->m_Memory > most) {
                    most = outbox->m_Memory;
                    fullest = outbox;
                }
            }
            if (fullest) {
                const std::lock_guard outboxLock(fullest->m_Mutex);
                fullest->end(Status::Overflowed);
            }
        }
    }

    std::mutex m_Mutex;  // guards the outboxes; taken before an outbox's own
    std::set<Outbox*> m_Outboxes;
};

Outbox::Outbox(int socket, bool isClient, const EndpointLimits& limits, const base::log::Context& log,
               std::function<void()> wake)
    : m_Socket(socket),
      m_IsClient(isClient),
      m_Limits(limits),
      m_Log(log),
      m_Wake(std::move(wake)) {
    Registry::instance().add(*this);
}

Outbox::~Outbox() {
    Registry::instance().remove(*this);
    memoryOfAll -= m_Memory;
}

void Outbox::push(std::string text) {
    if (!frames::isText(text)) {
        return m_Complaints.warn(m_Log, 0, "failed sending message (contains non UTF-8 characters): ", text);
    }
    const std::string header = frames::makeTextFrame(text, m_IsClient);
    if (text.size() >= blockSize && memoryOfAll > m_Limits.unsentOfOne / 16) {
        text.shrink_to_fit();  // it is likely to wait, and may have twice the capacity that it needs
    }
    Registry::enforce(m_Limits.unsentOfAll);
    std::unique_lock lock(m_Mutex);
    if (m_IsSealed || !enqueue(header, std::move(text))) {
        lock.unlock();
        return m_Complaints.warn(m_Log, 0, "failed sending message (websocketpp error: ",
                                 make_error_code(websocketpp::error::invalid_state).message(), ')');
    }
    if (m_IsCollecting || m_BlocksInUse != 0) {
        return;
    }
    if (Clock::now() - m_LastWrite > burstGap || m_HasReceived) {
        m_HasReceived = false;
        write(lock);
        m_LastWrite = Clock::now();
    }
    if (!m_Blocks.empty()) {
        handOver();
    }
}

void Outbox::resumeReading() {
    const std::lock_guard lock(m_Mutex);
    if (m_Wake) {
        m_Wake();
    }
}

void Outbox::append(std::string_view bytes) {
    Registry::enforce(m_Limits.unsentOfAll);
    const std::lock_guard lock(m_Mutex);
    enqueue(bytes, {});
}

void Outbox::seal() {
    const std::lock_guard lock(m_Mutex);
    m_IsSealed = true;
}

void Outbox::collect() {
    const std::lock_guard lock(m_Mutex);
    m_HasReceived = true;
    m_IsCollecting = true;
}

Outbox::Status Outbox::flush() {
    std::unique_lock lock(m_Mutex);
    m_IsCollecting = false;
    if (!isAlive()) {
        return m_Ending;
    }
    if (m_BlocksInUse != 0) {
        return Status::Busy;  // that thread hands over what it leaves
    }
    const bool isFull = !m_Blocks.empty() && !write(lock);
    if (!isAlive()) {
        return m_Ending;
    }
    if (m_Blocks.empty()) {
        lock.unlock();
        trimmer.shrank(memoryOfAll);
        return Status::Empty;
    }
    if (isFull) {
        m_IsCollecting = true;
        return Status::Full;
    }
    handOver();  // not in a loop here: the other connections get their turn
    return Status::Busy;
}

bool Outbox::hasAdvanced() {
    const std::lock_guard lock(m_Mutex);
    const int inKernel = isAlive() ? unsentInKernel(m_Socket) : 0;
    const std::uint64_t delivered = m_Written - static_cast<std::uint64_t>(inKernel);
    const bool advanced = m_WasBehind && delivered != m_Delivered;
    m_Delivered = delivered;
    m_WasBehind = inKernel > 0 || !m_Blocks.empty();
    return advanced;
}

void Outbox::close() {
    std::unique_lock lock(m_Mutex);
    m_Wake = nullptr;
    end(Status::Failed);
    m_WriteEnded.wait(lock, [this] { return m_BlocksInUse == 0; });
    // They haven't counted since the end, but are freed only now.
    trimmer.grew(std::accumulate(m_Blocks.begin(), m_Blocks.end(), std::size_t{0},
                                 [](std::size_t sum, const std::string& block) { return sum + block.capacity(); }));
    m_Blocks = {};
    m_Spare.shrink_to_fit();
    lock.unlock();
    trimmer.shrank(memoryOfAll);
}

// ---- The rest runs with the mutex held.

/// False if the connection has ended, or ends now.
bool Outbox::enqueue(std::string_view header, std::string payload) {
    if (m_Memory > m_Limits.unsentOfOne) {
        end(Status::Overflowed);
    }
    if (!isAlive()) {
        return false;
    }
    try {
        copy(header);
        if (payload.size() < blockSize) {
            copy(payload);
        } else {
            add(std::move(payload));
        }
    } catch (const std::bad_alloc&) {  // half a frame would garble all that follows
        end(Status::Overflowed);
    }
    return isAlive();
}

void Outbox::copy(std::string_view bytes) {
    while (!bytes.empty()) {
        if (m_Blocks.size() == m_BlocksInUse || m_Blocks.back().size() == m_Blocks.back().capacity()) {
            m_Spare.reserve(blockSize);
            add(std::exchange(m_Spare, {}));
        }
        auto& block = m_Blocks.back();
        const auto part = bytes.substr(0, block.capacity() - block.size());
        block += part;
        bytes.remove_prefix(part.size());
    }
}

void Outbox::add(std::string block) {
    const std::size_t memory = m_Blocks.emplace_back(std::move(block)).capacity();
    m_Memory += memory;
    trimmer.grew(memoryOfAll += memory);
}

/// Offers the first blocks to the socket, with the mutex released meanwhile. False if it didn't take them whole.
bool Outbox::write(std::unique_lock<std::mutex>& lock) {
    iovec parts[64];
    const std::size_t count = std::min(m_Blocks.size(), std::size(parts));
    std::size_t offered = 0;
    for (std::size_t index = 0; index < count; ++index) {
        const std::size_t offset = index == 0 ? m_Offset : 0;
        parts[index] = {m_Blocks[index].data() + offset, m_Blocks[index].size() - offset};
        offered += parts[index].iov_len;
    }
    msghdr message{};
    message.msg_iov = parts;
    message.msg_iovlen = count;

    m_BlocksInUse = count;
    lock.unlock();
    const auto result = sendmsg(m_Socket, &message, MSG_DONTWAIT | MSG_NOSIGNAL);
    const int error = errno;
    lock.lock();
    m_BlocksInUse = 0;

    if (result < 0 && error != EAGAIN && error != EINTR) {
        end(Status::Failed);
    }
    if (!isAlive()) {
        m_WriteEnded.notify_all();
        return false;
    }
    const std::size_t written = result < 0 ? 0 : static_cast<std::size_t>(result);
    discard(written);
    return written == offered;
}

void Outbox::discard(std::size_t bytes) {
    m_Written += bytes;
    m_Offset += bytes;
    while (!m_Blocks.empty() && m_Offset >= m_Blocks.front().size()) {
        auto& block = m_Blocks.front();
        m_Offset -= block.size();
        m_Memory -= block.capacity();
        memoryOfAll -= block.capacity();
        if (block.capacity() == blockSize) {
            block.clear();
            m_Spare.swap(block);
        }
        m_Blocks.pop_front();
    }
}

void Outbox::handOver() {
    if (!std::exchange(m_IsCollecting, true) && m_Wake) {
        m_Wake();
    }
}

/// The blocks no longer count from here on; the loop frees them when it closes the connection.
void Outbox::end(Status reason) {
    if (!isAlive()) {
        return;
    }
    m_Ending = reason;
    memoryOfAll -= std::exchange(m_Memory, 0);
    if (m_Wake) {
        m_Wake();
    }
}

}  // namespace qo::iface::adaptor::jsonws

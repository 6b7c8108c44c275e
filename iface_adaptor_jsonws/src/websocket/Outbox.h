#pragma once

#include <qo/base/log/Context.h>
#include <qo/iface/adaptor/jsonws/Complaints.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

namespace qo::iface::adaptor::jsonws {

/// Everything that leaves on one socket, in one order: the messages of all threads, and websocketpp's handshake and
/// control frames.
///
/// While the connection is quiet, the thread that pushes a message also writes it, since waking the event loop would
/// take longer. Otherwise messages are collected and the loop writes them at once: while it handles what it has read,
/// while another thread writes, in a burst, and while the socket is full. One thread writes at a time, outside the
/// mutex, and none ever waits for the socket.
///
/// push and resumeReading are thread-safe. The rest is for the loop's thread.
class Outbox final : public IMessageQueue {
public:
    enum class Status {
        Empty,      // all has been written
        Busy,       // the loop will be woken if there is anything left for it to do
        Full,       // call flush again when the socket takes more
        Failed,     // close the connection: the socket is broken
        Overflowed  // close the connection: its peer doesn't read
    };

    /// Keep the socket open until close returns. `wake` has to make the loop call flush; it is called on any thread,
    /// with the mutex held, and never after close.
    Outbox(int socket, bool isClient, const EndpointLimits& limits, const base::log::Context& log,
           std::function<void()> wake);
    ~Outbox();

    void push(std::string text) override;
    void resumeReading() override;

    /// Queues bytes as they are, for the next flush.
    void append(std::string_view bytes);

    /// Refuses all further messages: none may follow a closing frame.
    void seal();

    /// Collects messages until the next flush. Call it when a message has been received.
    void collect();

    /// Writes what waits, as far as the socket takes it.
    Status flush();

    /// Whether the peer has taken some of the data that was waiting for it at the previous call.
    bool hasAdvanced();

    /// Drops what waits. The socket isn't touched afterwards.
    void close();

private:
    using Clock = std::chrono::steady_clock;
    using Blocks = std::deque<std::string>;
    class Registry;

    bool isAlive() const { return m_Ending == Status::Empty; }
    bool enqueue(std::string_view header, std::string payload);
    void copy(std::string_view bytes);
    void add(std::string block);
    bool write(std::unique_lock<std::mutex>& lock);
    void discard(std::size_t bytes);
    void handOver();
    void end(Status reason);

    const int m_Socket;
    const bool m_IsClient;
    const EndpointLimits m_Limits;
    const base::log::Context m_Log;
    Complaints m_Complaints;

    // The loop's thread alone, for hasAdvanced.
    std::uint64_t m_Delivered = 0;
    bool m_WasBehind = false;

    std::mutex m_Mutex;  // guards what follows
    std::condition_variable m_WriteEnded;
    std::function<void()> m_Wake;   // empty once closed
    Blocks m_Blocks;                // small frames share a block, a large payload is one
    std::size_t m_Offset = 0;       // what has been written of the first block
    std::size_t m_BlocksInUse = 0;  // so many are being written, outside the mutex; they don't change meanwhile
    std::string m_Spare;            // an empty block, for the next one needed
    std::size_t m_Memory = 0;       // of the blocks
    std::uint64_t m_Written = 0;    // bytes since the start
    Clock::time_point m_LastWrite;  // by a thread that pushed
    bool m_HasReceived = false;     // a message, since then
    bool m_IsCollecting = false;    // the loop is going to flush
    bool m_IsSealed = false;
    Status m_Ending = Status::Empty;  // or why nothing is written any more
};

}  // namespace qo::iface::adaptor::jsonws

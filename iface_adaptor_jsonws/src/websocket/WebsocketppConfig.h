#pragma once

#include "Frames.h"
#include "WebsocketppConnection.h"

#include <websocketpp/concurrency/none.hpp>
#include <websocketpp/config/core.hpp>
#include <websocketpp/logger/stub.hpp>
#include <websocketpp/transport/base/connection.hpp>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

// The policies with which websocketpp is instantiated; names in snake_case are those that it asks for. It speaks the
// protocol: handshakes, incoming frames, pings and closing. The socket isn't its own, because messages are written to
// it by any thread (see Outbox) and reading has to pause.
namespace qo::iface::adaptor::jsonws {

/// The base of websocketpp's connection, through which it reaches the socket.
class WebsocketppTransport : public std::enable_shared_from_this<WebsocketppTransport> {
public:
    using ptr = std::shared_ptr<WebsocketppTransport>;
    using timer_ptr = std::shared_ptr<WebsocketppConnection::Timer>;
    using Buffers = std::vector<websocketpp::transport::buffer>;
    using Done = websocketpp::transport::write_handler;
    using ReadDone = websocketpp::transport::read_handler;

    template <class Log>
    WebsocketppTransport(bool /*isServer*/, const Log&, const Log&) {}

    ptr get_shared() { return shared_from_this(); }
    bool is_secure() const { return false; }
    std::string get_remote_endpoint() const { return {}; }  // only for websocketpp's own log

protected:
    ~WebsocketppTransport() = default;

    virtual void read(char* buffer, std::size_t size, ReadDone done) = 0;
    virtual void write(const Buffers& buffers, Done done) = 0;
    virtual timer_ptr startTimer(long milliseconds, Done done) = 0;
    virtual void shutDown(Done done) = 0;

    // websocketpp names this class in its calls, so these can't be the virtual functions themselves.
    void async_read_at_least(std::size_t /*one*/, char* buffer, std::size_t size, ReadDone done) {
        read(buffer, size, std::move(done));
    }
    void async_write(const Buffers& buffers, Done done) { write(buffers, std::move(done)); }
    void async_write(const char* bytes, std::size_t size, Done done) { write({{bytes, size}}, std::move(done)); }
    timer_ptr set_timer(long milliseconds, Done done) { return startTimer(milliseconds, std::move(done)); }
    void async_shutdown(Done done) { shutDown(std::move(done)); }
    void init(const Done& done) { done({}); }
    void dispatch(const websocketpp::transport::dispatch_handler& handler) { handler(); }
};

/// Makes the buffers for one connection's incoming messages, so that they take memory for what has arrived and not for
/// what a frame's header announces.
class WebsocketppMessages {
public:
    struct Message : websocketpp::config::core::message_type {
        using ptr = std::shared_ptr<Message>;

        Message(WebsocketppMessages& maker, websocketpp::frame::opcode::value opcode, std::size_t capacity)
            : message({}, opcode, capacity),
              source(maker) {}

        WebsocketppMessages& source;
        bool isText = false;
    };
    using ptr = std::shared_ptr<WebsocketppMessages>;

    /// A text is passed off as binary, which websocketpp doesn't check byte by byte: check it with frames::isText.
    Message::ptr get_message(websocketpp::frame::opcode::value opcode = websocketpp::frame::opcode::close,
                             std::size_t announced = 0) {
        auto message = std::make_shared<Message>(*this, opcode, std::min(announced, advance));
        if (!websocketpp::frame::opcode::is_control(opcode)) {
            message->isText = opcode == websocketpp::frame::opcode::text;
            message->set_opcode(websocketpp::frame::opcode::binary);
            m_Unfinished = message;
        }
        return message;
    }

    /// Returns the memory that the unfinished message takes. Call it after each read: for a continuation frame
    /// websocketpp reserves what is announced, and that is given back here.
    std::size_t trim() {
        const auto message = m_Unfinished.lock();
        if (!message) {
            return 0;
        }
        auto& payload = message->get_raw_payload();
        if (payload.capacity() > 2 * payload.size() + advance) {
            payload.shrink_to_fit();
        }
        return payload.capacity();
    }

private:
    static constexpr std::size_t advance = 128 * 1024;  // what is reserved on a peer's word

    std::weak_ptr<Message> m_Unfinished;
};

/// For connections that a single thread runs: no locks, and no log of websocketpp's own.
struct WebsocketppConfig : websocketpp::config::core {
    struct transport_type {
        using transport_con_type = WebsocketppTransport;
    };
    struct rng_type {
        std::uint32_t operator()() const { return frames::randomKey(); }
    };
    using concurrency_type = websocketpp::concurrency::none;
    using alog_type = websocketpp::log::stub;
    using elog_type = websocketpp::log::stub;
    using message_type = WebsocketppMessages::Message;
    using con_msg_manager_type = WebsocketppMessages;

    static constexpr std::size_t connection_read_buffer_size = 32 * 1024;
};

}  // namespace qo::iface::adaptor::jsonws

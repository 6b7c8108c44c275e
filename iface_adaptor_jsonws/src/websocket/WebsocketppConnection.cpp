#include "WebsocketppConnection.h"

#include "Frames.h"
#include "Outbox.h"
#include "WebsocketppConfig.h"

#include <qo/base/memory/Insist.h>

#include <boost/asio/post.hpp>
#include <websocketpp/connection.hpp>
#include <websocketpp/version.hpp>

#include <exception>
#include <new>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

namespace asio = boost::asio;
using Protocol = websocketpp::connection<WebsocketppConfig>;
using State = websocketpp::session::state::value;

/// About as much as a network packet holds. All that was read at once is handled before anything is written, so with
/// more of it the two sides of a busy connection would work in turn instead of side by side.
constexpr std::size_t smallRead = 1500;

/// So many checks in a row without a sign of life, and the peer counts as dead.
constexpr int deadlySilence = 5;

WebsocketppConfig::rng_type randomKeys;

/// For a client's request. websocketpp would write the port for its header "Host" in the application's locale, as
/// "22,529". It leaves out the default port, so the host brings any other along.
std::shared_ptr<websocketpp::uri> uriOf(const std::string& url) {
    const websocketpp::uri uri(url);
    const bool hasDefaultPort = uri.get_port() == websocketpp::uri_default_port;
    const std::string port = hasDefaultPort ? "" : ':' + std::to_string(uri.get_port());
    return std::make_shared<websocketpp::uri>(false, uri.get_host() + port, uri.get_resource());
}

/// Every handler that waits in the loop keeps the connection alive.
class Connection final : public WebsocketppConnection, public Protocol {
public:
    Connection(Shared& shared, Socket socket, const std::string& url)
        : Protocol(url.empty(), websocketpp::user_agent, std::make_shared<alog_type>(), std::make_shared<elog_type>(),
                   randomKeys),
          m_Shared(shared),
          m_Socket(std::move(socket)),
          m_CheckTimer(m_Socket.get_executor()),
          m_Messages(get_message(websocketpp::frame::opcode::close, 0)->source) {
        if (!url.empty()) {
            set_uri(uriOf(url));
        }
        set_max_http_body_size(smallRead);
        // The draft before version 7 has frames of another form, and of any length.
        set_validate_handler(
            [this](const auto&) { return websocketpp::processor::get_websocket_version(get_request()) != 0; });
        set_open_handler([this](const auto&) { onOpen(); });
        set_message_handler([this](const auto&, const message_ptr& message) { onMessage(*message); });
        set_close_handler([this](const auto&) { onEnd(); });
        set_fail_handler([this](const auto&) { onEnd(); });
    }

    void open() override {
        guard([this] {
            boost::system::error_code ignored;  // it only costs speed
            m_Socket.set_option(asio::ip::tcp::no_delay(true), ignored);
            const auto attend = [weak = std::weak_ptr(self())] {
                if (const auto connection = weak.lock()) {
                    connection->attend();
                }
            };
            m_Outbox = std::make_shared<Outbox>(
                m_Socket.native_handle(), !is_server(), m_Shared.limits, m_Shared.log,
                [loop = m_Socket.get_executor(), attend] { base::memory::insist([&] { asio::post(loop, attend); }); });
            start();
        });
    }

    void sayGoodbye() override {
        if (get_state() == State::connecting) {
            drop();
        } else if (get_state() == State::open) {
            guard([this] {
                websocketpp::lib::error_code error;
                close(websocketpp::close::status::going_away, "bye bye...", error);
                if (error) {
                    m_Shared.log.warn("failed closing connection (websocketpp error: %s)", error.message().c_str());
                }
                resume();  // for the peer's answer
            });
        }
    }

    void cutOff(const char* reason) override {
        if (get_state() != State::closed) {
            m_Shared.complaints.warn(m_Shared.log, m_Id, reason);
            drop();
        }
    }

    void abandon() override {
        if (m_Outbox) {
            m_Outbox->close();
        }
        boost::system::error_code ignored;
        m_Socket.shutdown(Socket::shutdown_both, ignored);  // also if a forked child still has it
        m_Socket.close(ignored);
        m_CheckTimer.cancel();
        m_Unfinished = 0;
        m_Read = {};
        m_ClosingFrameSent = nullptr;
    }

    std::size_t unfinished() const override { return m_Unfinished; }

private:
    /// The read that websocketpp has asked for.
    struct Read {
        char* buffer = nullptr;
        std::size_t size = 0;
        ReadDone done;
    };

    std::shared_ptr<Connection> self() { return std::static_pointer_cast<Connection>(shared_from_this()); }

    void drop() {
        try {
            terminate(make_error_code(websocketpp::error::general));
        } catch (const std::bad_alloc&) {  // then websocketpp doesn't report the end
        }
        abandon();
        post([connection = self()] { connection->onEnd(); });
    }

    template <class Handler>
    void post(const Handler& handler) {
        base::memory::insistForever([&] { asio::post(m_Socket.get_executor(), handler); });
    }

    /// Does what a handler of the loop has to do. What is done by half for lack of memory would leave both sides
    /// waiting, so the connection ends then, and the peer comes again.
    template <class Work>
    void guard(Work work) {
        try {
            work();
        } catch (const std::exception& exception) {
            m_Shared.complaints.error(m_Shared.log, m_Id,
                                      "closing a connection after an error (unexpected exception: ", exception.what(),
                                      ')');
            drop();
        }
    }

    // ---- What websocketpp reports

    // After a response with an unreadable list of extensions, websocketpp ends a client's connection and then opens it
    // all the same: hence the tests for an open socket and for a second end.

    void onOpen() {
        if (!m_Socket.is_open()) {
            return;
        }
        m_Shared.owner.opened();
        m_Id = m_Shared.user.connectionOpened(m_Outbox);
        checkLater();
    }

    void onMessage(WebsocketppMessages::Message& message) {
        if (!m_Socket.is_open()) {
            return;
        }
        auto& text = message.get_raw_payload();
        if (message.isText && !frames::isText(text)) {
            websocketpp::lib::error_code ignored;  // it is open
            const auto error = make_error_code(websocketpp::processor::error::invalid_utf8);
            close(websocketpp::processor::error::to_ws(error), error.message(), ignored);
            return;
        }
        if (text.size() <= smallRead && !std::exchange(m_IsCollecting, true)) {  // nobody waits for a long one
            m_Outbox->collect();
        }
        try {
            m_Shared.user.textReceived(m_Id, std::move(text));
        } catch (const std::bad_alloc&) {
            throw;  // see guard
        } catch (const std::exception& exception) {
            m_Shared.complaints.error(m_Shared.log, m_Id,
                                      "failed to handle a message (unexpected exception: ", exception.what(), ')');
        }
    }

    void onEnd() {
        if (std::exchange(m_HasEnded, true)) {
            return;
        }
        m_Shared.owner.ended(*this, m_Id != 0);
        if (m_Id != 0) {
            m_Shared.user.connectionClosed(m_Id);
        }
    }

    // ---- What websocketpp asks for

    void read(char* buffer, std::size_t size, ReadDone done) override {
        if (!m_Socket.is_open()) {
            return;
        }
        m_Read = {buffer, size, std::move(done)};
        m_IsPaused = true;
        if (!m_IsHandlingRead) {
            resume();
        }
    }

    void write(const Buffers& buffers, Done done) override {
        // websocketpp writes only its handshake and control frames, and each on its own.
        const bool isClosingFrame = get_state() == State::closing;
        if (isClosingFrame) {
            m_Outbox->seal();
        }
        std::string bytes;
        for (const auto& buffer : buffers) {
            bytes.append(buffer.buf, buffer.len);
        }
        m_Outbox->append(bytes);
        if (isClosingFrame) {
            m_ClosingFrameSent = std::move(done);  // may close the socket, so it has to wait
            flush();
        } else {
            flush();
            done({});  // at once, or further pongs would pile up in websocketpp, where no bound counts them
        }
    }

    timer_ptr startTimer(long milliseconds, Done done) override {
        auto timer = std::make_shared<Timer>(m_Socket.get_executor(), std::chrono::milliseconds(milliseconds));
        timer->async_wait(
            [connection = self(), timer, done = std::move(done)](const boost::system::error_code& cancelled) {
                if (!cancelled) {
                    connection->guard([&] { done({}); });
                }
            });
        return timer;
    }

    void shutDown(Done done) override {
        abandon();
        post([connection = self(), done = std::move(done)] { connection->guard([&] { done({}); }); });
    }

    // ---- The socket

    /// What other threads wake the loop for.
    void attend() {
        guard([this] {
            flush();
            resume();
        });
    }

    void flush() {
        m_IsCollecting = false;
        switch (m_Outbox->flush()) {
            case Outbox::Status::Empty:
                if (const auto done = std::exchange(m_ClosingFrameSent, nullptr)) {
                    done({});
                }
                break;
            case Outbox::Status::Busy:
                break;
            case Outbox::Status::Full:
                if (!std::exchange(m_AwaitsSpace, true)) {
                    m_Socket.async_wait(Socket::wait_write, [connection = self()](const boost::system::error_code&) {
                        connection->m_AwaitsSpace = false;
                        connection->guard([&] { connection->flush(); });
                    });
                }
                break;
            case Outbox::Status::Failed:
                drop();
                break;
            case Outbox::Status::Overflowed:
                cutOff("closing a connection whose peer doesn't take its messages");
                break;
        }
    }

    /// Starts the read that websocketpp has asked for, if the user allows it.
    void resume() {
        if (!m_IsPaused || !m_Socket.is_open() || (get_state() == State::open && !m_Shared.user.mayRead(m_Id))) {
            return;
        }
        m_IsPaused = false;
        const std::size_t size = m_Unfinished > smallRead ? m_Read.size : smallRead;
        m_Socket.async_read_some(asio::buffer(m_Read.buffer, size),
                                 [connection = self()](const boost::system::error_code& error, std::size_t count) {
                                     connection->guard([&] { connection->onRead(error, count); });
                                 });
    }

    void onRead(const boost::system::error_code& error, std::size_t count) {
        const auto done = std::exchange(m_Read.done, nullptr);
        if (!m_Socket.is_open()) {
            return;
        }
        if (error) {
            return done(make_error_code(websocketpp::transport::error::eof), 0);
        }
        m_WasHeard = true;
        m_IsHandlingRead = true;
        done({}, count);
        if (m_Socket.is_open()) {
            const std::size_t before = std::exchange(m_Unfinished, m_Messages.trim());
            if (m_Unfinished > before) {
                m_Shared.owner.unfinishedGrew();
            }
        }
        m_IsHandlingRead = false;
        if (m_IsCollecting) {
            flush();
        }
        resume();
    }

    // ---- The keep-alive

    void checkLater() {
        m_CheckTimer.expires_after(m_Shared.limits.checkInterval);
        m_CheckTimer.async_wait([connection = self()](const boost::system::error_code&) {
            connection->guard([&] { connection->check(); });
        });
    }

    /// Counts checks and not time, so that a peer isn't blamed when this process was held up.
    void check() {
        if (get_state() != State::open) {
            return;
        }
        const bool wasHeard = std::exchange(m_WasHeard, false);
        // A ping waits behind a long transfer, and a pong isn't seen while reading pauses.
        const bool isExcused = m_Outbox->hasAdvanced() || m_IsPaused;
        m_SilentChecks = wasHeard || isExcused ? 0 : m_SilentChecks + 1;
        if (m_SilentChecks == deadlySilence) {
            return cutOff("closing a connection whose peer gives no sign of life");
        }
        checkLater();
        if (!wasHeard) {
            websocketpp::lib::error_code ignored;  // it is open
            ping("", ignored);
        }
        resume();
    }

    Shared& m_Shared;
    Socket m_Socket;
    Timer m_CheckTimer;
    WebsocketppMessages& m_Messages;  // a member of the base
    std::shared_ptr<Outbox> m_Outbox;
    ConnectionId m_Id = 0;  // until the user knows the connection
    bool m_HasEnded = false;

    Read m_Read;
    bool m_IsPaused = false;  // the read hasn't been started
    bool m_IsHandlingRead = false;
    std::size_t m_Unfinished = 0;

    bool m_IsCollecting = false;
    bool m_AwaitsSpace = false;
    Done m_ClosingFrameSent;

    bool m_WasHeard = false;  // since the last check
    int m_SilentChecks = 0;
};

}  // namespace

std::shared_ptr<WebsocketppConnection> WebsocketppConnection::create(Shared& shared, Socket socket,
                                                                     const std::string& url) {
    return std::make_shared<Connection>(shared, std::move(socket), url);
}

}  // namespace qo::iface::adaptor::jsonws

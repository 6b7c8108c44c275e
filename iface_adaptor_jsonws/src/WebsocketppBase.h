#pragma once

#include "WebsocketppConfig.h"

#include <qo/base/log/Context.h>
#include <qo/base/os/ThreadName.h>
#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <boost/asio/io_service.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <websocketpp/endpoint.hpp>

#include <cstddef>
#include <exception>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <typeinfo>
#include <utility>
#include <vector>

namespace qo::iface::adaptor::jsonws {

/// What the WebSocket server and client have in common: the event loop's thread, the open connections and their queues.
/// Endpoint is websocketpp's class for it, and Config its configuration. Everything protected runs on the loop's
/// thread, unless it says otherwise.
template <template <class> class Endpoint, class Config>
class WebsocketppBase : public IEndpoint {
public:
    ~WebsocketppBase() override {
        for (const auto& [handle, connection] : m_Connections) {
            connection.queue->close();
        }
    }

protected:
    using WebSocket = Endpoint<WebsocketppConfig<Config>>;
    using Handle = websocketpp::connection_hdl;

    WebsocketppBase(IConnectionUser& user, const std::type_info& owner) : m_Log(owner), m_User(user) {}

    /// Before the loop runs, on the owner's thread. May throw.
    void prepare() {
        m_WebSocket.init_asio();
        m_WebSocket.set_open_handler([this](const Handle& handle) { onOpen(handle); });
        m_WebSocket.set_close_handler([this](const Handle& handle) { onClose(handle); });
        m_WebSocket.set_message_handler([this](const Handle& handle, const typename WebSocket::message_ptr& message) {
            onMessage(handle, std::move(message->get_raw_payload()));
        });
    }

    /// Runs the loop on a thread of its own, until it has nothing left to do or is stopped. On the owner's thread.
    void launch(const char* threadName) {
        m_Thread = std::thread([this, threadName] {
            base::os::setSystemThreadName(threadName);
            run();
        });
    }

    /// Has the loop's thread call the callable, which leads to the loop's end, and waits for that. On the owner's
    /// thread.
    template <class Callable>
    void end(Callable&& shutDown) {
        if (m_Thread.joinable()) {
            m_WebSocket.get_io_service().post([this, shutDown] {
                m_Ending = true;
                shutDown();
            });
            m_Thread.join();
        }
    }

    void closeAll() {
        for (const auto& [handle, connection] : m_Connections) {
            sayGoodbye(handle);
        }
    }

    virtual void onOpen(const Handle& handle) {
        if (m_Ending) {
            sayGoodbye(handle);
            return;
        }
        const auto connection = m_WebSocket.get_con_from_hdl(handle);
        boost::system::error_code ignored;  // it only costs speed
        connection->get_raw_socket().set_option(boost::asio::ip::tcp::no_delay(true), ignored);
        const auto queue = std::make_shared<MessageQueue>(m_Log, m_WebSocket.get_io_service(), connection);
        m_Connections[handle] = {queue, m_User.connectionOpened(queue)};
    }

    virtual void onClose(const Handle& handle) {
        const auto connection = m_Connections.extract(handle);
        if (connection.empty()) {
            m_Log.warn("unknown client disconnected!");
            return;
        }
        connection.mapped().queue->close();
        m_User.connectionClosed(connection.mapped().id);
    }

    /// The loop has run dry or was stopped.
    virtual void ended() = 0;

    const base::log::ContextStandard m_Log;
    WebSocket m_WebSocket;

private:
    using ConnectionPtr = typename WebSocket::connection_ptr;
    using EventLoop = boost::asio::io_service;

    /// Texts wait here until the loop takes all of them at once; only the first one has to wake it.
    class MessageQueue final : public IMessageQueue, public std::enable_shared_from_this<MessageQueue> {
    public:
        MessageQueue(const base::log::Context& log, EventLoop& loop, ConnectionPtr connection)
            : m_Log(log),
              m_Loop(loop),
              m_Connection(std::move(connection)) {}

        void push(std::string text) override {
            const std::lock_guard lock(m_Mutex);
            if (!m_Open) {
                return;
            }
            m_Texts.push_back(std::move(text));
            if (m_Texts.size() == 1) {
                m_Loop.post([self = this->shared_from_this()] { self->flush(); });
            }
        }

        /// The connection and the loop aren't touched any more. On the loop's thread, or after its end.
        void close() {
            {
                const std::lock_guard lock(m_Mutex);
                m_Open = false;
                m_Texts.clear();
            }
            m_Connection.reset();
        }

    private:
        void flush() {
            std::vector<std::string> texts;
            {
                const std::lock_guard lock(m_Mutex);
                texts.swap(m_Texts);
            }
            for (const auto& text : texts) {
                if (m_Connection) {
                    send(text);
                }
            }
        }

        void send(const std::string& text) {
            // A peer that doesn't read must not fill the memory. What one message may carry, 32 MB, always passes.
            constexpr std::size_t patience = 64 * 1024 * 1024;
            if (m_Connection->get_buffered_amount() > patience) {
                m_Log.warn("closing a connection whose peer doesn't take its messages");
                const auto connection = std::exchange(m_Connection, nullptr);
                connection->terminate(websocketpp::error::make_error_code(websocketpp::error::no_outgoing_buffers));
                return;
            }
            const auto error = m_Connection->send(text, websocketpp::frame::opcode::text);
            if (error == websocketpp::processor::error::invalid_payload) {
                m_Log.warn("failed sending message (contains non UTF-8 characters): %s", text.c_str());
            } else if (error) {
                m_Log.warn("failed sending message (websocketpp error: %s)", error.message().c_str());
            }
        }

        const base::log::Context m_Log;
        EventLoop& m_Loop;           // alive while m_Open
        ConnectionPtr m_Connection;  // the loop's thread alone; null once closed

        std::mutex m_Mutex;  // guards what follows
        bool m_Open = true;
        std::vector<std::string> m_Texts;
    };

    struct Connection {
        std::shared_ptr<MessageQueue> queue;
        ConnectionId id;
    };

    void run() {
        for (bool done = false; !done;) {
            try {
                m_WebSocket.run();
                done = true;
            } catch (const std::exception& exception) {
                m_Log.error("event loop goes on after an error (unexpected exception: %s)", exception.what());
            }
        }
        ended();
    }

    void onMessage(const Handle& handle, std::string text) {
        const auto connection = m_Connections.find(handle);
        if (connection == m_Connections.end()) {
            m_Log.warn("unknown client tries to send message; blocked!");
            return;
        }
        try {
            m_User.textReceived(connection->second.id, std::move(text));
        } catch (const std::exception& exception) {  // would end the reading of this connection, unnoticed
            m_Log.error("failed to handle a message (unexpected exception: %s)", exception.what());
        }
    }

    void sayGoodbye(const Handle& handle) {
        websocketpp::lib::error_code error;
        m_WebSocket.close(handle, websocketpp::close::status::going_away, "bye bye...", error);
        if (error) {
            m_Log.warn("failed closing connection (websocketpp error: %s)", error.message().c_str());
        }
    }

    IConnectionUser& m_User;
    std::thread m_Thread;

    // The loop's thread alone.
    std::map<Handle, Connection, std::owner_less<Handle>> m_Connections;
    bool m_Ending = false;
};

}  // namespace qo::iface::adaptor::jsonws

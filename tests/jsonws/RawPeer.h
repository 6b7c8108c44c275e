/*
 * Plays either side of a WebSocket connection over a plain blocking TCP socket, so that a test
 * decides on each byte sent. A connection starts with greet() as the client or accept() as the
 * server; after that, frames travel through write(), readFrame() and readText(). Whatever comes in
 * passes through read(), which polls before each piece, as write() does for what goes out. Nothing
 * is read ahead of what a caller asks for, so the handshake, raw bytes and frames can be mixed
 * freely.
 */
#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <poll.h>
#include <websocketpp/base64/base64.hpp>
#include <websocketpp/sha1/sha1.hpp>

#include <cstdint>
#include <stdexcept>
#include <string>

/// The other end of a connection, byte by byte. A wait of 30 seconds throws, and so does the end of the
/// connection. One thread may read while another writes.
class RawPeer {
public:
    using tcp = boost::asio::ip::tcp;

    // The first byte of a frame.
    static constexpr int First = 0x01, Text = 0x81, Binary = 0x82, Last = 0x80, Close = 0x88, Ping = 0x89, Pong = 0x8a;

    // `payload` is already unmasked. `mask` keeps the four bytes it was unmasked with and is empty
    // for an unmasked frame, so a test can tell the two apart.
    struct Frame {
        int kind;
        std::string payload;
        std::string mask;
    };

    RawPeer() {
        m_Socket.open(tcp::v4());
        m_Socket.set_option(tcp::socket::receive_buffer_size(64 * 1024));  // so that little hides in the kernel
    }
    explicit RawPeer(std::uint16_t port) : RawPeer() {
        connectTo(port);
        greet();
    }

    void connectTo(std::uint16_t port) { m_Socket.connect({boost::asio::ip::address_v4::loopback(), port}); }

    /// A client's handshake. Returns the first line of the response.
    std::string greet(const std::string& headers =
                          "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
                          "Sec-WebSocket-Version: 13\r\n\r\n") {
        write("GET / HTTP/1.1\r\nHost: here\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n" + headers);
        const std::string head = readHead();
        // Without the line's end, for example "HTTP/1.1 101 Switching Protocols".
        return head.substr(0, head.find('\r'));
    }

    /// A server's handshake. `end` follows its last header. Returns the client's request.
    std::string accept(tcp::acceptor& acceptor, const std::string& end = "\r\n\r\n") {
        // accept() itself would block without a limit, so the listening socket is polled first.
        await(acceptor.native_handle(), POLLIN);
        m_Socket = acceptor.accept(m_Context);
        const std::string head = readHead();
        const std::string name = "Sec-WebSocket-Key: ";
        const auto begin = head.find(name) + name.size();
        const std::string key =
            head.substr(begin, head.find('\r', begin) - begin) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
        // The proof that the handshake was understood: the SHA-1 of key and fixed GUID, 20 bytes,
        // sent back in base64. A client refuses the connection if it doesn't match its key.
        unsigned char hash[20];
        websocketpp::sha1::calc(key.data(), key.size(), hash);
        write(
            "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: " +
            websocketpp::base64_encode(hash, sizeof hash) + end);
        return head;
    }

    /// Of a client's frame, masked with zeros.
    static std::string header(int kind, std::uint64_t size) {
        // Sizes up to 125 fit into the second byte; 126 and 127 there announce 2 or 8 more bytes,
        // highest first. A size of 300 gives 0xFE (0x80 | 126), 0x01, 0x2C.
        const int sizeBytes = size < 126 ? 0 : size < 65536 ? 2 : 8;
        std::string bytes{static_cast<char>(kind), static_cast<char>(0x80 | (sizeBytes == 0   ? size
                                                                             : sizeBytes == 2 ? 126
                                                                                              : 127))};
        for (int index = sizeBytes - 1; index >= 0; --index) {
            bytes += static_cast<char>(size >> (8 * index));
        }
        // XOR with a zero mask changes nothing, which is why frame() can append the payload as it
        // is.
        return bytes + std::string(4, '\0');
    }
    static std::string frame(int kind, const std::string& payload) { return header(kind, payload.size()) + payload; }

    void write(const std::string& bytes) {
        for (std::size_t done = 0; done < bytes.size();) {
            await(m_Socket.native_handle(), POLLOUT);
            // A piece may be taken only in part, so `done` advances by what was really written and
            // the loop offers the rest.
            done += m_Socket.write_some(boost::asio::buffer(boost::asio::buffer(bytes) + done, 4096));  // never blocks
        }
    }

    std::string read(std::size_t size) {
        std::string bytes(size, '\0');
        for (std::size_t done = 0; done < size;) {
            await(m_Socket.native_handle(), POLLIN);
            // Delivers what is there, perhaps less than asked for. At the end of the connection it
            // throws, so the loop can't spin. For a size of 0 nothing is waited for.
            done += m_Socket.read_some(boost::asio::buffer(bytes) + done);
        }
        return bytes;
    }

    Frame readFrame() {
        const auto kind = static_cast<int>(readNumber(1));
        const auto second = readNumber(1);
        const auto small = second & 0x7f;
        const auto size = small < 126 ? small : readNumber(small == 126 ? 2 : 8);
        // The mask precedes the payload on the wire, so it has to be read here, before the next
        // line reads the payload.
        Frame frame{kind, {}, read(second & 0x80 ? 4 : 0)};
        frame.payload = read(size);
        for (std::size_t index = 0; index < size && !frame.mask.empty(); ++index) {
            frame.payload[index] = static_cast<char>(frame.payload[index] ^ frame.mask[index % 4]);
        }
        return frame;
    }

    /// The next message, without the keep-alive's pings.
    std::string readText() {
        const Frame frame = readFrame();
        // Pings are skipped but not answered. A frame of another kind, such as Close, is returned
        // like a text.
        return frame.kind == Ping ? readText() : frame.payload;
    }

    void close() { m_Socket.close(); }

private:
    static void await(int socket, short event) {
        pollfd entry{socket, event, 0};
        // 0 is a timeout and -1 a failure. An error or hang-up of the connection also counts as 1,
        // and the read or write that follows then reports it.
        if (poll(&entry, 1, 30'000) != 1) {
            throw std::runtime_error("the peer waited in vain for the endpoint");
        }
    }

    std::size_t readNumber(std::size_t bytes) {
        std::size_t number = 0;
        for (const char byte : read(bytes)) {
            // Without the cast, a byte from 0x80 on would be sign-extended where char is signed
            // and overwrite the higher bits. The bytes 01 2C give 1 << 8 | 0x2C = 300.
            number = number << 8 | static_cast<unsigned char>(byte);
        }
        return number;
    }

    std::string readHead() {
        std::string head;
        while (head.find("\r\n\r\n") == std::string::npos) {
            // Byte by byte, because frames may follow the blank line directly and must stay in the
            // socket for readFrame().
            head += read(1);
        }
        return head;
    }

    // Declared before the socket, which is constructed with it and must be destroyed first.
    boost::asio::io_context m_Context;
    tcp::socket m_Socket{m_Context};
};

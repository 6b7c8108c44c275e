#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace lean {

/// A lean business logic: one thread, one WebSocket server, JSON in and out, and nothing else. It offers Lifecycle,
/// answers GetVersion, and says what it is told to say. Both sides of a comparison talk to it.
class Server {
public:
    Server();  // on any free port of this machine
    ~Server();

    std::string url() const;

    /// What its thread has used so far.
    std::chrono::nanoseconds cpuTime() const;

    /// Sends the text to every peer. From any thread.
    void publish(const std::string& text);

private:
    class Endpoint;
    const std::unique_ptr<Endpoint> m_Endpoint;
};

/// A lean application: one thread, one WebSocket client that calls GetVersion. This is the least that such a call can
/// cost with these libraries.
class Client {
public:
    struct Version {
        std::uint8_t major;
        std::uint8_t minor;
        std::uint8_t micro;
        std::string text;
    };

    using Answered = std::function<void(void* context, const Version&)>;

    /// Returns when connected. Each answer is given to the callable, on the client's thread.
    Client(const std::string& url, Answered answered);
    ~Client();

    /// From any thread. Keep fewer than 4096 calls in flight.
    void getVersion(void* context);

private:
    class Endpoint;
    const std::unique_ptr<Endpoint> m_Endpoint;
};

}  // namespace lean

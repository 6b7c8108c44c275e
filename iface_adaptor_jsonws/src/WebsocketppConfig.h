#pragma once

#include <unistd.h>
#include <websocketpp/concurrency/none.hpp>
#include <websocketpp/logger/stub.hpp>
#include <websocketpp/transport/asio/endpoint.hpp>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <random>

namespace qo::iface::adaptor::jsonws {

/// The keys with which a WebSocket client masks its messages, as unpredictable as the protocol demands. They come from
/// the kernel by the bunch: a call for each would cost as much as sending the message.
class MaskingKeys {
public:
    std::uint32_t operator()() {
        if (m_Next == std::end(m_Keys)) {
            if (getentropy(m_Keys, sizeof m_Keys) != 0) {  // a kernel older than 3.17
                std::generate(std::begin(m_Keys), std::end(m_Keys), std::random_device());
            }
            m_Next = m_Keys;
        }
        return *m_Next++;
    }

private:
    std::uint32_t m_Keys[64];  // as many bytes as one call gives
    const std::uint32_t* m_Next = std::end(m_Keys);
};

/// Standard is one of websocketpp's configurations for asio. This one is for an endpoint that a single thread runs: it
/// has no locks, and no log of its own.
template <class Standard>
struct WebsocketppConfig : Standard {
    using type = WebsocketppConfig;
    using base = Standard;
    using concurrency_type = websocketpp::concurrency::none;
    using alog_type = websocketpp::log::stub;
    using elog_type = websocketpp::log::stub;
    using rng_type = MaskingKeys;

    /// About as much as a network packet holds. All that was read at once is handled before anything is written, so
    /// with more of it the two sides of a busy connection would work in turn instead of side by side.
    static constexpr std::size_t connection_read_buffer_size = 1500;

    struct transport_config : Standard::transport_config {
        using concurrency_type = type::concurrency_type;
        using alog_type = type::alog_type;
        using elog_type = type::elog_type;
        static constexpr bool enable_multithreading = false;
    };
    using transport_type = websocketpp::transport::asio::endpoint<transport_config>;
};

}  // namespace qo::iface::adaptor::jsonws

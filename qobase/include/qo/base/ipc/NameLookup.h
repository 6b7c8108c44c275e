#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace qo::base::ipc {

/// Finds the addresses of a host. A question to the name service can't be interrupted and may take minutes, so it is
/// asked on a thread that nobody waits for. Asio's own asynchronous resolver joins its thread when the loop ends.
///
/// Create and destroy it on the loop's thread, or while that doesn't run.
class NameLookup {
public:
    using Addresses = boost::asio::ip::tcp::resolver::results_type;
    using Found = std::function<void(const boost::system::error_code& error, const Addresses& addresses)>;

    /// Calls `found` once on the loop's thread, unless this object is destroyed before. An address as `host` needs no
    /// question.
    NameLookup(boost::asio::io_context& loop, const std::string& host, std::uint16_t port, Found found);
    ~NameLookup();

    NameLookup(const NameLookup&) = delete;
    NameLookup& operator=(const NameLookup&) = delete;

private:
    struct State;
    const std::shared_ptr<State> m_State;
};

}  // namespace qo::base::ipc

#include <qo/base/ipc/NameLookup.h>
#include <qo/base/memory/Insist.h>
#include <qo/base/os/ThreadName.h>

#include <boost/asio/post.hpp>
#include <netdb.h>

#include <cerrno>
#include <memory>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>
#include <utility>

namespace qo::base::ipc {

using boost::asio::ip::tcp;
using boost::system::error_code;

struct NameLookup::State : std::enable_shared_from_this<State> {
    void report(const error_code& error, const Addresses& addresses);

    Found found;  // the loop's thread alone; empty once it has been called or nobody waits for it

    std::mutex mutex;               // guards loop, and is held while something is posted there
    boost::asio::io_context* loop;  // null once the lookup is destroyed
};

void NameLookup::State::report(const error_code& error, const Addresses& addresses) {
    const auto callOnce = [self = shared_from_this(), error, addresses] {
        if (const auto callback = std::exchange(self->found, nullptr)) {
            callback(error, addresses);
        }
    };
    memory::insistForever([&] {
        const std::lock_guard lock(mutex);
        if (loop) {
            boost::asio::post(*loop, callOnce);
        }
    });
}

namespace {

using Result = std::pair<error_code, NameLookup::Addresses>;

error_code toErrorCode(int problem) {
    switch (problem) {
        case EAI_AGAIN:
            return boost::asio::error::host_not_found_try_again;
        case EAI_FAIL:
            return boost::asio::error::no_recovery;
        case EAI_MEMORY:
            return boost::asio::error::no_memory;
        case EAI_SYSTEM:
            return {errno, boost::system::system_category()};
        default:
            return boost::asio::error::host_not_found;
    }
}

/// Asks for IPv4 addresses (AF_INET) or for all (AF_UNSPEC). No host means this machine.
Result ask(const std::string& host, std::uint16_t port, int family) {
    addrinfo hints{};
    hints.ai_family = family;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_NUMERICSERV;
    addrinfo* first = nullptr;
    const int problem =
        getaddrinfo(host.empty() ? nullptr : host.c_str(), std::to_string(port).c_str(), &hints, &first);
    if (problem != 0) {
        return {toErrorCode(problem), {}};
    }
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(first, freeaddrinfo);
    return {{}, NameLookup::Addresses::create(first, "", "")};
}

/// False if this machine has IPv4 addresses only, apart from its own ::1.
bool hasIPv6() {
    addrinfo hints{};
    hints.ai_flags = AI_NUMERICHOST | AI_ADDRCONFIG;
    addrinfo* first = nullptr;
    if (getaddrinfo("::1", nullptr, &hints, &first) != 0) {
        return false;
    }
    freeaddrinfo(first);
    return true;
}

/// Some name servers ignore questions for IPv6 addresses, which takes 15 seconds each time. So a machine that has none
/// asks for them only if the name leads to itself, because a server there may listen on ::1 alone.
Result resolve(const std::string& host, std::uint16_t port) {
    try {
        if (!hasIPv6()) {
            const Result found = ask(host, port, AF_INET);
            if (found.second.empty() || !found.second.begin()->endpoint().address().is_loopback()) {
                return found;
            }
        }
        return ask(host, port, AF_UNSPEC);
    } catch (const std::bad_alloc&) {
        return {boost::asio::error::no_memory, {}};
    }
}

}  // namespace

NameLookup::NameLookup(boost::asio::io_context& loop, const std::string& host, std::uint16_t port, Found found)
    : m_State(std::make_shared<State>()) {
    m_State->found = std::move(found);
    m_State->loop = &loop;
    error_code isName;
    const auto address = boost::asio::ip::make_address(host, isName);
    if (!isName) {
        m_State->report({}, Addresses::create(tcp::endpoint(address, port), "", ""));
        return;
    }
    try {
        std::thread([state = m_State, host, port] {
            os::setSystemThreadName("NameLookup");
            const auto [error, addresses] = resolve(host, port);
            state->report(error, addresses);
        }).detach();
    } catch (const std::system_error&) {
        m_State->report(boost::asio::error::try_again, {});  // the system has no thread left
    }
}

NameLookup::~NameLookup() {
    m_State->found = nullptr;
    const std::lock_guard lock(m_State->mutex);
    m_State->loop = nullptr;
}

}  // namespace qo::base::ipc

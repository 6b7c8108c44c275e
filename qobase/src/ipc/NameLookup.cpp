#include <qo/base/ipc/NameLookup.h>
#include <qo/base/os/ThreadName.h>

#include <boost/asio/post.hpp>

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
    const std::lock_guard lock(mutex);
    if (loop) {
        boost::asio::post(*loop, [self = shared_from_this(), error, addresses] {
            if (const auto callback = std::exchange(self->found, nullptr)) {
                callback(error, addresses);
            }
        });
    }
}

namespace {

std::pair<error_code, NameLookup::Addresses> resolve(const std::string& host, std::uint16_t port) {
    try {
        boost::asio::io_context context;
        return {{}, tcp::resolver(context).resolve(host, std::to_string(port), tcp::resolver::numeric_service)};
    } catch (const boost::system::system_error& error) {
        return {error.code(), {}};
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

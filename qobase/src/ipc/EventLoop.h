#pragma once

#include <qo/base/os/ThreadName.h>

#include <boost/asio/io_context.hpp>

#include <string>

namespace qo::base::ipc {

/// The life of an adapter's thread: serves the event loop, under the adapter's name, until somebody stops it.
inline void runEventLoop(boost::asio::io_context& eventLoop, const std::string& name) {
    os::setSystemThreadName(name);
    os::registerThreadName(os::currentThreadId(), name);
    eventLoop.run();
    os::removeThreadName(os::currentThreadId());
}

}  // namespace qo::base::ipc

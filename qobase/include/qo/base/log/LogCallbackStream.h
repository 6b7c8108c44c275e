#pragma once

#include <qo/base/log/DltFraming.h>
#include <qo/base/log/ILogStream.h>

#include <cstddef>
#include <string>
#include <utility>

namespace qo::base::log {

/// Hands each DLT message to a function of the application, on the thread that logs. The function may log; a slow one
/// delays every thread that does.
class LogCallbackStream final : public ILogStream {
public:
    using Callback = void (*)(const char* message, std::size_t length);

    LogCallbackStream(Callback callback, DltFraming framing) : m_Callback(callback), m_Framing(std::move(framing)) {}

    bool isConnected() const override { return true; }

    void write(std::string_view record) override {
        const std::string message = m_Framing(record);
        m_Callback(message.data(), message.size());
    }

private:
    const Callback m_Callback;
    DltFraming m_Framing;
};

}  // namespace qo::base::log

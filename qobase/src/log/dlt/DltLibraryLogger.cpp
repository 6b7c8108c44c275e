#include "DltLibraryLogger.h"

#include <qo/base/log/DltFormat.h>
#include <qo/base/log/Level.h>
#include <qo/base/log/Logger.h>

#include <dlt/dlt.h>

#include <atomic>
#include <cstdlib>

namespace qo::base::log {

namespace {

// The library's own buffer for a message, unless the environment asks for another one.
constexpr std::size_t recordSize = DLT_USER_BUF_MAX_SIZE;

constexpr std::uint32_t exitPatience = 1000;  // milliseconds

bool hasApplicationId() {
    char id[DLT_ID_SIZE + 1] = {};
    dlt_get_appid(id);
    return id[0] != '\0';
}

}  // namespace

// A context of the DLT library. Contexts of ours whose names give the same id share one.
class DltLibraryLogger::Registration {
public:
    Registration(const std::string& id, const std::string& name, bool hasExternalLevel)
        : m_Id(id),
          m_Name(name),
          m_HasExternalLevel(hasExternalLevel) {}
    ~Registration() { dlt_unregister_context(&m_Context); }

    Registration(const Registration&) = delete;
    Registration& operator=(const Registration&) = delete;

    bool covers(int level) const { return level <= m_Level; }

    // The library drops what is more verbose than the level, so this follows the most verbose of our contexts.
    void raiseLevel(int level, bool enabled) {
        if (covers(level)) {
            return;
        }
        if (m_HasExternalLevel) {
            dlt_register_context(&m_Context, m_Id.c_str(), m_Name.c_str());
            m_Level = level::verbose;
            return;
        }
        if (m_Level != level::none) {
            dlt_unregister_context(&m_Context);
        }
        dlt_register_context_ll_ts(&m_Context, m_Id.c_str(), m_Name.c_str(), level, enabled);
        m_Level = level;
    }

    DltContext* get() { return &m_Context; }

private:
    const std::string m_Id;
    const std::string m_Name;
    const bool m_HasExternalLevel;
    std::atomic<int> m_Level{level::none};
    DltContext m_Context{};
};

// A message under construction; sent at the end of its life. The library may refuse it, because of its level.
class DltLibraryLogger::Message {
public:
    Message(Registration& registration, int level)
        : m_IsAccepted(dlt_user_log_write_start(registration.get(), &m_Data, static_cast<DltLogLevelType>(level)) > 0) {
    }
    ~Message() {
        if (m_IsAccepted) {
            dlt_user_log_write_finish(&m_Data);
        }
    }
    Message(const Message&) = delete;
    Message& operator=(const Message&) = delete;

    bool isAccepted() const { return m_IsAccepted; }

    void addText(std::string_view text) {
        // The library skips a null pointer, which an empty view may hold.
        dlt_user_log_write_sized_string(&m_Data, text.empty() ? "" : text.data(),
                                        static_cast<std::uint16_t>(text.size()));
    }
    void addBytes(std::string_view bytes) {
        dlt_user_log_write_raw(&m_Data, const_cast<char*>(bytes.data()), static_cast<std::uint16_t>(bytes.size()));
    }
    void addInt32(std::uint32_t value) { dlt_user_log_write_int32(&m_Data, static_cast<std::int32_t>(value)); }
    void addUInt16(std::uint16_t value) { dlt_user_log_write_uint16(&m_Data, value); }
    void addTender(const NDltTender::DltTender& tender) {
        dlt_user_log_write_uint32(&m_Data, dlt::tenderTypeId);
        addBytes(tender.SerializeAsString());
    }

private:
    DltContextData m_Data{};
    const bool m_IsAccepted;
};

DltLibraryLogger::DltLibraryLogger(const std::string& applicationId, const std::string& description,
                                   bool externalLevels)
    : DltLogger(recordSize),
      m_HasExternalLevels(externalLevels) {
    dlt_check_library_version(_DLT_PACKAGE_MAJOR_VERSION, _DLT_PACKAGE_MINOR_VERSION);
    // At exit the library tries for ten seconds to deliver what it still holds, also to a daemon that isn't there. That
    // time is the whole process's: leave it to an application that uses the library itself.
    const bool isFirstUser = !hasApplicationId();
    dlt_register_app(applicationId.c_str(), description.c_str());
    if (isFirstUser) {
        dlt_set_resend_timeout_atexit(exitPatience);
    }
    // The library has just registered its own exit handler. Ours must come before it.
    [[maybe_unused]] static const int isRegistered = std::atexit(Logger::releaseAtExit);

    m_Announcements = std::make_unique<Registration>("CTXT", "Context hash translation", externalLevels);
    m_Announcements->raiseLevel(level::verbose, true);
}

DltLibraryLogger::~DltLibraryLogger() = default;

std::shared_ptr<DltLibraryLogger::Registration> DltLibraryLogger::findRegistration(const Anchor& anchor) {
    return std::static_pointer_cast<Registration>(std::atomic_load(&anchor.loggerRegistration));
}

bool DltLibraryLogger::isDelivering() const {
    constexpr int unknownState = -1;
    return dlt_get_log_state() != unknownState;
}

void DltLibraryLogger::registerContext(const AnchorPtr& anchor, int level, bool enabled) {
    const auto known = findRegistration(*anchor);
    if (known && known->covers(level)) {
        return;
    }
    const std::lock_guard lock(m_Mutex);
    auto& registration = m_Registrations[anchor->id];
    if (!registration) {
        registration = std::make_shared<Registration>(anchor->id, anchor->name, m_HasExternalLevels);
    }
    registration->raiseLevel(level, enabled);
    std::atomic_store(&anchor->loggerRegistration, std::shared_ptr<void>(registration));
}

bool DltLibraryLogger::announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) {
    const std::lock_guard lock(m_Mutex);
    Message message(*m_Announcements, level::info);
    if (!message.isAccepted()) {
        return false;
    }
    message.addText(head.anchor->name);
    message.addText(head.anchor->id);
    message.addUInt16(mask);
    message.addText(pattern);
    message.addTender(head.tender);
    return true;
}

// `write` adds the content of the message; the tender follows.
template <class Write>
void DltLibraryLogger::send(const RecordHead& head, Write write) {
    const auto registration = findRegistration(*head.anchor);
    if (!registration) {
        return;
    }
    const std::lock_guard lock(m_Mutex);
    Message message(*registration, head.level);
    if (message.isAccepted()) {
        write(message);
        message.addTender(head.tender);
    }
}

void DltLibraryLogger::sendText(const RecordHead& head, std::string_view text, std::string_view summary) {
    send(head, [&](Message& message) {
        message.addText(text);
        if (!summary.empty()) {
            message.addText(summary);
        }
    });
}

void DltLibraryLogger::sendBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) {
    send(head, [&](Message& message) {
        message.addInt32(dlt::protobufMarker);
        message.addInt32(typeId);
        message.addBytes(data);
    });
}

}  // namespace qo::base::log

/*
 * Carries calls between the test's thread and the library's. Arguments given as JSON become
 * temporary C++ values for one call into the library, while calls from the library become JSON in
 * a queue, which the test empties oldest first.
 */
#include "Side.h"

#include <chrono>

namespace walk {
namespace {

constexpr std::chrono::seconds patience(20);

}  // namespace

bool Side::waitUntilUsable() {
    std::unique_lock lock(m_Mutex);
    return m_Changed.wait_for(lock, patience, [this] { return m_IsUsable; });
}

void Side::say(const Function& function, const Json::Value& arguments, void* context) {
    Fields fields(function.parameters);
    for (Field& field : fields) {
        field.value = field.mirror->create();
    }
    fill(fields, arguments);
    // The number is the distance from the table's start, so `function` has to be an element of
    // `m_Functions` itself and not a copy.
    call(static_cast<int>(&function - m_Functions), context, fields.data());
    for (const Field& field : fields) {
        field.mirror->destroy(field.value);
    }
}

std::optional<Heard> Side::next() {
    std::unique_lock lock(m_Mutex);
    if (!m_Changed.wait_for(lock, patience, [this] { return !m_Heard.empty(); })) {
        return std::nullopt;
    }
    Heard heard = std::move(m_Heard.front());
    m_Heard.pop_front();
    return heard;
}

void Side::setUsable() {
    const std::lock_guard lock(m_Mutex);
    m_IsUsable = true;
    m_Changed.notify_all();
}

void Side::hear(int function, void* context, std::initializer_list<const void*> arguments) {
    Fields fields(m_Functions[function].parameters);
    for (std::size_t index = 0; index < fields.size(); ++index) {
        fields[index].value = const_cast<void*>(arguments.begin()[index]);
    }
    const std::lock_guard lock(m_Mutex);
    // The arguments are turned into JSON before returning, so the queue keeps no pointer to them.
    m_Heard.push_back({m_Functions + function, context, show(fields)});
    m_Changed.notify_all();
}

}  // namespace walk

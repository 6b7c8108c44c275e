/*
 * Gives threads a short name in the operating system and keeps their full names in a map for the
 * whole process. A thread registers under its id and removes the entry before it ends, since the
 * id may be reused afterwards. With debug logging on, a registration is also logged together with
 * the process id.
 */
#include <qo/base/log/Context.h>
#include <qo/base/os/Process.h>
#include <qo/base/os/ThreadName.h>

#include <ThreadName.pb.h>
#include <pthread.h>

#include <map>
#include <mutex>
#include <new>

namespace qo::base::os {

namespace {

// Linux allows 16 bytes including the final null, and pthread_setname_np() refuses longer names.
constexpr std::size_t systemNameLength = 15;

// Never destroyed: threads may outlive the static destructors.
struct ThreadNames {
    static ThreadNames& get() {
        static ThreadNames& names = *new ThreadNames;
        return names;
    }

    const log::Context log{"qo::base::os::IThread", log::flag::standardMask};
    std::mutex mutex;  // guards byId
    std::map<std::uint32_t, std::string> byId;
};

}  // namespace

// "qo::base::Worker *" gives "Worker". Trimming comes after the cut, which may itself leave a
// blank at the end.
std::string systemThreadName(std::string_view name) {
    name.remove_prefix(name.rfind(':') + 1);  // npos + 1 is 0
    name = name.substr(0, systemNameLength);
    return std::string(name.substr(0, name.find_last_not_of(" *") + 1));
}

void setSystemThreadName(std::string_view name) {
    pthread_setname_np(pthread_self(), systemThreadName(name).c_str());
}

std::uint32_t currentThreadId() {
    // Only the low 32 bits are kept, so this is a key for the map and can't be turned back into a
    // pthread_t.
    return static_cast<std::uint32_t>(pthread_self());
}

void registerThreadName(std::uint32_t threadId, const std::string& name) {
    try {
        ThreadNames& names = ThreadNames::get();
        {
            // Released before the record is logged: findThreadName() takes the same mutex and
            // would deadlock if logging called it.
            const std::lock_guard lock(names.mutex);
            names.byId.insert_or_assign(threadId, name);
        }
        if (names.log.isDebugEnabled()) {
            NThreadName::ThreadName record;
            record.set_processid(currentProcessId());
            record.set_threadid(threadId);
            record.set_name(name);
            names.log.debug(record);
        }
    } catch (const std::bad_alloc&) {  // a thread does its work without a name, too
    }
}

void removeThreadName(std::uint32_t threadId) {
    ThreadNames& names = ThreadNames::get();
    const std::lock_guard lock(names.mutex);
    names.byId.erase(threadId);
}

bool findThreadName(std::uint32_t threadId, std::string& name) {
    ThreadNames& names = ThreadNames::get();
    const std::lock_guard lock(names.mutex);
    const auto entry = names.byId.find(threadId);
    // Cleared when nothing is found, so the caller doesn't keep an earlier name.
    name = entry == names.byId.end() ? std::string() : entry->second;
    return entry != names.byId.end();
}

}  // namespace qo::base::os

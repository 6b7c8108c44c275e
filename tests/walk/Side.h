#pragma once

#include "Mirror.h"

#include <qo/sdk/DuvodarUD.h>

#include <condition_variable>
#include <deque>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

// The application's side of each interface, as the definitions have it. Emitter.cpp writes the classes: each overrides
// all functions that the library calls, and can call all functions that the library offers.
namespace walk {

/// What a function of the SDK is for. The first three are the interface's, the others its listener's.
enum class Role { Call, Subscribe, Unsubscribe, Answered, Refused, Released, Changed, Closed };

struct Function {
    Role role;
    const char* member;                       // the operation or attribute
    std::initializer_list<Field> parameters;  // without the context
};

/// A call that the library made, with its arguments by name.
struct Heard {
    const Function* function;  // a constant
    void* context;
    Json::Value arguments;
};

/// The library calls it on its own threads; all that is public is for the test's thread.
class Side {
public:
    virtual ~Side() = default;

    /// Gets the interface from the SDK object and listens to it, or hands over the implementation. False when the
    /// interface isn't deployed.
    virtual bool connect(qo::sdk::DuvodarUDImpl& sdk) = 0;
    virtual void disconnect(qo::sdk::DuvodarUDImpl& sdk) = 0;

    /// False when the other side doesn't come.
    bool waitUntilUsable();

    /// Calls a function that the library offers.
    void say(const Function& function, const Json::Value& arguments = {}, void* context = nullptr);

    /// The oldest call of the library; nothing when none comes.
    std::optional<Heard> next();

protected:
    explicit Side(const Function* functions) : m_Functions(functions) {}

    /// From now on `say` reaches the library.
    void setUsable();
    void hear(int function, void* context, std::initializer_list<const void*> arguments);

private:
    virtual void call(int function, void* context, const Field* arguments) = 0;

    const Function* const m_Functions;  // a constant table, in which the functions have their numbers

    std::mutex m_Mutex;  // guards the next three
    std::condition_variable m_Changed;
    bool m_IsUsable = false;
    std::deque<Heard> m_Heard;
};

/// An argument of `Side::call`.
template <class T>
const T& as(const Field& argument) {
    return *static_cast<const T*>(argument.value);
}

/// The side of an interface that the application calls.
template <class Interface, Interface* (qo::sdk::DuvodarUD::*get)()>
class User : public Side, public Interface::IListener {
protected:
    using Side::Side;

    Interface* m_Library = nullptr;  // ours from connect to disconnect

private:
    bool connect(qo::sdk::DuvodarUDImpl& sdk) override {
        m_Library = (sdk.*get)();
        return m_Library && m_Library->addListener(this);
    }
    void disconnect(qo::sdk::DuvodarUDImpl&) override {
        if (m_Library) {
            m_Library->release();
        }
    }
    void onAvailable(Interface*) override { setUsable(); }
};

/// The side of an interface that the application serves.
template <class Interface, auto set>
class Server : public Side, public Interface {
protected:
    using Side::Side;

    typename Interface::IListener* m_Library = nullptr;  // the library's, good from addListener to disconnect

private:
    bool connect(qo::sdk::DuvodarUDImpl& sdk) override { return (sdk.*set)(this); }
    void disconnect(qo::sdk::DuvodarUDImpl& sdk) override { (sdk.*set)(nullptr); }
    bool addListener(typename Interface::IListener* listener) override {
        m_Library = listener;
        listener->onAvailable(this);
        setUsable();
        return true;
    }
    bool removeListener(typename Interface::IListener*) override { return true; }
};

struct Definition {
    std::string name;  // "com.corvane.navigation.Lifecycle"
    bool isServedByApplication;
    const Function* begin;  // of a constant table
    const Function* end;
    Side* (*createSide)();
};

/// All interfaces that have a definition.
const std::vector<Definition>& definitions();

}  // namespace walk

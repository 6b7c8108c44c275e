#pragma once

#include <qo/comm/DynamicProxy.h>
#include <qo/core/Agent.h>

#include <memory>
#include <optional>
#include <string>
#include <typeinfo>
#include <utility>
#include <variant>
#include <vector>

// How the components of a deployment find each other. Each one lists what it offers and what it needs; the deployer
// matches the lists by name, where interfaces and objects go by their type, and hands each component its matches.
namespace qo::app::manager {

enum class Kind { Proxy, Pointer, Agent, String };

/// "PROXY", "POINTER", "AGENT", "STRING".
const char* kindName(Kind kind);

/// One thing that a component offers: an interface, an object, an agent or a text. Copies refer to the same thing.
class Conjunction {
public:
    using Value =
        std::variant<comm::DynamicProxy, std::shared_ptr<void>, core::Agent, std::string>;  // in the order of Kind

    /// The default role distinguishes offers of the same name. A desire selects one by giving that role as its taste.
    Conjunction(std::string name, Value value, std::string defaultRole = {})
        : m_Name(std::move(name)),
          m_Value(std::move(value)),
          m_DefaultRole(std::move(defaultRole)) {}

    const std::string& getName() const { return m_Name; }
    Kind getKind() const { return static_cast<Kind>(m_Value.index()); }
    const Value& getValue() const { return m_Value; }
    const std::string& getDefaultRole() const { return m_DefaultRole; }

    /// The name that desires are compared with; empty until the wiring, or the component itself, has set it. Agents and
    /// texts always go by their name.
    void setRole(std::string role) { m_Role = std::move(role); }
    const std::string& getRole() const { return getKind() < Kind::Agent ? m_Role : m_Name; }

private:
    std::string m_Name;
    Value m_Value;
    std::string m_DefaultRole;
    std::string m_Role;
};

/// A list of conjunctions: those that a component publishes, or those that it is assigned.
///
///     published.addProxy(typeid(mgr::Map), m_ProxyMaster.proxyTo(m_Facade));
///     m_Task = wired.getPointer<JsonWsCommunicationTask>();
///
/// A getter returns the first match, or nothing. A default role that isn't empty selects among proxies or pointers of
/// the same type. Not thread-safe.
class Conjunctions {
public:
    void add(Conjunction conjunction) { m_Entries.push_back(std::move(conjunction)); }
    void addProxy(const std::type_info& interface, comm::DynamicProxy proxy, std::string defaultRole = {}) {
        add({interface.name(), std::move(proxy), std::move(defaultRole)});
    }
    template <class T>
    void addPointer(std::shared_ptr<T> object, std::string defaultRole = {}) {
        add({typeid(T).name(), std::shared_ptr<void>(std::move(object)), std::move(defaultRole)});
    }

    std::optional<comm::DynamicProxy> getProxy(const std::type_info& interface,
                                               const std::string& defaultRole = {}) const;
    template <class T>
    std::shared_ptr<T> getPointer(const std::string& defaultRole = {}) const {
        return std::static_pointer_cast<T>(getPointer(typeid(T), defaultRole));
    }
    core::Agent getAgent(const std::string& name) const;
    std::optional<std::string> getString(const std::string& name) const;

    bool empty() const { return m_Entries.empty(); }
    std::size_t size() const { return m_Entries.size(); }
    auto begin() { return m_Entries.begin(); }
    auto end() { return m_Entries.end(); }
    auto begin() const { return m_Entries.begin(); }
    auto end() const { return m_Entries.end(); }

private:
    template <class T>
    const T* find(const std::string& name, const std::string& defaultRole = {}) const;
    std::shared_ptr<void> getPointer(const std::type_info& type, const std::string& defaultRole) const;

    std::vector<Conjunction> m_Entries;
};

/// One thing that a component needs.
struct Desire {
    Kind kind;
    std::string name;
    std::string taste;           // chooses among several offers of this name, by their default role
    bool required = true;        // if missing, logged as an error; else as a warning
    bool threadPool = false;     // of an agent: five threads instead of one
    std::string resolvedName{};  // what was searched for, after the deploy script's roles; written by the wiring
};

/// What a component needs:
///
///     desires.addProxy(typeid(mgr::Map));
///     desires.addAgent("MapWorker");
class Desires {
public:
    void add(Desire desire) { m_Entries.push_back(std::move(desire)); }
    void addProxy(const std::type_info& interface, std::string taste = {}) {
        add({Kind::Proxy, interface.name(), std::move(taste)});
    }
    template <class T>
    void addPointer(std::string taste = {}) {
        add({Kind::Pointer, typeid(T).name(), std::move(taste)});
    }
    /// The agent of that name; created if there is none.
    void addAgent(std::string name, bool threadPool = false) {
        add({Kind::Agent, std::move(name), {}, true, threadPool});
    }
    /// A member of the component's entry in the deploy script, or its "Alias".
    void addString(std::string name) { add({Kind::String, std::move(name), {}}); }

    bool empty() const { return m_Entries.empty(); }
    std::size_t size() const { return m_Entries.size(); }
    auto begin() { return m_Entries.begin(); }
    auto end() { return m_Entries.end(); }
    auto begin() const { return m_Entries.begin(); }
    auto end() const { return m_Entries.end(); }

private:
    std::vector<Desire> m_Entries;
};

}  // namespace qo::app::manager

/*
 * Queues outcomes, values and availability for each listener and runs them when the listener asks.
 * The handlers for arriving events pass a notification to notifyListeners, which copies it into
 * every queue and calls drain for the listeners whose queue was empty. Such a listener has to call
 * deliver until it returns false, because a queue with leftovers gets no further drain. Code that
 * needs both mutexes locks the listeners' before the subscriptions'.
 */
#include <qo/base/memory/Insist.h>
#include <qo/iface/adaptor/fcallcpp/CallbackScope.h>
#include <qo/iface/adaptor/fcallcpp/ClientBase.h>

#include <boost/container/small_vector.hpp>

#include <utility>

namespace qo::iface::adaptor::fcallcpp {

ClientBase::Notification ClientBase::Queue::pop() {
    Notification notification = std::move(m_Notifications[m_Next++]);
    if (empty()) {
        m_Notifications.clear();
        m_Next = 0;
    } else if (m_Next > 64 && m_Next > m_Notifications.size() / 2) {
        // Keeps a queue that never runs dry from growing without end. With 200 entries and no new
        // ones this happens at the 101st pop and moves the other 99, fewer than were popped, so
        // the cost per pop stays constant.
        m_Notifications.erase(m_Notifications.begin(), m_Notifications.begin() + static_cast<std::ptrdiff_t>(m_Next));
        m_Next = 0;
    }
    return notification;
}

ClientBase::ClientBase(const ClientType& type, void* source, comm::DynamicProxy proxy,
                       const core::ResourcesBinder& resources)
    : m_Type(type),
      m_Source(source),
      m_Proxy(std::move(proxy)),
      m_Resources(resources),
      m_Subscriptions(type.interface.attributeCount) {}

ClientBase::~ClientBase() = default;

void ClientBase::open() {
    // The constructor can't do this, since shared_from_this needs an owner that exists only after
    // construction.
    m_Self = shared_from_this();
    m_Proxy.subscribe(m_Self, m_Resources.agent);
}

void ClientBase::call(std::size_t operation, void* context, comm::ArgumentMaker makeArgument) {
    comm::PendingCall::send(m_Proxy, m_Type.interface.operations[operation], shared_from_this(), context, makeArgument);
}

void ClientBase::subscribe(std::size_t attribute) {
    // Held across signIn, so that an end arriving on the agent meanwhile waits until the slot is
    // filled and finds its link there.
    const std::lock_guard lock(m_SubscriptionsMutex);
    auto& subscription = m_Subscriptions[attribute];
    if (!subscription) {
        subscription =
            comm::Subscription::signIn(m_Proxy, m_Type.interface.attributes[attribute], weak_from_this(), m_Resources);
    }
}

void ClientBase::unsubscribe(std::size_t attribute) {
    const std::lock_guard lock(m_SubscriptionsMutex);
    m_Subscriptions[attribute].signOut();
}

bool ClientBase::attach(void* listener) {
    if (!listener) {
        return false;
    }
    const auto self = shared_from_this();
    const std::lock_guard lock(m_ListenersMutex);
    bool isNew = false;
    base::memory::insist([&] { isNew = m_Listeners.try_emplace(listener).second; });
    if (!isNew) {
        return false;
    }
    // Called directly, not queued. The flag changes under the same lock, so the listener learns of
    // a change either here or from its queue, not twice.
    if (m_Available) {
        const CallbackScope scope;
        m_Type.available(listener, m_Source);
    }
    return true;
}

bool ClientBase::detach(void* listener) {
    const std::lock_guard lock(m_ListenersMutex);
    return m_Listeners.erase(listener) != 0;
}

bool ClientBase::deliver(void* listener) {
    const auto self = shared_from_this();
    std::unique_lock lock(m_ListenersMutex);
    const auto entry = m_Listeners.find(listener);
    if (entry == m_Listeners.end() || entry->second.empty()) {
        return false;
    }
    const auto notification = entry->second.pop();
    // False also tells the listener that it may stop: whatever arrives from now on meets an empty
    // queue and brings its own drain.
    const bool more = !entry->second.empty();
    lock.unlock();
    run(listener, notification);
    return more && !isReleased();
}

// A listener that delivers on a thread of its own must not come back for more when its callback has released the
// object.
bool ClientBase::isReleased() {
    const std::lock_guard lock(m_ListenersMutex);
    return !m_Self;
}

void ClientBase::close() {
    // Declared before the lock and so destroyed after it: this may be the last reference, and the
    // mutex must not die while locked.
    std::shared_ptr<ClientBase> self;
    const std::lock_guard lock(m_ListenersMutex);
    m_Listeners.clear();
    {
        const std::lock_guard subscriptionsLock(m_SubscriptionsMutex);
        for (auto& subscription : m_Subscriptions) {
            subscription.signOut();
        }
    }
    self = std::move(m_Self);
}

void ClientBase::callEnded(core::RefCountedPtr<const comm::PendingCall> call) {
    const std::size_t index = m_Type.interface.indexOf(call->operation());
    notifyListeners({Notification::Kind::Ended, index, std::move(call)});
}

void ClientBase::valueArrived(const comm::SubscriptionLink& link, const core::RefCountedPtr<const comm::Value>& value) {
    notifyListeners({Notification::Kind::Changed, m_Type.interface.indexOf(link.attribute()), value});
}

void ClientBase::subscriptionEnded(const comm::SubscriptionLink& link) {
    const std::size_t index = m_Type.interface.indexOf(link.attribute());
    {
        const std::lock_guard lock(m_SubscriptionsMutex);
        // After unsubscribe and a new subscribe, the slot holds another subscription, which a late
        // end of the old one must not clear.
        if (!m_Subscriptions[index].is(link)) {
            return;  // the application has just unsubscribed
        }
        m_Subscriptions[index] = {};
    }
    // Both the emptied slot and the unlocked mutex matter here: a callback may subscribe again,
    // which needs that mutex and does nothing while the slot is filled.
    notifyListeners({Notification::Kind::Closed, index, {}});
}

void ClientBase::availabilityChanged(bool available) {
    const auto self = shared_from_this();
    const std::lock_guard lock(m_ListenersMutex);
    // Only changes count: the reports false, true, true, false give one Available and one
    // Unavailable.
    if (std::exchange(m_Available, available) != available) {
        notifyListeners({available ? Notification::Kind::Available : Notification::Kind::Unavailable, 0, {}});
    }
}

void ClientBase::notifyListeners(const Notification& notification) {
    const auto self = shared_from_this();
    const std::lock_guard lock(m_ListenersMutex);
    boost::container::small_vector<void*, 8> idle;
    for (auto& [listener, queue] : m_Listeners) {
        if (queue.empty()) {
            idle.push_back(listener);
        }
        base::memory::insist([&, &target = queue] { target.push(notification); });
    }
    // Drained after the loop, because a listener may deliver, add or remove listeners from inside
    // drain and so change the map. An earlier drain may also have removed a later listener, hence
    // the lookup.
    for (void* const listener : idle) {
        if (m_Listeners.count(listener) != 0) {
            m_Type.drain(listener, m_Source);
        }
    }
}

void ClientBase::run(void* listener, const Notification& notification) const {
    // The kind decides what the untyped pointer holds and which table the index belongs to, so
    // these casts must match what the handlers stored.
    switch (notification.kind) {
        case Notification::Kind::Ended:
            m_Type.operations[notification.index].ended(
                listener, *static_cast<const comm::PendingCall*>(notification.what.get()));
            break;
        case Notification::Kind::Changed:
            m_Type.attributes[notification.index].changed(
                listener, static_cast<const comm::Value*>(notification.what.get())->record());
            break;
        case Notification::Kind::Closed:
            m_Type.attributes[notification.index].closed(listener);
            break;
        case Notification::Kind::Available:
            m_Type.available(listener, m_Source);
            break;
        case Notification::Kind::Unavailable:
            m_Type.unavailable(listener, m_Source);
            break;
    }
}

}  // namespace qo::iface::adaptor::fcallcpp

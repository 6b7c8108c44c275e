#pragma once

namespace qo::comm {

class Call;
class Registration;
class SubscriptionLink;

/// What serves an interface: a facade towards the business logic or towards an application's implementation.
///
/// Clients reach it through a DynamicProxy. Every operation is called on the service's own agent; see ProxyMaster for
/// a service that has none.
class IService {
public:
    /// Answers the call, now or later: whoever holds the handle may end the call, and letting it go releases the call.
    virtual void call(Call call) = 0;

    /// Keeps the registration for as long as its subscriber is to get the attribute's values.
    virtual void signIn(Registration registration) = 0;

    /// The subscriber has left: forgets the registration that the link names. It may be unknown already.
    virtual void signOut(const SubscriptionLink& link) = 0;

protected:
    ~IService() = default;
};

}  // namespace qo::comm

#pragma once

namespace qo::comm {

class Call;
class Registration;
class SubscriptionLink;

/// Serves the calls and subscriptions of one interface, as the facades do. Clients reach it through a DynamicProxy.
///
/// Every operation is called on the agent of the service's ProxyMaster; see there for a service without one.
class IService {
public:
    /// Answer or refuse the call, now or later. Destroying the handle releases the call.
    virtual void call(Call call) = 0;

    /// Keep the registration and deliver the attribute's values to it. Destroying it ends the subscription.
    virtual void signIn(Registration registration) = 0;

    /// The subscriber has signed out: destroy the registration of this link, if you still have it.
    virtual void signOut(const SubscriptionLink& link) = 0;

protected:
    ~IService() = default;
};

}  // namespace qo::comm

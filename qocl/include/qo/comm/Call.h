#pragma once

#include <qo/comm/DynamicProxy.h>
#include <qo/comm/InterfaceType.h>
#include <qo/core/Assert.h>
#include <qo/core/Counted.h>
#include <qo/core/Job.h>

#include <cstdint>
#include <memory>
#include <utility>

namespace qo::comm {

/// How a call ended.
enum class CallStatus : std::uint32_t {
    Released = 0,  // without an answer: not reachable, not sent, connection lost
    Answered = 1,  // the result is valid
    Refused = 2,   // by the service, or its answer couldn't be read
};

class PendingCall;

/// Receives the outcomes of calls. A call keeps its caller alive until it has ended.
class ICaller {
public:
    /// callEnded runs on this agent. If it is empty, callEnded runs on the thread that ends the call, under the
    /// service's locks: be thread-safe and quick then.
    virtual const core::Agent& agent() const = 0;

    /// The end of one call. Whoever still needs the result keeps the handle.
    virtual void callEnded(core::Ref<const PendingCall> call) = 0;

protected:
    ~ICaller() = default;
};

/// Puts a call's argument record into the memory of the call: a reference to any callable that takes the place for it.
/// The code that sends calls needs no type that way, and exists once.
class ArgumentMaker {
public:
    template <class Callable>
    ArgumentMaker(const Callable& callable)
        : m_Callable(&callable),
          m_Call([](const void* target, void* storage) { (*static_cast<const Callable*>(target))(storage); }) {}

    void operator()(void* storage) const { m_Call(m_Callable, storage); }

private:
    const void* const m_Callable;
    void (*const m_Call)(const void* callable, void* storage);
};

/// One call of an operation, from its arguments to its outcome, in one block of memory that is handed from queue to
/// queue: to the service's agent, and from there, or from whatever thread answers, to the caller's agent.
///
/// The caller's side creates it with send(); the service's side sees it as a Call.
class PendingCall final : public core::Counted, private core::Job {
public:
    /// Calls the operation behind the proxy. False when the interface can't be reached: the call is then dropped, and
    /// callEnded doesn't follow. From any thread.
    static bool send(const DynamicProxy& proxy, const OperationType& operation, std::shared_ptr<ICaller> caller,
                     void* context, ArgumentMaker makeArgument);

    /// The same with the members of the argument record.
    template <class Argument, class... Members>
    static bool send(const DynamicProxy& proxy, const OperationType& operation, std::shared_ptr<ICaller> caller,
                     void* context, Members&&... members) {
        return send(proxy, operation, std::move(caller), context,
                    [&](void* storage) { ::new (storage) Argument{std::forward<Members>(members)...}; });
    }

    const OperationType& operation() const { return m_Operation; }
    CallStatus status() const { return m_Status; }

    /// What the caller gave along with the call.
    void* context() const { return m_Context; }

    /// The result of an answered call, the error record of a refused one, else null.
    const void* outcome() const { return m_OutcomeType ? m_Outcome : nullptr; }

    static void operator delete(void* block) { ::operator delete(block); }

private:
    friend class Call;

    PendingCall(const OperationType& operation, std::shared_ptr<ICaller> caller, void* context, void* argument,
                void* outcome);
    ~PendingCall() override;

    static core::Ref<PendingCall> create(const OperationType& operation, std::shared_ptr<ICaller> caller,
                                         void* context);
    static bool post(core::Ref<PendingCall> call, const DynamicProxy& proxy);

    void run() noexcept override;
    void discard() noexcept override;
    void complete(CallStatus status) noexcept;
    void* makeOutcome(const RecordType& type);
    void dropOutcome();

    const OperationType& m_Operation;
    const std::shared_ptr<ICaller> m_Caller;
    void* const m_Context;
    void* const m_Argument;  // the two records follow in the same block
    void* const m_Outcome;
    const RecordType* m_OutcomeType = nullptr;  // what stands at m_Outcome; null for nothing
    std::weak_ptr<IService> m_Service;          // until the call is in its hands
    CallStatus m_Status = CallStatus::Released;
    bool m_HasArgument = false;
    bool m_Completed = false;
};

/// The right, and the duty, to end a call. It can only be moved; whoever lets it go unanswered releases the call.
/// Using an empty handle for anything but release ends the process.
///
///     void Clock::call(comm::Call call) {
///         call.result<GetTimeRes>().time = now();
///         call.answer();
///     }
class Call {
public:
    Call() = default;
    Call(Call&&) noexcept = default;
    Call& operator=(Call&&) noexcept = default;

    explicit operator bool() const { return m_Call != nullptr; }

    const OperationType& operation() const { return held().m_Operation; }
    const void* argument() const { return held().m_Argument; }
    template <class Argument>
    const Argument& argument() const {
        return *static_cast<const Argument*>(argument());
    }

    /// Keeps the records alive beyond the call's end, for code that still reads the argument when another thread has
    /// answered already.
    core::Ref<const PendingCall> records() const { return core::Ref<const PendingCall>(&held()); }

    /// The record that an answer carries, default-constructed when it is first asked for.
    void* result() { return held().makeOutcome(*operation().result); }
    template <class Result>
    Result& result() {
        return *static_cast<Result*>(result());
    }

    /// The record that a refusal carries. Only for operations that have one.
    void* error() { return held().makeOutcome(*operation().error); }

    /// Each of these ends the call and leaves the handle empty. From any thread.
    void answer();
    void refuse();
    void release() { m_Call.reset(); }

private:
    friend class PendingCall;

    struct Releaser {
        void operator()(PendingCall* call) const noexcept { call->complete(CallStatus::Released); }
    };

    explicit Call(PendingCall* call) : m_Call(call) {}

    PendingCall& held() const {
        QO_REQUIRE(m_Call != nullptr);
        return *m_Call;
    }

    std::unique_ptr<PendingCall, Releaser> m_Call;  // carries one count of the call
};

}  // namespace qo::comm

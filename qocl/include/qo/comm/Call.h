#pragma once

#include <qo/comm/DynamicProxy.h>
#include <qo/comm/InterfaceType.h>
#include <qo/core/Assert.h>
#include <qo/core/AutoPtr.h>
#include <qo/core/Job.h>
#include <qo/core/ResourcesBinder.h>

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
    /// Calls are allocated from this model, and callEnded runs on this agent. If the agent is empty, callEnded runs on
    /// the thread that ends the call, under the service's locks: it must be thread-safe and must not block then.
    virtual const core::ResourcesBinder& resources() const = 0;

    /// Called once for each call. Keep the handle if you need the outcome later.
    virtual void callEnded(core::RefCountedPtr<const PendingCall> call) = 0;

protected:
    ~ICaller() = default;
};

/// A reference to a callable that constructs the argument record in the given storage. It keeps send() from being a
/// template. Use it only as a parameter: it doesn't own the callable.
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

/// One call of an operation, with its argument and outcome in one block of memory. It is posted to the service's agent,
/// and when it has ended to the caller's agent.
///
/// The caller creates it with send(), and may read it from any thread once it has ended. The service gets a Call.
class PendingCall final : private core::Job {
public:
    /// Calls an operation of the proxy's service. Returns false if that is unreachable or there is no memory;
    /// callEnded doesn't follow then. Thread-safe.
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

    /// The pointer that was passed to send().
    void* context() const { return m_Context; }

    /// The result of an answered call, the error record of a refused one, else null.
    const void* outcome() const { return m_OutcomeType ? m_Outcome : nullptr; }

    ~PendingCall();

private:
    friend class Call;

    PendingCall(const OperationType& operation, std::shared_ptr<ICaller> caller, void* context, void* argument,
                void* outcome);

    static core::RefCountedPtr<PendingCall> create(const OperationType& operation, std::shared_ptr<ICaller> caller,
                                                   void* context);
    static bool post(core::RefCountedPtr<PendingCall> call, const DynamicProxy& proxy);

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
    const RecordType* m_OutcomeType = nullptr;  // of the record at m_Outcome; null if there is none
    std::weak_ptr<IService> m_Service;
    CallStatus m_Status = CallStatus::Released;
    bool m_HasArgument = false;
    bool m_Completed = false;
};

/// The service's handle to a call. Move-only; destroying it without an answer releases the call. Use it from any
/// thread, but from one at a time. Using an empty handle for anything but release() ends the process.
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

    /// Keeps the argument alive after the call's end. Hold it while you read the argument, if another thread may answer
    /// meanwhile.
    [[nodiscard]] core::RefCountedPtr<const PendingCall> records() const {
        return core::RefCountedPtr<const PendingCall>::share(held());
    }

    /// The record to fill before answer(). Default-constructed on first use.
    void* result() { return held().makeOutcome(*operation().result); }
    template <class Result>
    Result& result() {
        return *static_cast<Result*>(result());
    }

    /// The record to fill before refuse(). Call it only if the operation has an error record.
    void* error() { return held().makeOutcome(*operation().error); }

    /// Each of these ends the call and leaves the handle empty.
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

    std::unique_ptr<PendingCall, Releaser> m_Call;  // owns one reference
};

}  // namespace qo::comm

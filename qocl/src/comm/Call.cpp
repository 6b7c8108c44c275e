/*
 * Carries an asynchronous call to a service and back in a single reference-counted block. send()
 * builds the argument and posts the block to the service's side, where run() wraps it in a Call;
 * answering or refusing marks it completed and posts it to the caller's agent, where run() ends in
 * callEnded. One reference travels along this path, so whoever passes it on must not touch the
 * block afterwards.
 */
#include "ProxyLink.h"

#include <qo/comm/Call.h>

#include <algorithm>
#include <new>

namespace qo::comm {

// A queue or a Call holds its reference as a raw pointer, which adopt() turns back into a handle.
using Handle = core::RefCountedPtr<PendingCall>;

PendingCall::PendingCall(const OperationType& operation, std::shared_ptr<ICaller> caller, void* context, void* argument,
                         void* outcome)
    : m_Operation(operation),
      m_Caller(std::move(caller)),
      m_Context(context),
      m_Argument(argument),
      m_Outcome(outcome) {}

PendingCall::~PendingCall() {
    dropOutcome();
    if (m_HasArgument) {
        m_Operation.argument->destroy(m_Argument);
    }
}

bool PendingCall::send(const DynamicProxy& proxy, const OperationType& operation, std::shared_ptr<ICaller> caller,
                       void* context, ArgumentMaker makeArgument) {
    if (!proxy.isReachable()) {
        return false;
    }
    auto call = create(operation, std::move(caller), context);
    if (!call) {
        return false;
    }
    makeArgument(call->m_Argument);
    // Set only after the argument exists: if its making throws, the destructor must not destroy
    // it.
    call->m_HasArgument = true;
    return post(std::move(call), proxy);
}

// Places the object, its argument and its outcome in one allocation. Result and error share the
// last slot, sized for the larger. If alignUp rounds to 16, an object of 72 bytes, an argument of
// 20, a result of 8 and an error of 40 put the argument at 80 and the outcome at 112, 152 bytes in
// all.
Handle PendingCall::create(const OperationType& operation, std::shared_ptr<ICaller> caller, void* context) {
    using core::memory::alignUp;
    const std::size_t argument = alignUp(sizeof(PendingCall));
    const std::size_t outcome = alignUp(argument + operation.argument->size);
    const std::size_t outcomeSize = std::max(operation.result->size, operation.error ? operation.error->size : 0);
    const auto construct = [&](std::byte* storage) {
        return ::new (storage)
            PendingCall(operation, std::move(caller), context, storage + argument, storage + outcome);
    };
    return core::makeRefCountedSized<PendingCall>(caller->resources().model, outcome + outcomeSize, construct);
}

bool PendingCall::post(Handle call, const DynamicProxy& proxy) {
    call->m_Service = proxy.m_Link->service;
    core::JobHandle job(call.detach());
    if (proxy.m_Link->post(std::move(job))) {
        return true;
    }
    // Takes the reference back from the job and frees the call quietly. Discarding the job would
    // also report Released to a caller that already learns of the failure from false.
    const Handle refused = Handle::adopt(static_cast<PendingCall*>(job.release()));
    return false;
}

void PendingCall::run() noexcept {
    if (m_Completed) {
        m_Caller->callEnded(Handle::adopt(this));
        return;
    }
    Call call(this);
    if (const auto service = m_Service.lock()) {
        // The service may answer at once or on another thread, and the call may then be freed, so
        // no member may be used after this.
        service->call(std::move(call));
    }
}

// A job dropped before completion still owes the caller an end, sent as Released. One dropped on
// the way back has nobody left to tell and is freed.
void PendingCall::discard() noexcept {
    if (m_Completed) {
        const Handle last = Handle::adopt(this);
        return;
    }
    complete(CallStatus::Released);
}

void PendingCall::complete(CallStatus status) noexcept {
    m_Status = status;
    m_Completed = true;
    if (status == CallStatus::Released) {
        dropOutcome();
    }
    // The agent may run and free this call, and with it the last handle to the agent, before post has returned.
    const core::Agent agent = m_Caller->resources().agent;
    // Without an agent the caller is told right here, on the completing thread.
    if (!agent) {
        return run();
    }
    // A refused job is discarded with its handle, and the call is freed: nothing runs on an agent that has stopped.
    agent.post(core::JobHandle(this));
}

// Asking again for the same type returns the record as filled so far; asking for the other type
// destroys the first, since both use one slot.
void* PendingCall::makeOutcome(const RecordType& type) {
    if (m_OutcomeType != &type) {
        dropOutcome();
        type.construct(m_Outcome);
        m_OutcomeType = &type;
    }
    return m_Outcome;
}

void PendingCall::dropOutcome() {
    if (m_OutcomeType) {
        m_OutcomeType->destroy(m_Outcome);
        m_OutcomeType = nullptr;
    }
}

void Call::answer() {
    // Makes sure that a result record exists even if the service never filled one in.
    result();
    m_Call.release()->complete(CallStatus::Answered);
}

void Call::refuse() {
    if (operation().error) {
        error();
    } else {
        // With no error type to send, a partly filled result must not reach the caller with the
        // refusal.
        m_Call->dropOutcome();
    }
    m_Call.release()->complete(CallStatus::Refused);
}

}  // namespace qo::comm

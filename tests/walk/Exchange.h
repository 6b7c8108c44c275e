#pragma once

#include "Mirror.h"

#include <BusinessLogic.h>
#include <Examples.h>
#include <gtest/gtest.h>

#include <future>
#include <string>
#include <vector>

// What the walk and the relay send, and how the business logic checks what reaches it. Use it on the test's thread.
namespace walk {

/// One call, and how it is to end.
struct Exchange {
    Json::Value args;
    sample::Answer::Kind kind;  // a built-in error means that the call is released
    sample::Type type;          // of the outcome
    Json::Value outcome;        // the result, or the record that refusalOf describes
};

/// Enough calls to use all examples of the operation's arguments, errors and results. One of them is released.
std::vector<Exchange> exchangesOf(const sample::Operation& operation, sample::Examples& ofCaller,
                                  sample::Examples& ofServer);

/// What the callback of a refusal carries, as a record like the parameters of any other function.
sample::Type refusalOf(const sample::Operation& operation);

/// Waits for the request to reach the peer, compares its arguments, and ends the call as the exchange says. The peer
/// must have a handler for the method that doesn't answer.
testing::AssertionResult servesRequest(sample::BusinessLogic& peer, const std::string& method,
                                       const Exchange& exchange);

/// Waits for the answer to a call that the peer made, and compares it with the exchange's outcome.
testing::AssertionResult getsAnswer(std::future<sample::Answer>& future, const std::string& method,
                                    const Exchange& exchange);

/// Waits for the attribute's next value to reach the peer, and compares it with the one that was sent.
testing::AssertionResult getsSignal(sample::BusinessLogic& peer, const std::string& signal, const Json::Value& sent);

/// Checks what arrived against the type, and compares it member by member with what was sent.
testing::AssertionResult isSame(const sample::Type& type, const Json::Value& sent, const Json::Value& arrived,
                                const std::string& place);

testing::AssertionResult isNothing(const Differences& differences);

}  // namespace walk

/*
 * Plans calls from example values and judges what arrives at either end of them. exchangesOf()
 * pairs arguments with outcomes; for such an exchange, servesRequest() takes the part of the
 * called business logic, and getsAnswer() checks how a call that the peer made has ended.
 * Arguments, results and signals all go through isSame(), which checks the type first and then
 * compares the values. Differences are collected as lines, so one failure shows them all.
 */
#include "Exchange.h"

#include <algorithm>

namespace walk {

using sample::Answer;
using sample::BusinessLogic;
using sample::Operation;
using sample::Type;
using testing::AssertionResult;

namespace {

/// Both values have to be of the type.
void compareValues(const Type& type, const Json::Value& sent, const Json::Value& arrived, const std::string& place,
                   Differences& differences) {
    // Two variants are compared inside only if both hold the same choice. Otherwise they fall
    // through to the last branch, which reports them whole, as it does for lists and maps of
    // different sizes.
    const bool isChoice = type.kind == Type::Variant && sent.getMemberNames() == arrived.getMemberNames();
    if (type.kind == Type::Record || isChoice) {
        for (const auto& [name, memberType] : type.members) {
            // Skips what wasn't sent, such as the choices that a variant doesn't hold.
            if (sent.isMember(name)) {
                compareValues(*memberType, sent[name], arrived[name], place + '.' + name, differences);
            }
        }
    } else if (type.kind == Type::List && sent.size() == arrived.size()) {
        for (Json::ArrayIndex index = 0; index < sent.size(); ++index) {
            compareValues(*type.members[0].type, sent[index], arrived[index], place + '[' + std::to_string(index) + ']',
                          differences);
        }
    } else if (type.kind == Type::Map && sent.size() == arrived.size()) {
        // A map is a list of pairs of key and value, and its order doesn't count:
        // [[1,"a"],[2,"b"]] may arrive as [[2,"b"],[1,"a"]]. The sizes are equal here, so with
        // distinct keys, finding each sent key also rules out additional ones.
        for (const Json::Value& pair : sent) {
            const std::string there = place + '[' + pair[0].asString() + ']';
            const auto found = std::find_if(arrived.begin(), arrived.end(),
                                            [&](const Json::Value& other) { return other[0] == pair[0]; });
            if (found == arrived.end()) {
                differences.push_back(there + ": didn't arrive");
            } else {
                compareValues(*type.members[1].type, pair[1], (*found)[1], there, differences);
            }
        }
    } else if (sent != arrived && sent.toStyledString() != arrived.toStyledString()) {  // 1 may be signed or not
        // toStyledString() ends with a line feed, which puts "arrived" on a line of its own.
        differences.push_back(place + ": sent " + sent.toStyledString() + "arrived " + arrived.toStyledString());
    }
}

}  // namespace

std::vector<Exchange> exchangesOf(const Operation& operation, sample::Examples& ofCaller, sample::Examples& ofServer) {
    const std::vector<Json::Value> args = ofCaller.enough(operation.args);
    std::vector<Exchange> exchanges;
    const auto addAll = [&](Answer::Kind kind, const Type& type) {
        for (const Json::Value& outcome : ofServer.enough(type)) {
            // The arguments are used in turn. With three of them, one refusal, one built-in error
            // and two results, the exchanges take arguments 0, 1, 2 and 0.
            exchanges.push_back({args[exchanges.size() % args.size()], kind, type, outcome});
        }
    };
    addAll(Answer::CustomError, refusalOf(operation));
    addAll(Answer::BuiltinError, {});
    // Adds the results once at least, and again until each argument has had its turn. With five
    // arguments and the outcomes 1, 1 and 2, the first round ends at four exchanges, so the
    // results come a second time and make six.
    do {
        addAll(Answer::Result, operation.result);
    } while (exchanges.size() < args.size());
    return exchanges;
}

Type refusalOf(const Operation& operation) {
    Type refusal;
    if (operation.error) {
        refusal.members.push_back({"error", operation.error});
    }
    return refusal;
}

AssertionResult servesRequest(BusinessLogic& peer, const std::string& method, const Exchange& exchange) {
    const auto request = peer.waitForMessage("request", method);
    if (!request) {
        return testing::AssertionFailure() << "no request came for " << method;
    }
    // The call is ended before its arguments are compared, so that a difference doesn't leave the
    // caller without an answer.
    if (exchange.kind == Answer::Result) {
        peer.answer(*request, exchange.outcome);
    } else if (exchange.kind == Answer::CustomError) {
        // The outcome is a record with a member "error", but the peer sends the bare error.
        peer.refuse(*request, exchange.outcome["error"]);
    } else {
        peer.fail(*request, "NotProcessed");
    }
    return isSame(sample::findOperation(method)->args, exchange.args, request->json["args"], method);
}

AssertionResult getsAnswer(std::future<Answer>& future, const std::string& method, const Exchange& exchange) {
    // get() alone would block without limit if the answer got lost.
    if (future.wait_for(BusinessLogic::Patience) != std::future_status::ready) {
        return testing::AssertionFailure() << "no answer came to " << method;
    }
    const Answer answer = future.get();
    // Indexed by Answer::Kind, so the order must follow that enumeration.
    const char* const kinds[] = {"a result", "a refusal", "a built-in error", "a lost connection"};
    if (answer.kind != exchange.kind) {
        return testing::AssertionFailure() << method << " ended with " << kinds[answer.kind] << " instead of "
                                           << kinds[exchange.kind] << ": " << answer.value;
    }
    if (answer.kind == Answer::Result) {
        return isSame(exchange.type, exchange.outcome, answer.value, method);
    }
    // An error has to be equal to the expected one as JSON, without the tolerance for signed
    // numbers that results have. "NotProcessed" is the error with which servesRequest() releases a
    // call.
    const Json::Value error = answer.kind == Answer::CustomError ? exchange.outcome["error"] : "NotProcessed";
    if (answer.value != error) {
        return testing::AssertionFailure() << method << " ended with " << answer.value << " instead of " << error;
    }
    return testing::AssertionSuccess();
}

AssertionResult getsSignal(BusinessLogic& peer, const std::string& signal, const Json::Value& sent) {
    const auto message = peer.waitForMessage("signal", signal);
    if (!message) {
        return testing::AssertionFailure() << "no signal came for " << signal;
    }
    return isSame(sample::findAttribute(signal)->status, sent, message->json["args"], signal);
}

AssertionResult isSame(const Type& type, const Json::Value& sent, const Json::Value& arrived,
                       const std::string& place) {
    Differences differences = sample::check(type, arrived, place);
    // compareValues() relies on values of the right type, so it runs only if the check found
    // nothing.
    if (differences.empty()) {
        compareValues(type, sent, arrived, place, differences);
    }
    return isNothing(differences);
}

AssertionResult isNothing(const Differences& differences) {
    if (differences.empty()) {
        return testing::AssertionSuccess();
    }
    auto failure = testing::AssertionFailure();
    for (const std::string& line : differences) {
        failure << '\n' << line;
    }
    return failure;
}

}  // namespace walk

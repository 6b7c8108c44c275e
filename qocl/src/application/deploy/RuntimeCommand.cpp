/*
 * Runs one command given as JSON and answers with the same JSON object plus a "Result" that tells
 * success or the error. executeCommand() parses and builds the answer, while execute() checks the
 * members and calls the agents.
 */
#include "RuntimeCommand.h"

#include "Json.h"

#include <qo/base/strings/Text.h>
#include <qo/core/Agents.h>

#include <chrono>
#include <sstream>

namespace qo::app::deploy {

namespace {

// Gives the error, or an empty text. What it looks up in vain is null in the answer.
std::string execute(Json::Value& request, core::Agents* agents) {
    const Json::Value& command = request["Command"];
    if (!command.isString()) {
        return "\"Command\" does not denote a string";
    }
    // Looking up a missing key in a non-const value inserts it. The reference `command` stays
    // valid, because the members are kept in a map.
    const Json::Value& parameters = request["Params"];
    if (!parameters.isObject()) {
        return "\"Params\" does not denote an object";
    }
    // A missing agent becomes an empty name, and a missing, negative or too large time becomes 0
    // ms; both are passed on and not rejected here.
    const std::string agent = asText(parameters["Agent"]).value_or("");
    const std::chrono::milliseconds time(asUnsigned(parameters["Time"]).value_or(0));
    const auto is = [&](const char* name) {
        return base::strings::equals(command.asString(), name, base::strings::Case::insensitive);
    };
    // Without agents, a known command gives "failure" as well.
    if (is("AgentLogThreshold")) {
        return agents && agents->setLogThreshold(agent, time) ? "" : "failure";
    }
    if (is("WatchdogTimeout")) {
        return agents && agents->setWatchdogTimeout(agent, time) ? "" : "failure";
    }
    return "unknown command '" + command.asString() + "'\n";
}

}  // namespace

std::string executeCommand(const std::string& request, core::Agents* agents) {
    std::string error;
    // Text that can't be parsed becomes null and so takes the "wrong json" branch, as an array
    // does. The parser's own message is overwritten.
    Json::Value answer = parseJson(request, error).value_or(Json::Value());
    if (answer.isObject()) {
        error = execute(answer, agents);
    } else {
        error = "wrong json";
        answer = Json::Value(Json::objectValue);
    }
    Json::Value& result = answer["Result"];
    // Replaces a "Result" that the request may have brought along.
    result = Json::Value(Json::objectValue);
    result["Success"] = error.empty();
    result["Error"] = error;
    std::ostringstream text;
    Json::StyledStreamWriter().write(text, answer);
    return text.str();
}

}  // namespace qo::app::deploy

#pragma once

#include "Events.h"

#include <dlfcn.h>
#include <netdb.h>

#include <atomic>
#include <map>
#include <string>

/// The name service of the test program that includes this. It is slow for "slow.test", and knows the names below, with
/// the answers to a question for IPv4 and to one for all addresses.
inline auto& lookups = *new Events;  // of "slow.test", by a thread that nobody joins
inline auto& lookupMayEnd = *new Events;
inline std::atomic<bool> machineHasIPv6{true};

struct Answers {
    const char* ipv4;
    const char* all;
};
inline const auto& knownHosts = *new std::map<std::string, Answers>{
    {"here.test", {"127.0.0.1", "127.0.0.1"}},
    {"ipv6.here.test", {"127.0.0.1", "::1"}},
    {"far.test", {"10.1.1.1", "fd00::1"}},
};

extern "C" [[gnu::used]] inline int getaddrinfo(const char* host, const char* service, const addrinfo* hints,
                                                addrinfo** result) {
    const std::string name = host ? host : "";
    if (name == "slow.test") {
        lookups.add("begun");
        lookupMayEnd.next();
        lookups.add("ended");
        return EAI_AGAIN;
    }
    if ((hints->ai_flags & AI_ADDRCONFIG) != 0 && !machineHasIPv6) {
        return EAI_ADDRFAMILY;
    }
    const auto known = knownHosts.find(name);
    if (known != knownHosts.end()) {
        host = hints->ai_family == AF_INET ? known->second.ipv4 : known->second.all;
    }
    addrinfo numeric = *hints;
    numeric.ai_flags = (numeric.ai_flags | AI_NUMERICHOST) & ~AI_ADDRCONFIG;
    const auto real = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    return real(host, service, &numeric, result);
}

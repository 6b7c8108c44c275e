#pragma once

#include "Events.h"

#include <dlfcn.h>
#include <netdb.h>

#include <string>

/// The name service of the test program that includes this: it knows "here.test", and is slow for "slow.test".
inline auto& lookups = *new Events;  // of "slow.test", by a thread that nobody joins
inline auto& lookupMayEnd = *new Events;

extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** result) {
    const std::string name = host ? host : "";
    if (name == "slow.test") {
        lookups.add("begun");
        lookupMayEnd.next();
        lookups.add("ended");
        return EAI_AGAIN;
    }
    if (name == "here.test" && (hints->ai_flags & AI_ADDRCONFIG) != 0) {
        return EAI_NONAME;  // as while the only network besides loopback has no address yet
    }
    addrinfo numeric = *hints;
    numeric.ai_flags |= AI_NUMERICHOST;
    const auto real = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    return real(name == "here.test" ? "127.0.0.1" : host, service, &numeric, result);
}

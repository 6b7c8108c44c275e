/*
 * Looks up names with a NameLookup while the test sets whether the machine seems to have IPv6.
 * lookUp() makes a plain call of the asynchronous one: it runs a loop until the callback has
 * stored the address or the error's text.
 */
#include "Events.h"
#include "NameService.h"

#include <qo/base/ipc/NameLookup.h>

namespace qo::base::ipc {
namespace {

std::string lookUp(const std::string& host) {
    boost::asio::io_context loop;
    // Keeps run_for() from returning early if the loop has nothing to do while the lookup is under
    // way.
    const auto work = boost::asio::make_work_guard(loop);
    std::string found;
    const NameLookup lookup(loop, host, 1, [&](const auto& error, const auto& addresses) {
        found = error ? error.message() : addresses.begin()->endpoint().address().to_string();
        loop.stop();
    });
    // If no callback comes within 30 seconds, the result stays empty and the row fails.
    loop.run_for(std::chrono::seconds(30));
    return found;
}

// A name server that ignores questions for IPv6 addresses delays each of them by 15 seconds.
TEST(NameLookup, AsksForIPv6AddressesOnlyWhereTheyAreOfUse) {
    const struct {
        bool hasIPv6;
        const char* host;
        const char* answer;
    } table[] = {
        {false, "far.test", "10.1.1.1"},
        {false, "ipv6.here.test", "::1"},
        {false, "unknown.test", "Host not found (authoritative)"},
        {true, "far.test", "fd00::1"},
        {false, "fd00::2", "fd00::2"},
    };
    for (const auto& row : table) {
        machineHasIPv6 = row.hasIPv6;
        EXPECT_EQ(lookUp(row.host), row.answer) << row.host;
    }
    // The flag is global, so the last row's value would otherwise reach later tests.
    machineHasIPv6 = true;
}

}  // namespace
}  // namespace qo::base::ipc

// The last records before the log ends are the ones that somebody will look for.

#include "Logging.h"
#include "TcpPeer.h"

#include <qo/base/log/Assertion.h>
#include <qo/base/log/Context.h>

#include <gmock/gmock.h>

#include <csignal>
#include <cstdlib>

using testing::AllOf;
using testing::ExitedWithCode;
using testing::HasSubstr;
using testing::KilledBySignal;

namespace qo::base::log {
namespace {

void logRecords() {
    const Context context("test::End", flag::standardMask);
    // Twenty records in quick succession, so that some may still be waiting when the log ends.
    for (int number = 1; number <= 20; ++number) {
        context.error("record %d.", number);
    }
}

// The full stop matters: without it "record 1" would also be found in "record 10".
const auto hasAllRecords = AllOf(HasSubstr("record 1."), HasSubstr("record 20."));

using LogEndTest = LoggingTest;

TEST_F(LogEndTest, ReachesAServer) {
    for (const std::string kind : {"client", "ipc-client"}) {
        ipc::Listener listener;
        startLogging({"--DLT.Logger=" + kind + " 127.0.0.1:" + std::to_string(listener.getPort())});
        logRecords();
        shutdownLogging();
        // The connection is accepted only now, after logging has shut down. Until then the
        // operating system holds it and its bytes, and readAll() returns because the other side
        // has closed.
        EXPECT_THAT(ipc::Peer(listener).readAll(), hasAllRecords) << kind;
    }
}

TEST_F(LogEndTest, ReachesAClientThatHasJustConnected) {
    const ipc::ReservedPort port;
    startLogging({"--DLT.Logger=server " + std::to_string(port.get())});
    logRecords();
    // Connects after the records were written, so they must have been kept for this first client.
    ipc::Peer peer(port.get());
    shutdownLogging();
    EXPECT_THAT(peer.readAll(), hasAllRecords);
}

class LogEndDeathTest : public LoggingTest {
protected:
    // What a server gets from a child process that logs and then calls `end`.
    template <class Ending>
    std::string arrivesFrom(const std::string& kind, void (*end)(), Ending ending) {
        // The child runs the test from its beginning, and finds the parent's port in the environment.
        testing::FLAGS_gtest_death_test_style = "threadsafe";
        ipc::Listener listener;
        // With false an existing value stays. The child makes a listener of its own above, but
        // must log to the parent's.
        setenv("LOG_END_PORT", std::to_string(listener.getPort()).c_str(), false);
        const auto logAndEnd = [&] {
            // Done before end(), which never returns to the fixture's cleanup.
            std::filesystem::remove(m_Directory);
            startLogging({"--DLT.Logger=" + kind + " 127.0.0.1:" + std::getenv("LOG_END_PORT")});
            logRecords();
            end();
        };
        // Returns when the child has ended, so what is read below was sent before its death.
        EXPECT_EXIT(logAndEnd(), ending, "");
        // Otherwise the next call would keep this port, as setenv() doesn't overwrite.
        unsetenv("LOG_END_PORT");
        return ipc::Peer(listener).readAll();
    }
};

TEST_F(LogEndDeathTest, ReachesAServerWhenTheProcessExits) {
    // Has no captures, and so converts to the plain function pointer that arrivesFrom() takes.
    const auto exit = [] { std::exit(0); };
    EXPECT_THAT(arrivesFrom("ipc-client", exit, ExitedWithCode(0)), hasAllRecords);
}

TEST_F(LogEndDeathTest, ReachesAServerWhenAnAssertionFails) {
    const auto fail = [] { assertionFailed("file", 12, "x > 0"); };
    EXPECT_THAT(arrivesFrom("client", fail, KilledBySignal(SIGABRT)), AllOf(hasAllRecords, HasSubstr("x > 0")));
}

}  // namespace
}  // namespace qo::base::log

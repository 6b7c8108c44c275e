// The last records before the log ends are the ones that somebody will look for.

#include "Logging.h"
#include "TcpPeer.h"

#include <qo/base/log/Context.h>

#include <gmock/gmock.h>

#include <cstdlib>

using testing::AllOf;
using testing::ExitedWithCode;
using testing::HasSubstr;

namespace qo::base::log {
namespace {

void logRecords() {
    const Context context("test::End", flag::standardMask);
    for (int number = 1; number <= 20; ++number) {
        context.error("record %d.", number);
    }
}

const auto hasAllRecords = AllOf(HasSubstr("record 1."), HasSubstr("record 20."));

using LogEndTest = LoggingTest;

TEST_F(LogEndTest, ReachesAServer) {
    for (const std::string kind : {"client", "ipc-client"}) {
        ipc::Listener listener;
        startLogging({"--DLT.Logger=" + kind + " 127.0.0.1:" + std::to_string(listener.getPort())});
        logRecords();
        shutdownLogging();
        EXPECT_THAT(ipc::Peer(listener).readAll(), hasAllRecords) << kind;
    }
}

TEST_F(LogEndTest, ReachesAClientThatHasJustConnected) {
    const std::uint16_t port = ipc::Listener().getPort();
    startLogging({"--DLT.Logger=server " + std::to_string(port)});
    logRecords();
    ipc::Peer peer(port);
    shutdownLogging();
    EXPECT_THAT(peer.readAll(), hasAllRecords);
}

using LogEndDeathTest = LoggingTest;

TEST_F(LogEndDeathTest, ReachesAServerWhenTheProcessExits) {
    // The child runs this test from its beginning, and finds the parent's port in the environment.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    ipc::Listener listener;
    setenv("LOG_END_PORT", std::to_string(listener.getPort()).c_str(), false);
    const auto logAndExit = [this] {
        std::filesystem::remove(m_Directory);
        startLogging({std::string("--DLT.Logger=ipc-client 127.0.0.1:") + std::getenv("LOG_END_PORT")});
        logRecords();
        std::exit(0);
    };
    EXPECT_EXIT(logAndExit(), ExitedWithCode(0), "");
    unsetenv("LOG_END_PORT");
    EXPECT_THAT(ipc::Peer(listener).readAll(), hasAllRecords);
}

}  // namespace
}  // namespace qo::base::log

// The DLT tools, as they come with the system, read what this library writes.

#include "Logging.h"
#include "TcpPeer.h"
#include "WaitUntil.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/IMessageLogger.h>
#include <qo/base/log/Logger.h>
#include <qo/base/log/Settings.h>

#include <ThreadName.pb.h>
#include <boost/process.hpp>
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <thread>

using testing::HasSubstr;
using testing::MatchesRegex;

// The DLT library isn't built for ThreadSanitizer, which misunderstands how it ends its threads and reopens its FIFO.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
    // ThreadSanitizer finds this hook by its name when the process starts, hence the C linkage and
    // the default visibility. Each line of the text is one suppression: the kind of report, then a
    // part of the name to look for in its stack.
    return "mutex:libdlt\nrace:libdlt";
}

namespace qo::base::log {
namespace {

namespace process = boost::process;

// A file that can't be opened reads as an empty text, so isReady may ask before the daemon has
// created its log.
std::string readText(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// A daemon with a port of its own. The directory holds its FIFO.
class Daemon {
public:
    explicit Daemon(const std::string& directory) : m_LogFile(directory + "/daemon.log") {
        // Each attempt reserves another port, because the one just tried may be free for IPv4
        // only.
        for (int attempt = 0; attempt < 10; ++attempt) {  // the daemon needs the port for IPv6, too
            start(directory);
            // The wait also ends when the process has exited, as such a daemon will never write
            // the line that isReady looks for.
            waitUntil([this] { return isReady() || !m_Process.running(); });
            if (m_Process.running()) {
                return;
            }
        }
        throw std::runtime_error("dlt-daemon doesn't start: " + readText(m_LogFile));
    }
    // The process ends before the members go, so the port stays reserved for as long as the daemon
    // may use it.
    ~Daemon() {
        m_Process.terminate();
        m_Process.wait();
    }

    std::uint16_t getPort() const { return m_Port.get(); }

private:
    void start(const std::string& directory) {
        m_Port = ipc::ReservedPort();
        // Daemons share the directory. A log left by an earlier one would already hold the line
        // that isReady looks for, and the new daemon would seem ready too soon.
        std::filesystem::remove(m_LogFile);
        const std::string configuration = directory + "/daemon.conf";
        // The stream is a temporary, so the file is complete and closed at the end of this
        // statement, before the daemon starts and reads it.
        std::ofstream(configuration) << "ECUId = ECU1\nLoggingMode = 2\nLoggingLevel = 6\nUDPConnectionSetup = 0\n"
                                     << "LoggingFilename = " << m_LogFile << "\nPersistanceStoragePath = " << directory
                                     << "\nControlSocketPath = " << directory << "/control\n";
        m_Process = process::child(process::search_path("dlt-daemon"), "-c", configuration, "-t", directory, "-p",
                                   std::to_string(getPort()), process::std_out > process::null);
    }
    bool isReady() const { return readText(m_LogFile).find("Switched to buffer state") != std::string::npos; }

    const std::string m_LogFile;
    ipc::ReservedPort m_Port;
    process::child m_Process;
};

// What dlt-receive prints. The daemon keeps messages until it has connected.
class Receiver {
public:
    // Into a pipe, a program usually writes in large blocks. stdbuf -oL makes it pass on each line
    // at once; otherwise waitFor could wait for a line that is still in the tool's buffer.
    explicit Receiver(const Daemon& daemon)
        : m_Process(process::search_path("stdbuf"), "-oL", "dlt-receive", "-a", "-p", std::to_string(daemon.getPort()),
                    "127.0.0.1", process::std_out > m_Output) {}
    ~Receiver() {
        m_Process.terminate();
        m_Process.wait();
    }

    // The next line that holds the text, from the ECU id on.
    std::string waitFor(const std::string& text) {
        const int pipe = m_Output.native_source();
        // A failure comes back as a text, so that the caller's matcher fails and prints what was
        // missing.
        if (!readUntil(pipe, m_Arrived, text)) {
            return "never received: " + text;
        }
        // Drops everything before the line with the text, so callers have to wait for texts in the
        // order in which they arrive. If no line break precedes the text, rfind gives npos, npos +
        // 1 is 0, and nothing is erased.
        m_Arrived.erase(0, m_Arrived.rfind('\n', m_Arrived.find(text)) + 1);
        // The text may have arrived with only half of its line, so this reads on to the line's
        // end.
        readUntil(pipe, m_Arrived, "\n");
        const std::string line = m_Arrived.substr(0, m_Arrived.find('\n'));
        // The line break stays, as the start of the next line is found by it. From "a\nx ECU1
        // hello\nb", waiting for "hello" returns "ECU1 hello" and leaves "\nb".
        m_Arrived.erase(0, line.size());
        return line.substr(std::min(line.find(" ECU") + 1, line.size()));
    }

private:
    process::pipe m_Output;
    process::child m_Process;
    std::string m_Arrived;
};

const Context testLog("test::Daemon", flag::standardMask);

// Looks the id up by the context's name, so that the expected lines don't depend on which id the
// context was given.
std::string idOf(const Context& context) {
    std::string id;
    getContextLogging()->findContextId(context.getName(), id);
    return id;
}

// The DLT library asks for its daemon's directory only once in a process, and its threads don't expect the
// application's id to change.
class DaemonTest : public LoggingTest {
protected:
    // The process id in the name keeps test runs at the same time out of each other's FIFO. The
    // variable has to be set before the first test starts logging.
    static void SetUpTestSuite() {
        s_Directory = testing::TempDir() + "dlt" + std::to_string(getpid());
        std::filesystem::create_directory(s_Directory);
        setenv("DLT_PIPE_DIR", s_Directory.c_str(), true);
    }
    static void TearDownTestSuite() { std::filesystem::remove_all(s_Directory); }

    inline static std::string s_Directory;
    const std::string m_Application = "--DLT.Application=LIB";
};

TEST_F(DaemonTest, GetsTheRecordsThatGoThroughTheDltLibrary) {
    const Daemon daemon(s_Directory);
    Receiver receiver(daemon);
    // The second round starts logging again in the same process and with the same daemon, after a
    // complete shutdown.
    for (int start = 0; start < 2; ++start) {
        // Logged before the start, this record has to be kept and delivered afterwards.
        testLog.error("early");
        startLogging({"--DLT.Logger=genivi", "--DLT.Output=400", m_Application, "--DLT.Context=test::.* 41f"});
        // The argument looks like a format itself. It must arrive as it is, not be formatted a
        // second time.
        testLog.verbose("%s", "hello %s");
        testLog.logText(std::string(2000, 'x') + "end", nullptr, level::warn);
        NThreadName::ThreadName message;
        message.set_name("worker");
        testLog.warn(message);
        const Context withoutPattern("other::Context", flag::standardMask);

        const std::string head = "ECU1 LIB- " + idOf(testLog) + " log ";
        const std::string tender = " [0-9]+ .*\\]";
        // These waits follow the order of logging, since waitFor discards the lines before a
        // match. A text record has three arguments: the text, a number and the bytes of a tender.
        EXPECT_THAT(receiver.waitFor("early"), MatchesRegex(head + "error V 3 \\[early" + tender));
        EXPECT_THAT(receiver.waitFor("hello"), MatchesRegex(head + "verbose V 3 \\[hello %s" + tender));
        EXPECT_THAT(receiver.waitFor("xxend"), MatchesRegex(head + "warn V 3 \\[x+end" + tender));
        // A protobuf message makes a record of five arguments, and the number waited for is the
        // first of them.
        EXPECT_THAT(receiver.waitFor("1347571540"), MatchesRegex(head + "warn V 5 \\[1347571540 .*"));
        // Nothing is logged through this context. Creating it is enough for a record with its
        // name, even though the pattern test::.* doesn't match it.
        EXPECT_THAT(receiver.waitFor("[other::Context "), HasSubstr(" CTXT log info V 6 "));
        waitUntil([] { return Logger::getMessageLogger()->isDelivering(); });
        shutdownLogging();
    }
}

TEST_F(DaemonTest, GetsTheRecordsThatGoThroughItsFifo) {
    // Logging isn't shut down between the runs, so in the second one the same logger has to find
    // its way from a daemon that has gone to a new one.
    for (int run = 0; run < 2; ++run) {
        const Daemon daemon(s_Directory);
        // The path isn't that of the daemon's FIFO, which lies in s_Directory. The records have to
        // arrive nevertheless.
        startLogging(
            {"--DLT.Logger=daemon /nowhere/dlt", "--DLT.Output=400", "--DLT.Application=FIFO", "--DLT.ECU=ECU2"});
        // The second daemon has a new FIFO. The logger, which still runs, looks for it once a second.
        std::atomic<bool> hasArrived = false;
        // A single record could be lost while the logger hasn't found the FIFO yet, so the thread
        // repeats it until one has arrived. The number of the run tells the records of the two
        // daemons apart.
        std::thread writer([&] {
            do {
                testLog.warn("hello %d", run);
                std::this_thread::yield();
            } while (!hasArrived);
        });
        const std::string line = Receiver(daemon).waitFor("hello " + std::to_string(run));
        hasArrived = true;
        writer.join();
        EXPECT_THAT(line, MatchesRegex("ECU2 FIFO " + idOf(testLog) + " log warn V 3 \\[hello . [0-9]+ .*\\]"));
    }
    // The last daemon has ended, but the logger still runs. Writing to a pipe without a reader
    // raises SIGPIPE, which by default ends the process, so getting past this line is the test.
    testLog.warn("into a pipe without a reader");
}

TEST_F(DaemonTest, ThreadsMayLogWhileOutputsComeAndGo) {
    const Daemon daemon(s_Directory);
    std::atomic<bool> isOver = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 2; ++i) {
        threads.emplace_back([&isOver] {
            // Each thread has a context of its own, all with the same name, so contexts are also
            // created and destroyed while outputs change.
            const Context context("test::Thread", flag::standardMask & ~flag::console);
            while (!isOver) {
                context.warn("busy");
                std::this_thread::yield();
            }
        });
    }
    for (int round = 0; round < 3; ++round) {
        // Three rounds of four outputs make twelve starts and stops under load. Nothing checks the
        // records: the test is that no thread crashes, hangs or races.
        for (const std::string output : {"genivi", "daemon", "server 0", "file /dev/null"}) {
            startLogging({"--DLT.Logger=" + output, "--DLT.Output=400", m_Application});
            testLog.warn("%s", output.c_str());
            shutdownLogging();
        }
    }
    isOver = true;
    for (std::thread& thread : threads) {
        thread.join();
    }
}

TEST_F(LoggingTest, DltConvertReadsALogFile) {
    const std::string path = m_Directory + "/log.dlt";
    startLogging({"--DLT.Logger=file " + path, "--DLT.Application=FILE", "--DLT.ECU=ECU3"});
    testLog.error("hello");

    process::ipstream output;
    process::child convert(process::search_path("dlt-convert"), "-a", path, process::std_out > output);
    // Reads to the end of the output before waiting for the process. The other way round, a tool
    // that fills the pipe would never end. Logging is still on, so the record has to be in the
    // file without a shutdown.
    const std::string text{std::istreambuf_iterator<char>(output), {}};
    convert.wait();
    EXPECT_THAT(text, HasSubstr(" ECU3 FILE " + idOf(testLog) + " log error V 3 [hello "));
}

}  // namespace
}  // namespace qo::base::log

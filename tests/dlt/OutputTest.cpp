/*
 * Starts logging with different outputs and examines the bytes that come out, mostly by reading
 * them back as DltMessage. Received is the application's callback: records arrive in a static
 * list, from which tests take them or wait for them. Files are read back with readFile, and TCP
 * outputs are read by a peer in the test. Logging adds records of its own, so textsOf picks out
 * those of the test's context. The list outlives a test, which is why the fixture empties it
 * before each one.
 */
#include "InheritedDescriptors.h"
#include "Logging.h"
#include "TcpPeer.h"

#include <qo/base/log/Context.h>
#include <qo/base/log/DltMessage.h>
#include <qo/base/log/IPCLogClient.h>
#include <qo/base/log/LogCallbackStream.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>
#include <qo/base/strings/Hash.h>

#include <DltTender.pb.h>
#include <ThreadName.pb.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <zlib.h>

#include <condition_variable>
#include <csignal>
#include <fstream>
#include <mutex>
#include <random>

using namespace std::string_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace qo::base::log {
namespace {

// The application's function for log messages, and what it has got.
class Received {
public:
    // The list is locked because records may come from other threads than the one that reads it.
    // The bytes are copied into it, so the caller's buffer needn't last.
    static void callback(const char* message, std::size_t size) {
        const std::lock_guard lock(s_Mutex);
        s_Messages.emplace_back(message, size);
        s_Arrived.notify_all();
    }
    static std::string option() {
        // The option carries the function's address as a decimal number, which has a meaning only
        // within this process.
        return "--DLT.LogCallback=" + std::to_string(reinterpret_cast<std::uintptr_t>(&callback));
    }

    static std::vector<DltMessage> take() {
        const std::lock_guard lock(s_Mutex);
        std::vector<DltMessage> messages;
        // The exchange empties the list under the lock, so no record is returned twice or lost
        // between two calls. Bytes that aren't a readable message make value() throw.
        for (const std::string& bytes : std::exchange(s_Messages, {})) {
            std::string_view rest = bytes;
            messages.push_back(DltMessage::read(rest).value());
        }
        return messages;
    }
    static std::string waitFor(const std::string& part) {
        std::unique_lock lock(s_Mutex);
        const auto hasPart = [&](const std::string& message) { return message.find(part) != std::string::npos; };
        const auto find = [&] { return std::find_if(s_Messages.begin(), s_Messages.end(), hasPart); };
        // The list is searched before the first wait, so a record that has already arrived is
        // found, too. It stays in the list for a later take().
        if (!s_Arrived.wait_for(lock, std::chrono::seconds(30), [&] { return find() != s_Messages.end(); })) {
            throw std::runtime_error("never logged: " + part);
        }
        return *find();
    }

private:
    inline static std::mutex s_Mutex;
    inline static std::condition_variable s_Arrived;
    inline static std::vector<std::string> s_Messages;  // guarded by s_Mutex
};

const Context testLog("test::Output", flag::standardMask);

// The texts of the test's own messages.
std::vector<std::string> textsOf(const std::vector<DltMessage>& messages) {
    std::string id;
    getContextLogging()->findContextId(testLog.getName(), id);
    std::vector<std::string> texts;
    for (const DltMessage& message : messages) {
        // The id is looked up by name, because a record carries only the id of its context.
        if (message.contextId == id) {
            texts.push_back(message.arguments.at(0).toString());
        }
    }
    return texts;
}

std::vector<DltMessage> readFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    const std::string content{std::istreambuf_iterator<char>(file), {}};
    std::string_view rest = content;
    std::vector<DltMessage> messages;
    // Reading stops at the first bytes that aren't a whole message. The check that nothing is left
    // then finds half a record, even at the end of the file.
    while (auto message = DltMessage::read(rest)) {
        messages.push_back(std::move(*message));
    }
    EXPECT_EQ(rest, "");
    return messages;
}

// While it lives, a write beyond the size fails as on a full disk.
class FileSizeLimit {
public:
    explicit FileSizeLimit(rlim_t size) {
        getrlimit(RLIMIT_FSIZE, &m_Previous);
        // Only the soft limit is lowered. A process may raise that again up to the hard limit, and
        // the destructor depends on it.
        const rlimit limit{size, m_Previous.rlim_max};
        EXPECT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    }
    ~FileSizeLimit() {
        // The limit goes first, while its signal is still ignored.
        setrlimit(RLIMIT_FSIZE, &m_Previous);
        std::signal(SIGXFSZ, m_PreviousHandler);
    }

private:
    rlimit m_Previous{};
    // A write beyond the limit raises SIGXFSZ, which by default ends the process. When it is
    // ignored, the write fails with an error instead. As a member's initializer, this runs before
    // the constructor's body sets the limit.
    void (*const m_PreviousHandler)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

class OutputTest : public LoggingTest {
protected:
    OutputTest() { Received::take(); }

    const std::string m_File = m_Directory + "/log.dlt";
};

TEST_F(OutputTest, WritesDltMessages) {
    startLogging({Received::option(), "--DLT.ECU=ECUNIT", "--DLT.Application=A"});
    // The format turns "%%" into "%", but the argument must not be read as a format again. The
    // result, "100% %s%n", has nine characters, the \x09 expected below.
    testLog.warn("100%% %s", "%s%n");
    const std::string message = Received::waitFor("100%");

    std::string id;
    ASSERT_TRUE(getContextLogging()->findContextId(testLog.getName(), id));
    const std::uint32_t typeId = strings::hashString("NDltTender.DltTender");
    EXPECT_EQ(message[0], 0x15);
    // Bytes 2 and 3 hold the length of the whole message, the high byte first. The ECU id follows,
    // with "ECUNIT" cut to the four characters that there is room for.
    EXPECT_EQ(message.substr(2, 6), "\0"s + static_cast<char>(message.size()) + "ECUN");
    // Bytes 8 to 11 are skipped, as the timestamp differs from run to run. Then come level and
    // argument count, and the two ids of four bytes each.
    EXPECT_EQ(message.substr(12, 10), "\x31\x03"s + "A\0\0\0"s + id);
    EXPECT_EQ(message.substr(22, 15), "\0\x02\0\0\x09\0"s + "100% %s%n");
    EXPECT_EQ(message.substr(37, 4), "\x43\0\0\0"s);
    EXPECT_EQ(message.substr(41, 4), std::string(reinterpret_cast<const char*>(&typeId), 4));
    NDltTender::DltTender tender;
    // The third argument starts at byte 45 with 4 bytes of type and 2 of length, so the tender
    // itself begins at 51.
    ASSERT_TRUE(tender.ParseFromString(message.substr(51)));
    EXPECT_EQ(tender.processid(), getpid());
}

TEST_F(OutputTest, LogsAfterEachStopAsAtFirst) {
    const std::vector<std::string> arguments{"--DLT.Logger=file " + m_File, "--DLT.Output=400",
                                             "--DLT.Context=test::Output 8"};
    std::string firstId;
    for (int start = 0; start < 3; ++start) {
        // In the later rounds this comes after a shutdown, and it has to be kept for the next
        // start just as before the first one. It arrives although the configuration then turns
        // errors off for this context.
        testLog.error("early");
        startLogging(arguments);
        EXPECT_TRUE(testLog.isFatalEnabled());
        EXPECT_FALSE(testLog.isErrorEnabled());
        testLog.fatal("%d", start);

        // A second start only adds to the configuration.
        startLogging({"--DLT.Logger=file " + m_Directory + "/other.dlt", "--main.added=yes"});
        EXPECT_TRUE(config::Configuration::getSection("main").hasKey("added"));
        testLog.fatal("still here");

        const auto messages = readFile(m_File);
        // The list is exact, so each start has to begin the file anew, without the records of the
        // round before.
        EXPECT_THAT(textsOf(messages), ElementsAre("early", std::to_string(start), "still here"));
        EXPECT_FALSE(std::filesystem::exists(m_Directory + "/other.dlt"));

        std::string id;
        getContextLogging()->findContextId(testLog.getName(), id);
        // The first round stores the id and the others compare with it: a context keeps its id
        // over a restart.
        EXPECT_EQ(start == 0 ? firstId = id : id, firstId);
        shutdownLogging();
        // A shutdown when logging is already down has to be harmless.
        shutdownLogging();
    }
}

TEST_F(OutputTest, AcceptsTheAddressOfAFunctionOnlyFromTheApplication) {
    const std::string configuration = m_Directory + "/application.cfg";
    // A number from a file can't be the address of a function in this process, and calling it
    // would crash. The setting has to be ignored, while the file output beside it still works.
    std::ofstream(configuration) << "DLT.LogCallback=4711\nDLT.Logger=file " << m_File << '\n';
    startLogging({"--config+=" + configuration});
    testLog.error("safe");
    EXPECT_THAT(textsOf(readFile(m_File)), ElementsAre("safe"));
}

TEST_F(OutputTest, AStartedProgramDoesNotInheritTheFile) {
    const auto before = inheritedDescriptors();
    startLogging({"--DLT.Logger=file " + m_File});
    // The log file is open at this point, so its descriptor has to be one that closes on exec.
    EXPECT_EQ(inheritedDescriptors(), before);
}

TEST_F(OutputTest, LosesOnlyTheRecordsThatAFullDiskDoesNotTake) {
    startLogging({"--DLT.Logger=file " + m_File});
    // The disk is full before the first byte, after one byte, and after 50 bytes of a record. What
    // was written of a lost record has to be removed again, or readFile would stop there and miss
    // the later ones.
    for (const unsigned room : {0, 1, 50}) {
        testLog.error("before %u", room);
        {
            // The limit ends with this block, so the record after it finds room again, and the
            // logger has to recover without a restart.
            const FileSizeLimit limit(std::filesystem::file_size(m_File) + room);
            testLog.error("lost");
            EXPECT_FALSE(getCurrentLogger()->isDelivering());
        }
        testLog.error("after %u", room);
        EXPECT_TRUE(getCurrentLogger()->isDelivering());
    }
    EXPECT_THAT(textsOf(readFile(m_File)),
                ElementsAre("before 0", "after 0", "before 1", "after 1", "before 50", "after 50"));
}

TEST_F(OutputTest, KeepsRecordsUntilThereIsAnOutput) {
    // The listener holds the port, so the server can't open it and the record has nowhere to go
    // yet.
    const ipc::Listener listener;
    startLogging({"--DLT.Logger=server " + std::to_string(listener.getPort())});  // which is in use
    testLog.error("kept");
    // Logging already runs, so this start only adds the callback, which then gets the record that
    // was kept.
    startLogging({Received::option()});
    EXPECT_THAT(textsOf(Received::take()), ElementsAre("kept"));
}

TEST_F(OutputTest, CutsWhatIsTooLongForARecord) {
    startLogging({Received::option()});
    // A message can't say a length above 65,535, so the text has to come in several records. The
    // different last character shows whether the end arrives, and in its place.
    std::string text(100'000, 'x');
    text.back() = 'y';
    testLog.logText(text, nullptr, level::error);

    std::string received;
    for (const std::string& piece : textsOf(Received::take())) {
        received += piece;
    }
    EXPECT_EQ(received, text);
}

// What a reader of the log does with the records of one protobuf message.
struct Assembled {
    explicit Assembled(const std::vector<DltMessage>& messages) {
        for (const DltMessage& message : messages) {
            if (!message.isBinaryMessage()) {
                continue;
            }
            EXPECT_EQ(message.arguments[0].payload, "TORP");
            NDltTender::DltTender tender;
            EXPECT_TRUE(tender.ParseFromString(message.arguments.at(4).payload));
            // The sizes collected so far are also the number of the chunk that is due, so chunks
            // have to come in order and without gaps. A message in one piece has no chunk count,
            // and its index stays 0.
            EXPECT_EQ(tender.chunkindex(), tender.has_chunkcount() ? chunkSizes.size() : 0);
            data += message.arguments[2].payload;
            chunkSizes.push_back(message.arguments[2].payload.size());
            chunkCount = tender.chunkcount();
            isCompressed = tender.compression() == NDltTender::ZLIB;
            typeId = message.arguments[1].toString();
        }
    }

    std::string data;
    std::vector<std::size_t> chunkSizes;
    std::uint32_t chunkCount = 0;
    bool isCompressed = false;
    std::string typeId;
};

TEST_F(OutputTest, PacksProtobufMessages) {
    startLogging({Received::option()});
    const auto log = [](const std::string& name) {
        // Drops earlier records, so that the second take() holds only those of this message. They
        // have to be there as soon as warn returns.
        Received::take();
        NThreadName::ThreadName message;
        message.set_name(name);
        testLog.warn(message);
        return std::pair(Assembled(Received::take()), message.SerializeAsString());
    };

    // The fixed seed gives the same bytes on each run. Being random, they don't shrink when
    // compressed, so this message has to be split.
    std::mt19937 random(1);
    std::string noise(20'000, '\0');
    std::generate(noise.begin(), noise.end(), [&random] { return static_cast<char>(random()); });

    const auto [small, smallData] = log("worker");
    EXPECT_EQ(small.data, smallData);
    EXPECT_EQ(small.chunkCount, 0);
    // The hash is unsigned, but the record shows it as a signed number, hence the cast.
    EXPECT_EQ(small.typeId, std::to_string(static_cast<std::int32_t>(strings::hashString("NThreadName.ThreadName"))));

    const auto [large, largeData] = log(noise);
    EXPECT_EQ(large.data, largeData);
    // The 20,000 bytes of the name grow by a few when serialized. Two full chunks take 19,848 of
    // them, and the rest goes into a third.
    EXPECT_THAT(large.chunkSizes, ElementsAre(9924, 9924, largeData.size() - 2 * 9924));
    EXPECT_EQ(large.chunkCount, 3);
    EXPECT_FALSE(large.isCompressed);

    const auto [uniform, uniformData] = log(std::string(20'000, 'x'));
    EXPECT_TRUE(uniform.isCompressed);
    std::string unpacked(uniformData.size(), '\0');
    // uncompress takes the room in the buffer from this variable and puts the unpacked size there.
    uLongf size = unpacked.size();
    ASSERT_EQ(uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &size,
                         reinterpret_cast<const Bytef*>(uniform.data.data()), uniform.data.size()),
              Z_OK);
    EXPECT_EQ(unpacked, uniformData);

    // The function returns the previous setting: true here, and false in the last line, which
    // turns compression on again for the tests that follow.
    EXPECT_TRUE(setProtobufCompression(false));
    EXPECT_EQ(log(std::string(20'000, 'x')).first.data, uniformData);
    EXPECT_FALSE(setProtobufCompression(true));
}

TEST_F(OutputTest, WritesToPeersOverTcp) {
    const struct {
        const char* kind;
        // The first bytes that a peer should see. In the second case the option " on" puts a
        // storage header before each message.
        std::string start;
    } cases[] = {
        {"client 127.0.0.1:", "\x15"}, {"client 127.0.0.1:", "DLT\x01"}, {"ipc-client 127.0.0.1:", "\x5b\x26"}};
    for (const auto& [kind, start] : cases) {
        ipc::Listener listener;
        startLogging(
            {"--DLT.Logger=" + (kind + std::to_string(listener.getPort())) + (start == "DLT\x01" ? " on" : "")});
        // Logged before the test accepts the connection, so the record must not get lost while the
        // peer is slow to answer.
        testLog.error("hello peer");
        ipc::Peer peer(listener);
        EXPECT_EQ(peer.read(start.size()), start);
        shutdownLogging();
    }
}

TEST_F(OutputTest, TakesInTheRecordsOfOtherProcesses) {
    const ipc::ReservedPort port;
    startLogging({Received::option(), "--DLT.Logger-IPC-Server=" + std::to_string(port.get())});

    // Plays the other process. The record enters the queue before there is a connection and has to
    // wait for one.
    LogContentQueue queue(10);
    queue.write("a record of another process");
    queue.setStream(std::make_unique<IPCLogClient>(
        queue, ipc::SocketClientAdapter::create(typeid(Received), "127.0.0.1", port.get(), 10)));
    Received::waitFor("a record of another process");
    // Ends the client while the queue that it was given still exists.
    queue.setStream(nullptr);
}

}  // namespace
}  // namespace qo::base::log

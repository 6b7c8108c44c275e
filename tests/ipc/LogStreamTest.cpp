/*
 * Checks how a LogContentQueue keeps, orders and drops records, and what the streams behind it
 * make of them. Records enter through write() and go on to the queue's current stream, or wait
 * within limits while that is absent or not connected. The tests look at the far end: a Records
 * object, a file, a callback or a raw TCP peer. The last group turns the direction round and sends
 * requests to an IPCLogServer, which writes what it accepts into a queue.
 */
#include "LogRecorder.h"
#include "TcpPeer.h"
#include "TemporaryDirectory.h"
#include "WaitUntil.h"

#include <qo/base/log/IPCLogClient.h>
#include <qo/base/log/IPCLogServer.h>
#include <qo/base/log/LogCallbackStream.h>
#include <qo/base/log/LogContentQueue.h>
#include <qo/base/log/LogFileStream.h>
#include <qo/base/log/LogSocketClient.h>
#include <qo/base/log/LogSocketServer.h>

#include <gmock/gmock.h>

#include <atomic>
#include <condition_variable>
#include <fstream>
#include <mutex>
#include <thread>
#include <vector>

using namespace std::string_literals;
using testing::ElementsAre;

namespace qo::base::log {
namespace {

// Only its typeid is used, as the adapters are created with one.
struct Owner {};

// Where a test looks at the records that come out of a queue.
class Records {
public:
    std::unique_ptr<ILogStream> makeStream() { return std::make_unique<Stream>(*this); }

    // Returns a copy of all records so far, not just the new ones, so an unexpected extra record
    // shows too if it has come by then. After a timeout the expectation fails, and the caller
    // still gets what there is.
    std::vector<std::string> waitFor(std::size_t count) {
        std::unique_lock lock(m_Mutex);
        EXPECT_TRUE(m_Arrived.wait_for(lock, ipc::peerPatience, [&] { return m_Records.size() >= count; }))
            << "waited for " << count << " records";
        return m_Records;
    }

    // Atomic because a test switches it while other threads ask isConnected() in the midst of a
    // write.
    std::atomic<bool> m_IsConnected = true;

private:
    class Stream final : public ILogStream {
    public:
        explicit Stream(Records& records) : m_Records(records) {}
        bool isConnected() const override { return m_Records.m_IsConnected; }
        void write(std::string_view record) override {
            const std::lock_guard lock(m_Records.m_Mutex);
            // Makes a string of its own, since the view need not outlive the call.
            m_Records.m_Records.emplace_back(record);
            m_Records.m_Arrived.notify_all();
        }

    private:
        Records& m_Records;
    };

    std::mutex m_Mutex;  // guards m_Records
    std::condition_variable m_Arrived;
    std::vector<std::string> m_Records;
};

// The message expected for a record: a four-byte header, then the record. The last two header
// bytes are the length including the header, so "outer" gives 5 + 4 = 9. The upper length byte is
// fixed at zero, which limits this helper to records of 251 bytes.
std::string frame(char counter, const std::string& record) {
    return "\x15"s + counter + '\0' + static_cast<char>(record.size() + 4) + record;
}

TEST(LogContentQueue, KeepsTheNewestRecordsForAStreamThatIsNotConnected) {
    LogContentQueue queue(3);
    Records records;
    records.m_IsConnected = false;
    queue.write("1");
    queue.setStream(records.makeStream());
    for (const char* record : {"2", "3", "4", "5"}) {
        queue.write(record);
    }
    // Five records were written and there is room for three, so 3, 4 and 5 are left.
    EXPECT_EQ(queue.queuedCount(), 3);

    records.m_IsConnected = true;
    queue.write("6");  // mustn't overtake those that wait
    queue.flushQueued();
    queue.write("7");
    // One byte over the limit: the record is dropped, neither passed on nor kept.
    queue.write(std::string(LogContentQueue::maxRecordSize + 1, 'x'));
    // Record 6 had to queue behind 3, 4 and 5, which pushed out 3. Record 7 came after the flush.
    EXPECT_THAT(records.waitFor(4), ElementsAre("4", "5", "6", "7"));
    EXPECT_EQ(queue.queuedCount(), 0);
}

TEST(LogContentQueue, ReportsOnlyAfterTheSavedRecordsAreOut) {
    // Stands for the logging system, which writes the report into the queue that makes it.
    struct Loop final : IMessageLogger {
        void registerContext(const AnchorPtr&, int, bool) override {}
        bool announceContext(const RecordHead&, std::uint16_t, std::string_view) override { return true; }
        void logText(const RecordHead& head, std::string_view text, std::string_view) override {
            // Other contexts may log as well; only the queue's own report goes back into it. This
            // write comes from within the queue's own work, so reporting has to cope with being
            // re-entered.
            if (head.anchor->name == "qo::base::log::LogContentQueue") {
                queue.write(text);
            }
        }
        void logProtobuf(const RecordHead&, const google::protobuf::MessageLite&) override {}
        void logBinary(const RecordHead&, std::uint32_t, std::string_view) override {}

        LogContentQueue queue{3};
    };
    Records records;
    const LogRecorder earlierRecords;
    const auto loop = std::make_shared<Loop>();
    installLogger(loop);
    for (const char* record : {"1", "2", "3", "4", "5"}) {
        // No stream is set yet, so the first two of the five are lost, which the report counts as
        // "saved:3 lost:2".
        loop->queue.write(record);
    }
    loop->queue.setStream(records.makeStream());
    EXPECT_THAT(records.waitFor(4), ElementsAre("3", "4", "5", "Queue saved:3 lost:2"));
}

TEST(LogContentQueue, GivesANewStreamWhatWaits) {
    LogContentQueue queue(10);
    queue.write("early");
    Records records;
    queue.setStream(records.makeStream());
    EXPECT_THAT(records.waitFor(1), ElementsAre("early"));

    // With a limit of zero and no stream there is nowhere to keep a record.
    LogContentQueue nothingKept(0);
    nothingKept.write("lost");
    EXPECT_EQ(nothingKept.queuedCount(), 0);
}

TEST(LogContentQueue, KeepsFewerRecordsWhenTheyAreLarge) {
    LogContentQueue queue(1000);
    const std::string record(LogContentQueue::maxRecordSize, 'x');
    for (int i = 0; i < 1000; ++i) {
        queue.write(record);
    }
    // The count limit of 1000 isn't what decides here, but the total size. As each record has the
    // largest size, the quotient is the number that fits.
    EXPECT_EQ(queue.queuedCount(), LogContentQueue::maxKeptSize / LogContentQueue::maxRecordSize);
}

TEST(LogContentQueue, KeepsTheOrderOfEachThreadWhileTheConnectionComesAndGoes) {
    constexpr int writers = 4;
    constexpr int recordsEach = 2000;
    // Room for all 8000 records, so none may be dropped however long the connection is away.
    LogContentQueue queue(writers * recordsEach);
    Records records;
    queue.setStream(records.makeStream());

    std::vector<std::thread> threads;
    for (char writer = 0; writer < writers; ++writer) {
        threads.emplace_back([&queue, writer] {
            for (int number = 0; number < recordsEach; ++number) {
                // The letter names the writer and the rest counts: "c17" is record 17 of writer 2.
                queue.write(static_cast<char>('a' + writer) + std::to_string(number));
            }
        });
    }
    for (int turn = 0; turn < 100; ++turn) {
        records.m_IsConnected = false;
        // Gives the writers a chance to run while the stream is away, so that some records have to
        // wait.
        std::this_thread::yield();
        records.m_IsConnected = true;
        queue.flushQueued();
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // Once the writers are done no further write comes, so whatever still waits needs this last
    // flush.
    queue.flushQueued();

    // The next number expected from each writer. How the writers interleave is left open, but a
    // lost, doubled or overtaken record of one writer breaks its count.
    int next[writers] = {};
    for (const std::string& record : records.waitFor(writers * recordsEach)) {
        ASSERT_EQ(std::stoi(record.substr(1)), next[record[0] - 'a']++);
    }
}

TEST(LogFileStream, WritesDltMessagesWithStorageHeaders) {
    const TemporaryDirectory directory;
    const std::string path = directory.path("log.dlt");
    const std::string record = "0123456789";
    {
        // The inner block ends the stream, so the file is complete before it is read.
        LogFileStream stream(path, DltFraming(true, "E"));
        stream.write(record);
        stream.write(record);
    }
    std::ifstream file(path, std::ios::binary);
    const std::string content{std::istreambuf_iterator<char>(file), {}};

    // Two messages of 30 bytes: 16 for the storage header, 4 for the message header and 10 for the
    // record.
    ASSERT_EQ(content.size(), 60);
    EXPECT_EQ(content.substr(0, 4), "DLT\x01");
    // Skips the mark at 0 and the time at 4, which differs from run to run. The 18 bytes are the
    // four of the padded ECU name and the 14 of the frame. The second message starts at 30, hence
    // 42.
    EXPECT_EQ(content.substr(12, 18), "E\0\0\0"s + frame(0, record));
    EXPECT_EQ(content.substr(42, 18), "E\0\0\0"s + frame(1, record));

    // The directory doesn't exist, so no file can be opened. Creating the stream and writing to it
    // must still not throw.
    LogFileStream nowhere(directory.path("nowhere/log.dlt"), DltFraming(true, "E"));
    nowhere.write(record);
}

TEST(LogCallbackStream, LetsTheCallbackLog) {
    // Static, because the callback has no captures and can reach only objects that need none.
    static LogContentQueue queue(10);
    static std::vector<std::string> messages;
    messages.clear();
    const auto callback = [](const char* message, std::size_t length) {
        messages.emplace_back(message, length);
        // Only the first message logs again; otherwise each would cause another without end.
        if (messages.size() == 1) {
            queue.write("inner");
        }
    };
    queue.setStream(std::make_unique<LogCallbackStream>(callback, DltFraming(false, "ECU")));
    queue.write("outer");
    EXPECT_THAT(messages, ElementsAre(frame(0, "outer"), frame(1, "inner")));
    // The queue is older than messages and is therefore destroyed after it, so the stream whose
    // callback uses messages goes now.
    queue.setStream(nullptr);
}

TEST(LogSocketServer, GivesWhatWaitsToTheFirstClient) {
    LogContentQueue queue(10);
    auto adapter = ipc::SocketServerAdapter::create(typeid(Owner), 0, 100);
    // The adapter is moved into the stream on the next line; this reference stays valid while the
    // queue owns that stream.
    const ipc::SocketServerAdapter& server = *adapter;
    queue.setStream(std::make_unique<LogSocketServer>(queue, std::move(adapter), DltFraming(false, "ECU")));
    queue.write("early");

    ipc::Peer first(server.getPort());
    EXPECT_EQ(first.read(9), frame(0, "early"));
    ipc::Peer second(server.getPort());
    // A connect can succeed before the server has taken the connection. Without the wait "late"
    // might be sent while only the first client is known.
    waitUntil([&] { return server.getClientCount() == 2; });
    queue.write("late");
    EXPECT_EQ(first.read(8), frame(1, "late"));
    // The counter belongs to the messages and not to a client, so the second client starts at 1.
    EXPECT_EQ(second.read(8), frame(1, "late"));
}

TEST(LogSocketClient, KeepsRecordsWhileThePeerIsAway) {
    ipc::Listener listener;
    LogContentQueue queue(10);
    auto stream = std::make_unique<LogSocketClient>(
        queue, ipc::SocketClientAdapter::create(typeid(Owner), "127.0.0.1", listener.getPort(), 100),
        DltFraming(false, "ECU"));
    const ILogStream& client = *stream;
    queue.setStream(std::move(stream));
    queue.write("one");
    // The Peer is a temporary, and closes the connection once it has read its seven bytes.
    EXPECT_EQ(ipc::Peer(listener).read(7), frame(0, "one"));

    // The client must have noticed the loss, or "two" could go into the dead connection instead of
    // waiting for the next.
    waitUntil([&] { return !client.isConnected(); });
    queue.write("two");
    EXPECT_EQ(ipc::Peer(listener).read(7), frame(1, "two"));
}

TEST(IPCLogClient, SendsEachRecordAsANumberedRequest) {
    ipc::Listener listener;
    LogContentQueue queue(10);
    queue.setStream(std::make_unique<IPCLogClient>(
        queue, ipc::SocketClientAdapter::create(typeid(Owner), "127.0.0.1", listener.getPort())));
    ipc::Peer peer(listener);
    const std::string record(100, 'r');
    for (const char sequence : {'\x01', '\x02'}) {
        queue.write(record);
        // 119 bytes are 3 at the start, 16 of header and the 100 of the record; 16 is also the
        // value of the third byte. The strings end in s because they contain zero bytes, where a
        // plain literal would be cut.
        EXPECT_EQ(peer.read(119),
                  "[&\x10\x08\x01\x10\x00\x18"s + sequence + "\x20\x64\x28\x01\x32\x04\x08\x00\x20\x64"s + record);
    }
}

// A request to member 0 with sequence 9; a refusal repeats both.
std::string logMessage(const std::string& record) {
    ipc::IPCEncoder encoder(0, IPC::Packet::NATURE_REQUEST, 9);
    encoder.addBytes(record);
    std::string frame;
    encoder.encode(frame);
    return frame;
}

class IPCLogServerTest : public testing::Test {
protected:
    IPCLogServerTest() {
        auto adapter = ipc::SocketServerAdapter::create(typeid(Owner), 0, 100);
        // Read now, as the adapter is moved away two lines below.
        m_Port = adapter->getPort();
        m_Output.setStream(m_Records.makeStream());
        m_Server = std::make_unique<IPCLogServer>(m_Output, std::move(adapter));
    }

    // The order of these members counts: the server is destroyed first, then the queue it writes
    // to, and last the records that the queue's stream refers to.
    Records m_Records;
    LogContentQueue m_Output{10};
    std::uint16_t m_Port = 0;
    std::unique_ptr<IPCLogServer> m_Server;
};

TEST_F(IPCLogServerTest, WritesTheRecordsOfOtherProcesses) {
    LogContentQueue queues[] = {LogContentQueue(10), LogContentQueue(10)};
    for (LogContentQueue& queue : queues) {
        queue.write(std::string(LogContentQueue::maxRecordSize, 'x'));
        queue.setStream(std::make_unique<IPCLogClient>(
            queue, ipc::SocketClientAdapter::create(typeid(Owner), "127.0.0.1", m_Port)));
    }
    // Both clients send the same text, since it is open which of them arrives first.
    const std::string record(LogContentQueue::maxRecordSize, 'x');
    EXPECT_THAT(m_Records.waitFor(2), ElementsAre(record, record));
}

TEST_F(IPCLogServerTest, RefusesWhatItDoesNotOffer) {
    ipc::Peer peer(m_Port);
    peer.write("[&\x06\x08\x01\x10\x05\x18\x09");  // request 5
    // The refusal repeats member and sequence and differs from the request in one byte, 1 turned
    // to 2. For the event below, 5 turns to 7.
    EXPECT_EQ(peer.read(9), "[&\x06\x08\x02\x10\x05\x18\x09");
    peer.write("[&\x04\x08\x05\x10\x07");  // event 7
    EXPECT_EQ(peer.read(7), "[&\x04\x08\x07\x10\x07");
}

TEST_F(IPCLogServerTest, RefusesWhatIsNoDltRecord) {
    // 18 bytes are just enough: the loop has 17 refused, and the same connection then gets 18
    // accepted.
    const std::string shortest(18, 'r');
    ipc::Peer peer(m_Port);
    for (const std::string& request : {
             "[&\x06\x08\x01\x10\x00\x18\x09"s,                                     // no item
             "[&\x0C\x08\x01\x18\x09\x20\x12\x28\x01\x32\x02\x10\x04"s + shortest,  // an item of type 4
             logMessage(""),
             logMessage(std::string(17, 'r')),
             logMessage(std::string(LogContentQueue::maxRecordSize + 1, 'r')),
         }) {
        peer.write(request);
        EXPECT_EQ(peer.read(9), "[&\x06\x08\x02\x10\x00\x18\x09"s);
    }
    peer.write(logMessage(shortest));
    // Being the only element also proves that none of the refused requests reached the output.
    EXPECT_THAT(m_Records.waitFor(1), ElementsAre(shortest));
}

TEST_F(IPCLogServerTest, EndsOnlyTheConnectionThatSendsTooMuch) {
    ipc::Peer good(m_Port);
    ipc::Peer bad(m_Port);
    // The bytes before the first frame are skipped, and its record is written. The next frame
    // announces more than the server takes, so the connection ends and the record behind it is
    // never read.
    bad.write("garbage" + logMessage("what came before it") + "[&\xFF\xFF\x7F" + logMessage("what came after it"));
    // Waits for the server to close. That also settles the order of the two records expected
    // below.
    EXPECT_EQ(bad.readAll(), "");
    good.write(logMessage("what the other sent"));
    EXPECT_THAT(m_Records.waitFor(2), ElementsAre("what came before it", "what the other sent"));
}

}  // namespace
}  // namespace qo::base::log

/*
 * Applies the logging configuration and connects one output. The constructor sets process-wide
 * settings, creates the queue and may start the server for other processes' records, which writes
 * into the same queue. openOutput() then picks the target from the callback or from the words of
 * the key "Logger". Stream targets go through useStream() to the queue, the DLT library and the
 * case of disabled output directly to install(). Until install() has run, hasOutput() stays false.
 */
#include "Logger.h"

#include "DltDaemonLogger.h"
#include "DltLibraryLogger.h"
#include "DltStreamLogger.h"

#include <qo/base/log/Assertion.h>
#include <qo/base/log/IPCLogFraming.h>
#include <qo/base/log/Level.h>
#include <qo/base/log/LogFileStream.h>
#include <qo/base/log/LogSocketServer.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <iostream>

namespace qo::base::log {

namespace {

constexpr std::uint16_t defaultContainerSize = 10024;
constexpr std::uint16_t minimumContainerSize = 500;  // the records' own needs, and some room for their content

// Behind a socket wait all records that the queue had kept, and then some.
constexpr std::size_t socketReserve = 1000;
constexpr std::size_t incomingQueueLimit = 100;

bool isDltOn() {
    return (getOutputFlags() & flag::dlt) != 0;
}

// Takes the DLT daemon's place while DLT output is off.
class NoLogger final : public IMessageLogger {
public:
    void registerContext(const AnchorPtr&, int, bool) override {}
    bool announceContext(const RecordHead&, std::uint16_t, std::string_view) override { return true; }
    void logText(const RecordHead&, std::string_view, std::string_view) override {}
    void logProtobuf(const RecordHead&, const google::protobuf::MessageLite&) override {}
    void logBinary(const RecordHead&, std::uint32_t, std::string_view) override {}
};

}  // namespace

// m_Capacity is declared before m_Queue, which needs its value here.
Logger::Logger(const config::Section& settings)
    : m_Capacity(settings.getUInt("Buffer", 10000)),
      m_Queue(std::make_shared<LogContentQueue>(m_Capacity)) {
    setDumpCallStackOnAssertion(settings.getBool("DumpCallStackOnAssertion", false));
    setLogContainerMaxSize(std::max(settings.getUInt16("ContainerSize", defaultContainerSize), minimumContainerSize));
    // openOutput() reads the ECU id back from here.
    setIdentity({settings.getString("ECU", "ECU?"), settings.getString("Application", "?")});
    setOutputFlags(settings.getHex("Output", 0));

    // Before there is an output: it learns from the start which levels are on.
    const config::Value definitions = settings.getValue("Context");
    LogBag::apply({definitions.begin(), definitions.end()});
    setEarlyRegistration(settings.getBool("LogContextHash", true));

    // Without the key there is no server. If the adapter can't be created, m_IPCServer stays empty
    // and logging goes on without it.
    if (settings.hasKey("Logger-IPC-Server")) {
        const std::uint16_t port = settings.getUInt16("Logger-IPC-Server", 0);
        if (auto adapter = ipc::SocketServerAdapter::create(typeid(Logger), port, incomingQueueLimit)) {
            m_IPCServer = std::make_unique<IPCLogServer>(*m_Queue, std::move(adapter));
        }
    }
}

// Afterwards everything is as it was before the first start, so that the next one finds the same: records wait,
// contexts register again and get the same ids. Only the copies on the console go on, or stay off, as configured.
Logger::~Logger() {
    // The logger that feeds the queue goes before the stream that empties it.
    removeLogger();
    m_Queue->setStream(nullptr);
    setContextLogging({});
    setIdentity({"----", "----"});
    setOutputFlags(getOutputFlags() | flag::dlt);
}

void Logger::openOutput(const config::Section& settings, LogCallbackStream::Callback callback) {
    const std::string ecuId = getIdentity().ecuId;
    // Repeated blanks make no empty words. In "Client host:3490 1" the first word is the kind in
    // any case of letters, the second the address, and the third switches storage headers on;
    // without a third word only files have them.
    const config::Value words(strings::split(settings.getString("Logger"), " ", strings::EmptyPieces::skip));
    const std::string kind = strings::toLower(words.getString(0));
    if (callback) {
        useStream(std::make_unique<LogCallbackStream>(callback, DltFraming(false, ecuId)));
    } else if (words.isEmpty()) {
        // m_HasOutput stays false, so a later call can still open an output.
        return;
    } else if (kind == "file") {
        useStream(std::make_unique<LogFileStream>(words.getString(1), DltFraming(words.getBool(2, true), ecuId)));
    } else if (kind == "server") {
        useServer(words.getUInt16(1, 0), DltFraming(words.getBool(2, false), ecuId));
    } else if (kind == "client") {
        useClient(words.getString(1), DltFraming(words.getBool(2, false), ecuId));
    } else if (kind == "ipc-client") {
        useClient(words.getString(1), IPCLogFraming());
    } else if (kind == "daemon") {
        useDaemon(words.getString(1));
    } else {
        // An unknown word is reported and then treated like "genivi".
        if (kind != "genivi") {
            std::cerr << "given logger target not legal, use implicit the genivi dlt library as fallback" << std::endl;
        }
        useLibrary(settings);
    }
}

void Logger::useServer(std::uint16_t port, DltFraming framing) {
    // With the default buffer of 10000 records, the adapter's limit is 11000.
    if (auto adapter = ipc::SocketServerAdapter::create(typeid(Logger), port, m_Capacity + socketReserve)) {
        useStream(std::make_unique<LogSocketServer>(*m_Queue, std::move(adapter), std::move(framing)));
    }
}

void Logger::useClient(const std::string& address, LogSocketClient::Framing framing) {
    // The last colon divides host and port, so "::1:3490" gives "::1" and "3490". Without a colon,
    // rfind() returns npos, which min() turns into the size: the whole address is the host and the
    // port text is empty.
    const std::size_t colon = std::min(address.rfind(':'), address.size());
    // Without a colon, colon + 1 lies past the end, where substr() would throw.
    const config::Value port({address.substr(std::min(colon + 1, address.size()))});
    if (auto adapter = ipc::SocketClientAdapter::create(typeid(Logger), address.substr(0, colon), port.getUInt16(0, 0),
                                                        m_Capacity + socketReserve)) {
        useStream(std::make_unique<LogSocketClient>(*m_Queue, std::move(adapter), std::move(framing)));
    }
}

void Logger::useDaemon(const std::string& path) {
    if (isDltOn()) {
        // The container size becomes the record size by which DltLogger cuts content for the
        // daemon.
        useStream(std::make_unique<DltDaemonLogger>(path), getLogContainerMaxSize());
    } else {
        // This still counts as an output, so a second start is ignored.
        install(std::make_shared<NoLogger>());
    }
}

void Logger::useLibrary(const config::Section& settings) {
    if (isDltOn()) {
        // This logger is given no queue, unlike the one that useStream() installs.
        install(std::make_shared<DltLibraryLogger>(getIdentity().applicationId,
                                                   settings.getString("AppDescription", "-?-"),
                                                   settings.getBool("EnableExternalDltConfiguration", false)));
    } else {
        install(std::make_shared<NoLogger>());
    }
}

void Logger::useStream(std::unique_ptr<ILogStream> stream, std::size_t recordSize) {
    // The queue gets its stream before the logger that fills it is installed.
    m_Queue->setStream(std::move(stream));
    install(std::make_shared<DltStreamLogger>(m_Queue, recordSize));
}

void Logger::install(std::shared_ptr<IMessageLogger> logger) {
    installLogger(std::move(logger));
    m_HasOutput = true;
}

}  // namespace qo::base::log

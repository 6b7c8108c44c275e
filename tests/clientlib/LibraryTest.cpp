/*
 * Drives the library's one object as an application does, with a BusinessLogic object in the same
 * process as its peer. The fixture writes a deploy script and a settings file, so a test changes
 * these files and then calls start. Calls go from a Lifecycle object through the library to the
 * peer, and from the peer through the library to a TrafficService; a Visitor keeps callbacks as
 * words, and the recording log keeps lines. The library's object outlives each test, so a test
 * must take back its pointers before its own objects end. The tests of a program's end run in a
 * child process.
 */
#include "Awaited.h"
#include "Events.h"
#include "RecordingRegistry.h"

#include <qo/sdk/com/corvane/navigation/Lifecycle.h>
#include <qo/sdk/com/corvane/navigation/VicsOnHorizon.h>
#include <qo/sdk/createDuvodarUD.h>

#include <BusinessLogic.h>
#include <boost/make_shared.hpp>
#include <cxxabi.h>
#include <gmock/gmock.h>
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <thread>
#include <type_traits>

/// The sanitizers have an allocator of their own.
extern "C" __attribute__((weak)) std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

using qo::sdk::com::corvane::navigation::VicsOnHorizon;
using Navigation = qo::sdk::com::corvane::navigation::Lifecycle;
using Version = qo::sdk::com::corvane::navigation::CommonTypes::Version;
using Strings = std::vector<std::string>;

// An application must not delete what the library hands out: a Lifecycle object ends with release,
// and the library's own object stays. If one of these destructors became accessible, this would no
// longer compile.
static_assert(!std::is_destructible_v<qo::sdk::QoApplication>);
static_assert(!std::is_destructible_v<qo::sdk::DuvodarUD>);
static_assert(!std::is_destructible_v<qo::sdk::DuvodarUDClient>);
static_assert(!std::is_destructible_v<qo::sdk::DuvodarUDImpl>);
static_assert(!std::is_destructible_v<Navigation>);

const std::string Service = "com.corvane.navigation.VicsOnHorizon";
// Only a failing test waits this long.
constexpr std::chrono::seconds patience(30);

// The weak function is null unless a sanitizer is linked in. Without one, the count comes from
// glibc's malloc, which sees nothing of a sanitizer's allocator.
std::size_t allocatedBytes() {
    return __sanitizer_get_current_allocated_bytes ? __sanitizer_get_current_allocated_bytes() : mallinfo2().uordblks;
}

// Keeps the order and the duplicates, so the result can be compared with a list of expected lines.
Strings linesWith(const std::string& text, const Strings& lines) {
    Strings found;
    std::copy_if(lines.begin(), lines.end(), std::back_inserter(found),
                 [&](const std::string& line) { return line.find(text) != std::string::npos; });
    return found;
}

// Turns each callback into a word, so that a test can wait for one or compare all that came. The
// callbacks may come on the library's threads or on the one that adds the listener.
class Visitor final : public Navigation::IListener {
public:
    std::function<void()> onFirstAvailable;
    Events events;

    void onAvailable(Navigation*) override {
        // The action is taken out before it runs, so it runs once even if the interface becomes
        // available again. It runs before the event is added: whoever has waited for "available"
        // knows that the action is done and can read its results.
        if (const auto action = std::exchange(onFirstAvailable, nullptr)) {
            action();
        }
        events.add("available");
    }
    void onUnavailable(Navigation*) override { events.add("unavailable"); }
    void onGetVersionAnswered(void*, const Version& version) override { events.add(version.VersionString); }
    void onStopReleased(void*) override { events.add("stop released"); }
    void onDBVersionChanged(const std::string& version) override { events.add("map " + version); }
    void onDBVersionClosed() override { events.add("map closed"); }
};

// An implementation of the application's side that replies within each call, through the listener
// that the library gave it. It can therefore be called only between addListener and
// removeListener, while m_Library is set.
class TrafficService final : public VicsOnHorizon {
public:
    std::function<void()> inside = [] {};  // runs in ClientRegister, addListener and removeListener

    void ClientRegister(void* context) override {
        inside();
        m_Library->onClientRegisterAnswered(context, 42);
    }
    void ClientUnregister(std::uint32_t, void* context) override { m_Library->onClientUnregisterAnswered(context); }
    void SetUpdateScope(std::uint32_t, std::vector<std::uint64_t>, std::vector<std::uint64_t>, void* context) override {
        m_Library->onSetUpdateScopeAnswered(context);
    }
    void GetLinkTraffic(std::vector<std::uint64_t>, void* context) override {
        m_Library->onGetLinkTrafficAnswered(context, {});
    }
    void GetTrafficInformation(std::uint32_t, void* context) override {
        m_Library->onGetTrafficInformationRefused(context);
    }
    void subscribeTrafficUpdate() override {}
    void unsubscribeTrafficUpdate() override {}
    void subscribeErrorInformation() override {}
    void unsubscribeErrorInformation() override {}

    // Declares itself available before it returns, so the library must cope with onAvailable
    // inside its own call. The hook runs first, when m_Library isn't set yet.
    bool addListener(IListener* listener) override {
        qo_sdk_createDuvodarUD()->addArguments({});  // for the next start; must not wait for the one that calls here
        inside();
        m_Library = listener;
        listener->onAvailable(this);
        return true;
    }
    // The hook runs while the service is still attached. After this the service has no way left to
    // reach the library.
    bool removeListener(IListener*) override {
        inside();
        m_Library = nullptr;
        return true;
    }
    // Takes no lock, so the tests ask after the setter, start or stop has returned.
    bool isAttached() const { return m_Library != nullptr; }

private:
    IListener* m_Library = nullptr;
};

// Gives each test a listening peer, its own log and a fresh pair of files around the shared
// library object. No start is made here, because many tests change the files first.
class LibraryTest : public testing::Test {
protected:
    LibraryTest() {
        // The library keeps its arguments, so the file's name is given once, and its content changes.
        [[maybe_unused]] static const int once = m_Library.addConfigFile(fileName("settings.cfg"));
        restoreLog();
        // Must come before configure, which writes the peer's port into the settings. It is an
        // EXPECT because a constructor can't contain GoogleTest's ASSERT macros.
        EXPECT_TRUE(m_Peer.listen());
        // Each of the two interfaces needs a pair of managers: a JsonWs one towards the business
        // logic and an FCallCpp one towards the application. Tests that write their own script
        // leave some of them out to see what happens.
        writeScript(R"("JsonWsCommunication", "JsonWsFacadeBLLifecycle", "JsonWsProviderBLVicsOnHorizon",
                       "FCallCppProviderSDKLifecycle", "FCallCppFacadeSDKVicsOnHorizon")");
        configure({});
    }
    // Runs before the members end, so the library has let go of the peer while that still exists.
    // The files go last, when nothing is deployed any more.
    ~LibraryTest() override {
        m_Library.stop();
        removeFiles();
    }

    // The process id keeps test processes that run at the same time apart. The child of a death
    // test runs the constructor again and thus has files of its own.
    static std::string fileName(const std::string& name) {
        return testing::TempDir() + "clientlib_test_" + std::to_string(getpid()) + "_" + name;
    }
    /// Call it before an exit, which skips the destructor.
    static void removeFiles() {
        unlink(fileName("deploy.json").c_str());
        unlink(fileName("settings.cfg").c_str());
    }
    static void writeScript(const std::string& managers) {
        std::ofstream(fileName("deploy.json")) << R"({"Instances": [{"Names": [)" << managers << "]}]}";
    }
    /// Has the business logic call the application, and returns the id that it answers.
    int registerClient(sample::Connection library) {
        return awaited(m_Peer.call(library, Service + ".ClientRegister"), "the answer to ClientRegister")
            .value["clientId"]
            .asInt();
    }
    /// What the next start reads: the test's own settings after those that it needs.
    void configure(const Strings& settings) const {
        // Opening the file empties it, so no setting of an earlier call remains. For a plain key
        // the later line wins: {"bl_client.deploy = nowhere.json"} replaces the path written here.
        // A line with += adds to its list instead.
        std::ofstream file(fileName("settings.cfg"));
        file << "bl_client.deploy = " << fileName("deploy.json") << "\ninterface.json_port = 0\n"
             << "interface.json_remotes += ws://127.0.0.1:" << m_Peer.port() << '\n';
        for (const auto& setting : settings) {
            file << setting << '\n';
        }
    }
    /// Each stop brings back the library's own log.
    void restoreLog() { m_Library.setContextLogging(m_Log); }

    /// A new Lifecycle that has seen the business logic.
    Navigation* visit(Visitor& visitor) {
        // The caller owns the object and releases it before the visitor ends. Waiting for
        // "available" means that the connection stands and the business logic offers Lifecycle, so
        // calls can be answered from here on.
        auto* const navigation = m_Library.getLifecycle();
        navigation->addListener(&visitor);
        visitor.events.waitFor("available");
        return navigation;
    }

    const boost::shared_ptr<RecordingRegistry> m_Log = boost::make_shared<RecordingRegistry>();
    sample::BusinessLogic m_Peer;
    // One object for the whole process; both create functions give its address.
    qo::sdk::DuvodarUDImpl& m_Library = *qo_sdk_createDuvodarUDClient();
};

TEST_F(LibraryTest, HasOneObjectWhoseGettersGiveWhatIsDeployed) {
    EXPECT_EQ(&m_Library, qo_sdk_createDuvodarUD());
    EXPECT_EQ("add/release/Talmora_BL_200623.a_dev_for_target", m_Library.getVersion());
    // initialize alone deploys nothing, so the getter still gives null.
    EXPECT_EQ(0, m_Library.initialize());
    EXPECT_EQ(nullptr, m_Library.getLifecycle());
    ASSERT_EQ(0, m_Library.start());
    EXPECT_EQ(nullptr, m_Library.getCluster()) << "not in the script";
    EXPECT_TRUE(m_Library.setLocationImplementation(nullptr));

    // Each call of the getter makes an object of its own, with its own listener. release follows
    // GetVersion at once here, so an answer may still be on its way to a released object.
    Visitor visitors[2];
    Navigation* const navigations[] = {visit(visitors[0]), visit(visitors[1])};
    EXPECT_NE(navigations[0], navigations[1]);
    for (auto* const navigation : navigations) {
        navigation->GetVersion(nullptr);
        navigation->release();
    }
    EXPECT_EQ(0, m_Library.stop());
    EXPECT_EQ(nullptr, m_Library.getLifecycle());
    // Nothing is deployed any more, and a further stop counts as a success.
    EXPECT_EQ(0, m_Library.stop());
}

TEST_F(LibraryTest, AnObjectOutlivesItsDeploymentAndTheNextOneWorks) {
    m_Peer.onRequest(sample::Lifecycle + ".Stop", [](const sample::Message&) {});  // never answered
    ASSERT_EQ(0, m_Library.start());
    Visitor visitor;
    auto* const old = visit(visitor);
    old->subscribeDBVersion();
    // The peer must have both messages before the stop; only then is it certain that a
    // subscription and a call are open when the deployment ends.
    ASSERT_TRUE(m_Peer.waitForMessage("register", sample::Lifecycle + ".DBVersion"));
    old->Stop(nullptr);
    ASSERT_TRUE(m_Peer.waitForMessage("request", sample::Lifecycle + ".Stop"));
    m_Library.stop();
    // There is no wait here: once stop has returned, the final callbacks must have been made. They
    // are sorted because their order among themselves doesn't matter.
    auto ends = visitor.events.take();
    std::sort(ends.begin(), ends.end());
    EXPECT_EQ((Strings{"map closed", "stop released", "unavailable"}), ends);

    ASSERT_EQ(0, m_Library.start());
    Visitor next;
    auto* const navigation = visit(next);
    navigation->GetVersion(nullptr);
    next.events.waitFor("3.2.1");
    // The old object belongs to the ended deployment and doesn't move to the new one. Calls,
    // subscriptions and even a new listener are accepted without a crash, but no callback follows,
    // as the empty lists at the end show.
    old->GetVersion(nullptr);
    old->subscribeDBVersion();
    Visitor late;
    EXPECT_TRUE(old->addListener(&late));
    old->release();
    m_Library.stop();
    navigation->release();
    EXPECT_EQ(Strings{}, visitor.events.take());
    EXPECT_EQ(Strings{}, late.events.take());
}

TEST_F(LibraryTest, AStartReplacesWhatRunsUnlessItsScriptIsMissing) {
    ASSERT_EQ(0, m_Library.start());
    Visitor visitor;
    auto* const navigation = visit(visitor);

    configure({"bl_client.deploy = nowhere.json"});
    // start looks at the script before it ends what runs. So the failure leaves the old deployment
    // in place, and the object from before still gets its answer below.
    EXPECT_EQ(14, m_Library.start());
    EXPECT_EQ("ERROR deploy script 'nowhere.json' not loaded", m_Log->waitFor("nowhere.json"));
    configure({"bl_client.deploy = /"});
    EXPECT_EQ(14, m_Library.start()) << "a directory";
    navigation->GetVersion(nullptr);
    visitor.events.waitFor("3.2.1");

    configure({});
    // Fetched before the next start, so that it names the connection of the first deployment and
    // not the one that follows.
    const auto first = m_Peer.waitForConnection();
    ASSERT_EQ(0, m_Library.start());
    // The replaced deployment has told its listeners by the time start returns, so this needs no
    // wait.
    EXPECT_EQ(Strings{"unavailable"}, visitor.events.take());
    EXPECT_TRUE(m_Peer.waitForClose(first));
    Visitor next;
    visit(next)->release();
    navigation->release();
}

TEST_F(LibraryTest, ListsOfSettingsDoNotGrowWithEachStart) {
    // The += adds to a list, and each start reads the file again. If the library kept the entries
    // of earlier starts, the second round would log the complaint twice and the third three times.
    configure({"interface.json_remotes += nonsense"});
    for (int start = 0; start < 3; ++start) {
        ASSERT_EQ(0, m_Library.start());
        const auto lines = m_Log->take();
        EXPECT_EQ(1, std::count(lines.begin(), lines.end(), "ERROR ignoring invalid websocket URL: nonsense"));
    }
}

TEST_F(LibraryTest, ACallbackCannotStartOrStop) {
    ASSERT_EQ(0, m_Library.start());
    // The two results differ: a refused start reports 14, while a refused stop returns 0 like one
    // that had nothing to do. Only the log tells that it was ignored.
    const auto tryBoth = [&] {
        EXPECT_EQ(14, m_Library.start());
        EXPECT_EQ(0, m_Library.stop());
    };
    // Nothing but time tells the rounds apart. At first the interface may still be unknown, so the
    // callback comes later on a library thread; in the second round it is known, and addListener
    // itself calls back on the application's thread.
    for (const char* thread : {"the library's", "the application's"}) {
        SCOPED_TRACE(thread);
        // Drops the lines of the start and of the round before, since the list is compared as a
        // whole.
        m_Log->take();
        Visitor visitor;
        visitor.onFirstAvailable = tryBoth;
        auto* const navigation = visit(visitor);
        EXPECT_EQ((Strings{"ERROR start was called from a callback and ignored, because it would deadlock",
                           "ERROR stop was called from a callback and ignored, because it would deadlock"}),
                  m_Log->take());
        // An answer proves that neither refused call has harmed the deployment.
        navigation->GetVersion(nullptr);
        visitor.events.waitFor("3.2.1");
        navigation->release();
    }
}

TEST_F(LibraryTest, TheBusinessLogicCallsWhatTheApplicationImplements) {
    TrafficService service;
    // Set once, before the first start: the library keeps the pointer over a stop and attaches the
    // service again with the next start.
    m_Library.setVicsOnHorizonImplementation(&service);
    for (int deployments = 0; deployments < 2; ++deployments) {
        ASSERT_EQ(0, m_Library.start());
        const auto library = m_Peer.waitForInterface(Service);
        ASSERT_NE(0U, library);
        EXPECT_EQ(42, registerClient(library));
        m_Library.stop();
        EXPECT_FALSE(service.isAttached());
        EXPECT_TRUE(m_Peer.waitForClose(library));
    }
    // The service ends with this function, but the library's object lives on. Without this, the
    // next start would attach a service that no longer exists.
    m_Library.setVicsOnHorizonImplementation(nullptr);
    ASSERT_EQ(0, m_Library.start());
    EXPECT_FALSE(service.isAttached());
}

TEST_F(LibraryTest, AnImplementationIsNotReplacedFromInsideNorByASecondOne) {
    ASSERT_EQ(0, m_Library.start());
    TrafficService service;
    std::atomic<int> refusals{0};
    // Counts each setter call that returns false. The hook also runs in ClientRegister, which the
    // library calls on a thread of its own, so the counter is atomic.
    service.inside = [&] { refusals += m_Library.setVicsOnHorizonImplementation(nullptr) ? 0 : 1; };
    m_Library.setVicsOnHorizonImplementation(&service);
    EXPECT_THAT(m_Log->waitFor("from inside its own function"), testing::StartsWith("ERROR"));

    TrafficService second;
    // Unlike the call from inside, this one returns true although the second service isn't taken.
    // The first stays attached, and the error is only in the log.
    EXPECT_TRUE(m_Library.setVicsOnHorizonImplementation(&second));
    EXPECT_THAT(m_Log->waitFor(Service + " has an implementation already"), testing::StartsWith("ERROR"));
    EXPECT_FALSE(second.isAttached());

    const auto library = m_Peer.waitForInterface(Service);
    EXPECT_EQ(42, registerClient(library));
    m_Library.setVicsOnHorizonImplementation(nullptr);
    EXPECT_FALSE(service.isAttached());
    // One refusal each from addListener, when the service was set, from ClientRegister, when the
    // peer called, and from removeListener, when null was set.
    EXPECT_EQ(3, refusals);
}

TEST_F(LibraryTest, GettersAndSettersAreSafeWhileAnotherThreadStartsAndStops) {
    constexpr int rounds = 20;
    constexpr int turns = 100;
    for (int round = 0; round < rounds; ++round) {
        // The getter gives null whenever nothing is deployed at that moment. The visitor ends
        // right after release, so from then on no callback may reach it, even if the main thread
        // is stopping the library.
        std::thread getter([&] {
            for (int turn = 0; turn < turns; ++turn) {
                if (auto* const navigation = m_Library.getLifecycle()) {
                    Visitor visitor;
                    navigation->addListener(&visitor);
                    navigation->subscribeDBVersion();
                    navigation->GetVersion(nullptr);
                    navigation->release();
                }
            }
        });
        std::thread setter([&] {
            for (int turn = 0; turn < turns; ++turn) {
                // The service is deleted at the end of each turn. Setting null must therefore have
                // detached it by the time it returns, whatever start and stop do meanwhile.
                const auto service = std::make_unique<TrafficService>();
                m_Library.setVicsOnHorizonImplementation(service.get());
                m_Library.setVicsOnHorizonImplementation(nullptr);
                EXPECT_FALSE(service->isAttached());
            }
        });
        // Runs against both threads at once, and their 100 turns may go on after the stop. The
        // rounds repeat this so that the calls meet at different moments.
        EXPECT_EQ(0, m_Library.start());
        m_Library.stop();
        getter.join();
        setter.join();
    }
}

TEST_F(LibraryTest, SaysInALineWhatIsSetUpWrongly) {
    // Occupies a port, so that the library can't listen on it.
    sample::BusinessLogic other;
    ASSERT_TRUE(other.listen());
    const auto taken = std::to_string(other.port());
    // A result of 14 means that nothing was deployed; with 0 the library runs in spite of the
    // message. An empty value, as in the first row, takes back the script that configure has
    // named.
    const struct {
        const char* managers;
        Strings settings;
        int result;
        std::string message;
    } table[] = {
        {"",
         {"bl_client.deploy ="},
         14,
         "ERROR no deploy script is set: add --bl_client.deploy=FILE, or the key to a configuration file"},
        {R"("JsonWsCommunication", "JsonWsFacadeBLAtlas")",
         {},
         14,
         "WARN " + fileName("deploy.json") + ":1: this program has no manager type 'JsonWsFacadeBLAtlas'"},
        {R"("JsonWsCommunication")",
         {"interface.json_port = " + taken},
         0,
         "ERROR can't listen on port " + taken +
             ", another program may have it: set interface.json_port to a free one"},
        {R"("JsonWsCommunication", "JsonWsFacadeBLLifecycle")",
         {"interface.json_facade_BLLifecycle_target = Elsewhere"},
         0,
         "WARN com.corvane.navigation.Lifecycle is offered by component 'DuvodarUD', not by 'Elsewhere': "
         "check interface.json_facade_BLLifecycle_target (connectionId=1)"},
    };
    for (const auto& row : table) {
        restoreLog();
        writeScript(row.managers);
        configure(row.settings);
        EXPECT_EQ(row.result, m_Library.start());
        // waitFor looks for a part of a line and returns the whole line, so the comparison also
        // fails if text was added. It has to wait because the last message depends on what the
        // peer says after the start.
        EXPECT_EQ(row.message, m_Log->waitFor(row.message));
        m_Library.stop();
    }
}

TEST_F(LibraryTest, OnlyAJsonFacadeWithoutItsTaskFailsTheWiring) {
    // The lack only labels a failure, while the lines are all those about wiring that a start may
    // log. An empty list means that not even a warning is allowed.
    const struct {
        const char* lack;
        const char* managers;
        int result;
        Strings lines;
    } table[] = {
        {"no task", R"("JsonWsFacadeBLLifecycle")", 14, {"ERROR assign incomplete: instance:JsonWsFacadeBLLifecycle"}},
        {"no task", R"("JsonWsProviderBLVicsOnHorizon")", 0, {}},
        {"no proxy", R"("JsonWsCommunication", "JsonWsProviderBLVicsOnHorizon")", 0, {"WARN assign failed"}},
        {"no proxy", R"("FCallCppProviderBLVicsOnHorizon")", 0, {"WARN assign failed"}},
        {"no proxy", R"("FCallCppProviderSDKLifecycle")", 0, {"WARN assign failed"}},
    };
    for (const auto& row : table) {
        SCOPED_TRACE(std::string(row.lack) + " for " + row.managers);
        // The stop takes the test's log away, so it must come before restoreLog. Otherwise the
        // lines of this start would be missed.
        m_Library.stop();
        restoreLog();
        writeScript(row.managers);
        EXPECT_EQ(row.result, m_Library.start());
        EXPECT_EQ(row.lines, linesWith("assign ", m_Log->take()));
    }

    // The last one still serves its getter, with objects that are never available.
    auto* const navigation = m_Library.getLifecycle();
    ASSERT_NE(nullptr, navigation);
    Visitor visitor;
    navigation->addListener(&visitor);
    navigation->GetVersion(nullptr);
    m_Library.stop();
    navigation->release();
    // The interface was never available to this object, so the stop has no end to report either.
    EXPECT_EQ(Strings{}, visitor.events.take());
}

TEST_F(LibraryTest, DeploysAllManagersAtOnceAndUsesTheFirstOfTwoFacades) {
    // Beginnings of manager names; the last part of the interface's name completes them, as in
    // "JsonWsFacadeBL" and "Lifecycle". Those for called interfaces come in two orders, because
    // the first of two facades is the one that gets used.
    const Strings ofServed{"FCallCppFacadeSDK", "FCallCppProviderBL", "JsonWsProviderBL"};
    const Strings jsonFirst{"JsonWsFacadeBL", "FCallCppFacadeBL", "FCallCppProviderSDK"};
    const Strings jsonSecond{"FCallCppFacadeBL", "JsonWsFacadeBL", "FCallCppProviderSDK"};
    TrafficService service;
    m_Library.setVicsOnHorizonImplementation(&service);
    for (const Strings& ofCalled : {jsonFirst, jsonSecond}) {
        SCOPED_TRACE(ofCalled.front() + " first");
        std::string managers = R"("JsonWsCommunication", "SystemInformationServer", "LogFactories")";
        std::size_t facades = 0;
        for (const sample::Interface& interface : sample::protocol()) {
            for (const std::string& kind : interface.isServedByApplication ? ofServed : ofCalled) {
                managers += ", \"" + kind + sample::memberOf(interface.name) + '"';
            }
            // Each interface that the application calls has two facades here, and two lines are
            // expected for it: ten such interfaces would give 20.
            facades += interface.isServedByApplication ? 0 : 2;
        }
        restoreLog();
        writeScript(managers);
        m_Log->take();
        EXPECT_EQ(0, m_Library.start());
        const Strings lines = m_Log->take();
        // Filtering must leave the list as it is, so each line is about an ambiguous choice.
        EXPECT_EQ(lines, linesWith("' ambiguous '", lines)) << "nothing is missing";
        EXPECT_EQ(facades, lines.size());

        // When the application has answered, the library has also read which interfaces the business logic offers.
        EXPECT_TRUE(m_Peer.waitForMessage("request", "qo.iface.adaptor.jsonws.Interface.GetAvailableInterfaces"));
        const auto library = m_Peer.waitForInterface(Service);
        EXPECT_EQ(42, registerClient(library));
        Visitor visitor;
        // The interfaces are known by now, so addListener can report "available" at once and the
        // test doesn't wait for it. With the FCallCpp facade first, the object is wired to a side
        // that nobody implements, and no event comes.
        auto* const navigation = m_Library.getLifecycle();
        navigation->addListener(&visitor);
        m_Library.stop();
        navigation->release();
        EXPECT_EQ(ofCalled == jsonFirst ? (Strings{"available", "unavailable"}) : Strings{}, visitor.events.take());
        EXPECT_TRUE(m_Peer.waitForClose(library));
    }
    m_Library.setVicsOnHorizonImplementation(nullptr);
}

TEST_F(LibraryTest, AFailedStartExplainsItselfOnStandardErrorIfTheLogGoesNowhere) {
    const auto failToStart = [this] {
        testing::internal::CaptureStderr();
        EXPECT_EQ(14, m_Library.start());
        return testing::internal::GetCapturedStderr();
    };
    // An empty pointer gives the library a log that goes nowhere, which is the case in which a
    // failed start writes to standard error.
    m_Library.setContextLogging({});
    ASSERT_EQ(0, m_Library.start());
    Visitor visitor;
    std::string fromCallback;
    // The text is written on the thread of the callback. visit returns only after the event that
    // follows the action, so the test can read it then.
    visitor.onFirstAvailable = [&] { fromCallback = failToStart(); };
    visit(visitor)->release();
    EXPECT_THAT(fromCallback, testing::StartsWith("vu_da_zuruze: ERROR: start was called from a callback"));

    configure({"bl_client.deploy = missing.json"});
    // The second round shows that the explanation is repeated and not given just once per process.
    // The script's name is relative, so the text adds the directory in which it was sought.
    for (int start = 0; start < 2; ++start) {
        EXPECT_EQ(
            "vu_da_zuruze: ERROR: deploy script 'missing.json' not loaded\n"
            "vu_da_zuruze: ERROR: there is no such file in the working directory " +
                std::filesystem::current_path().string() + '\n',
            failToStart());
    }

    configure({});
    writeScript(R"("JsonWsFacadeBLAtlas")");
    EXPECT_THAT(failToStart(), testing::HasSubstr("this program has no manager type 'JsonWsFacadeBLAtlas'"));
    // The script still names the unknown manager, so the start fails as before. But now a logger
    // is set, and standard error must stay empty.
    configure({"DLT.Logger = file /dev/null"});
    EXPECT_EQ("", failToStart());
}

TEST_F(LibraryTest, NamesTheRightComponentAlsoWhenItsInterfaceComesLater) {
    configure({"interface.json_facade_BLLifecycle_target = Elsewhere"});
    // Hidden before the start, so the library can't learn of the interface from the first list.
    // Only after it has registered for updates does the interface appear, so the warning must come
    // from the update.
    m_Peer.setAvailable(sample::Lifecycle, false);
    ASSERT_EQ(0, m_Library.start());
    ASSERT_TRUE(m_Peer.waitForMessage("register", "qo.iface.adaptor.jsonws.Interface.UpdateInterface"));
    m_Peer.setAvailable(sample::Lifecycle, true);
    EXPECT_NE("", m_Log->waitFor("is offered by component 'DuvodarUD', not by 'Elsewhere'"));
}

/// Counts answers, and keeps nothing.
class Counter final : public Navigation::IListener {
public:
    // Takes off what it has waited for, so answers beyond that count towards the next wait.
    void waitFor(int answers) {
        std::unique_lock lock(m_Mutex);
        EXPECT_TRUE(m_Changed.wait_for(lock, patience, [&] { return m_Answers >= answers; }))
            << "waited in vain for " << answers << " answers";
        m_Answers -= answers;
    }

private:
    void onGetVersionAnswered(void*, const Version&) override {
        const std::lock_guard lock(m_Mutex);
        ++m_Answers;
        // Notifies while it holds the lock. The counter lives on the test's stack, and so the
        // waiter can't return and destroy it before notify_one is done.
        m_Changed.notify_one();
    }

    std::mutex m_Mutex;  // guards the count
    std::condition_variable m_Changed;
    int m_Answers = 0;
};

TEST_F(LibraryTest, TenThousandCallsLeaveNothingBehind) {
    ASSERT_EQ(0, m_Library.start());
    Visitor visitor;
    auto* const navigation = visit(visitor);
    // A Visitor stores each answer as an event, which would itself look like a leak. The Counter
    // takes its place.
    navigation->removeListener(&visitor);
    // One run makes 200 rounds of 50 calls, so 10000. Each round also adds and removes a listener
    // and a subscription and creates and releases an object, so leftovers of these would add up as
    // well.
    const auto callOften = [&] {
        for (int round = 0; round < 200; ++round) {
            auto* const shortLived = m_Library.getLifecycle();
            Counter counter;
            navigation->addListener(&counter);
            navigation->subscribeDBVersion();
            for (int call = 0; call < 50; ++call) {
                navigation->GetVersion(nullptr);
            }
            // With no answer outstanding, the counter can be removed and destroyed, and nothing in
            // flight blurs the measurement.
            counter.waitFor(50);
            navigation->unsubscribeDBVersion();
            navigation->removeListener(&counter);
            shortLived->release();
        }
        return allocatedBytes();
    };
    callOften();  // until the business logic's memory of the last messages is full
    const auto before = callOften();
    // The limit of 100000 allows 10 bytes for each of the 10000 calls. One block of 16 bytes a
    // call adds 160000 and fails, while something left behind once a round shows only from 500
    // bytes on.
    const auto after = callOften();
    // A single byte a call would cost 16 with the allocator's own.
    EXPECT_LT(after, before + 100000);
    navigation->release();
}

using LibraryDeathTest = LibraryTest;

TEST_F(LibraryDeathTest, AProgramMayEndWithoutStopping) {
    // Runs in the child process and never stops the library, so its threads are still at work when
    // exit begins.
    const auto useAndExit = [&] {
        m_Library.start();
        removeFiles();
        static auto& visitor = *new Visitor;  // the last callbacks come while the program's static objects end
        auto* const navigation = visit(visitor);
        // So many calls that answers are likely still coming in while the process ends.
        for (int call = 0; call < 1000; ++call) {
            navigation->GetVersion(nullptr);
        }
        m_Peer.stop();  // its own static objects end, too
        std::exit(0);
    };
    // In this style the child runs the test program anew instead of going on from a fork, which
    // would copy only the calling thread.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(useAndExit(), testing::ExitedWithCode(0), "");
}

// Does nothing unless a test sets it, so other runs end as usual.
void (*atTheVeryEnd)() = [] {};

// Registered before any library is initialised, so it runs after their static destructors. The static objects of a
// program that uses dlopen end as late.
[[gnu::section(".preinit_array"), gnu::used]] void (*const registerAtTheVeryEnd)() = [] {
    // The pointer is read when the handler runs, not when it is registered, so a test can still
    // set it long after.
    abi::__cxa_atexit([](void*) { atTheVeryEnd(); }, nullptr, nullptr);
};

TEST_F(LibraryDeathTest, AProgramMayStopAfterTheLibrarysStaticObjectsHaveEnded) {
    const auto startAndExit = [&] {
        // The facade towards the application alone is enough to attach a service, and needs no
        // connection to the peer.
        writeScript(R"("FCallCppFacadeSDKVicsOnHorizon")");
        static auto& service = *new TrafficService;
        m_Library.setVicsOnHorizonImplementation(&service);
        m_Library.start();
        removeFiles();
        m_Peer.stop();
        // Must capture nothing to fit a plain function pointer. It can use the static service, but
        // not the fixture, so it asks for the library's object again.
        atTheVeryEnd = [] {
            // Read before the stop. Otherwise a start that attached nothing would pass as a
            // successful detachment.
            const bool wasAttached = service.isAttached();
            qo_sdk_createDuvodarUD()->stop();
            qo_sdk_createDuvodarUD()->setVicsOnHorizonImplementation(nullptr);
            // Ends the process at once with the result, since exit is already under way with the
            // status 2.
            _exit(wasAttached && !service.isAttached() ? 0 : 1);
        };
        // This status remains if the handler above never runs, so the test fails then. A 1 means
        // that it ran and found a wrong state.
        std::exit(2);
    };
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(startAndExit(), testing::ExitedWithCode(0), "");
}

}  // namespace

#include "Say.h"
#include "TrafficService.h"

#include <qo/sdk/com/corvane/navigation/Lifecycle.h>
#include <qo/sdk/createDuvodarUD.h>

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace sample {
namespace {

using qo::sdk::com::corvane::navigation::Lifecycle;
using StateOfOperation = Lifecycle::StateOfOperationEnum;
namespace CommonTypes = qo::sdk::com::corvane::navigation::CommonTypes;
namespace InfoTypes = qo::sdk::com::corvane::navigation::InfoTypes;

/// Follows the navigation until it has been there, gone, and there again.
///
/// The callbacks come one at a time, on a thread of the library.
class Visitor final : public Lifecycle::IListener {
public:
    bool waitForTheEnd() {
        std::unique_lock lock(m_Mutex);
        return m_Ended.wait_for(lock, std::chrono::seconds(60), [this] { return m_IsOver; });
    }

private:
    void onAvailable(Lifecycle* navigation) override {
        say(m_Visits++ == 0 ? "sees the navigation: it asks for the version and sets the language"
                            : "sees the navigation again, and asks for the version once more");
        // Subscriptions have ended with the last connection, so each visit renews them.
        navigation->subscribeStateOfOperation();
        navigation->GetVersion(nullptr);
        if (m_Visits == 1) {
            navigation->SetLanguage("de_DE", InfoTypes::LanguageCode::GERMAN, "de_DE", InfoTypes::LanguageCode::GERMAN,
                                    "de_DE", InfoTypes::LanguageCode::GERMAN, "de_DE", InfoTypes::LanguageCode::GERMAN,
                                    nullptr);
        }
    }
    void onUnavailable(Lifecycle* /*navigation*/) override { say("has lost the navigation, and waits for it"); }

    void onGetVersionAnswered(void* /*context*/, const CommonTypes::Version& version) override {
        say("knows the version now: " + version.VersionString);
        if (m_Visits == 2) {
            const std::lock_guard lock(m_Mutex);
            m_IsOver = true;
            m_Ended.notify_one();
        }
    }
    void onSetLanguageAnswered(void* /*context*/) override { say("has set the language"); }
    void onSetLanguageRefused(void* /*context*/) override { say("was refused the language"); }

    void onStateOfOperationChanged(StateOfOperation state) override {
        say(state == StateOfOperation::STARTED ? "is told that the navigation has started"
                                               : "is told another state of operation");
    }

    int m_Visits = 0;  // the library's thread alone

    std::mutex m_Mutex;  // guards the next two
    std::condition_variable m_Ended;
    bool m_IsOver = false;
};

int run(int count, char** arguments) {
    TrafficService traffic;
    Visitor visitor;

    auto* const sdk = qo_sdk_createDuvodarUDClient();
    sdk->addCommandLine(count, arguments);
    sdk->setVicsOnHorizonImplementation(&traffic);
    if (sdk->start() != 0) {
        std::cerr << "[application]    can't start; the log says why\n";
        return 1;
    }
    say("has started the library");

    auto* const navigation = sdk->getLifecycle();
    if (!navigation) {
        std::cerr << "[application]    has no Lifecycle: the deploy script doesn't list FCallCppProviderSDKLifecycle\n";
        sdk->stop();
        return 1;
    }
    navigation->addListener(&visitor);
    const bool isOver = visitor.waitForTheEnd();
    navigation->release();

    say("leaves");
    sdk->stop();
    sdk->setVicsOnHorizonImplementation(nullptr);
    if (!isOver) {
        std::cerr << "[application]    has waited a minute for the navigation in vain\n";
        return 1;
    }
    return 0;
}

}  // namespace
}  // namespace sample

int main(int count, char** arguments) {
    return sample::run(count, arguments);
}

// Applications are compiled against the order of virtual functions. If a test here fails, all that were built before
// would call the wrong ones: undo the change, not the test.

#include <qo/base/log/IContextLogging.h>
#include <qo/sdk/DuvodarUD.h>
#include <qo/sdk/com/corvane/framework/Adas.h>

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>

namespace {

constexpr std::size_t afterDestructor = 2;  // a virtual destructor takes two slots

/// A pointer to a virtual function begins with its offset in the table, plus one on some processors.
template <class Function>
std::size_t slotOf(Function function) {
    std::uintptr_t offset = 0;
    std::memcpy(&offset, &function, sizeof offset);
    return offset / sizeof(void*);
}

template <class... Function>
void expectSlots(std::size_t first, Function... function) {
    std::size_t expected = first;
    for (const std::size_t slot : {slotOf(function)...}) {
        EXPECT_EQ(expected++, slot);
    }
}

TEST(Slots, OfTheSdkObject) {
    using Sdk = qo::sdk::DuvodarUDImpl;
    expectSlots(
        afterDestructor, &Sdk::initialize, &Sdk::addCommandLine, &Sdk::addArguments, &Sdk::addConfigFile, &Sdk::start,
        &Sdk::stop, &Sdk::getDestinationMemory, &Sdk::getEngineering, &Sdk::getFreeTextSearch, &Sdk::getGuidance,
        &Sdk::getLifecycle, &Sdk::getLocationInput, &Sdk::getMap, &Sdk::getNavDataUpdate, &Sdk::getPOI,
        &Sdk::getPosition, &Sdk::getRouting, &Sdk::getRouteInfosExtension, &Sdk::getSafetyExtension, &Sdk::getSpeech,
        &Sdk::getTraffic, &Sdk::getTrafficInfoExtension, &Sdk::getNaviCloud, &Sdk::getEtcExtension, &Sdk::getEvCsPPoi,
        &Sdk::getNavMiddleware, &Sdk::getWrapperControl, &Sdk::getWrapperKeyboardControl, &Sdk::getWrapperPopupControl,
        &Sdk::getWrapperBluetoothControl, &Sdk::getWrapperCanControl, &Sdk::getWrapperCcfControl, &Sdk::getAdas,
        &Sdk::getHomeTile, &Sdk::getWrapperVicsFM, &Sdk::getCluster, &Sdk::setVicsOnHorizonImplementation,
        &Sdk::setExtCanMsgServiceImplementation, &Sdk::setExtHallImplementation,
        &Sdk::setExtHallPropertiesImplementation, &Sdk::setNavigationExtAgentImplementation, &Sdk::setContextLogging,
        &Sdk::getVersion, &Sdk::setLocationImplementation, &Sdk::setSpeechServiceImplementation);
}

TEST(Slots, OfTheLog) {
    using Registry = qo::base::log::IContextLogging;
    expectSlots(afterDestructor, &Registry::registerContext, &Registry::announceContext, &Registry::hashSeed,
                &Registry::logFormatV, &Registry::logText, &Registry::logBinary, &Registry::addContext,
                &Registry::findContextId, &Registry::findContextName, &Registry::listContexts,
                &Registry::getAnnounceTime, &Registry::setAnnounceTime, &Registry::setPattern, &Registry::matchPattern,
                &Registry::clearPatterns, &Registry::listPatterns, &Registry::addInstance, &Registry::removeInstance,
                &Registry::reapplyPatterns, &Registry::listInstances);

    using Context = qo::base::log::IContext;
    expectSlots(afterDestructor, &Context::logFormat, &Context::logFormatV, &Context::logBinary, &Context::emitFormat,
                &Context::emitText, &Context::emitBinary, &Context::getName, &Context::applyPatterns);
}

TEST(Slots, OfAnInterfaceAndItsListener) {
    using Adas = qo::sdk::com::corvane::framework::Adas;
    expectSlots(0, &Adas::GetDcmFatigueAlert, &Adas::GetDcmNearbyRestAreas, &Adas::subscribeDcmFatigueState,
                &Adas::unsubscribeDcmFatigueState, &Adas::subscribeTrafficJamPilot, &Adas::unsubscribeTrafficJamPilot,
                &Adas::release, &Adas::addListener, &Adas::removeListener, &Adas::deliverNext);

    using Listener = Adas::IListener;
    expectSlots(0, &Listener::onGetDcmFatigueAlertAnswered, &Listener::onGetDcmFatigueAlertRefused,
                &Listener::onGetDcmFatigueAlertReleased, &Listener::onGetDcmNearbyRestAreasAnswered,
                &Listener::onGetDcmNearbyRestAreasRefused, &Listener::onGetDcmNearbyRestAreasReleased,
                &Listener::onDcmFatigueStateChanged, &Listener::onDcmFatigueStateClosed,
                &Listener::onTrafficJamPilotChanged, &Listener::onTrafficJamPilotClosed, &Listener::onAvailable,
                &Listener::onUnavailable, &Listener::drain);
}

}  // namespace

// Applications are compiled against the order of virtual functions, and call the wrong ones when it changes. This file
// records that order, so that it changes only on purpose. Two interfaces represent the layout of all; the walk compares
// the order of each interface's operations and attributes with the protocol files.

#include "SlotOf.h"

#include <qo/base/log/IContextLogging.h>
#include <qo/sdk/DuvodarUD.h>
#include <qo/sdk/com/corvane/framework/Adas.h>
#include <qo/sdk/com/corvane/navigation/Lifecycle.h>

#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace {

// The complete and the deleting destructor each have an entry in the table of virtual functions,
// so a class that declares its destructor first has its first ordinary function in slot 2.
constexpr std::size_t afterDestructor = 2;  // a virtual destructor takes two slots

/// Its own function gets the first slot that the class doesn't use.
template <class Class>
struct Extended : Class {
    // Pure, because nothing creates an Extended or calls this function; just its slot is read. It
    // gets a new slot as long as the class has no virtual end() of its own, which this one would
    // override, taking over that slot.
    virtual void end() = 0;
};

constexpr char advice[] =
    "\nIf you didn't mean to change the SDK, undo the change. If you did, make this test match the new header, and "
    "have all applications compiled again.";

// The caller names Class, which can't be deduced from the arguments, while each pointer to a
// member keeps its own type in the pack. The names come as one text in the order of the functions.
template <class Class, class... Function>
void expectSlots(int line, const char* names, std::size_t first, Function... function) {
    std::istringstream list(names);
    std::size_t expected = first;
    // Names and slots advance together: each round takes the text up to the next comma and drops
    // the blanks in front of it. A function whose expression contains a comma would put the two
    // out of step.
    for (const std::size_t slot : {slotOf(function)...}) {
        std::string name;
        std::getline(list >> std::ws, name, ',');
        // The first function out of place ends the check, because an insertion or a removal shifts
        // those behind it too and would only repeat the failure. The line is the caller's, so that
        // the failure points at the list.
        if (slot != expected) {
            ADD_FAILURE_AT(__FILE__, line) << name << " has moved from slot " << expected << " to " << slot << advice;
            return;
        }
        ++expected;
    }
    // After the loop, expected is first plus the length of the list, the slot that end gets if the
    // class has nothing more. IContext has eight functions from slot 2 on, so end must be in slot
    // 10; a ninth function would push it to 11.
    if (slotOf(&Extended<Class>::end) != expected) {
        ADD_FAILURE_AT(__FILE__, line) << "A virtual function has been added after the last one of the list" << advice;
    }
}

/// Expects these to be all virtual functions of the class, in their order, from the slot `first` on.
#define EXPECT_SLOTS(Class, first, ...) expectSlots<Class>(__LINE__, #__VA_ARGS__, first, __VA_ARGS__)

TEST(Slots, OfTheSdkObject) {
    using Sdk = qo::sdk::DuvodarUDImpl;
    EXPECT_SLOTS(
        Sdk, afterDestructor, &Sdk::initialize, &Sdk::addCommandLine, &Sdk::addArguments, &Sdk::addConfigFile,
        &Sdk::start, &Sdk::stop, &Sdk::getDestinationMemory, &Sdk::getEngineering, &Sdk::getFreeTextSearch,
        &Sdk::getGuidance, &Sdk::getLifecycle, &Sdk::getLocationInput, &Sdk::getMap, &Sdk::getNavDataUpdate,
        &Sdk::getPOI, &Sdk::getPosition, &Sdk::getRouting, &Sdk::getRouteInfosExtension, &Sdk::getSafetyExtension,
        &Sdk::getSpeech, &Sdk::getTraffic, &Sdk::getTrafficInfoExtension, &Sdk::getNaviCloud, &Sdk::getEtcExtension,
        &Sdk::getEvCsPPoi, &Sdk::getNavMiddleware, &Sdk::getWrapperControl, &Sdk::getWrapperKeyboardControl,
        &Sdk::getWrapperPopupControl, &Sdk::getWrapperBluetoothControl, &Sdk::getWrapperCanControl,
        &Sdk::getWrapperCcfControl, &Sdk::getAdas, &Sdk::getHomeTile, &Sdk::getWrapperVicsFM, &Sdk::getCluster,
        &Sdk::setVicsOnHorizonImplementation, &Sdk::setExtCanMsgServiceImplementation, &Sdk::setExtHallImplementation,
        &Sdk::setExtHallPropertiesImplementation, &Sdk::setNavigationExtAgentImplementation, &Sdk::setContextLogging,
        &Sdk::getVersion, &Sdk::setLocationImplementation, &Sdk::setSpeechServiceImplementation);
}

TEST(Slots, OfTheLog) {
    using Registry = qo::base::log::IContextLogging;
    EXPECT_SLOTS(Registry, afterDestructor, &Registry::registerContext, &Registry::announceContext, &Registry::hashSeed,
                 &Registry::logFormatV, &Registry::logText, &Registry::logBinary, &Registry::addContext,
                 &Registry::findContextId, &Registry::findContextName, &Registry::listContexts,
                 &Registry::getAnnounceTime, &Registry::setAnnounceTime, &Registry::setPattern, &Registry::matchPattern,
                 &Registry::clearPatterns, &Registry::listPatterns, &Registry::addInstance, &Registry::removeInstance,
                 &Registry::reapplyPatterns, &Registry::listInstances);

    using Context = qo::base::log::IContext;
    EXPECT_SLOTS(Context, afterDestructor, &Context::logFormat, &Context::logFormatV, &Context::logBinary,
                 &Context::emitFormat, &Context::emitText, &Context::emitBinary, &Context::getName,
                 &Context::applyPatterns);
}

TEST(Slots, OfAnInterfaceAndItsListener) {
    using Adas = qo::sdk::com::corvane::framework::Adas;
    // This class has no destructor slots in front, so counting starts at 0. The two operations
    // take slots 0 and 1, a pair for each of the two attributes 2 to 5, and the four common
    // functions 6 to 9.
    EXPECT_SLOTS(Adas, 0, &Adas::GetDcmFatigueAlert, &Adas::GetDcmNearbyRestAreas, &Adas::subscribeDcmFatigueState,
                 &Adas::unsubscribeDcmFatigueState, &Adas::subscribeTrafficJamPilot, &Adas::unsubscribeTrafficJamPilot,
                 &Adas::release, &Adas::addListener, &Adas::removeListener, &Adas::deliverNext);

    using Listener = Adas::IListener;
    // Each operation has three callbacks and each attribute two, which makes 2 * 3 + 2 * 2 = 10
    // slots. The two calls on availability follow, and drain is in slot 12.
    EXPECT_SLOTS(Listener, 0, &Listener::onGetDcmFatigueAlertAnswered, &Listener::onGetDcmFatigueAlertRefused,
                 &Listener::onGetDcmFatigueAlertReleased, &Listener::onGetDcmNearbyRestAreasAnswered,
                 &Listener::onGetDcmNearbyRestAreasRefused, &Listener::onGetDcmNearbyRestAreasReleased,
                 &Listener::onDcmFatigueStateChanged, &Listener::onDcmFatigueStateClosed,
                 &Listener::onTrafficJamPilotChanged, &Listener::onTrafficJamPilotClosed, &Listener::onAvailable,
                 &Listener::onUnavailable, &Listener::drain);
}

TEST(Slots, OfALargeInterface) {
    using qo::sdk::com::corvane::navigation::Lifecycle;
    // Four slots stand for the whole list. In the layout of Adas, operations fill 0 to 32 and the
    // attributes start at 33.
    EXPECT_EQ(32U, slotOf(&Lifecycle::FCallConnectTest)) << advice;
    EXPECT_EQ(33U, slotOf(&Lifecycle::subscribeNotifyWindowModeChange)) << advice;
    // Four common functions end the interface, so 33 to 52 belong to ten attributes, release is in
    // 53 and deliverNext in 56.
    EXPECT_EQ(56U, slotOf(&Lifecycle::deliverNext)) << advice;
    // With 33 operations and ten attributes, the callbacks take 33 * 3 + 10 * 2 = 119 slots,
    // availability takes 119 and 120, and drain follows in 121.
    EXPECT_EQ(121U, slotOf(&Lifecycle::IListener::drain)) << advice;
}

}  // namespace

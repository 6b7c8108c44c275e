// One header of each kind: installed from qobase, generated, and written by hand.
#include <qo/base/log/IContextLogging.h>
#include <qo/sdk/com/corvane/navigation/Lifecycle.h>
#include <qo/sdk/createDuvodarUD.h>

int main(int argc, char** argv) {
    auto* const sdk = qo_sdk_createDuvodarUDClient();
    sdk->addCommandLine(argc, argv);
    return sdk->start() == 0 ? sdk->stop() : 1;
}

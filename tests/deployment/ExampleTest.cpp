/*
 * Starts and stops the example deployment a hundred times in one process and checks that each
 * round ends like the others of its kind. The neighbours' callback fills the list of sentences,
 * while the recorder counts the deployment logs. Both are set up before the loop, but the
 * sentences are emptied every round and the logs add up.
 */
#include "LogRecorder.h"
#include "Neighbours.h"

#include <qo/app/deploy/Deploy.h>
#include <qo/base/config/Configuration.h>
#include <qo/base/os/File.h>

#include <DeployLog.pb.h>
#include <gmock/gmock.h>

#include <mutex>
#include <string>
#include <vector>

namespace {

using namespace qo;
using testing::UnorderedElementsAre;

// The example's components talk to each other in every deployment that starts. A start that fails leaves nothing behind
// that a later one could wake.
TEST(ExampleTest, StartsAndStopsAHundredTimes) {
    // Static, so the callback needs no capture and both objects outlive the test's body.
    static std::mutex mutex;
    static std::vector<std::string> sentences;
    example::registerNeighbours([](const std::string& sentence) {
        const std::lock_guard lock(mutex);
        sentences.push_back(sentence);
    });
    const LogRecorder log{"qo::app::deploy::"};
    base::config::Configuration::loadFile(EXAMPLE "deployment.cfg");
    const std::string script = base::os::File::read(EXAMPLE "deploy.json").value();

    for (int round = 1; round <= 100; ++round) {
        // False in rounds 10, 20 and so on to 100, which makes ten failing starts among ninety
        // good ones.
        const bool isWirable = round % 10 != 0;
        base::config::Configuration::loadString(isWirable ? "example.traffic=on" : "example.traffic=off");
        sentences.clear();

        app::deploy::Deploy deployer;
        ASSERT_EQ(deployer.start("deploy.json", script), isWirable) << "round " << round;
        deployer.savePersistency(false);
        deployer.stop();

        if (isWirable) {
            ASSERT_THAT(sentences, UnorderedElementsAre("Is the A9 free? 10 minutes' delay.",
                                                        "Which way do we take? We take the A9."));
        } else {
            ASSERT_TRUE(sentences.empty());
        }
        // A failed start leaves a deployment log too, so after round 10 there are ten, the last
        // without success.
        ASSERT_EQ(log.messages<NDeployLog::DeployLog>().size(), round);
        ASSERT_EQ(log.messages<NDeployLog::DeployLog>().back().success(), isWirable);
    }
    base::config::Configuration::clear();
}

}  // namespace

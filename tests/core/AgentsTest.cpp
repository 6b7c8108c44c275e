#include <qo/core/Agents.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

namespace qo::core {

TEST(AgentsTest, JobsWaitForTheGateAndRunInTheOrderOfTheirPosting) {
    std::vector<int> order;
    Agents agents;
    const Agent agent = agents.getOrCreate("Worker");
    EXPECT_FALSE(agent.post([&] { order.push_back(0); }));
    ASSERT_TRUE(agents.start());
    EXPECT_TRUE(agent.post([&] { order.push_back(1); }));
    EXPECT_TRUE(agent.post([&] { order.push_back(2); }));
    agents.openStartGate();
    EXPECT_TRUE(agent.post([&] { order.push_back(3); }));
    agents.stop();
    EXPECT_FALSE(agent.post([&] { order.push_back(4); }));
    EXPECT_THAT(order, testing::ElementsAre(1, 2, 3));
}

}  // namespace qo::core

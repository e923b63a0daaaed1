/*
 * Checks that PowerStateManager switches power once for all its clients and panics when their
 * counts do not add up. Its static functions work on the shared instance, which the fixture points
 * at its own manager.
 */
#include "sensfirm/Vnx/board/PowerStateManager.h"

#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

std::string switched;

class PowerStateManagerTest : public HubTest {
 protected:
  PowerStateManagerTest() { PowerStateManager::shared = &manager; }

  // One count per client, so two clients fit. It stands before manager, which is built on it.
  std::int8_t counts[2] = {};
  PowerStateManager manager{[](bool on) { switched += on ? "on " : "off "; }, counts};
};

TEST_F(PowerStateManagerTest, SwitchesForTheFirstAndTheLastClient) {
  run([] {
    const std::uint8_t first = PowerStateManager::newClient();
    const std::uint8_t second = PowerStateManager::newClient();
    for (const bool take : {true, false}) {
      PowerStateManager::netRefCount(first, take);
      PowerStateManager::netRefCount(second, take);
    }
    EXPECT_EQ(switched, "on off ");

    // Without a shared manager a new client gets kNoClient and counting does nothing.
    PowerStateManager::shared = nullptr;
    EXPECT_EQ(PowerStateManager::newClient(), PowerStateManager::kNoClient);
    PowerStateManager::netRefCount(first, false);
  });
}

TEST_F(PowerStateManagerTest, StopsWhenCountsGoWrong) {
  runToPanic("PSM: Imbalance in netRefCount", [] { PowerStateManager::netRefCount(0, false); });
  runToPanic("PSM: Unknown Client Type 2", [] { PowerStateManager::netRefCount(2, true); });
  // Client 0 holds the power, so the total is fine; the count of client 1 alone gives the mistake
  // away.
  runToPanic("PSM: Imbalance in Power State Calls Client Type 1 Request 0", [] {
    PowerStateManager::netRefCount(0, true);
    PowerStateManager::netRefCount(1, false);
  });
  runToPanic("[ClientIdManager:27]", [] {
    // The third client finds no count left.
    for (int i = 0; i < 3; ++i) PowerStateManager::newClient();
  });
}

}  // namespace

#pragma once

#include "sensfirm/kernel/MVK_mgmt.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"
#include "tests/sensfirm/PlatformTest.h"

// As PlatformTest, for what needs a host that is awake: call connect() first.
class ConnectedTest : public PlatformTest {
 protected:
  using Management = senshost::Management;

  void openDevices() override {
    PlatformTest::openDevices();
    ASSERT_EQ(MVK_dev_control(MVK_force_wakeup_dram, MVK_DEV_INIT), MVK_ST_OK);
  }

  static void connect() {
    MVK_power_request_system_state(MVK_POWER_ON);
    MVK_power_start();
    MVK_mgmt_wait_started();
  }

  // For messages to arrive, and for what they start.
  static void settle() { MVK_thread_sleep(1000); }

  static void setHostState(std::uint32_t code) {
    host().management.setState(code);
    settle();
  }

  // Goes down so far that the firmware forgets the host's buffers, and comes up again.
  static void restartSystem() {
    constexpr std::uint32_t kReduced = 0x10;
    for (const std::uint32_t code : {kReduced, Management::kAwake}) {
      host().management.requestState(code);
      settle();
    }
  }
};

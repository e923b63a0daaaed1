/*
 * Calls the board's helper functions and reads their effect back from the simulated pins, the
 * power manager and the wakeup driver. The GPIO and power manager drivers are initialised for all
 * tests, the wakeup driver just where it is used.
 */
#include "sensfirm/Vnx/board/PowerDomainHold.h"
#include "sensfirm/Vnx/board/Vnx_platform.h"
#include "sensfirm/Vnx/board/radio.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

class BoardTest : public HubTest {
 protected:
  void openDevices() override {
    HubTest::openDevices();
    for (MVK_device* device : {MVK_gpio, &_mvk_pmgr}) MVK_dev_control(device, MVK_DEV_INIT);
  }
};

TEST_F(BoardTest, TellsTheRadioOfMotion) {
  run([] {
    constexpr std::uint32_t kOutput = 0x80b;
    for (const unsigned pin : {5, 6}) MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, pin, kOutput, nullptr);
    // Bit 0 drives pin 6 and bit 1 pin 5, so 2 means pin 5 high and pin 6 low. The order moves
    // both pins up and down.
    for (const unsigned bits : {3, 0, 1, 2}) {
      EXPECT_EQ(radio_signal_motion(bits), VNX_ST_OK);
      EXPECT_EQ(host().chip.pins.level(6), bool(bits & 1));
      EXPECT_EQ(host().chip.pins.level(5), bool(bits & 2));
    }
  });
}

TEST_F(BoardTest, ADomainHasPowerWhileItIsHeld) {
  run([] {
    PowerDomainHold bus(49);
    const auto state = [] {
      std::uint32_t value = 0;
      MVK_dev_call(&_mvk_pmgr, MVK_PMGR_GET_STATE, 49, &value);
      return value;
    };
    // A release without a hold must not count, or the two holds below would leave the domain one
    // short.
    bus.release();
    bus.hold();
    bus.hold();
    bus.release();
    EXPECT_EQ(state(), 2u);
    bus.release();
    EXPECT_EQ(state(), 0u);
  });
}

TEST_F(BoardTest, KeepsTheHostsProcessorAwake) {
  runToPanic("unsupported 0x1", [] {
    MVK_dev_control(MVK_force_wakeup_ap, MVK_DEV_INIT);
    const auto isAsserted = [] { return MVK_dev_control(MVK_force_wakeup_ap, MVK_FORCE_IS_ASSERTED) == MVK_ST_OK; };
    for (const bool wake : {true, false}) {
      EXPECT_EQ(Vnx_ap_force_wake(wake), VNX_ST_OK);
      EXPECT_EQ(isAsserted(), wake);
    }
    // The loop ended with the wake taken back, so it is this call that asserts it again. State 1
    // is the one that panics.
    Vnx_ap_power_hook(0);
    EXPECT_TRUE(isAsserted());
    Vnx_ap_power_hook(1);
  });
}

}  // namespace

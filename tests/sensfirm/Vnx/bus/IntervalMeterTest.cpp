/*
 * Checks that IntervalMeter raises its pin for about a millisecond and then reports how long that
 * took.
 */
#include "sensfirm/Vnx/bus/IntervalMeter.h"

#include "sensfirm/Vnx/util/Vnx_time.h"
#include "tests/sensfirm/Vnx/BusTest.h"

namespace {

class IntervalMeterTest : public BusTest {
 protected:
  static constexpr unsigned kPin = 26;
};

TEST_F(IntervalMeterTest, GivesOnePulseAndItsLength) {
  run([] {
    constexpr std::uint32_t kOutput = 1;
    MVK_dev_call(&_mvk_gpio, MVK_GPIO_CONFIGURE, kPin, kOutput, nullptr);
    SPISCMDevice::initGlobal(kPin);
    IntervalMeter meter(&SPISCMDevice::global);
    EXPECT_EQ(meter.start(), VNX_ST_OK);
    EXPECT_TRUE(host().chip.pins.level(kPin));
    EXPECT_EQ(meter.start(), VNX_ST_BUSY);
    // While the pulse lasts there is no length yet, and a second start is refused.
    EXPECT_EQ(meter.elapsed(), 0u);

    // Waits a little longer than the pulse, so that its end has been noticed.
    MVK_delay_us(1'100);
    EXPECT_FALSE(host().chip.pins.level(kPin));
    EXPECT_NEAR(Vnx_ticks_to_us(meter.elapsed()), 1'000, 5);
    EXPECT_EQ(meter.start(), VNX_ST_OK);
  });
}

}  // namespace

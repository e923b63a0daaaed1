/*
 * Checks the GPIO driver from both ends: through the calls a client makes, and through the
 * registers and pins of the modelled chip. Typically a test configures a pin with a callback that
 * counts in reports, drives the pin from outside and compares the count. The counts are absolute
 * and nothing here sets reports back, so a test that counts has to start from zero.
 */
#include "sensfirm/kernel/drivers/MVK_gpio.h"

#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

int reports;  // of pins

class GpioTest : public KernelTest {
 protected:
  static constexpr std::uint64_t kRegisters = 0x2'4A82'0000;

  void openDevices() override {
    KernelTest::openDevices();
    ASSERT_EQ(MVK_dev_control(MVK_gpio, MVK_DEV_INIT), MVK_ST_OK);
  }

  static std::uint32_t registerOf(unsigned pin) { return machine().bus.read(kRegisters + 4 * pin, 4); }
  static unsigned groupOf(unsigned pin) { return registerOf(pin) >> 16 & 7; }

  static MVK_status configure(unsigned pin, std::uint32_t word) {
    return MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, pin, word, nullptr);
  }
  static MVK_status listen(unsigned pin, std::uint32_t kind, std::uint64_t debounce = 0) {
    MVK_gpio_interrupt interrupt{0, nullptr, [](void*) { ++reports; }, nullptr, debounce};
    return MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, pin, kind, &interrupt);
  }
  static void drive(unsigned pin, bool level) {
    host().chip.pins.drive(pin, level);
    MVK_delay_us(10);
  }
};

TEST_F(GpioTest, ConfigurationWordsBecomeRegisterFields) {
  run([] {
    constexpr struct {
      std::uint32_t before, word, after;
    } kCases[] = {
        {0, 0x10b, 0x203},            // an output, high at first
        {0xc0e980, 0x800, 0xc0eb80},  // pull, drive and options stay
        {0xc0e980, 0x3207, 0xc04bae},
        {0, 0x2d2409, 0xc0c6ee},
        {0x0200, 0x0c, 0},  // a kind that doesn't exist switches the pin off
    };
    for (const auto& [before, word, after] : kCases) {
      // Known bits go into the register first, which shows what a word leaves alone: 0x800 on
      // 0xc0e980 adds just 0x200.
      machine().bus.write(kRegisters, 4, before);
      EXPECT_EQ(configure(0, word), MVK_ST_OK);
      EXPECT_EQ(registerOf(0), after) << std::hex << word;
    }
  });
}

TEST_F(GpioTest, BanksOfPinsSpreadOverTheInterruptGroups) {
  run([] {
    for (const unsigned pin : {3u, 40u, 31u, 255u}) EXPECT_EQ(listen(pin, MVK_GPIO_RISING_EDGE), MVK_ST_OK);
    EXPECT_EQ(groupOf(3), 0u);
    EXPECT_EQ(groupOf(40), 1u);
    EXPECT_EQ(groupOf(31), 0u);
    EXPECT_EQ(groupOf(255), 2u);
    // Pins 3 and 31 share group 0, so four reports also mean that one group serves both of its
    // pins.
    for (const unsigned pin : {3u, 40u, 31u, 255u}) drive(pin, true);
    EXPECT_EQ(reports, 4);
  });
}

TEST_F(GpioTest, ALevelReportsOnceUntilItsInterruptIsOnAgain) {
  run([] {
    listen(18, MVK_GPIO_HIGH_LEVEL);
    drive(18, true);
    drive(18, false);
    drive(18, true);
    EXPECT_EQ(reports, 1);
    // An argument of 0 turns the interrupt on again. The pin is still high, so the second report
    // comes without another edge.
    EXPECT_EQ(MVK_dev_call(MVK_gpio, MVK_GPIO_INTERRUPT_OFF, 18, 0), MVK_ST_OK);
    MVK_delay_us(10);
    EXPECT_EQ(reports, 2);
    EXPECT_EQ(MVK_dev_call(MVK_gpio, MVK_GPIO_INTERRUPT_OFF, 19, 0), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(GpioTest, AnEdgeDuringAReportIsReportedToo) {
  run([] {
    const auto fallsAtOnce = [](void*) {
      // Only the first call pulls the pin low. That fall happens inside the report of the rise and
      // has to bring a second call.
      if (!reports++) host().chip.pins.drive(21, false);
    };
    MVK_gpio_interrupt interrupt{0, nullptr, fallsAtOnce, nullptr, 0};
    MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, 21, MVK_GPIO_BOTH_EDGES, &interrupt);
    drive(21, true);
    EXPECT_EQ(reports, 2);
    drive(21, true);
    EXPECT_EQ(reports, 3);
  });
}

TEST_F(GpioTest, DebouncingReportsTheFirstEdgeAndALevelThatChanged) {
  run([] {
    listen(30, MVK_GPIO_BOTH_EDGES, 10000);
    for (const bool level : {true, false, true}) drive(30, level);
    // The rise is reported at once. When the debounce time ends the pin is high, as reported, so
    // nothing follows.
    EXPECT_EQ(reports, 1);
    MVK_delay_us(11000);
    EXPECT_EQ(reports, 1);

    for (const bool level : {false, true}) drive(30, level);
    // This time the fall is reported and the pin ends high, which differs, so the end of the
    // debounce time brings a third report.
    EXPECT_EQ(reports, 2);
    MVK_delay_us(11000);
    EXPECT_EQ(reports, 3);
  });
}

TEST_F(GpioTest, APinThatBecomesAnOutputForgetsItsInterrupt) {
  run([] {
    listen(7, MVK_GPIO_FALLING_EDGE, 1000);
    drive(7, true);
    {
      // Holds the interrupt back while the pin falls and becomes an output, so the edge comes
      // before its callback could run.
      const MVK_interrupt_guard masked;
      drive(7, false);
      configure(7, 0x10b);
    }
    MVK_delay_us(10);
    EXPECT_EQ(reports, 0);
    EXPECT_TRUE(host().chip.pins.level(7));
    EXPECT_EQ(MVK_dev_call(MVK_gpio, MVK_GPIO_INTERRUPT_OFF, 7, 1), MVK_ST_BAD_ARGUMENT);

    MVK_dev_call(MVK_gpio, MVK_GPIO_SET_LEVEL, 7, 0);
    EXPECT_FALSE(host().chip.pins.level(7));
  });
}

TEST_F(GpioTest, TenPinsCanHaveInterrupts) {
  run([] {
    for (unsigned pin = 0; pin < 10; ++pin) EXPECT_EQ(listen(pin, MVK_GPIO_RISING_EDGE), MVK_ST_OK);
    EXPECT_EQ(listen(10, MVK_GPIO_RISING_EDGE), MVK_ST_NO_MEMORY);
    // Pin 9 already has one of the ten places and keeps it. Pin 10 gets in only after pin 4 is
    // configured without an interrupt.
    EXPECT_EQ(listen(9, MVK_GPIO_FALLING_EDGE), MVK_ST_OK);
    configure(4, 0x800);
    EXPECT_EQ(listen(10, MVK_GPIO_RISING_EDGE), MVK_ST_OK);
  });
}

}  // namespace

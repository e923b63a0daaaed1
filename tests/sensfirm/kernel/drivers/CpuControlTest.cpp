/*
 * Checks that the driver keeps its settings over a sleep in which the registers lose them, and
 * that it dumps zeros for a core it doesn't know. The registers live on the simulated bus, so a
 * case can change them behind the driver's back.
 */
#include "sensfirm/kernel/drivers/MVK_cpu_control.h"

#include "tests/sensfirm/KernelTest.h"

namespace {

class CpuControlTest : public KernelTest {
 protected:
  static constexpr std::uint64_t kControl = 0x2'4A15'0000;
  static constexpr std::uint64_t kSetting = 0x2'4A12'0010;
  static constexpr std::uint64_t kBit44 = std::uint64_t{1} << 44;
  static constexpr std::uint64_t kAsleep = std::uint64_t{1} << 37;
  static inline MVK_device* const device = &_mvk_cpu_control;

  void openDevices() override {
    KernelTest::openDevices();
    machine().bus.write(kControl, 8, 1);
    EXPECT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
  }
};

TEST_F(CpuControlTest, SettingsSurviveASleepThatLosesThem) {
  run([] {
    MVK_dev_call(device, MVK_CPU_SET_120010, 0x1234);
    MVK_dev_call(device, MVK_CPU_SET_BIT_44, 1);
    MVK_dev_control(device, MVK_DEV_SUSPEND, 9);
    // Level 9 leaves the register alone; at level 8, below, bit 44 gives way to bit 37 until the
    // resume.
    EXPECT_EQ(machine().bus.read(kControl, 8), 1 | kBit44);

    MVK_dev_control(device, MVK_DEV_SUSPEND, 8);
    EXPECT_EQ(machine().bus.read(kControl, 8), 1 | kAsleep);
    // Plays the loss of power, so the value read after the resume must come from the driver's own
    // copy.
    machine().bus.write(kSetting, 4, 0);
    MVK_dev_control(device, MVK_DEV_RESUME, 8);
    EXPECT_EQ(machine().bus.read(kControl, 8), 1 | kBit44);
    EXPECT_EQ(MVK_dev_call(device, MVK_CPU_GET_120010), 0x1234u);

    // All ones turns the bit off, so not every nonzero argument means on.
    MVK_dev_call(device, MVK_CPU_SET_BIT_44, 0xffffffff);
    EXPECT_EQ(MVK_dev_call(device, MVK_CPU_GET_BIT_44), 0u);
  });
}

// Registers that this core doesn't have stay untouched.
TEST_F(CpuControlTest, TheDumpOfAnUnknownCoreIsEmpty) {
  run([] {
    // Filled with ones so that zeros prove the dump wrote each word.
    std::uint64_t words[6] = {1, 1, 1, 1, 1, 1};
    machine().bus.write(0x2'4A14'0008, 8, 5);
    EXPECT_EQ(MVK_dev_call(device, MVK_CPU_DUMP, words), MVK_ST_OK);
    for (const std::uint64_t word : words) EXPECT_EQ(word, 0u);
  });
}

}  // namespace

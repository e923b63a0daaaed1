/*
 * Checks reading, converting and waiting on the ISP clock, and decoding the chip's identification.
 * The tests change the timer's speed or replace its registers to show that the results follow the
 * hardware, not fixed constants.
 */
#include "camfirm/common/misc/SysUtil.h"

#include "tests/camfirm/IspTimeTest.h"

namespace {

constexpr std::uint32_t kTicksPerMillisecond = 6000;

using SysUtilTest = IspTimeTest;

TEST_F(SysUtilTest, ReadsTheTimeInMicroseconds) {
  EXPECT_EQ(IspTimestampFrequency(), 6'000'000u);
  const std::uint64_t before = IspTimeCodeGet();
  KS_delay(0, 800'000 / 1000);
  EXPECT_NEAR(ClockToMicroSecondConvert(IspTimeCodeGet() - before), 800'000, 1100);
  EXPECT_FLOAT_EQ(ClockToSecondConvert(3'000'000), 0.5f);
  EXPECT_EQ(ClockToMicroSecondConvert(1'791'095'845), 298'516'000u);  // to single precision: a multiple of 32
  CConfigDrv::Instance()->TimerConfig(true, 15);
  // At this setting a tick lasts at least a microsecond, so the largest count is held at the limit
  // instead of wrapping.
  EXPECT_EQ(ClockToMicroSecondConvert(UINT32_MAX), UINT32_MAX);
}

TEST_F(SysUtilTest, JoinsBothWordsOfTheTimeCode) {
  machine::Cells registers;
  // The low word is at offset 4 and the high word at 8.
  registers.write(4, 4, 0x8765'4321);
  registers.write(8, 4, 0x12);
  machine.bus.attach(camhost::IspTimerModel::kBase, camhost::IspTimerModel::kSize, registers);
  EXPECT_EQ(IspTimeCodeGet(), 0x12'8765'4321u);
  EXPECT_EQ(IspTimeStampGet(3), 0x12'8765'4321u);
  delete CConfigDrv::instance;  // while its registers exist
}

TEST_F(SysUtilTest, DelaysAreMeasuredByTheIspClock) {
  for (const std::uint32_t milliseconds : {0, 1, 20}) {
    const std::uint64_t before = IspTimeCodeGet();
    ISP_delay(0, milliseconds);
    const auto ticks = static_cast<std::int64_t>(IspTimeCodeGet() - before);
    // A delay may end 600 ticks, or 0.1 ms, early. The constant is a double because an unsigned
    // difference would wrap for 0 ms.
    EXPECT_GE(ticks, milliseconds * kTicksPerMillisecond - 600.0);
    EXPECT_LE(ticks, (milliseconds + 1.0) * kTicksPerMillisecond);
  }
  CConfigDrv::Instance()->TimerConfig(true, 3);  // a clock at half the speed
  const std::uint64_t before = machine.clock.now();
  ISP_delay(0, 20);
  // The delay still counts 20 ms worth of ticks at the normal rate, which takes 40 ms of machine
  // time at half speed.
  EXPECT_NEAR((machine.clock.now() - before) / kMillisecond, 40, 1);
  EXPECT_NE(log.take().find("ERR: drivers/FE/CConfigDrvTq11, "), std::string::npos);
}

TEST_F(SysUtilTest, KnowsTheChipAndItsRevision) {
  const struct {
    std::uint32_t identification, id, revision;
  } cases[] = {
      {0x0008'01C9, 9, 1},  {0x0008'01D4, 9, 0},  {0x0009'01C9, 10, 1}, {0x0009'01D4, 10, 0},
      {0x000A'0000, 11, 0}, {0x000B'01C9, 12, 0}, {0x0007'0000, 2, 0},  {0x000C'0000, 2, 0},
  };
  // The upper half selects the chip, and values outside 8 to 0xB fall back to 2 with a complaint.
  // Revision 1 needs 0x01C9 below, and only for chips 9 and 10: 0x000B'01C9 still gives 0.
  for (const auto& c : cases) {
    machine.bus.write(0x2'2B80'0000, 4, c.identification);
    EXPECT_EQ(ChipIDGet(), c.id) << std::hex << c.identification;
    EXPECT_EQ(ChipRevGet(), c.revision) << std::hex << c.identification;
    const bool complains = log.take().find("Pre-Ulvex is not supported !!!") != std::string::npos;
    EXPECT_EQ(complains, c.id == 2) << std::hex << c.identification;
  }
}

}  // namespace

/*
 * Checks the counter functions against the monitor's registers in a simulated machine, also with
 * numbers past the last counter, 9, which must not disturb the others.
 */
#include "camfirm/ffw64_rtxc/board/PerformanceMonitor.h"

#include <gtest/gtest.h>

#include "hardware/Hw.h"
#include "standins/machine/Machine.h"

namespace {

constexpr std::uint64_t kMonitor = 0x2'1003'0000;

class PerformanceMonitorTest : public testing::Test {
 protected:
  machine::Machine machine;
};

TEST_F(PerformanceMonitorTest, EnablesTheCounters) {
  const struct {
    std::uint32_t counter;
    // Two bits per counter: 8 + n and 16 + n up to counter 7, then 32 + n and 40 + n, so counter 8
    // has bits 40 and 48.
    std::uint64_t enables;
  } kCases[] = {{0, 0x1'0100}, {7, 0x80'8000}, {8, 0x1'0100'0000'0000}, {9, 0x2'0200'0000'0000}, {10, 0}};
  for (const auto& c : kCases) {
    // A bit set beforehand shows that starting and stopping keep the other bits.
    HwWrite64(kMonitor + 0x18, 0x0400);
    pmuCounterProgrammableStart(c.counter);
    EXPECT_EQ(HwRead64(kMonitor + 0x18), c.enables | 0x0400) << c.counter;
    pmuCounterProgrammableStop(c.counter);
    EXPECT_EQ(HwRead64(kMonitor + 0x18), 0x0400u) << c.counter;
  }
  pmuEnable();
  EXPECT_EQ(HwRead64(kMonitor + 0x08), 0xffu);
  pmuDisable();
  EXPECT_EQ(HwRead64(kMonitor + 0x08), 0u);
}

TEST_F(PerformanceMonitorTest, ASecondMeasurementCountsItsOwnEvents) {
  // The first events have other bits set, so merging instead of replacing would show: 0x30 and 2
  // would give 0x32.
  for (std::uint32_t counter = 0; counter < 12; ++counter) pmuCounterProgrammableConfig(counter, 0x30);
  for (std::uint32_t counter = 0; counter < 12; ++counter) pmuCounterProgrammableConfig(counter, counter);
  // These registers hold four events, a byte each with the lowest counter in the low byte, here
  // counters 2 to 5.
  EXPECT_EQ(HwRead32(kMonitor + 0x50), 0x05040302u);
  EXPECT_EQ(HwRead32(kMonitor + 0x60), 0x09080706u);
  EXPECT_EQ(pmuCounterProgrammableEventCurrent(9), 9u);
  EXPECT_STREQ(pmuCounterProgrammableString(0), "SW Increment");
  EXPECT_STREQ(pmuCounterProgrammableString(6), "Load");
  pmuCounterProgrammableConfig(6, 48);
  EXPECT_STREQ(pmuCounterProgrammableString(6), "Attributable Level 2 instruction TLB access");
  pmuCounterProgrammableConfig(6, 49);
  EXPECT_STREQ(pmuCounterProgrammableString(6), "NOT AVAILABLE");
}

TEST_F(PerformanceMonitorTest, ReadsAndClearsTheValues) {
  // One value more than there are counters; the last must be neither read nor cleared.
  for (std::uint32_t counter = 0; counter <= 10; ++counter) HwWrite32(kMonitor + 0x100 + 8 * counter, 100 + counter);
  EXPECT_EQ(pmuCounterCycleRead(), 100u);
  EXPECT_EQ(pmuCounterProgrammableRead(9), 109u);
  EXPECT_EQ(pmuCounterProgrammableRead(10), 0u);
  pmuCounterProgrammableReset();
  EXPECT_EQ(pmuCounterCycleRead(), 0u);
  EXPECT_EQ(pmuCounterProgrammableRead(9), 0u);
  EXPECT_EQ(HwRead32(kMonitor + 0x100 + 8 * 10), 110u);
}

}  // namespace

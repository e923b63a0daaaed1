#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformISRManager.h"

#include <string>

#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformIPIManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/InterruptRegisters.h"
#include "hardware/Hw.h"
#include "tests/camfirm/Printed.h"
#include "tests/camfirm/ffw64_rtxc/ffw/rtxc/InterruptTest.h"

namespace {

constexpr int kLine = 40;

class CPlatformISRManagerTest : public InterruptTest {
 protected:
  CPlatformISRManagerTest() { calls.clear(); }

  inline static std::string calls;
  static int call(void* text) {
    calls += static_cast<const char*>(text);
    return 1;
  }
  static int callNumber(void*, int number) {
    calls += std::to_string(number) + ' ';
    return 0;
  }
  int add(int number, const char* text) { return manager.Register(number, call, const_cast<char*>(text)); }

  // As a channel manager does it.
  static int serveDoorbell(void* ipi, int number) {
    static_cast<CPlatformIPIManager*>(ipi)->Clear(number - 4);
    return callNumber(nullptr, number);
  }
  // As the driver of an ISP timer does it.
  static int serveTimer(void*, int number) {
    HwWrite32(0x2'2BAA'4014 + 0x20 * (number - 8), ~0u);
    return callNumber(nullptr, number);
  }
  std::uint32_t maskedDoorbells() { return HwRead32(InterruptRegisters::kMaskSet) >> 4 & 0xf; }
  std::uint32_t maskedMailboxes() { return HwRead32(InterruptRegisters::kMaskSet) >> 8 & 0xf; }
};

TEST_F(CPlatformISRManagerTest, CallsTheNewestOfFiveFirst) {
  manager.Unmask(kLine);
  int handles[5];
  for (int i = 0; i < 5; ++i) handles[i] = add(kLine, &"a\0b\0c\0d\0e"[2 * i]);
  EXPECT_EQ(add(kLine, "f"), 0);
  raise(kLine);
  EXPECT_EQ(calls, "edcba");

  calls.clear();
  manager.Unregister(handles[2]);
  manager.Unregister(handles[2]);
  EXPECT_NE(manager.Register(kLine, callNumber, nullptr), 0);
  raise(kLine);
  EXPECT_EQ(calls, "40 edba");
  EXPECT_EQ(manager.Register(128, callNumber, nullptr), 0);

  manager.Info(Printed::print);
  EXPECT_NE(Printed::take().find("  Line 1 IRQs = 2\n    [01][08] count = 2 - registered callbacks = 5\n"),
            std::string::npos);
}

TEST_F(CPlatformISRManagerTest, AnInterruptWaitsWhileItIsMasked) {
  for (const int number : {0, 3, 12, 40, 103, 107, 108, 109, 110}) {
    calls.clear();
    manager.Register(number, callNumber, nullptr);
    raise(number);
    EXPECT_EQ(calls, "") << number;
    manager.Unmask(number);
    raise(number);
    const std::string once = std::to_string(number) + ' ';
    EXPECT_EQ(calls, once + once) << number;
    manager.Mask(number);
    raise(number);
    EXPECT_EQ(calls, once + once) << number;
  }
}

TEST_F(CPlatformISRManagerTest, ServesAllDoorbellsAtOnce) {
  CPlatformIPIManager ipi("IPIManager", nullptr);
  for (int number = 4; number < 8; ++number) {
    manager.Register(number, serveDoorbell, &ipi);
    manager.Unmask(number);
  }
  HwMaskInterrupts();
  for (const unsigned number : {7, 4, 5}) chip.interrupt(number);
  HwOpenInterrupts();
  EXPECT_EQ(calls, "4 5 7 ");
  raise(7);
  EXPECT_EQ(calls, "4 5 7 7 ");

  ipi.Set(2);
  EXPECT_EQ(chip.port.doorbellsHeard(2), 1u);
}

TEST_F(CPlatformISRManagerTest, MasksDoorbellLinesOnlyWithTheLastOfThem) {
  for (int number = 4; number < 8; ++number) manager.Unmask(number);
  EXPECT_EQ(maskedDoorbells(), 0u);
  manager.Mask(5);
  manager.Mask(4);
  manager.Mask(6);
  EXPECT_EQ(maskedDoorbells(), 0u);
  manager.Mask(7);
  EXPECT_EQ(maskedDoorbells(), 0b1000u);
  manager.Unmask(7);
  EXPECT_EQ(maskedDoorbells(), 0u);
}

TEST_F(CPlatformISRManagerTest, LeavesMailboxLinesOpen) {
  for (int number = 8; number < 12; ++number) manager.Unmask(number);
  for (int number = 8; number < 12; ++number) manager.Mask(number);
  EXPECT_EQ(maskedMailboxes(), 0u);
}

TEST_F(CPlatformISRManagerTest, ADoorbellWithoutListenerHoldsNobodyUp) {
  CPlatformIPIManager ipi("IPIManager", nullptr);
  manager.Register(4, serveDoorbell, &ipi);
  manager.Unmask(4);
  chip.interrupt(5);
  raise(4);
  raise(4);
  EXPECT_EQ(calls, "4 4 ");
}

TEST_F(CPlatformISRManagerTest, CountsTheEventsOfMailboxes) {
  for (int number = 8; number < 12; ++number) {
    manager.Register(number, serveTimer, nullptr);
    manager.Unmask(number);
  }
  HwMaskInterrupts();
  chip.interrupt(11);
  chip.interrupt(8);
  HwOpenInterrupts();
  raise(11);
  EXPECT_EQ(calls, "8 11 11 ");
  EXPECT_EQ(manager.timercounts[0], 1u);
  EXPECT_EQ(manager.timercounts[3], 2u);
}

TEST_F(CPlatformISRManagerTest, RestoresTheSavedMask) {
  const int open[] = {4, 31, 32, 103};
  for (const int number : open) manager.Unmask(number);
  std::uint32_t before[4];
  std::uint32_t after[4];
  const auto read = [](std::uint32_t* words) {
    for (int i = 0; i < 4; ++i) words[i] = HwRead32(InterruptRegisters::kMaskSet + 4 * i);
  };
  read(before);
  manager.SaveIntMask();
  manager.Init(false);
  for (const int number : open)
    EXPECT_TRUE(HwRead32(InterruptRegisters::kMaskSet + number / 32 * 4) >> number % 32 & 1);
  manager.Init(true);
  read(after);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(after[i], before[i]) << i;
}

}  // namespace

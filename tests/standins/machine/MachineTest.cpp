#include "standins/machine/Machine.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"
#include "standins/machine/GenericTimerModel.h"
#include "standins/machine/NativeProcessor.h"

using machine::Clock;
using machine::GenericTimerModel;
using machine::Machine;
using machine::NativeProcessor;

namespace {

constexpr std::uint64_t kRegister = 0x2'0000'0000;
constexpr std::uint64_t kMillisecond = Clock::kHz / 1000;

TEST(ClockTest, RunsAlarmsInOrderOfTimeAndSetting) {
  Clock clock;
  std::string order;
  clock.at(20, [&] { order += 'c'; });
  clock.at(10, [&] {
    order += 'a';
    clock.after(5, [&] { order += 'b'; });
  });
  auto cancelled = clock.at(12, [&] { order += 'x'; });
  clock.at(20, [&] { order += 'd'; });
  clock.cancel(cancelled);
  clock.advanceTo(20);
  EXPECT_EQ(order, "abcd");
  EXPECT_EQ(clock.now(), 20u);
}

void countForEver() {
  for (std::uint32_t i = 1;; ++i) HwWrite32(kRegister, i);
}

TEST(MachineTest, StopsTheFirmwareWhereTheConditionHoldsAndGoesOnFromThere) {
  Machine machine;
  NativeProcessor processor(countForEver);
  machine.attach(processor);
  EXPECT_TRUE(machine.run(kMillisecond, [&] { return machine.bus.read(kRegister, 4) == 7; }));
  EXPECT_EQ(machine.bus.read(kRegister, 4), 7u);
  EXPECT_TRUE(machine.run(kMillisecond, [&] { return machine.bus.read(kRegister, 4) == 9; }));
  const std::uint64_t before = machine.clock.now();
  EXPECT_FALSE(machine.run(kMillisecond, [] { return false; }));
  EXPECT_GE(machine.clock.now() - before, kMillisecond);
}

void waitTwice() {
  for (std::uint32_t i = 1;; ++i) {
    HwWrite32(GenericTimer::Value(1), 5 * kMillisecond);
    HwWrite32(GenericTimer::Control(1), GenericTimer::kEnable);
    HwWaitForInterrupt();
    HwWrite32(kRegister, i);
  }
}

TEST(MachineTest, WaitingForAnInterruptSkipsToTheTimer) {
  Machine machine;
  std::vector<std::uint64_t> expiries;
  GenericTimerModel timer(machine, [&](unsigned which) {
    EXPECT_EQ(which, 1u);
    expiries.push_back(machine.clock.now() / kMillisecond);
    machine.setInterruptLine(true);
  });
  NativeProcessor processor(waitTwice);
  machine.attach(processor);
  machine.run(kMillisecond * 6, [&] { return machine.bus.read(kRegister, 4) == 1; });
  machine.setInterruptLine(false);
  machine.run(kMillisecond * 6, [&] { return machine.bus.read(kRegister, 4) == 2; });
  EXPECT_EQ(expiries, (std::vector<std::uint64_t>{5, 10}));
}

TEST(MemoryTest, LiesAtItsPhysicalAddressAndIsBounded) {
  machine::Memory memory;
  memory.map(0x1000'0000, 0x10000);
  *reinterpret_cast<volatile std::uint32_t*>(0x1000'0040) = 5;
  ASSERT_NE(memory.at(0x1000'0040, 4), nullptr);
  EXPECT_EQ(*memory.at(0x1000'0040, 4), 5);
  EXPECT_EQ(memory.at(0x1000'fffe, 4), nullptr);
  EXPECT_EQ(memory.at(0x0fff'ffff, 4), nullptr);
  EXPECT_EQ(memory.at(0x1000'0000, ~0ull), nullptr);
}

}  // namespace

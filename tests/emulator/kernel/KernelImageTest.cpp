#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "standins/machine/EmulatedProcessor.h"
#include "standins/senshost/Host.h"
#include "tests/emulator/kernel/Orders.h"

namespace {

using testing::ElementsAre;

constexpr std::uint64_t kImage = 0x100'0000;
constexpr std::uint64_t kHeader = kImage + 0x204;

// The sensor kernel's test image. The loader's part is done here.
class KernelImageTest : public testing::Test, protected machine::Device {
 protected:
  KernelImageTest() {
    machine.bus.attach(kernel::kRegisters, kernel::kRegisterBytes, *this);
    machine.attach(processor);
  }

  std::vector<std::uint64_t> run(kernel::Order given) {
    order = given;
    reports.clear();
    machine.run(machine::Clock::kHz);
    return reports;
  }

  std::uint64_t read(std::uint64_t, unsigned) override { return order; }
  void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
    if (offset == kernel::kInterrupt) host.chip.interrupts.raise(kernel::kLine);
    if (offset == kernel::kReport) reports.push_back(value);
  }

  // The reason and the text with which the kernel stopped.
  std::pair<std::uint32_t, std::string> runToHalt(kernel::Order given) {
    const std::uint64_t record = run(given).at(0);
    return {get<std::uint32_t>(record), reinterpret_cast<const char*>(machine.memory.at(record + 4, 1))};
  }

  template <typename Value>
  Value get(std::uint64_t address) {
    Value value;
    std::memcpy(&value, machine.memory.at(address, sizeof value), sizeof value);
    return value;
  }
  template <typename Value>
  void put(std::uint64_t address, Value value) {
    std::memcpy(machine.memory.at(address, sizeof value), &value, sizeof value);
  }

  machine::Machine machine{machine::EmulatedProcessor::createMemory()};
  senshost::Host host{machine};
  machine::EmulatedProcessor processor{machine, IMAGES_DIR "/kernel.elf"};
  kernel::Order order = kernel::kBoot;
  std::vector<std::uint64_t> reports;
};

TEST_F(KernelImageTest, StartsWithItsData) { EXPECT_THAT(run(kernel::kBoot), ElementsAre(17, 0, 18, 24'000'000)); }

TEST_F(KernelImageTest, TheLoaderMayMoveTheDataAndHaveItReloaded) {
  constexpr std::uint64_t kElsewhere = 0x300'0000;
  constexpr std::uint64_t kDataBytes = 0x10'0000;
  const std::uint64_t data = get<std::uint32_t>(kHeader + 0x30);
  std::memcpy(machine.memory.at(kElsewhere, kDataBytes), machine.memory.at(kImage + data, kDataBytes), kDataBytes);
  put(kHeader + 0x38, kElsewhere);

  EXPECT_THAT(run(kernel::kBoot), ElementsAre(17, 0, 18, 24'000'000));
  const std::uint64_t parameters = kElsewhere + get<std::uint32_t>(kHeader + 0x20) - data;
  const std::string block(reinterpret_cast<const char*>(machine.memory.at(parameters, 0x255)), 0x255);
  put<std::uint8_t>(parameters + block.find("LRSD") + 8, 1);
  processor.restart();
  EXPECT_THAT(run(kernel::kBoot), ElementsAre(17, 0, 18, 24'000'000));
}

TEST_F(KernelImageTest, InterruptsSwitchToMoreUrgentThreadsOnly) {
  EXPECT_THAT(run(kernel::kThreads), ElementsAre('a', 'u', 'b', 'c', 'o', 'd', 'u' + 1, 'u' + 2, 1));
}

TEST_F(KernelImageTest, AHookSkipsTheInstructionThatFailed) {
  EXPECT_THAT(run(kernel::kHook), ElementsAre(4, 0x1f0'0008, ~std::uint64_t{0}, 1));
}

TEST_F(KernelImageTest, BacktracesCrossInterrupts) {
  const std::vector<std::uint64_t> calls = run(kernel::kTrace);
  EXPECT_GT(calls.size(), 4u);  // the handler and the kernel, partly inlined; then what was interrupted
  unsigned instructions = 0;
  for (std::uint64_t call : calls) {
    const auto instruction = get<std::uint32_t>(call);
    const bool calls_function = instruction >> 26 == 0x25 || (instruction & 0xffff'fc1f) == 0xd63f'0000;
    instructions += !calls_function;
  }
  EXPECT_LE(instructions, 1u) << "only what was interrupted needn't be a call";
}

TEST_F(KernelImageTest, BacktracesKeepToMemory) {
  EXPECT_THAT(run(kernel::kLost), ElementsAre(0x1f0'0008, 0xffffff03));
}

TEST_F(KernelImageTest, SharesABufferWithTheHost) {
  put(kernel::kHostBuffer, std::array{'a', 'b', 'c'});
  EXPECT_THAT(run(kernel::kBuffer), ElementsAre(0, 1, 0, 0));
  EXPECT_THAT((get<std::array<std::uint8_t, 4>>(kernel::kHostBuffer + 3)), ElementsAre(0xba, 0x78, 0x16, 0xbf));
  EXPECT_EQ(get<std::uint8_t>(kernel::kHostBuffer + 34), 0xad);
}

TEST_F(KernelImageTest, StopsWithTheReason) { EXPECT_EQ(runToHalt(kernel::kFault), std::pair(3u, std::string())); }
TEST_F(KernelImageTest, AFaultInAHookStops) {
  EXPECT_EQ(runToHalt(kernel::kNestedFault), std::pair(3u, std::string()));
  EXPECT_EQ(reports.size(), 1u);
}
TEST_F(KernelImageTest, ASmashedStackStops) {
  EXPECT_EQ(runToHalt(kernel::kSmashStack), std::pair(4u, std::string("stk_fail")));
}

TEST_F(KernelImageTest, ComesBackFromASuspend) {
  EXPECT_THAT(run(kernel::kSuspend), ElementsAre('s'));
  for (std::uint64_t turn : {1, 2}) {
    processor.restart();
    EXPECT_THAT(run(kernel::kSuspend), ElementsAre(turn, turn, turn, 's'));
  }
}

}  // namespace

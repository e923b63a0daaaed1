#include "standins/machine/EmulatedProcessor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ostream>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "hardware/HwInterrupt.h"
#include "standins/machine/GenericTimerModel.h"
#include "standins/machine/NativeProcessor.h"
#include "tests/emulator/Sample.h"

using machine::EmulatedProcessor;
using machine::Machine;

namespace {

const std::string kImage = IMAGES_DIR "/sample.elf";
constexpr std::uint64_t kSecond = machine::Clock::kHz;

struct Access {
  std::uint64_t time;
  std::uint64_t offset;
  unsigned bytes;
  std::uint64_t value;
  bool operator==(const Access&) const = default;
};

std::ostream& operator<<(std::ostream& stream, const Access& access) {
  return stream << "{" << access.time << " +" << access.offset << " " << access.bytes << " = " << access.value << "}";
}

// What the sample finds around it, and a log of how it uses that.
class Surroundings : public machine::Device {
 public:
  explicit Surroundings(Machine& machine, sample::Order order = sample::kRun)
      : machine_(machine), timers_(machine, [this](unsigned timer) { raise(timer + 1); }) {
    machine.bus.attach(sample::kDevice, kBytes, *this);
    cells_.write(sample::kOrder - sample::kDevice, 4, order);
  }

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
    const std::uint64_t value = cells_.read(offset, bytes);
    accesses.push_back({machine_.clock.now(), offset, bytes, value});
    return value;
  }

  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
    accesses.push_back({machine_.clock.now(), offset, bytes, value});
    cells_.write(offset, bytes, value);
    if (offset == sample::kAcknowledge - sample::kDevice) machine_.setInterruptLine(false);
    if (offset == sample::kRaise - sample::kDevice) machine_.setInterruptLine(true);
    if (offset == sample::kReport - sample::kDevice) reports.push_back(value);
    if (offset == sample::kDone - sample::kDevice) done = true;
  }

  bool runToEnd() {
    done = false;
    return machine_.run(kSecond, [this] { return done; });
  }

  bool done = false;
  std::vector<Access> accesses;
  std::vector<std::uint64_t> reports;

 private:
  static constexpr std::uint64_t kBytes = 0x1000;

  void raise(std::uint32_t timer) {
    cells_.write(sample::kPending - sample::kDevice, 4, timer);
    machine_.setInterruptLine(true);
  }

  Machine& machine_;
  machine::Cells cells_;
  machine::GenericTimerModel timers_;
};

struct Emulation {
  explicit Emulation(sample::Order order, std::chrono::seconds patience = std::chrono::seconds(30))
      : surroundings(machine, order), processor(machine, kImage, patience) {
    machine.attach(processor);
  }

  Machine machine{EmulatedProcessor::createMemory()};
  Surroundings surroundings;
  EmulatedProcessor processor;
};

std::vector<Access> runNatively() {
  Machine machine;
  Surroundings surroundings(machine);
  machine::NativeProcessor processor(sample::run);
  machine.attach(processor);
  HwInterruptEntry = sample::interrupt;
  EXPECT_TRUE(surroundings.runToEnd());
  HwMaskInterrupts();
  return surroundings.accesses;
}

std::string failureOf(sample::Order order) {
  const auto patience = order == sample::kComputeForEver ? std::chrono::seconds(1) : std::chrono::seconds(30);
  Emulation emulation(order, patience);
  try {
    emulation.surroundings.runToEnd();
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  return "none";
}

TEST(EmulatedProcessorTest, GivesTheMachineTheSameAsTheNativeBuild) {
  Emulation emulation(sample::kRun);
  EXPECT_TRUE(emulation.surroundings.runToEnd());
  std::vector<Access>& accesses = emulation.surroundings.accesses;
  constexpr std::size_t kStart = 3;  // the image's own, before the sample
  ASSERT_GT(accesses.size(), kStart);
  const std::uint64_t started = accesses[kStart].time;
  accesses.erase(accesses.begin(), accesses.begin() + kStart);
  for (Access& access : accesses) access.time -= started;
  EXPECT_EQ(accesses, runNatively());
}

TEST(EmulatedProcessorTest, StandsStillBetweenRuns) {
  Emulation emulation(sample::kRun);
  Surroundings& surroundings = emulation.surroundings;
  for (std::size_t count = 1; count < 20; ++count) {
    ASSERT_TRUE(emulation.machine.run(kSecond, [&] { return surroundings.accesses.size() == count; }));
    EXPECT_EQ(surroundings.accesses.size(), count);
  }
  EXPECT_TRUE(surroundings.runToEnd());
}

TEST(EmulatedProcessorTest, RestartsTheImageWithItsMemoryKept) {
  Emulation emulation(sample::kRun);
  EXPECT_TRUE(emulation.surroundings.runToEnd());
  emulation.machine.run(kSecond);  // it waits for an interrupt when the power goes
  emulation.surroundings.reports.clear();
  emulation.processor.restart(77);
  EXPECT_TRUE(emulation.surroundings.runToEnd());
  EXPECT_EQ(emulation.surroundings.reports[0], 102u);
  EXPECT_EQ(emulation.surroundings.reports[1], 77u);
}

TEST(EmulatedProcessorTest, SharesItsMemoryWithTheMachine) {
  Emulation emulation(sample::kRun);
  const std::uint8_t* code = emulation.machine.memory.at(0, 4);
  ASSERT_NE(code, nullptr);
  EXPECT_NE(code[3], 0);
  EXPECT_EQ(emulation.machine.memory.at(0xC000'0000 - 4, 8), nullptr);
}

TEST(EmulatedProcessorTest, CopiesMemoryAtEveryAlignment) {
  Emulation emulation(sample::kCheckCopies);
  EXPECT_TRUE(emulation.surroundings.runToEnd());
  EXPECT_EQ(emulation.surroundings.reports.back(), 0u);
}

TEST(EmulatedProcessorTest, RunsTheKernelsOwnTests) {
  Emulation emulation(sample::kTestKernel);
  EXPECT_TRUE(emulation.surroundings.runToEnd());
  std::vector<std::string> failures;
  for (std::uint64_t text : std::span(emulation.surroundings.reports).subspan(2))
    failures.emplace_back(reinterpret_cast<const char*>(emulation.machine.memory.at(text, 1)));
  EXPECT_THAT(failures, testing::IsEmpty());
}

TEST(EmulatedProcessorTest, TellsWhyAnImageCannotGoOn) {
  struct Case {
    sample::Order order;
    const char* reason;
  };
  for (const Case& c : {Case{sample::kAbort, "called abort"},
                        {sample::kComputeForEver, "PC="},
                        {sample::kPairedAccess, "other than through"},
                        {sample::kJumpIntoRegisters, "no memory"},
                        {sample::kEndEmulator, "emulator ended"}})
    EXPECT_THAT(failureOf(c.order), testing::HasSubstr(c.reason));
}

TEST(EmulatedProcessorTest, RefusesAFileThatIsNoImage) {
  Machine machine(EmulatedProcessor::createMemory());
  EXPECT_THROW(EmulatedProcessor(machine, IMAGES_DIR "/CMakeCache.txt"), std::runtime_error);
}

}  // namespace

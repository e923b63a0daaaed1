/*
 * Runs a one-byte register read on a simulated I2C bus and checks when it completes, how many
 * samples it leaves, whose buffers it uses and what it logs. A test builds a Bus inside the run,
 * starts its sequence through the controller, lets time pass and then looks at the completion
 * count and the samples. Nothing here resets that count, so the tests that check it rely on
 * starting with fresh globals.
 */
#include "sensfirm/Vnx/bus/SCMController.h"

#include "sensfirm/Vnx/bus/I2CSCMController.h"
#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "tests/sensfirm/Vnx/BusTest.h"

namespace {

using Operation = QuarnSMBOperation;

int completions = 0;
constexpr SCMCallback kCount{[](MVK_device*, std::uint32_t, void*) { ++completions; }, nullptr};

class SCMControllerTest : public BusTest {
 protected:
  static constexpr Operation kRead[] = {Operation::readRegister(0x20), Operation::read(1)};

  void attachSlaves() override { host().chip.buses.i2c[1].bus.attach(0x0e, sensor); }

  struct Bus {
    // The device gets pointers to the controller and the sequence, so both are declared before it
    // and outlive it.
    explicit Bus(std::uint32_t debug = 0) : device(&controller, {&sequence, 1}, {.debug = debug}) {
      sequence.init(0x0e, 5, nullptr, 0, &device);
      device.configureSequence(0, nullptr);
    }
    int countSamples() {
      int samples = 0;
      // A successful read takes its sample away, so this empties the sequence and a second call
      // counts just the newer ones.
      for (std::uint8_t value; controller.read(&sequence, kRead, &value, 1, nullptr);) ++samples;
      return samples;
    }
    I2CSCMController controller{&_mvk_scm_i2cm1};
    QuarnSMBSequence sequence;
    QuarnSMBDevice device;
  };

  machine::I2CRegisters sensor;
};

TEST_F(SCMControllerTest, PeriodsRunASequenceUntilItIsStopped) {
  run([] {
    Bus bus;
    bus.controller.startPeriodic(&bus.sequence, kCount, kRead, 8, 10'000);
    MVK_delay_us(35'000);
    EXPECT_EQ(completions, 1);
    // Runs at 10, 20 and 30 ms leave three samples by 35 ms, though the completion was counted
    // once.
    EXPECT_EQ(bus.countSamples(), 3);

    bus.controller.startPeriodic(&bus.sequence, kCount, kRead, 8, 2, 5'000);
    // By 9 ms one period of 5 ms has passed, by 11 ms two, and the count rises with the second.
    MVK_delay_us(9'000);
    EXPECT_EQ(completions, 1);
    MVK_delay_us(2'000);
    EXPECT_EQ(completions, 2);

    bus.controller.stop(&bus.sequence);
    MVK_delay_us(20'000);
    EXPECT_EQ(bus.countSamples(), 0);
  });
}

TEST_F(SCMControllerTest, RunsOnRequest) {
  run([] {
    Bus bus;
    bus.controller.startOnce(&bus.sequence, kCount, kRead);
    EXPECT_EQ(completions, 0);
    bus.controller.run(&bus.sequence);
    MVK_delay_us(10);
    EXPECT_EQ(completions, 1);
    EXPECT_EQ(bus.countSamples(), 1);
  });
}

TEST_F(SCMControllerTest, UsesBuffersOfTheCaller) {
  run([] {
    alignas(64) static std::uint32_t program[16], results[32];
    Bus bus;
    // Taken after Bus is built, so that its own allocations don't count.
    const std::size_t before = MVK_heap_free_bytes();
    bus.controller.attachBuffers(&bus.sequence, program, results);
    bus.controller.startOnce(&bus.sequence, kCount, kRead);
    // The address 0x0e shifted left by one is 0x1c, and 0x100 marks the start, which the log shows
    // as S.
    EXPECT_EQ(program[0], 0x11cu);
    EXPECT_EQ(MVK_heap_free_bytes(), before);
    bus.controller.stop(&bus.sequence);
  });
  // With an empty program and room for one result word, the start has to end in a panic.
  runToPanic("SCMController:255", [] {
    static std::uint32_t result;
    Bus bus;
    bus.controller.attachBuffers(&bus.sequence, {}, {&result, 1});
    bus.controller.startOnce(&bus.sequence, kCount, kRead);
  });
}

TEST_F(SCMControllerTest, LogsWhatItBuilds) {
  run([] {
    Bus bus(QuarnSMBDevice::kLogOperations | QuarnSMBDevice::kLogPrograms);
    const std::uint8_t value = 0x5a;
    bus.device.write(0x21, &value, 1);
    ASSERT_EQ(logged.size(), 7u);
    EXPECT_EQ(logged[0], "SCMController:175 DumpSequence: WriteReg08[21]");
    EXPECT_EQ(logged[1], "SCMController:181 DumpSequence: Write     [01] 5a...");
    EXPECT_EQ(logged[3], "QuarnSMBDevice:0 | 0000011c   S | 0x1c |");
    // 0x200 marks the stop, shown as P, on the last byte 0x5a.
    EXPECT_EQ(logged[5], "QuarnSMBDevice:0 | 0000025a  P  | 0x5a |");
  });
}

}  // namespace

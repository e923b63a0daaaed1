/*
 * Runs the projector driver against a modelled chip and compares the currents, registers and log
 * lines that result. A case usually probes, allows and arms the projector, fires a mode, then
 * disturbs something: a register, a thermistor sample or the bus. The calls that reach the chip
 * mostly run in a firmware task, followed by some machine time. Several cases turn on what the
 * driver remembers between calls, such as the last mode written, earlier temperatures or a
 * shutdown, so the order of their steps matters.
 */
#include "camfirm/drivers/STROBE/CStrobeDrelt.h"

#include <gmock/gmock.h>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "tests/camfirm/BoardTest.h"
#include "tests/camfirm/drivers/STROBE/LossyBus.h"

namespace {

using camhw::ProjectorChip;
using testing::HasSubstr;

constexpr unsigned kWarm = 560, kHot = 100;  // samples of the thermistor: 29 and 75 degrees by the calibration

class ProjectorTest : public BoardTest {
 protected:
  ProjectorTest() { powerOn(); }
  ~ProjectorTest() override {
    inTask([this] { delete projector; });  // before its bus goes, as the capture filter does
  }

  // The task ends before this goes on, so work may capture locals by reference. The extra 3 ms let
  // whatever it started settle before the chip is looked at.
  void Run(std::function<void()> work) {
    inTask(std::move(work));
    machine.run(3 * kMillisecond);
  }
  // May be repeated within a case: the earlier driver is deleted first, and a failed probe leaves
  // the pointer null.
  bool Probe() {
    Run([&] {
      delete projector;
      projector = configurator->StrobeConfiguratorGet(configurator->SMBInstanceGet(3), "Projector", 0xD56, 3);
    });
    if (projector) projector->Info(CLogger::Print);
    return projector;
  }
  // The mode is chosen first and loaded second. Nothing is asserted here, because some cases
  // expect the chip to stay dark.
  void Fire(eStrobeType type = STROBE_DENSE) {
    Run([&] {
      projector->ProjectorModeControl(type, 0, 255, 0, nullptr);
      projector->LEDTorchControl(EMISSION_LOAD);
    });
  }
  // Permission comes before arming. A failed ASSERT leaves only this helper, not the case that
  // called it.
  void SwitchOn() {
    ASSERT_TRUE(projector || Probe());
    Run([&] { projector->AllowOn(), projector->LEDTorchControl(EMISSION_ARM); });
    Fire();
    ASSERT_TRUE(chip.emits());
  }
  // A lower sample means more heat. Each call also feeds the driver's running mean, so the number
  // of calls matters, not just the last sample.
  sProjectorTemperature Temperatures(unsigned sample) {
    sProjectorTemperature t;
    chip.setNtcSample(sample);
    Run([&] { projector->ProjectorTemperatureReadGet(&t); });
    return t;
  }
  std::uint32_t Validate(int pulses = 0) {
    std::uint32_t result = 0;
    Run([&] { result = projector->ValidateConfig(pulses); });
    return result;
  }

  ProjectorChip& chip = board.projector;
  CStrobeDriver* projector = nullptr;
};

// Currents are in microamperes and codes are clamped to a byte: 3 A gives 255, while zero on IOUT2
// still gives 10. The 155 for 1529 mA is the 0x9b that the validation case finds in its log.
TEST(ProjectorModes, CodesAndLimits) {
  using namespace drelt;
  EXPECT_EQ(CurrentCode(1'529'000, IOUT1), 155);
  EXPECT_EQ(CurrentCode(2'600'000, IOUT0), 255);
  EXPECT_EQ(CurrentCode(0, IOUT2), 10);
  EXPECT_EQ(CurrentCode(3'000'000, IOUT2), 255);
  EXPECT_EQ(CurrentCode(163'000, IOUT3), 31);
  EXPECT_EQ(PulseLimit({0, 1, 0, 0, 0}, 2940, 30 * 256, false), 73u);
  // Three active outputs instead of one cut the limit to about a third, from 73 to 24.
  EXPECT_EQ(PulseLimit({1, 1, 0, 0, 1}, 2940, 30 * 256, false), 24u);
  EXPECT_EQ(PulseLimit({0, 0, 1, 0, 0}, 2500, 30 * 256, true), 49u);
  EXPECT_EQ(PulseLimit({0, 1, 0, 0, 0}, 2940, 0, false), 0u);
}

TEST_F(ProjectorTest, TheProbeTakesOnlyKnownChipsAndModules) {
  chip.registers_[0] = 0x00;
  chip.registers_[2] = 0x11;
  EXPECT_FALSE(Probe());
  EXPECT_THAT(takeLog(), HasSubstr("Unsupported Drelt version 00b611"));
  chip.registers_[2] = 0x10;
  chip.memory[0x3F] = 1;
  EXPECT_FALSE(Probe());
  EXPECT_THAT(takeLog(), HasSubstr("Unsupported PROJ HW version 101"));

  // These four bytes make the module acceptable although the byte at 0x3F, refused a moment ago,
  // is unchanged. The capacitance chip is detached to show that the probe can do without it.
  std::ranges::copy(std::array{0x90, 0x22, 0x30, 0x1E}, &chip.memory[0x35]);
  board.bus(3).detach(camhw::CapacitanceChip::kAddress);
  ASSERT_TRUE(Probe());
  EXPECT_THAT(takeLog(), HasSubstr("DRELT - SN: 0c191817161514131211"));
  // With the calibration in place the same sample reads 31.25, as the overheating case shows.
  EXPECT_NEAR(Temperatures(512).ntc.active, 29.3, 0.1);  // Without the calibration the nominal curve holds.
  ProjectorSpec spec;
  projector->GetProjectorSpec(&spec);
  EXPECT_THAT(spec.maxCurrent, testing::ElementsAre(405, 395, 1801, 0, 0));
  EXPECT_EQ(std::tuple(spec.hardwareVersion, spec.flood.pulses, spec.flood.minInterval), std::tuple(0, 7u, 14882u));

  std::uint8_t data[64] = {};
  // A 32-byte buffer from offset 0 and an offset of 65 both yield nothing. From offset 16 the 48
  // bytes up to 64 are delivered, and the first comes from 0x20, so the data begins at 0x10 of the
  // memory.
  EXPECT_EQ(projector->NVMDataGet(COMPONENT_PROJECTOR, 0, data, 32), 0u);
  EXPECT_EQ(projector->NVMDataGet(COMPONENT_PROJECTOR, 65, data, 64), 0u);
  EXPECT_EQ(projector->NVMDataGet(COMPONENT_PROJECTOR, 16, data, 48), 48u);
  EXPECT_EQ(data[0], chip.memory[0x20]);
}

TEST_F(ProjectorTest, ModesReachTheChipAndOnlyChangesAreWritten) {
  SwitchOn();
  EXPECT_NEAR(chip.milliamps(ProjectorChip::kDense), 1824, 5);
  EXPECT_NEAR(chip.milliamps(ProjectorChip::kSparse), 1529, 5);
  // Loading an identical mode must cost no write at all.
  const unsigned writes = chip.writes;
  Fire();
  EXPECT_EQ(chip.writes, writes);

  Fire(STROBE_FLOOD);
  EXPECT_FALSE(chip.emits());  // The flood has no calibration yet.
  const std::uint32_t calibration[] = {0, 0, 40'000};
  Run([&] { projector->SetCalCurrents(calibration); });
  Fire(STROBE_FLOOD);
  EXPECT_NEAR(chip.milliamps(ProjectorChip::kFlood), 1000, 9);
  Run([&] {
    // With this serial number set, the same calibration yields 1754 mA instead of 1000.
    projector->SetVastrelSN(reinterpret_cast<const std::uint8_t*>("ABC01234567QWPZ12"));
    projector->SetCalCurrents(calibration);
  });
  Fire(STROBE_FLOOD);
  EXPECT_NEAR(chip.milliamps(ProjectorChip::kFlood), 1754, 9);
  EXPECT_EQ(projector->GetPrimaryPulseWidth(projector->GetCurrentMode()), 1000u);

  const ProjectorMode mode = {.groups = {{700, 100, 2000}, {}, {}, {200, 0, 0}}};
  Run([&] { projector->ProjectorModeControl(&mode), projector->LEDTorchControl(EMISSION_LOAD); });
  // The pair holds, low byte first, what 2000 leaves after 700 and 100: 1200.
  EXPECT_EQ(chip.registers_[0x57] | chip.registers_[0x58] << 8, 1200);
  EXPECT_EQ(std::tuple(chip.registers_[0x48], chip.registers_[0xE0], chip.registers_[0x49]), std::tuple(0x20, 31, 2));
}

TEST_F(ProjectorTest, ADenialOrTheWatchdogDisarmsEvenWhenTheBusRefusesTheWrite) {
  const std::function<void()> causes[] = {[&] { projector->DenyOn(); },
                                          [&] { projector->SetWDTInterval(1), KS_delay(0, 2); }};
  // Four rounds, each from a chip that is armed and lit, so a disarm left over from the round
  // before cannot pass for a success.
  for (const auto& cause : causes) {
    for (const bool refused : {false, true}) {
      SwitchOn();
      Run([&] {
        cause();
        // The bus is swapped after the cause, so it is the disarming itself that meets the lossy
        // bus.
        if (refused) projector->BusControllerSet(new LossyBus(*projector->BusControllerGet()));
        projector->LEDTorchControl(EMISSION_LOAD);
        projector->BusControllerRestore();
        EXPECT_FALSE(projector->GetCurrentMode()->HasMainCurrent());
        // Ends the watchdog interval, which would otherwise carry over into the next round.
        projector->SetWDTInterval(0);
      });
      EXPECT_FALSE(chip.armed());
    }
  }

  SwitchOn();
  // AllowOn lifts a denial but must not lift a lockdown.
  Run([&] { projector->LockDown(), projector->AllowOn(), projector->LEDTorchControl(EMISSION_ARM); });
  EXPECT_FALSE(chip.armed());
}

TEST_F(ProjectorTest, ALowerCurrentThatWasLostIsWrittenAgain) {
  SwitchOn();
  Run([&] { projector->BusControllerSet(new LossyBus(*projector->BusControllerGet())); });
  Fire(STROBE_DENSE_LOW);
  projector->BusControllerRestore();
  // The mode is the same as before, yet it has to be written: if the driver counted the lost write
  // as done, the rule of writing only changes would leave the higher current of about 1824 mA
  // standing.
  Fire(STROBE_DENSE_LOW);
  EXPECT_NEAR(chip.milliamps(ProjectorChip::kDense), 986, 5);

  // The same for switching off: the first attempt meets a silent chip, and the repeat must still
  // get through.
  board.bus(3).setAnswering(chip.kAddress, false);
  Fire(STROBE_NONE);
  board.bus(3).setAnswering(chip.kAddress, true);
  Fire(STROBE_NONE);
  EXPECT_FALSE(chip.emits());
}

TEST_F(ProjectorTest, OverheatingCutsTheCurrentEveryTimeAndThrottlesWhatFollows) {
  // The second round shows that a shutdown works again after a Reset.
  for (int round = 0; round < 2; ++round) {
    SwitchOn();
    EXPECT_NEAR(Temperatures(512).ntc.active, 31.25, 0.1);
    Run([&] { projector->EnterProtectionMode(false, 0); });
    EXPECT_EQ(Temperatures(kHot).faults, 0);  // The mean of three readings decides.
    Temperatures(kHot);
    EXPECT_EQ(Temperatures(kHot).overTemperature, sProjectorTemperature::kNtcFault);
    EXPECT_FALSE(chip.emits());
    EXPECT_EQ(Validate(), CStrobeDrelt::kFaultOverheated);

    Temperatures(kWarm);  // Without the second sensor it stays shut down.
    Run([&] { projector->EnterProtectionMode(false, 0); });
    std::string lit;
    // While throttled, ten loads stay dark and the eleventh lights, so 22 loads give two flashes.
    // Even these stay below 400 mA for both groups, against some 3350 mA in normal operation.
    for (int i = 0; i < 22; ++i) {
      Fire();
      lit += chip.emits() ? '*' : '.';
      EXPECT_LT(chip.milliamps(ProjectorChip::kSparse) + chip.milliamps(ProjectorChip::kDense), 400);
    }
    EXPECT_EQ(lit, "..........*..........*");
    Run([&] { projector->Reset(), KS_delay(0, 1); });
  }
}

TEST_F(ProjectorTest, OverheatingCutsTheCurrentThoughTheBusLosesWrites) {
  constexpr int kChannelSelect = 0x49;
  for (const int lostRegister : {LossyBus::kNone, kChannelSelect}) {
    SwitchOn();
    LossyBus bus(*projector->BusControllerGet());
    bus.lostRegister = lostRegister;
    projector->BusControllerSet(&bus);
    // One hot reading is enough here, where no cooler one went before it.
    Temperatures(kHot);
    // With the channel selection lost the light stays on. The next reading has to try again rather
    // than take the shutdown as done.
    EXPECT_EQ(chip.emits(), lostRegister == kChannelSelect);
    bus.lostRegister = LossyBus::kNone;
    Temperatures(kHot);
    EXPECT_FALSE(chip.emits());
    // The lossy bus lives on this round's stack, so the driver needs its own bus back before the
    // round ends.
    projector->BusControllerRestore();
    Run([&] { projector->Reset(), KS_delay(0, 1); });
  }
}

TEST_F(ProjectorTest, InterruptsAreLatchedAndValidationFindsWrongRegisters) {
  SwitchOn();
  EXPECT_EQ(Validate(), 0u);
  Run([&] { projector->StrobePulseCountGet(true), projector->StrobePulseCountGet(true); });
  // One pulse is expected, but the count does not move between the two readings.
  EXPECT_EQ(Validate(1), CStrobeDrelt::kFaultNoPulse);
  // Raises the code from 0x9b to 0x9c behind the driver's back, which validation reports as 0x40.
  ++chip.registers_[0x4C];
  EXPECT_EQ(Validate(), 0x40u);
  EXPECT_THAT(takeLog(), HasSubstr("ValidateConfigB0 - Failed Context A IOUT1 validation! (Expected:9b Actual:9c)"));

  chip.registers_[0x7C] = 0x40;
  Run([&] { EXPECT_EQ(projector->InterruptCheck(), 0u); });
  chip.interrupt(0x7C, 0x41);
  chip.interrupt(0x82, 0x10);
  chip.registers_[0x0B] = 2;
  // The result joins the register number 0x7C with bit 0x01; the 0x40 that was set beforehand is
  // left out. SpecialFn then shows both interrupts, 0x01 and 0x10, so the check has latched them.
  Run([&] { EXPECT_EQ(projector->InterruptCheck(), 0x7C01u); });
  EXPECT_FALSE(projector->ProjectorIsFiring(0, nullptr, nullptr));
  Run([&] { EXPECT_EQ(projector->SpecialFn(3, 1, 0, 0), 0x0100'0010'0000'0000u); });
  EXPECT_THAT(takeLog(), HasSubstr("Throttle State:  0x200 0x00"));
  EXPECT_EQ(Validate(), CStrobeDrelt::kFaultInterrupt);
  Run([&] { projector->Standby(false); });
  EXPECT_EQ(Validate(), CStrobeDrelt::kFaultNotActive);
}

TEST_F(ProjectorTest, DebugCommands) {
  SwitchOn();
  std::ranges::copy(std::array{0x41, 0x02, 0xFF}, &chip.registers_[0x12]);
  Run([&] { EXPECT_EQ(projector->SpecialFn(3, 3, 0, 0), 66u); });
  // The same call returns 0 while the registers match and all ones once register 0x4B is cleared.
  Run([&] { EXPECT_EQ(projector->SpecialFn(1, 0x2017'0806, 0, 0), 0u); });
  chip.registers_[0x4B] = 0;
  Run([&] { EXPECT_EQ(projector->SpecialFn(1, 0x2017'0806, 0, 0), ~0ull); });

  // Empties the log, so that the lines counted below belong to the dump alone.
  takeLog();
  Run([&] { projector->SpecialFn(4, 0, 0, 0); });
  machine.run(100 * kMillisecond);
  EXPECT_EQ(std::ranges::count(takeLog(), '\n'), 2 + 62 + 3 + 20);

  // The chip's memory is wiped, so what returns can only come from the copy the driver holds.
  const auto memory = std::exchange(chip.memory, {});
  Run([&] { projector->SetDebugEntry(1); });
  chip.memory[0x0F] = memory[0x0F];  // The test page's register is left out.
  EXPECT_EQ(chip.memory, memory);

  // The check also leaves the projector disarmed, although it was armed before.
  Run([&] { projector->SpecialFn(1, 0, 0, 0); });
  EXPECT_THAT(takeLog(), HasSubstr("DRELT - ContinuityCheck: Int 00, State 00"));
  EXPECT_FALSE(chip.armed());
}

}  // namespace

/*
 * Tests the laser driver against modelled chips on one bus: the laser itself, its protection chip,
 * a sensor and a memory. A case probes, switches the laser on where needed, then changes the die
 * temperature, fault registers or bus and looks at whether the chip still emits. The main theme is
 * that a reason to be dark must hold when transfers fail, and that the driver acts on state it
 * kept from earlier calls.
 */
#include "camfirm/drivers/STROBE/CStrobeGarvex.h"

#include <gmock/gmock.h>

#include "standins/camhw/board/LaserChip.h"
#include "tests/camfirm/BoardTest.h"
#include "tests/camfirm/drivers/STROBE/LossyBus.h"

namespace {

using camhw::LaserChip;
using testing::HasSubstr;

class LaserTest : public BoardTest {
 protected:
  static constexpr unsigned kBus = 2;

  LaserTest() {
    // The chips go on the bus before the power comes on, so they are there from the start.
    board.bus(kBus).attach(LaserChip::kAddress, chip);
    board.bus(kBus).attach(protection.kAddress, protection);
    board.bus(kBus).attach(0x10, sensor);
    board.bus(kBus).attach(0x51, memory);
    powerOn();
  }
  ~LaserTest() override {
    if (laser) inTask([this] { delete laser; });  // while its bus exists
    powerOff();
  }

  bool Probe() {
    inTask([&] { laser = configurator->StrobeConfiguratorGet(configurator->SMBInstanceGet(kBus), "Laser", 0x590, 2); });
    return laser;
  }
  // Also lifts an earlier denial, so a case may call it again to get back to a lit laser.
  void SwitchOn() {
    ASSERT_TRUE(laser || Probe());
    inTask([&] { laser->AllowOn(), laser->TofSetBankLaserIntensity(0), laser->LEDTorchControl(EMISSION_ARM); });
    ASSERT_TRUE(chip.emits());
  }
  sProjectorTemperature Temperatures(double die) {
    sProjectorTemperature t;
    chip.setDieCelsius(die);
    inTask([&] { laser->ProjectorTemperatureReadGet(&t); });
    return t;
  }
  std::uint32_t Validate() {
    std::uint32_t result = 0;
    inTask([&] { result = laser->ValidateConfig(0); });
    return result;
  }

  LaserChip chip;
  camhw::LaserProtectionChip protection;
  camhw::WideRegisters sensor;
  camhw::WideRegisters memory;
  CStrobeDriver* laser = nullptr;
};

TEST_F(LaserTest, TheProbeReadsTheModule) {
  // Identity 0xe76 is refused and 0xe75 accepted below. The fault log is decoded by bit number, so
  // 0x04 in register 0x10 reads as bit 2.
  chip.registers_[1] = 0x76;
  protection.registers_[0x14] = 4;
  protection.registers_[0x10] = 0x04;
  EXPECT_FALSE(Probe());
  EXPECT_THAT(takeLog(), testing::AllOf(HasSubstr("GARVEX B0 (Addr=0x33) ID=0xe76"),
                                        HasSubstr("GARVEXOVP Fault Decode 0x10 bit 2: FAULT_OVP_VDDLASER\n")));

  chip.registers_[1] = 0x75;
  chip.registers_[0x2E] = 5;
  chip.registers_[0x2F] = 0x29;
  chip.registers_[0x30] = 0x80;
  ASSERT_TRUE(Probe());
  EXPECT_THAT(takeLog(),
              testing::AllOf(HasSubstr("B0=0xb2, B1=0xa1, B2=0x0, B3=0xaa"), HasSubstr("Garvex state: ARMED")));
  // The probe leaves 2 in this sensor register although nothing is emitted yet; PowerOff takes it
  // back to 0.
  EXPECT_EQ(sensor.registers[0x01EA], 2);
  EXPECT_FALSE(chip.emits());

  sCIspTofProjectorCompliance c = {.headroomSampler = sCIspTofProjectorCompliance::kNoHeadroomSampler};
  inTask([&] { laser->TofGetProjectorCompliance(&c); });
  EXPECT_NEAR(c.traceResistance, 60'400, 200);
  EXPECT_NEAR(c.ntcTemperature, 25, 0.1);
  EXPECT_NEAR(c.dieTemperature, 30, 0.2);
  EXPECT_EQ(c.laserSupplyVoltage, 5);

  inTask([&] { laser->PowerOff(); });
  EXPECT_EQ(sensor.registers[0x01EA], 0);
}

TEST_F(LaserTest, EveryReasonSwitchesItOffEveryTime) {
  SwitchOn();
  for (int round = 0; round < 2; ++round) {
    // The shutdown has hysteresis: 70.3 degrees trips it, 61 still counts as overheated, and -20
    // releases it even though that reading reports a fault of its own. The second round shows that
    // it can trip again.
    EXPECT_EQ(Temperatures(70.3).overTemperature, 1);
    EXPECT_FALSE(chip.emits());
    Temperatures(61);
    EXPECT_EQ(Validate(), CStrobeGarvex::kFaultOverheated);
    EXPECT_EQ(Temperatures(-20).faults, 1);
    EXPECT_TRUE(chip.emits());
  }

  // The denial falls while the chip is silent, so the switch-off is lost. The next arming request
  // must deliver it instead of lighting the laser.
  board.bus(kBus).setAnswering(chip.kAddress, false);
  inTask([&] { laser->DenyOn(), laser->LEDTorchControl(EMISSION_ARM); });
  board.bus(kBus).setAnswering(chip.kAddress, true);
  inTask([&] { laser->LEDTorchControl(EMISSION_ARM); });
  EXPECT_FALSE(chip.emits());

  SwitchOn();
  inTask([&] { laser->SetWDTInterval(1), KS_delay(0, 2), laser->LEDTorchControl(EMISSION_ARM); });
  EXPECT_FALSE(chip.emits());
}

TEST_F(LaserTest, OverheatingKeepsItOffThoughTransfersFail) {
  SwitchOn();
  LossyBus bus(*laser->BusControllerGet());
  // Losing the enable write leaves the laser lit, so the following hot reading has to switch it
  // off once more.
  bus.lostRegister = LaserChip::kEnable;
  laser->BusControllerSet(&bus);
  Temperatures(71);
  EXPECT_TRUE(chip.emits());
  bus.lostRegister = LossyBus::kNone;
  Temperatures(71);
  EXPECT_FALSE(chip.emits());

  // Without the converter write there is no fresh temperature, which must not count as having
  // cooled down.
  bus.lostRegister = LaserChip::kAdc;
  Temperatures(71);
  EXPECT_FALSE(chip.emits());
  // The lossy bus ends with this body, before the fixture deletes the driver, so the real one has
  // to be back by then.
  laser->BusControllerRestore();
}

TEST_F(LaserTest, TheScaleActsOnTheIntensityInForce) {
  ASSERT_TRUE(Probe());
  inTask([&] { laser->TofSetLaserIntensityScale(0.5f), laser->TofSetLaserIntensity(200); });
  EXPECT_EQ(chip.registers_[LaserChip::kIntensity], 100);
  // The scale applies to the 100 already in force, giving 80; applied to the 200 first asked for
  // it would give 160.
  inTask([&] { laser->TofSetLaserIntensityScale(0.8f); });
  EXPECT_EQ(chip.registers_[LaserChip::kIntensity], 80);
  // Bank 4 is refused with 1.
  inTask([&] { EXPECT_EQ(laser->TofSetBankLaserIntensity(4), 1); });
}

TEST_F(LaserTest, FaultsDecideTheSafetyState) {
  ASSERT_TRUE(Probe());
  // Bit 0 of the first byte changes how the second is judged. Alone, 0x04 means soft bricked;
  // together with that bit it matches no state and gives all ones, while 0x40 with it means hard
  // bricked.
  const struct {
    std::uint8_t first, second;
    std::uint32_t state;
  } cases[] = {{0, 0, GARVEX_ARMED}, {0, 0x04, GARVEX_SOFT_BRICKED}, {1, 0x04, ~0u}, {1, 0x40, GARVEX_HARD_BRICKED}};
  for (const auto& c : cases) {
    chip.registers_[LaserChip::kFaults] = c.first;
    chip.registers_[LaserChip::kFaults + 1] = c.second;
    inTask([&] { EXPECT_EQ(laser->GetProjectorStatus(COMPONENT_LASER, false), c.state); });
  }

  board.bus(kBus).setAnswering(chip.kAddress, false);
  takeLog();
  // The chip no longer answers, so the bricked verdict and both decoded bits come from the bytes 1
  // and 0x40 read in the last case above.
  EXPECT_EQ(Validate(), CStrobeGarvex::kFaultBricked | CStrobeGarvex::kFaultChip);
  EXPECT_THAT(takeLog(),
              HasSubstr("GARVEX Fault Decode 0x43 bit 0: Brick!\nGARVEX Fault Decode 0x44 bit 6: BIST_RDF\n"));
}

TEST_F(LaserTest, AConverterThatNeverEndsCountsAsTamperingUntilTheRecovery) {
  // Set before the probe, which has to succeed all the same.
  chip.converts = false;
  ASSERT_TRUE(Probe());
  EXPECT_EQ(Validate(), CStrobeGarvex::kFaultTampered);
  // The converter must work again before the recovery, after which validation finds nothing.
  chip.converts = true;
  inTask([&] { laser->RecoverESDFault(0); });
  EXPECT_EQ(Validate(), 0u);
}

}  // namespace

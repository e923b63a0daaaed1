/*
 * Starts different boards and checks what the configurator makes of them: channels, buses, GPIO
 * lines, strobes, clock and bandwidth requests, tunables and power domains. Each test powers a
 * board, calls the drivers inside a task, then looks at the device registers and at the collected
 * log. Much of the state is counted or remembered between calls, so the order of the calls within
 * a test is part of what it checks.
 */
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/misc/CIspRTResourceManager.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"
#include "tests/camfirm/BoardTest.h"
#include "tests/camfirm/Printed.h"

namespace {

bool Has(const std::string& text, const char* part) { return text.find(part) != std::string::npos; }

using ConfiguratorTest = BoardTest;

TEST_F(ConfiguratorTest, TheDefaultBoard) {
  powerOn(194);
  firmware([&] { configurator->Info(Printed::print); });
  const std::string info = Printed::take();
  EXPECT_TRUE(
      Has(info, "   VC (3)             I2C(sensor  2 focus  2 strobeA  3 strobeB -1), MultiC  1, SIF  3, MIPI  0\n"))
      << info;
  EXPECT_TRUE(Has(info, "   MultiC (#1): tot 2, Master -1 Master3A -1 ( 2, 3, )\n"));
  EXPECT_EQ(CSystemConfigurator::ConnectivitiesGet(0)->linkRate, 7'900'000'000u);
  // This board has channels 0 to 3; an index past the last gives null, not an error.
  EXPECT_EQ(CSystemConfigurator::ConnectivitiesGet(4), nullptr);
  EXPECT_EQ(machine.bus.read(0x2'2BAB'3030, 4), 0x5104'0020u);
  EXPECT_EQ(machine.bus.read(0x2'2BAB'3038, 4), 0x0444'03a0u);
  EXPECT_TRUE(CPowerSupply::instance->IsPowerOn(3, RAIL_ALL));
  EXPECT_FALSE(Has(startLog, "ERR: ")) << startLog;
}

TEST_F(ConfiguratorTest, ABoardWithSixChannelsAndBridgedBuses) {
  powerOn(80);
  EXPECT_TRUE(Has(startLog, "Board: Fail to get SOC_SPMI boot arg"));
  EXPECT_STREQ(CSystemConfigurator::ConnectivitiesGet(5)->name, "BackMorrit");
  EXPECT_EQ(configurator->MasterChannelGet(5), 5u);
  // Channel 5 isn't named here, yet it reports the new master because it shares a group with
  // channel 0. Channel 2 is outside the group and stays its own master.
  configurator->MasterChannelSet(0, 4);
  EXPECT_EQ(configurator->MasterChannelGet(5), 4u);
  EXPECT_EQ(configurator->MasterChannelGet(2), 2u);
  // A bus without a controller, or a number out of range such as -1, gives a dummy object, so
  // callers can use the result without a null check.
  for (const auto& [bus, dummy] : {std::pair{0, true}, {1, false}, {7, true}, {-1, true}})
    EXPECT_EQ(configurator->SMBInstanceGet(bus)->IsDummy(), dummy) << bus;
}

TEST_F(ConfiguratorTest, ABoardThatWaitsForItsSupplyTwice) {
  powerOn(44);
  EXPECT_TRUE(CPowerSupply::instance->IsPowerOn(0, RAIL_ALL));
}

TEST_F(ConfiguratorTest, AnUnknownBoardWithoutASupply) {
  // The chip must be gone before power-on, since the driver is looked for during the start.
  // Without it the instance stays null, and the start goes on to the GPIO drivers.
  board.bus(0).detach(camhw::PowerChip::kAddress);
  powerOn(7);
  EXPECT_TRUE(Has(startLog, "ERROR: Power Supply Driver not found!\nGPIODrvISP 14\n"));
  EXPECT_EQ(CPowerSupply::instance, nullptr);
  configurator->MasterChannelSet(2, 3);  // it is in no group
  EXPECT_EQ(configurator->MasterChannelGet(2), 2u);
  inTask([&] { configurator->GpioSet(0, true); });
  EXPECT_TRUE(Has(takeLog(), "gpio 0 not exist!"));
}

TEST_F(ConfiguratorTest, ASharedLineStaysOnForItsLastUser) {
  constexpr int kStrobeEnable = 20, kFrontClock = 2, kProjectorEnable = 22;
  powerOn();
  inTask([&] {
    // A reference, so that each check below sees the current content of the register.
    const std::uint8_t& strobeEnable = board.power.registers[0x900];
    // Switching off a line without users is logged as unbalanced and must not take the count below
    // zero, or the first user afterwards would fail to switch it on.
    configurator->GpioSet(kStrobeEnable, false);
    EXPECT_EQ(strobeEnable, 0x80);
    // The count goes 1, 2, 1, 0. The line stays on after the first release and drops only with the
    // second.
    for (const auto& [on, expected] : {std::pair{true, 0x81}, {true, 0x81}, {false, 0x81}, {false, 0x80}}) {
      configurator->GpioSet(kStrobeEnable, on);
      EXPECT_EQ(strobeEnable, expected);
    }
    // This line isn't counted: after two calls for on, a single off is enough. With a count, one
    // user would be left and the register would read 0x81.
    for (const bool on : {true, true, false}) configurator->GpioSet(kProjectorEnable, on);
    EXPECT_EQ(board.power.registers[0x90A], 0x80);

    machine.bus.write(0x2'2BAA'4240, 4, 0x31);
    configurator->GpioSet(kFrontClock, true);
    // Only bit 0 changes; the other bits of the register are kept.
    EXPECT_EQ(machine.bus.read(0x2'2BAA'4240, 4), 0x30u);
    configurator->GpioSet(kFrontClock, true);
    configurator->GpioSuspend();  // forgets the users
    // Two users were counted before the suspend. Were they still counted, this pair of calls would
    // end at two and leave the line on.
    configurator->GpioSet(kFrontClock, true);
    configurator->GpioSet(kFrontClock, false);
    EXPECT_EQ(configurator->GpioRead(kFrontClock), 0u);
    configurator->SpecialFn(9918, 0x2018'0323, 0, 0);
  });
  const std::string log = takeLog();
  EXPECT_TRUE(Has(log, "gpio 20 unbalanced ON/OFF"));
  EXPECT_TRUE(Has(
      log, "11: {GPIODrvDorvik.14 alone },                  Parvo_PP1V1_CAM_WIDE_DVDD   1    <1099 mV, 74900 uA>\n"))
      << log;
}

TEST_F(ConfiguratorTest, TheFrontCamerasLightIsAGpioLineOnSomeBoards) {
  constexpr std::uint64_t kLine12 = 0x2'2BAA'8020;
  powerOn(196);
  inTask([&] {
    // The driver is chosen by the third argument, and null is a regular answer: 0x229 has no
    // strobe here, while 0x414 has one.
    EXPECT_EQ(configurator->StrobeConfiguratorGet(nullptr, "Strobe", 0x229, 2), nullptr);
    CStrobeDriver* strobe = configurator->StrobeConfiguratorGet(nullptr, "Strobe", 0x414, 2);
    EXPECT_EQ(strobe->GetLEDType(), LED_TYPE_DISPLAY);
    EXPECT_EQ(strobe->gStrLookup(0, 0), 852u);
    strobe->SetStrobe(0);
    EXPECT_EQ(machine.bus.read(kLine12, 4), 0x41u);
    // Standby ends the light even with false as its argument.
    strobe->Standby(false);
    EXPECT_EQ(machine.bus.read(kLine12, 4), 0u);

    // The warm share falls as the colour temperature rises, from 1 at 2000 to 0 at 8000, with a
    // third at 5500.
    for (const auto& [cct, expected] : {std::pair{5500, 1 / 3.0f}, {2000, 1.0f}, {8000, 0.0f}}) {
      float intensity, warmShare;
      eFlashLEDType type;
      sPerModuleLEDCalibData calibration;
      strobe->SetCCT(cct, 0);
      strobe->GetWhitePointProjector(0, &intensity, &warmShare, &type, &calibration);
      EXPECT_NEAR(warmShare, expected, 1e-6) << cct;
    }
  });
  EXPECT_FALSE(Has(takeLog(), "Unknown"));
}

TEST_F(ConfiguratorTest, TheScreenIsNotSwitchedByTheFirmware) {
  powerOn(194);
  inTask([&] {
    CStrobeDriver* strobe = configurator->StrobeConfiguratorGet(nullptr, "Strobe", 0x414, 2);
    EXPECT_EQ(strobe->IDGet(), 0xD5FAu);
    strobe->SetStrobe(0);
    // The same call on board 196 leaves 0x41 in this register. Here the driver must leave the line
    // alone.
    EXPECT_EQ(machine.bus.read(0x2'2BAA'8020, 4), 0u);
  });
}

TEST_F(ConfiguratorTest, ThePerformanceManagerHearsOnlyOfChanges) {
  powerOn();
  // Returns what was asked for through the registers at this address, if the doorbell rang.
  const auto take = [&](std::uint64_t scratch) -> std::uint64_t {
    // The doorbell is cleared after reading, so a second call without a new request returns 0. The
    // expected bit, 1 << 3, matches the 3 given to PMPControlSetup().
    const std::uint64_t rung = machine.bus.read(0xF000'0004 + scratch, 4);
    machine.bus.write(0xF000'0004 + scratch, 4, 0);
    return rung == 1 << 3 ? machine.bus.read(0xF000'0000 + scratch, 4) : 0;
  };
  inTask([&] {
    // Nothing can be sent yet, as the registers become known only with the next call. The doorbell
    // has rung once that call is done.
    configurator->PMPFrequencyRequest(ISP_CLOCK_HIGH);
    configurator->PMPControlSetup({0x100, 0x104, 3}, {0x200, 0x204, 3});
    EXPECT_EQ(take(0x100), 300u);
    // The same request is made twice; the repeat must not ring, which take() reports as 0.
    for (const unsigned expected : {427, 0}) {
      configurator->PMPFrequencyRequest(ISP_CLOCK_MEDIUM);
      EXPECT_EQ(take(0x100), expected);
    }
    configurator->FreqDitherModeSet(2);
    configurator->DefaultISPClkControlSet(ISP_CLOCK_LOW, 427);
    // The dither mode travels in the upper half of the word and the frequency in the lower half.
    EXPECT_EQ(take(0x100), 2u << 16 | 427);
    configurator->DefaultISPClkControlSet(9, 0);
    EXPECT_EQ(take(0x100), 300u);
    // The first argument goes into the lower half and the second into the upper. The total is
    // their sum, 500 + 700 = 1200.
    for (const unsigned expected : {700 << 16 | 500, 0}) {
      configurator->PMPBandWidthRequest(500, 700);
      EXPECT_EQ(take(0x200), expected);
    }
    EXPECT_EQ(configurator->TotalBandwidthGet(), 1200u);
  });
}

TEST_F(ConfiguratorTest, TheUseOfThePipesChoosesTheTunables) {
  constexpr std::uint64_t kPipes[] = {0x2'2B80'0000, 0x2'2B90'0000};
  powerOn();
  inTask([&] {
    TunableManager& tunables = *TunableManager::GetInstance();
    // All ones mark the registers as untouched, so a call that loads nothing can be told from one
    // that loads the default values.
    for (const std::uint64_t pipe : kPipes) machine.bus.write(pipe + 0x78004, 4, ~0u);
    configurator->IspHPerfBlockInit(0, true, true, false);  // the default mode is loaded already
    EXPECT_EQ(machine.bus.read(kPipes[1] + 0x78004, 4), ~0u);
    configurator->IspHPerfBlockInit(0, false, false, false);
    for (const std::uint64_t pipe : kPipes) EXPECT_EQ(machine.bus.read(pipe + 0x78004, 4), 0xf800'f816u);
    configurator->IspHPerfBlockInit(3, true, false, true);
    for (const std::uint64_t pipe : kPipes) EXPECT_EQ(machine.bus.read(pipe + 0x7908c, 4), 2u);
    configurator->IspHPerfBlockInit(0, true, false, false);
    EXPECT_EQ(tunables.ModeGet(), TUNABLE_M2M_PIPE1);
    CIspRTResourceManager resources;
    // A manager on the stack, so the pointer must be cleared before the block ends. With it, pipe
    // 0 in use for M2M selects PIPE0; without it, the same arguments select FRONT.
    CIspRTResourceManager::instance = &resources;
    resources.PipeUseSet(0, FE_PIPE_M2M);
    configurator->IspHPerfBlockInit(2, true, 3u, false);
    EXPECT_EQ(tunables.ModeGet(), TUNABLE_M2M_PIPE0);
    CIspRTResourceManager::instance = nullptr;
    configurator->IspHPerfBlockInit(2, true, 3u, false);
    EXPECT_EQ(tunables.ModeGet(), TUNABLE_M2M_FRONT);
    configurator->SysConfigGet()->useCase = 13;
    configurator->IspHPerfBlockInitDual(2, true, 1, false);
    EXPECT_EQ(tunables.ModeGet(), TUNABLE_HIGH_RATE);
    EXPECT_EQ(machine.bus.read(kPipes[0] + 0x78004, 4), 0xf800'f816u);
    // The reset loads values of its own: the register differs from the default mode in bit 0.
    configurator->IspHPerfBlockReset();
    EXPECT_EQ(machine.bus.read(kPipes[1] + 0x78004, 4), 0xf800'f817u);
  });
  EXPECT_TRUE(Has(takeLog(), "unsupported tunableMode=4"));
}

TEST_F(ConfiguratorTest, TheRealTimeBudgetAddsUp) {
  powerOn();
  inTask([&] {
    TunableManager& tunables = *TunableManager::GetInstance();
    std::uint32_t read, write;
    tunables.InitRTDmaConfig(2, false);
    // Before any request the channel is charged a default of 1325, which the request below
    // replaces.
    EXPECT_EQ(tunables.GetRTBWR(), 1325u + 10 + 1);
    configurator->RTDmaRequest(2, 2, 1000, 10, 4.0f);  // 312.5 bytes in each µs
    tunables.ConfigRTDma(0, true, 8, 0);
    tunables.ConfigRTDma(0, true, 46, 5);
    // 1000 * 10 / 8 / 4.0 is 312.5, rounded up to 313 so that the budget covers the need. The
    // channel comes to 313 + 10 + 1 = 324.
    EXPECT_EQ(configurator->GetRTBWR(2, read, write), 313u + 10 + 1);
    // The return value is write plus read, 324 + 68, while the two parts come back through the
    // arguments.
    EXPECT_EQ(configurator->GetRTBWR(read, write), 324u + 68);
    EXPECT_EQ(read, 68u);
    configurator->PMPControlSetup({0x100, 0x104, 3}, {0x200, 0x204, 3});
    configurator->PMPBandWidthRenew();  // as at each edge of a frame
    EXPECT_EQ(machine.bus.read(0xF000'0200, 4), 324u << 16 | 68);
    // With true the channel's share is taken out again, and only the 68 for reading remains.
    tunables.InitRTDmaConfig(2, true);
    EXPECT_EQ(tunables.GetRTBWR(), 68u);

    tunables.Spawn(5 << 16);
    // The first one is still pending, so this one is refused with a log line. After the abort and
    // 10 ms, a third is taken without complaint.
    tunables.Spawn(5 << 16);
    tunables.Abort();
    KS_delay(0, 10);
    tunables.Spawn(5 << 16);  // this one goes with the manager
  });
  const std::string log = takeLog();
  // Equal positions mean at most one message, but they are also equal when there is none. The next
  // check rules that out.
  EXPECT_EQ(log.find("one alrea!!."), log.rfind("one alrea!!."));
  EXPECT_TRUE(Has(log, "one alrea!!."));
}

TEST_F(ConfiguratorTest, PowerDomainsCountTheirClients) {
  powerOn();
  camhw::PowerDomains& domains = host.chip.powerDomains;
  inTask([&] {
    CPowerControlService& power = *new CPowerControlServiceTq11("Power", configurator);
    // The call fails without a base address, yet its client stays counted.
    EXPECT_FALSE(power.RegisterDomainClientPriv(POWER_DOMAIN_DEPTH, true));
    power.SetPMUBaseAddress(camhw::PowerDomains::kBase);
    EXPECT_FALSE(domains.isOn(6));
    power.RegisterDomainClientPriv(POWER_DOMAIN_DEPTH, false);  // the client that came too early
    // Clients go 1, 2, 1, 0, and the domain is on while the count is above zero. A client left
    // over from the early call would keep it on at the end.
    for (const auto& [add, on] : {std::pair{true, true}, {true, true}, {false, true}, {false, false}}) {
      EXPECT_TRUE(power.RegisterDomainClientPriv(POWER_DOMAIN_DEPTH, add));
      EXPECT_EQ(domains.isOn(6), on);
      EXPECT_EQ(power.GetPowerStatus(POWER_DOMAIN_DEPTH), on);
    }
    EXPECT_EQ(machine.bus.read(0x2'2BA1'E000, 4), 1u);

    EXPECT_FALSE(power.PowerControl(POWER_DOMAIN_BACK_END, false));
    power.PowerServiceEnable(true);
    power.RegisterDomainClientPriv(POWER_DOMAIN_BACK_END, true);
    configurator->IspHPerfBlockReset();  // must not switch it off under a running job
    EXPECT_TRUE(domains.isOn(5));
    power.RegisterDomainClientPriv(POWER_DOMAIN_BACK_END, false);
    EXPECT_FALSE(domains.isOn(5));

    power.SetPMUBaseAddress(0x3C00'0000);  // nothing answers there
    power.Resume();
    delete &power;
  });
  const std::string log = takeLog();
  EXPECT_TRUE(Has(log, "PMU address already set"));
  // A switch that is not confirmed gives up after 1000 ms and is logged, so Resume() returns.
  EXPECT_TRUE(Has(log, "PowerControlSet: slow shutdown,  Failed with 1000 ms\n"));
}

}  // namespace

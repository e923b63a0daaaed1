#include "camfirm/drivers/POWER/CPowerSupply.h"

#include "camfirm/drivers/GPIO/CGPIODriverDorvik.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/POWER/Dorvik/CPowerSupplyDorvikVariants.h"
#include "tests/camfirm/BoardTest.h"

namespace {

// Writes down what reaches the power chip ("305=1") and the GPIO block ("@200=0"), with "~" for each pause.
class PowerTest : public BoardTest {
 protected:
  static constexpr std::uint64_t kLines = 0x2'2BAA'4000;

  PowerTest() {
    board.power.onWrite = [this](std::uint16_t number, std::uint8_t value) { note("", number, value); };
    machine.bus.attach(kLines + 0x200, 0x80, clocks_);
    machine.bus.attach(kLines + 0x4000, 0x40, shutdowns_);
  }
  ~PowerTest() override { powerOff(); }

  // Starts with everything switched off.
  void start(std::uint32_t platform) {
    powerOn(platform);
    inTask([] { CPowerSupply::instance->TurnOffAllRail(); });
  }

  std::string trace(std::function<void(CPowerSupply&)> request) {
    trace_.clear();
    inTask([&] {
      request(*CPowerSupply::instance);
      CPowerSupply::instance->WaitHWReady();
    });
    return trace_;
  }
  std::string on(std::uint64_t device, ePowerRail rail = RAIL_ALL) {
    return trace([&](CPowerSupply& supply) { supply.TurnOnPower(device, rail); });
  }
  std::string off(std::uint64_t device) {
    return trace([&](CPowerSupply& supply) { supply.TurnOffPower(device, RAIL_ALL); });
  }

 private:
  struct Lines : machine::Cells {
    Lines(PowerTest& owner, std::uint64_t offset) : test(owner), first(offset) {}
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
      test.note("@", first + offset, value);
      Cells::write(offset, bytes, value);
    }
    PowerTest& test;
    std::uint64_t first;
  };

  void note(const char* mark, unsigned number, unsigned value) {
    const bool paused = machine.clock.now() - std::exchange(last_, machine.clock.now()) > kMillisecond * 8 / 10;
    char text[24];
    std::snprintf(text, sizeof text, "%s%s%x=%x", trace_.empty() ? "" : paused ? " ~ " : " ", mark, number, value);
    trace_ += text;
  }

  Lines clocks_{*this, 0x200};
  Lines shutdowns_{*this, 0x4000};
  std::string trace_;
  std::uint64_t last_ = 0;
};

TEST_F(PowerTest, TheRearCamerasShareTheirSuppliesUntilBothAreOff) {
  start(194);
  EXPECT_EQ(on(0), "302=1 30b=1 ~ 900=81 304=1 305=1 902=81 ~ @200=0 ~ @4000=41");
  EXPECT_EQ(on(1), "302=1 30b=1 ~ 900=81 30c=1 308=1 307=1 ~ @220=0 ~ @4004=41");
  EXPECT_EQ(on(1), "302=1 30b=1 ~ 900=81");
  EXPECT_EQ(off(0), "@4000=0 ~ @200=1 304=0 305=0 902=0");
  EXPECT_EQ(off(1), "@4004=0 ~ @220=1 30c=0 308=0 307=0 ~ 900=80 302=0");
}

TEST_F(PowerTest, TheFrontCamerasShareAClock) {
  start(194);
  EXPECT_EQ(on(2), "306=1 303=1 @240=0 ~ @4014=41");
  EXPECT_EQ(on(3), "@240=0 904=81 309=81 ~ @4018=41");
  EXPECT_EQ(off(3), "@4018=0 904=0 309=0");
  on(3);
  EXPECT_EQ(off(2), "@4014=0 ~ 306=0 303=0");
  EXPECT_EQ(off(3), "@4018=0 904=0 309=0 @240=1");
}

TEST_F(PowerTest, ACameraThatWasLeftOnIsCycled) {
  script("bootargs 0 0 0 0 0 0 0 0 0 0 0 0 5 0\nbootinfo arguments 14\n");  // the wide camera on its regulator
  start(194);
  board.power.registers[0x30A] = 1;
  EXPECT_EQ(on(0, RAIL_SENSOR),
            "302=1 30b=1 ~ 900=81 @4000=0 ~ @200=1 304=0 30a=0 ~ 304=1 305=1 30a=1 ~ @200=0 ~ @4000=41");
  EXPECT_NE(takeLog().find("WIDE power sb off: enabling clock cycling, bitfield: 0x1\n"), std::string::npos);
}

TEST_F(PowerTest, TheBoardWithoutATeleCamera) {
  start(196);
  EXPECT_EQ(on(0), "900=81 302=1 30b=1 304=1 305=1 902=81 ~ @200=0 ~ @4000=41 900=81");
  EXPECT_EQ(on(1, RAIL_SENSOR), "");
  EXPECT_EQ(on(2), "306=1 303=1 ~ @220=0 @4014=41");
  EXPECT_EQ(on(3), "2800=a5 @240=0 308=81 309=81 ~ @4018=41 ~ 30b=1 ~ 90a=81 @240=0");
  EXPECT_EQ(off(0), "900=80 @4000=0 ~ @200=1 304=0 305=0 902=0 900=80 302=0");
  EXPECT_EQ(off(3), "@4018=0 @240=1 308=0 309=0");
}

TEST_F(PowerTest, TheEarlierBoardsCheckTheTeleCameraForAShort) {
  start(162);
  constexpr char kBefore[] = "302=1 309=1 30b=1 ~ 900=81 2300=64 916=41 305=1 ~ @234=0 4000=16 4000=16 4000=16 ";
  constexpr char kAfter[] = "307=1 30c=1 ~ 904=81 @224=1 @204=1";
  EXPECT_EQ(on(1, RAIL_SENSOR), std::string(kBefore) + kAfter);
  EXPECT_EQ(off(1), "@224=0 904=80 @234=1 30c=0 305=0 307=0 900=80 30e=0 302=0 309=0");
  board.power.adc[22] = 2200;
  EXPECT_EQ(on(1, RAIL_SENSOR), std::string(kBefore) + "305=40 " + kAfter);
  EXPECT_NE(takeLog().find("TELE Camera DVDD shorted error: LDO10= 0.805861V"), std::string::npos);
}

TEST_F(PowerTest, OneBoardNeverSwitchesItsFrontCameraOff) {
  start(164);
  EXPECT_EQ(off(2), "");
  EXPECT_EQ(board.power.registers[0x306], 1);
}

TEST_F(PowerTest, ABoardWithoutTheChipDrivesOnlyTheLines) {
  board.bus(0).detach(camhw::PowerChip::kAddress);
  start(167);
  EXPECT_EQ(configurator->SMBInstanceGet(0)->ErrorCountGet(), 0u);
  EXPECT_EQ(on(0), "@200=0 @400c=41");
  EXPECT_EQ(on(1), "");
  EXPECT_EQ(off(0), "@400c=0 @200=1");
  EXPECT_EQ(trace([](CPowerSupply& supply) { supply.Reset(); }), "@220=0 @4000=41 @240=0 @4004=41");
}

TEST_F(PowerTest, FlagsAndTimesFollowTheRequests) {
  start(194);
  trace([](CPowerSupply& supply) {
    supply.TurnOnPower(1, RAIL_FOCUS);
    supply.TurnOnPower(2, RAIL_ALL);
    EXPECT_TRUE(supply.IsPowerOn(1, RAIL_FOCUS) && supply.IsPowerOn(2, RAIL_ALL));
    EXPECT_FALSE(supply.IsPowerOn(1, RAIL_SENSOR) || supply.IsPowerOn(1, RAIL_ALL));
    EXPECT_NE(supply.GetPowerOnTimeCode(2), CPowerSupply::kNeverOn);
    supply.TurnOffSelRail(0b100, 64);
    EXPECT_FALSE(supply.IsPowerOn(2, RAIL_SENSOR));
    EXPECT_EQ(supply.GetPowerOnTimeCode(2), CPowerSupply::kNeverOn);
    EXPECT_TRUE(supply.IsPowerOn(1, RAIL_FOCUS));
    supply.Reset();
    EXPECT_FALSE(supply.IsPowerOn(1, RAIL_FOCUS));
  });
  EXPECT_EQ(on(4), "");
  EXPECT_EQ(on(0, ePowerRail{6}), "");
}

TEST_F(PowerTest, MoreCallersThanReplySemaphoresEachWaitForTheirOwnRequest) {
  start(194);
  inTask([] {
    static int waiting;
    waiting = 12;
    const auto caller = [] {
      const auto device = reinterpret_cast<std::uintptr_t>(KS_inqtask_arg(0)) % 4;
      CPowerSupply::instance->TurnOnPower(device, RAIL_ALL);
      EXPECT_TRUE(CPowerSupply::instance->IsPowerOn(device, RAIL_ALL));
      --waiting;
      CTaskPool::instance->Terminate(0);
    };
    for (std::uintptr_t i = 0; i < 12; ++i)
      CTaskPool::instance->Spawn("Caller", 30, 1024, caller, reinterpret_cast<void*>(i), true);
    while (waiting) KS_delay(0, 1);
  });
}

TEST_F(PowerTest, PowerDownSwitchesEverythingOff) {
  powerOn(194);
  powerOff();
  for (const int reg : {0x302, 0x303, 0x305, 0x309, 0x30B, 0x30C}) EXPECT_EQ(board.power.registers[reg], 0) << reg;
  for (const int reg : {0x900, 0x902, 0x904, 0x90A}) EXPECT_EQ(board.power.registers[reg], 0x80) << reg;
  EXPECT_EQ(CPowerSupply::instance, nullptr);
}

TEST_F(PowerTest, AuxiliaryOutputsAndMeasurements) {
  start(194);
  EXPECT_EQ(trace([](CPowerSupply& supply) {
              supply.MiscOutputSet(POWER_OUTPUT_VCM_BOOST, 0, 1, 0);
              supply.MiscOutputSet(POWER_OUTPUT_ADC_SUPPLY, 0, 1, 0);
              supply.MiscOutputSet(POWER_OUTPUT_ADC_SUPPLY, 0, 1, 1);
              supply.MiscOutputSet(POWER_OUTPUT_LASER, 0, 1, 1);
            }),
            "1901=b0 2200=89 2b00=9d");

  board.power.adc[21] = 3;
  trace([](CPowerSupply& supply) {
    sPowerSupplyMeasurements all{sPowerSupplyMeasurements::kPrintAll};
    EXPECT_EQ(supply.MeasurementsReadGet(&all), 1);
  });
  EXPECT_NE(takeLog().find("LDO_04:  \t2.852 V,  \t17.800 mA\nLDO_09:  \t2.852 V,  \t744 uA\nLDO_10:  \t1.100 V,"),
            std::string::npos);
}

TEST_F(PowerTest, TheExpanderConvertsItsChannels) {
  start(194);
  const struct {
    std::uint32_t channel;
    std::uint16_t code;
    float value;
  } cases[] = {{19, 100, 17750}, {0, 0, 2500}, {0, 1000, 3110.5f}, {88, 3000, 68.8f}, {185, 10, 25600}, {17, 100, 0}};
  inTask([&] {
    for (const auto& c : cases) {
      board.power.adc[c.channel] = c.code;
      EXPECT_FLOAT_EQ(CGPIODriverDorvik::Instance()->GetOutputs(c.channel, false), c.value) << c.channel;
    }
    board.power.registers[0x415A] = 0;
    EXPECT_EQ(CGPIODriverDorvik::Instance()->GetOutputs(19, false), 0);
    CGPIODriverDorvik::Instance()->SpecialFn(0xADC, 8, 4, 0);  // a list outside the shared memory
  });
  EXPECT_NE(takeLog().find("ADC timeout on channel 19"), std::string::npos);
}

TEST(PowerModeTest, FollowsTheBootArgumentsAndTheStrap) {
  const struct {
    bool strap;
    std::uint32_t forced, revision, board, mode;
  } cases[] = {{false, 0, 5, 0, 0},        {false, 0, 0, 0, 1},        {true, 0, 5, 0, 1},
               {false, 0, 5, 1u << 31, 1}, {false, 0, 1, 1u << 30, 1}, {false, 0, 0, 1u << 30, 0},
               {true, 6, 0, 0, 2},         {false, 1, 5, 0, 1},        {false, 3, 5, 0, 0}};
  for (const auto& c : cases)
    EXPECT_EQ(CPowerSupplyDorvikScripted::ModeOf(c.strap, c.forced, c.revision, c.board), c.mode) << &c - cases;
}

TEST(PowerRailMappingTest, SkipsUnknownTokens) {
  const sPowerRailDescr list[] = {{0xAA55'0001, 7},  {0xAA55'000B, 8},           {0xAA55'0003, 9},
                                  {0xAA55'000A, 10}, {sPowerRailDescr::kEnd, 0}, {0xAA55'0004, 11}};
  sPowerRailInfo info;
  CPowerSupply::PowerRailMapping(list, &info);
  constexpr std::uint16_t kNone = sPowerRailInfo::kNone;
  EXPECT_EQ(std::to_array(info.gpio),
            (std::array<std::uint16_t, 10>{9, kNone, kNone, kNone, kNone, kNone, kNone, 10, 7, kNone}));
}

}  // namespace

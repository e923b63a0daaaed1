#include "camfirm/drivers/CAPACITY/CGulVash.h"

#include <memory>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "tests/camfirm/service/ServiceTest.h"

namespace {

class CGulVashTest : public ServiceTest {
 protected:
  static constexpr unsigned kBus = 3;
  static constexpr std::uint16_t kStatus = 0x6088;

  CGulVashTest() {
    host.chip.board.bus(kBus).setPowered(chip.kAddress, true);  // This fixture has no power supply.
    chip.registers[kStatus] = 0;
    firmware([this] { bus = new CSMBusController("Smb", services, 0x2'2BAB'3000, kBus, 20); });
  }

  std::unique_ptr<CGulVash> probe() { return std::unique_ptr<CGulVash>(CGulVash::IsAttached(bus, "GVZ", nullptr)); }
  void expectLogged(std::initializer_list<const char*> lines) {
    script("run 20ms\n");
    for (const char* line : lines) EXPECT_TRUE(logged(line)) << line << "\n" << host.log.text();
  }

  camhw::CapacitanceChip& chip = host.chip.board.capacitance;
  CSMBusController* bus = nullptr;
};

TEST_F(CGulVashTest, AnUnarmedChipIsReadAndMeasures) {
  chip.registers[0x0080] = 0x2221'1111;
  chip.registers[0x00A0] = 0x5333'3322;
  chip.registers[0x00C0] = 0xFFFF'4444;
  firmware([this] {
    auto device = probe();
    ASSERT_TRUE(device);
    EXPECT_EQ(chip.memoryBytesRead, 192u);
    EXPECT_EQ(device->GetZemraBuild(), 0x42);
    std::size_t length = 0;
    EXPECT_EQ(std::strlen(device->GetZemraSN(&length)), 17u);
    EXPECT_NEAR(device->TemperatureCal(10000), 25, 0.1);
    EXPECT_NEAR(device->TemperatureCal(50.0f), 46.6, 0.5);

    EXPECT_EQ(device->Capacitance(GVZ_CAP_START), 0u);
    EXPECT_EQ(device->Capacitance(GVZ_CAP_COLLECT), 31153u);
    chip.measures = false;
    EXPECT_EQ(device->Capacitance(GVZ_CAP_MEASURE), 0u);
    device.reset();
    EXPECT_EQ(chip.registers[0x88C0], 0u);
  });
  expectLogged({"GVZ unarmed: 0", "thresholds: 11111 22222 33333 44445", "GVZ Cap: 31153", "Bricked? 0"});
}

TEST_F(CGulVashTest, TheStateDecidesWhatIsPossible) {
  firmware([this] {
    std::string accepted;
    for (std::uint32_t state = 1; state < 8; ++state) {
      chip.registers[kStatus] = 0xFFFF'FC00 | state << 1;
      if (const auto device = probe())
        accepted += std::to_string(state) + (device->Capacitance(GVZ_CAP_MEASURE) ? "m" : "");
    }
    EXPECT_EQ(accepted, "126m");
    EXPECT_EQ(std::tuple(chip.memoryBytesRead, chip.registers[0x8840], chip.registers[0x8880]),
              std::tuple(0u, 0xDEAD'C0DEu, 0u));
    chip.registers[kStatus] = 0xFFFF'FC00 | 2 << 1;
    EXPECT_EQ(probe()->GetZemraBuild(), 0x42);  // An armed chip's map is read when it is needed.

    chip.registers[0xE03F] = 0x1234;
    EXPECT_FALSE(probe());
    host.chip.board.bus(kBus).detach(chip.kAddress);
    EXPECT_FALSE(probe());
  });
  expectLogged({"GVZ invalid: 1234", "status FAIL 2", "status FAIL 1"});
}

TEST_F(CGulVashTest, OlderMapsAndTheHostsCopy) {
  const auto newer = chip.memory;
  chip.memory = {4, 0, 0x1A, 0xA6};
  chip.memory[28] = 0x31, chip.memory[29] = 0x02, chip.memory[37] = 3, chip.memory[172] = 35;
  std::ranges::copy(std::array{0x40, 0x25, 0x12, 0x34, 0x55, 0x06, 0x09, 0x87}, &chip.memory[60 + 11 * 8]);
  firmware([&] {
    const auto device = probe();
    EXPECT_EQ(chip.memoryBytesRead, 216u);
    std::size_t length = 0;
    device->OTPDataGet(&length);
    EXPECT_EQ(device->TemperatureCal(10000), sNtcCalibration::kInvalid);

    device->SetZemraParams(newer.data(), newer.size());
    device->GetOTPMap(false);
    host.chip.board.bus(kBus).detach(chip.kAddress);
    device->GetOTPMap(true);
    EXPECT_NEAR(device->TemperatureCal(10000), 25, 0.1);
    device->OTPDataGet(&length);
  });
  expectLogged({"Integrator 03, Plat 02", "Zelvan vendor 05, Zelvan version 01, Zelvan variant 02",
                "Config Name: C3102C", "FOL Number: 00000000011ABCDEF",
                "HCS:  PTOT 0987 mW, CWL 940.25 nm, TEMP 55.06 C, SPW 1.234 nm", "read from FDR Build: C42, Version:6",
                "Station ID: 000"});
}

}  // namespace

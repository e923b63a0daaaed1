#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"

#include <optional>

#include "sensfirm/Vnx/bus/I2CController.h"
#include "tests/sensfirm/Vnx/BusTest.h"

namespace {

// A board whose radar has no sequencer.
class I2CBoard : public TargetConfig {
 public:
  static constexpr std::uint8_t kDataPin = 28;

  explicit I2CBoard(I2CController* controller) : TargetConfig(pins(), {}), controller_(controller) {}
  I2CController* itemController(std::uint32_t) const override { return controller_; }

 private:
  static Settings pins() {
    Settings pins;
    pins.fill(kUnset);
    pins[kRadarPin] = kDataPin;
    return pins;
  }

  I2CController* controller_;
};

struct Scan {
  bool isValid;
  std::uint64_t time;
};

class VL62L0Test : public BusTest {
 protected:
  void attachSlaves() override {
    constexpr std::uint8_t kAddress = 0x58;
    host().chip.pins.drive(I2CBoard::kDataPin, true);
    radar.emplace(machine().clock, [] {
      host().chip.pins.drive(I2CBoard::kDataPin, false);
      host().chip.pins.drive(I2CBoard::kDataPin, true);
    });
    host().chip.buses.i2c[0].bus.attach(kAddress, *radar);
  }

  static I2CController* startController() {
    static I2CController controller(&_mvk_smb_0);
    controller.init(0);
    return &controller;
  }
  static void keep(void*, bool isValid, std::uint64_t time) { scans.push_back({isValid, time}); }

  static inline std::optional<senshost::Radar> radar;
  static inline std::vector<Scan> scans;
};

TEST_F(VL62L0Test, MeasuresOverI2C) {
  runWithRunLoop([](RunLoop& main) {
    constexpr std::uint8_t kAllPaths = 255;
    constexpr std::uint32_t kRepetitions = 505;
    TarvekStatus status;
    const I2CBoard board(startController());
    VL62L0 chip(status, board);
    ASSERT_EQ(chip.probe(), VNX_ST_OK);
    EXPECT_EQ(chip.configure(), VNX_ST_OK);
    EXPECT_EQ(chip.searchGain(), VNX_ST_OK);
    chip.listen(&main, keep, nullptr);

    radar->echo = {1, 2, 3, 4, 5, 6};
    for (std::size_t done = 1; done <= 2; ++done) {
      const std::uint64_t start = microseconds();
      EXPECT_EQ(chip.startMeasurement(kAllPaths), VNX_ST_OK);
      serve(main, 20'000);
      ASSERT_EQ(scans.size(), done);
      EXPECT_TRUE(scans.back().isValid);
      EXPECT_NEAR(scans.back().time - start, 8'300, 500);
      EXPECT_EQ(chip.result().counts[0], kRepetitions);
      EXPECT_EQ(chip.result().sums[2].b, 6 * kRepetitions);
      EXPECT_EQ(chip.trimOscillator(), VNX_ST_OK);  // which needs the pin for itself
    }

    radar->fails = true;
    chip.startMeasurement(kAllPaths);
    serve(main, 20'000);
    ASSERT_EQ(scans.size(), 3u);
    EXPECT_FALSE(scans.back().isValid);
    EXPECT_EQ(status.counters().badStatus, 1);
  });
}

TEST_F(VL62L0Test, NeedsABus) {
  run([] {
    TarvekStatus status;
    const I2CBoard board(nullptr);
    EXPECT_EQ(VL62L0(status, board).probe(), VNX_ST_ERROR);
  });
}

TEST_F(VL62L0Test, TransfersInPiecesGoOnWithTheNextRegister) {
  struct Slave : machine::I2CSlave {
    std::vector<std::uint8_t> written;
    void write(std::uint8_t byte) override { written.push_back(byte); }
    std::uint8_t read() override { return written.back(); }
  };
  run([] {
    constexpr std::uint8_t kAddress = 0x30;
    Slave slave;
    host().chip.buses.i2c[0].bus.attach(kAddress, slave);
    VL62L0I2CDevice device(startController(), kAddress << 1, {.read = 2, .write = 3});
    const std::uint8_t data[] = {1, 2, 3, 4};
    std::uint8_t read[5];
    EXPECT_EQ(device.write(10, data, sizeof data), VNX_ST_OK);
    EXPECT_EQ(device.read(20, read, sizeof read), VNX_ST_OK);
    EXPECT_EQ(slave.written, (std::vector<std::uint8_t>{10, 1, 2, 3, 13, 4, 20, 22, 24}));
    EXPECT_EQ(std::vector(read, read + 5), (std::vector<std::uint8_t>{20, 20, 22, 22, 24}));
  });
}

}  // namespace

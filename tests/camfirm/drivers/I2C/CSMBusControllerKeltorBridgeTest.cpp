#include "camfirm/drivers/I2C/CSMBusControllerKeltorBridge.h"

#include <gmock/gmock.h>

#include <random>

#include "camfirm/bases/CGPIODriver.h"
#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "standins/camhw/board/BridgeChip.h"
#include "tests/camfirm/drivers/SPMI/SpmiTest.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Revision = camhw::BridgeChip::Revision;
using testing::HasSubstr;

constexpr unsigned kChannel = 1;
constexpr std::uint16_t kChip = 0x20;
constexpr std::uint32_t kDefault = kBusDefaultTimeout;

// The bridge's own lines, of which only the revision matters.
struct BridgeLines : CGPIODriver {
  explicit BridgeLines(Revision revision) : CGPIODriver("Lines", nullptr, 0, 0) {
    revision_ = revision == Revision::A0 ? 0x81 : 0xC9;
  }
  bool GpioSet(std::uint32_t, bool) override { return false; }
  std::uint32_t GpioRead(std::uint32_t) override { return 0; }
};

class BridgeTest : public SpmiTest, public testing::WithParamInterface<Revision> {
 protected:
  BridgeTest() {
    bridge.bus(kChannel).attach(kChip, chip);
    inTask([this] {
      BridgeLines lines(GetParam());
      for (const unsigned channel : {0u, kChannel})
        EXPECT_EQ(configurator->SmbBridgeControllerInit(4 + channel, &lines), 0);
    });
    bus = configurator->SMBInstanceGet(4 + kChannel);
  }
  ~BridgeTest() override { powerOff(); }

  int Batch(std::size_t bytes, std::uint32_t priority) {
    static constexpr std::uint8_t kZeros[64] = {};
    for (std::size_t part; bytes != 0; bytes -= part) {
      part = bytes > 65 ? 50 : bytes;
      bus->EnqueueWrite(kChip, kZeros, 2, kZeros, part - 5, priority);
    }
    return bus->TriggerNow();
  }

  camhw::BridgeChip bridge{machine, master, GetParam()};
  camhw::WideRegisters chip;
  CSMBusController* bus = nullptr;
};

TEST_P(BridgeTest, FramesItsCommands) {
  chip.setValue(0x1234, 4, 0xA1B2'C3D4);
  inTask([&] {
    bus->EnqueueQuickWrite(kChip, 0x0100, 2, 0x5678, 2, kDefault);
    Bytes read(4);
    EXPECT_EQ(bus->ReadRegisters(kChip, 0x1234, read.data(), 4), BUS_OK);
    EXPECT_EQ(read, (Bytes{0xA1, 0xB2, 0xC3, 0xD4}));
  });
  EXPECT_EQ(bridge.commandBytes,
            GetParam() == Revision::A0
                ? (Bytes{0x12, 4, 0x40, 1, 0, 0x56, 0x78, 0x22, 2, 0x40, 0x12, 0x34, 0x23, 4, 0x41})
                : (Bytes{0x06, 3, 0x40, 1, 0, 0x56, 0x78, 0x0A, 1, 0x40, 0x12, 0x34, 0x0B, 3, 0x41}));

  Bytes page(65);
  inTask([&] {
    EXPECT_EQ(bus->ReadRegisters(kChip, 0, page.data(), 65), GetParam() == Revision::A0 ? BUS_OK : BUS_FAILED);
  });
}

TEST_P(BridgeTest, ASensorGetsTheSameRegistersAsOverANativeChannel) {
  camhw::SensorChip bridged(machine, camhw::imx405());
  bridge.bus(kChannel).attach(bridged.model.address, bridged);
  for (CSMBusController* to : {configurator->SMBInstanceGet(0), bus}) {
    inTask([&] {
      const std::unique_ptr<CImageSensor> sensor(
          CImageSensorIMX405::IsAttached(to, "Sensor", configurator, nullptr, 0, 0));
      ASSERT_TRUE(sensor);
      sensor->ModuleInfoGet();
      EXPECT_EQ(sensor->ConfigSet(1), 0);
      for (std::uint16_t step = 1; step < 40; ++step) {
        EXPECT_EQ(sensor->ExposureWithTotalVUpdate(7300 + step, 100'000 * step), 0);
        EXPECT_EQ(sensor->AnalogGainUpdate(256 + 20 * step), 0);
        KS_delay(0, 1);
      }
    });
  }
  EXPECT_GT(bridged.gain(), 3.9);
  EXPECT_TRUE(bridged.registers == board.wide.sensor.registers);
}

TEST_P(BridgeTest, ABatchNeedsRoomAndTime) {
  inTask([&] {
    EXPECT_EQ(Batch(193, SIB_LP), BUS_FAILED);
    bus->RegisterVBlankMargin([](void*, eDeviceI2CUpdateType) { return 80u; }, nullptr);
    bus->EnqueueQuickWrite(kChip, 0, 2, 1, 2, kDefault);
    EXPECT_EQ(bus->Trigger(true, I2C_UPDATE_EXPOSURE, 0), BUS_NO_TIME);
    EXPECT_TRUE(bridge.commandBytes.empty());

    bridge.holdClock(kChannel, true);
    EXPECT_EQ(Batch(10, SIB_HP), BUS_OK);
    EXPECT_EQ(Batch(60, SIB_HP), BUS_OK);
    EXPECT_EQ(Batch(140, SIB_LP), BUS_NO_ROOM);
    // The first revision takes no command behind one that stands, and the caller is told.
    EXPECT_EQ(Batch(10, SIB_LP), GetParam() == Revision::A0 ? BUS_NO_ROOM : BUS_OK);
    bridge.holdClock(kChannel, false);
    EXPECT_EQ(bus->Wait(5, SIB_LP), BUS_OK);
    EXPECT_EQ(Batch(190, SIB_LP), BUS_OK);
  });
  EXPECT_THAT(takeLog(), HasSubstr("HP FIFO will overflow, redirect 60 to LP"));
}

TEST_P(BridgeTest, AnErrorEventIsClearedAndCounted) {
  bridge.registers[0x3120] = 0x05;
  master.raise(26 + kChannel);
  EXPECT_THAT(takeLog(), HasSubstr("Got an ERROR_1 event 0x5"));
  EXPECT_EQ(std::tuple(bridge.registers[0x3120], bridge.registers[0x3117], bus->ErrorCountGet()),
            std::tuple(0, 0x2D, 1));
}

TEST_P(BridgeTest, AmongRefusalsAndStallsEveryCallerGetsItsOwnDataOrAnError) {
  for (unsigned reg = 0; reg < 0x100; ++reg) chip.setValue(0x1000 + 2 * reg, 2, reg * 257 + 1);
  std::mt19937 random(7);
  int succeeded = 0, expected = 0;
  for (int round = 0; round < 300; ++round) {
    inTask([&] {
      for (unsigned writes = random() % 20; writes > 0; --writes)
        bus->EnqueueQuickWrite(random() % 12 ? kChip : kChip + 1, random() % 0x100, 2, 0, 1, kDefault);
      if (random() % 2) bus->TriggerNow();
      if (random() % 6 == 0) {
        bridge.holdClock(kChannel, true);
        machine.clock.after(random() % (25 * kMillisecond), [&] { bridge.holdClock(kChannel, false); });
      }

      const bool present = random() % 5;
      const unsigned reg = random() % 0x100;
      const std::uint8_t number[] = {static_cast<std::uint8_t>(0x10 + reg / 128), static_cast<std::uint8_t>(2 * reg)};
      std::uint8_t bytes[2] = {};
      const int result = bus->ReadWithPriority(present ? kChip : kChip + 1, number, 2, bytes, 2, SIB_LP, kDefault);
      expected += present;
      succeeded += result == BUS_OK;
      EXPECT_TRUE(result != BUS_OK || (present && (bytes[0] << 8 | bytes[1]) == std::uint16_t(reg * 257 + 1))) << round;
      KS_delay(0, 25);
    });
  }
  EXPECT_GT(succeeded, expected * 8 / 10);

  inTask([&] {
    EXPECT_EQ(bus->Write(kChip, 0, std::uint8_t{1}, kDefault), BUS_OK);
    bus->Info(CLogger::Print);
  });
  EXPECT_THAT(takeLog(), HasSubstr("Request pool avalibility = 128"));
}

INSTANTIATE_TEST_SUITE_P(Revisions, BridgeTest, testing::Values(Revision::A0, Revision::B0));

}  // namespace

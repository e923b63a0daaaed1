/*
 * These tests exercise the common image sensor code through a small concrete sensor and, at the
 * end, a dummy that simulates frames. Register lists go through the sensor to a recording bus or a
 * modelled chip, where the bytes that arrive are compared. Timing, exposure and HDR queries depend
 * on the mode chosen with ConfigSet, so it has to come before them. The sensor's code runs in a
 * task once the board has power.
 */
#include "camfirm/bases/CImageSensor.h"

#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "tests/camfirm/BoardTest.h"
#include "tests/camfirm/Printed.h"
#include "tests/camfirm/drivers/RecordingBus.h"

namespace {

// Expected times follow from these numbers: 5000 clocks at 500 MHz make a line of 10 microseconds,
// so 3024 lines take 30240 and 3300 take 33000.
constexpr sCImageSensorConfig kModes[] = {
    {.outputWidth = 4032,
     .outputHeight = 3024,
     .maxFrameRate = 30 * 256,
     .minFrameRate = 2 * 256,
     .lineLength = 5000,
     .frameLength = 3300,
     .pixelClock = 500'000'000,
     .blackLevel = 64,
     .cropX = 96,
     .cropY = 76},
    {.binV = 1, .lineLength = 1000, .pixelClock = 1'000'000, .pixelFormat = FE_RAW12},
};

struct Sensor : CImageSensorPlaceholder {
  explicit Sensor(CSMBusController* bus) : CImageSensorPlaceholder("Sensor", nullptr, kModes, false) {
    bus_ = bus;
    dataSize_ = 16;
    data_ = static_cast<std::uint8_t*>(_ffwCalloc(dataSize_, 1));
  }
  int StreamingStart() override { return 0; }
  int StreamingStop() override { return 0; }
  bool IsHDRConfiguration(std::uint32_t config) const override { return config == 1; }
  int ExposureUpdate(std::uint32_t clocks) override {
    exposure = clocks;
    return 0;
  }
  // Fills just the requested range with the number of the load, so a test can tell from the bytes
  // which load they came from. As long as nvmCached_ is set it does nothing.
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override {
    if (nvmCached_) return 0;
    std::memset(data_ + offset, ++loads, length);
    nvmCached_ = true;
    return 0;
  }
  using CImageSensor::hdrRatioRequested_, CImageSensor::outputter_;

  std::uint32_t exposure = 0;
  int loads = 0;
};

// The placeholder's address is no I2C address; its low seven bits reach the bus.
constexpr std::uint8_t kAddress = CImageSensorPlaceholder::kId & 0x7F;

using ImageSensorTest = BoardTest;

TEST_F(ImageSensorTest, ListsGoOutAsBursts) {
  powerOn();
  inTask([] {
    RecordingBus bus;
    Sensor sensor(&bus);
    // Only neighbouring addresses share a burst. The missing 0x0102 starts a new one, and so does
    // the step from 0xffff to 0, which is no neighbour. Values are cut to their low byte: 0x1a1
    // goes out as a1.
    const sSensorRegister gaps[] = {{0x0100, 0x1a1}, {0x0101, 0xa2}, {0x0103, 0xa3}, {0xffff, 0xa4}, {0, 0xa5}};
    sensor.sendSensorConfig(std::size(gaps), gaps);
    EXPECT_EQ(bus.take(), "ef:0100a1a2 ef:0103a3 ef:ffffa4 ef:0000a5 ");

    sSensorRegister run[70];
    for (std::uint16_t i = 0; i < 70; ++i) run[i] = {static_cast<std::uint16_t>(0x200 + i), 0x11};
    sensor.sendSensorConfig(70, run);
    // A burst holds at most 59 values, so 70 registers go out as 59 from 0x200 and 11 from 0x23b.
    EXPECT_EQ(bus.take(), "ef:0200" + std::string(2 * 59, '1') + " ef:023b" + std::string(2 * 11, '1') + ' ');

    const std::uint16_t addresses[65] = {0x3000, 0x3002};
    const std::uint8_t values[65] = {5, 6};
    EXPECT_EQ(sensor.CustomSettingsSet(2, addresses, values), 0);
    // 65 settings are refused, and the two accepted before remain to be programmed.
    EXPECT_EQ(sensor.CustomSettingsSet(65, addresses, values), 1);
    sensor.CustomSettingsProgram();
    EXPECT_EQ(bus.take(), "ef:300005 ef:300206 ");
  });
}

TEST_F(ImageSensorTest, AQueuedListReachesTheChip) {
  camhw::WideRegisters chip;
  board.bus(1).attach(kAddress, chip);
  powerOn();
  inTask([&] {
    Sensor sensor(configurator->SMBInstanceGet(1));
    sSensorRegister list[] = {{0x0100, 1}, {0x0101, 2}, {0x0102, 3}, {0x0104, 4}};
    sensor.sendSensorConfigQueued(std::size(list), list);
    // The list and the sensor are local, so the queued transfer gets time to finish before they
    // go.
    KS_delay(0, 2);
  });
  // Nothing wrote 0x0103, which therefore reads as 0 between the two bursts.
  EXPECT_EQ(chip.value(0x0100, 4), 0x0102'0300u);
  EXPECT_EQ(chip.registers[0x0104], 4);
}

TEST_F(ImageSensorTest, TheDumpShowsTheNewestEventsOldestFirst) {
  powerOn();
  inTask([] {
    Sensor sensor(nullptr);
    // With the write below this makes 300 events in a log of 256, so the oldest 44 are gone. The
    // dump starts at slot 44, ends at slot 299 - 256 = 43, and has one line more for the counter.
    for (std::uint32_t i = 0; i < 299; ++i) sensor.EventLog(CImageSensor::EVT_FVSYNC, 3'000'000 * i, i);
    sensor.EventLog(CImageSensor::EVT_I2C_WRITE, 0x0155, 26);
    sensor.outputter_ = Printed::print;
    sensor.EventDump();
  });
  const std::string dump = Printed::take();
  EXPECT_EQ(std::ranges::count(dump, '\n'), 257);
  EXPECT_NE(dump.find("evtCounter 300\nSensor -44:     [FVSync] \t->         ts: [22.000000] fc= 44\n"),
            std::string::npos);
  EXPECT_TRUE(dump.ends_with("Sensor -43: [I2C_Write] \t-> reg: 0x155, value: 26, 0x1a\n"));
}

TEST_F(ImageSensorTest, QueriesFollowTheMode) {
  powerOn();
  inTask([] {
    Sensor sensor(nullptr);
    sensor.ConfigSet(0);
    EXPECT_FLOAT_EQ(sensor.ReadOutTimeGet(), 30240);
    EXPECT_FLOAT_EQ(sensor.MinFrameTimeGet(), 33000);
    // Half a second is one frame at the mode's lowest rate of 2 frames a second.
    EXPECT_EQ(sensor.MaxIntegrationTimeGet(0), 500'000u);
    EXPECT_EQ(sensor.PixelMaxValueGet(0), 1023u);
    EXPECT_EQ(sensor.PixelMaxValueGet(1), 4095u);
    // Shutter values are whole lines of 5000 clocks: 12500 is cut to two lines, and 2500 is raised
    // to the minimum of one.
    EXPECT_EQ(sensor.SensorShutterValueQuery(12'500), 10'000u);
    EXPECT_EQ(sensor.SensorShutterValueQuery(2500), 5000u);
    sensor.ExposureTimeUpdate(33'000);
    // 33000 microseconds at 500 clocks each.
    EXPECT_EQ(sensor.exposure, 16'500'000u);
    std::uint16_t x, y;
    sensor.ReadOutOffsetGet(&x, &y, CImageSensor::kCurrentConfig);
    EXPECT_EQ(x * 1000 + y, 96'076);

    // Only mode 1 counts as HDR here. Mode 0 stays at 256 whatever is asked for, and mode 1 limits
    // 4096 to 1024.
    for (const auto& [config, expected] : {std::pair{0, 256}, {1, 1024}}) {
      sensor.ConfigSet(config);
      sensor.UpdateHdrRatio(4096);
      EXPECT_EQ(sensor.hdrRatioRequested_, expected);
    }
  });
}

TEST_F(ImageSensorTest, TheModulesMemoryIsReadOnceUnlessReloaded) {
  powerOn();
  inTask([] {
    Sensor sensor(nullptr);
    std::uint8_t bytes[8] = {};
    // Offset 16 is the end of the data, so nothing is returned, and nothing is loaded either: the
    // next call sees load 1.
    EXPECT_EQ(sensor.NVMDataGet(16, bytes, 8, true), 0u);
    for (const auto& [reload, loads] : {std::pair{false, 1}, {false, 1}, {true, 2}}) {
      // Only 4 of the 8 bytes lie before the end at 16; the rest of the buffer stays untouched.
      EXPECT_EQ(sensor.NVMDataGet(12, bytes, 8, reload), 4u);
      EXPECT_EQ(bytes[3], loads);
      EXPECT_EQ(bytes[4], 0);
    }
  });
}

TEST(ImageSensorHelpersTest, ChecksumSearchAndGrid) {
  EXPECT_EQ(CImageSensor::ComputeCRC8(reinterpret_cast<const std::uint8_t*>("123456789"), 9, 0xEA), 0xBC);

  const sRegSearchEntry entries[] = {{0x0174, 0, 9}, {0x0175, 1, 8}};
  // The first match wins and is cut to a byte, 0x42. An entry without a match keeps its old value,
  // or gets its default when the last argument is true.
  const sSensorRegister list[] = {{0x0175, 0x142}, {0x0175, 0x43}};
  std::array<std::uint8_t, 2> found = {7, 7};
  CImageSensor::RegisterListSearch(entries, 2, list, 2, found.data(), false);
  EXPECT_EQ(found, (std::array<std::uint8_t, 2>{7, 0x42}));
  CImageSensor::RegisterListSearch(entries, 2, list, 0, found.data(), true);
  EXPECT_EQ(found, (std::array<std::uint8_t, 2>{9, 8}));

  std::array<float, 3> xs;
  float y;
  // Three columns divide the range evenly, in steps of 0.25. A single row takes the start of its
  // range.
  CImageSensor::PerModuleComputeUniformLSCGridPos(3, 1, 0.25f, 0.75f, 0.5f, 1, xs.data(), &y);
  EXPECT_EQ(xs, (std::array{0.25f, 0.5f, 0.75f}));
  EXPECT_EQ(y, 0.5f);
}

TEST_F(ImageSensorTest, TheDummySignalsFramesAndEndsTheOneThatItBegan) {
  powerOn();
  inTask([&] {
    CImageSensorDummy sensor("DummySensor", nullptr);
    CPooledSemaphore start, end, dmaDone;
    sensor.AttachSema(start, end, dmaDone);
    KS_delay(0, 1);
    const std::uint64_t began = machine.clock.now();
    const auto millisecondsUntil = [&](SemaphoreId semaphore) {
      // Rounds to the nearest millisecond.
      KS_wait(semaphore);
      return (machine.clock.now() - began + kMillisecond / 2) / kMillisecond;
    };
    sensor.StreamingStartSimulate();
    EXPECT_EQ(millisecondsUntil(start), 5u);
    EXPECT_EQ(millisecondsUntil(end), 502u);
    EXPECT_EQ(millisecondsUntil(dmaDone), 502u);
    EXPECT_EQ(millisecondsUntil(start), 505u);
    // The second frame began at 505, so its end must still be signalled, or a task waiting for it
    // would hang. After that no frame starts, though the wait of 1000 ticks spans two frame
    // periods.
    sensor.StreamingStopSimulate();
    EXPECT_EQ(millisecondsUntil(end), 535u);
    EXPECT_EQ(KS_waitt(start, 1000), RC_TIMEOUT);
    EXPECT_EQ(KS_waitt(end, 0), RC_TIMEOUT);
  });
}

}  // namespace

/*
 * Tests the drivers of two small camera sensors and of a time-of-flight sensor against a simulated
 * chip whose registers the test can set and read. A test gives the chip its identity on bus 1,
 * lets attach() probe it inside a task, calls the driver and compares the registers with expected
 * values. The time-of-flight tests share a valid spot bank and a count of the bytes written to the
 * chip's bank registers, which shows whether the driver wrote everything, only the changes or
 * nothing.
 */
#include <cstring>
#include <memory>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/IMX590/CImageSensorIMX590.h"
#include "camfirm/drivers/SENSOR/OV7739/CImageSensorOV7739.h"
#include "camfirm/drivers/SENSOR/OV9762/CImageSensorOV9762.h"
#include "camfirm/filters/IC/Tof/CTofSequencer.h"
#include "tests/camfirm/BoardTest.h"

namespace {

class AuxiliarySensorTest : public BoardTest {
 protected:
  using Probe = decltype(&CImageSensorOV9762::IsAttached);

  AuxiliarySensorTest() { powerOn(); }
  ~AuxiliarySensorTest() override { powerOff(); }

  // The probe returns a bare pointer that the caller owns from here on. It is null when the driver
  // does not accept the chip, so callers check it before use.
  std::unique_ptr<CImageSensor> attach(Probe probe, const sSensorModuleDeviceData* data = nullptr) {
    return std::unique_ptr<CImageSensor>(probe(configurator->SMBInstanceGet(1), "S", configurator, data, 0, 1));
  }
  // Waits before reading, so that register writes made after the driver's call has returned can
  // still arrive.
  std::uint32_t held(std::uint16_t number, unsigned bytes) {
    KS_delay(0, 2);
    return chip.value(number, bytes);
  }

  camhw::WideRegisters chip;
};

TEST_F(AuxiliarySensorTest, TheOV9762DecodesItsModuleAndFollowsExposure) {
  struct {
    // The driver gets a pointer to the header alone and finds the 1024 bytes directly behind it,
    // so bytes must stay the next member.
    sSensorModuleDeviceData header = {0, 0, {}, 1024};
    std::uint8_t bytes[1024] = {0, 0x21, 0x41};
  } module;
  module.bytes[17] = 3;
  // The third byte holds the low four bits of both numbers: 0x10 and 1 give row 0x101 = 257, 0x20
  // and 2 give column 0x202 = 514. The same defect is stored twice and must be reported once.
  for (const int at : {806, 809}) std::memcpy(module.bytes + at, "\x10\x20\x12", 3);  // row 257, column 514
  board.bus(1).attach(0x36, chip);
  chip.setValue(0, 2, 0x9762);
  inTask([&] {
    const auto sensor = attach(CImageSensorOV9762::IsAttached, &module.header);
    ASSERT_TRUE(sensor);
    sCImageSensorInfo info;
    sensor->InfoGet(&info);
    EXPECT_EQ(std::string(info.module.moduleSerialNumString, 16), "KT800000000R3XE3");
    sCIspStaticDPCData defects[62];
    std::uint32_t count = 0;
    sensor->StaticDefectTableGet(0, nullptr, &count, defects);
    ASSERT_EQ(count, 1u);
    EXPECT_EQ(std::pair(+defects[0].column, +defects[0].row), std::pair(1388 - 514 - 48, 245));

    sensor->MipiFreqConfigSet(2);
    sensor->ConfigSet(3);
    // Four bytes cover two neighbouring registers of two bytes, with the one at the lower address
    // in the upper half.
    EXPECT_EQ(chip.value(0x0344, 4), 368u << 16 | 300);
    EXPECT_EQ(chip.value(0x30B3, 2), 0x4D01u);
    // Frame rates are in 1/256 of a frame per second: 9000 asks for about 35.2 and is limited to
    // 7672, about 29.97.
    EXPECT_EQ(sensor->FrameRateSet(9000), 7672);
    sensor->ExposureUpdate(~0u);
    sensor->AnalogGainUpdate(300);
    // The register counts sixteenths of a line, so the unlimited request ends at 1164 lines. The
    // gain of 300 / 256 is likewise held in sixteenths: 300 / 16 = 18.75, cut to 18.
    EXPECT_EQ(held(0x3500, 3), (1178u - 14) * 16);
    EXPECT_EQ(held(0x350B, 1), 18u);
  });
}

TEST_F(AuxiliarySensorTest, AChipThatCallsItselfOV7739GetsTheDriverThatFits) {
  board.bus(1).attach(0x3C, chip);
  chip.setValue(0x300A, 2, 0x7739);
  inTask([&] {
    // The identity at 0x300A does not settle the driver. With 0x501F at 0 the OV7736 driver
    // refuses the chip and the OV7739 driver takes it; once the test sets 0x501F to 1, the OV7736
    // driver accepts it too.
    EXPECT_FALSE(attach(CImageSensorOV7736::IsAttached));
    auto sensor = attach(CImageSensorOV7739::IsAttached);
    ASSERT_TRUE(sensor);
    sensor->ConfigSet(0);
    EXPECT_EQ(chip.value(0x380C, 4), 2046u << 16 | 2969);
    sensor->AnalogGainUpdate(507);
    // 70'000 lines would be 1'120'000 sixteenths, more than 20 bits can hold, so the register must
    // stop at 0xFFFFF instead of wrapping round.
    sensor->ExposureWithTotalVUpdate(70'000, ~0u);
    EXPECT_EQ(held(0x350B, 1), 16u);
    EXPECT_EQ(held(0x3500, 3), 0xF'FFFFu);

    chip.setValue(0x501F, 1, 1);
    sensor = attach(CImageSensorOV7736::IsAttached);
    ASSERT_TRUE(sensor);
    sensor->ConfigSet(0);
    sensor->FrameRateSet(7669);
    EXPECT_EQ(chip.value(0x350C, 2), 531u);
  });
}

class TimeOfFlightTest : public AuxiliarySensorTest {
 protected:
  // Attaches the sensor with a bank that passes validation and runs the body in a task. A failed
  // ASSERT inside the lambda leaves only the lambda, so code after withSensor() still runs.
  void withSensor(const std::function<void(CTOFSensor&)>& body) {
    board.bus(1).attach(0x10, chip);
    chip.setValue(0, 2, 0x0590);
    chip.setValue(8, 1, 2);
    // Lays the spots out in rows of twelve, 12 apart across and 15 apart down: spot 13 lies at x =
    // 12, y = 16.
    for (unsigned i = 0; i < kTofSpots; ++i) {
      bank.spots.spx[i] = static_cast<std::uint8_t>(i % 12 * 12);
      bank.spots.spy[i] = static_cast<std::uint8_t>(1 + i / 12 * 15);
    }
    inTask([&] {
      const auto sensor = attach(CImageSensorIMX590::IsAttached);
      ASSERT_TRUE(sensor);
      // Installed after attaching, so bankBytes does not count what the probe wrote. The handler
      // also plays the chip's part by answering a write to 0x01F8 with a 1 in 0x01D1.
      chip.onWrite = [this](std::uint16_t number, std::uint8_t) {
        bankBytes += number >= 0x0300 && number < 0x0300 + sizeof bank;
        if (number == 0x01F8) chip.registers[0x01D1] = 1;
      };
      body(static_cast<CTOFSensor&>(*sensor));
    });
  }

  sCIspTofBankConfig bank = {};
  std::size_t bankBytes = 0;
  bool changed = false;
};

TEST_F(TimeOfFlightTest, ABankIsValidatedAndOnlyItsChangesAreWritten) {
  withSensor([&](CTOFSensor& sensor) {
    const sCIspTofBankCommandParams first = {}, beyond = {4, 0, 0, 0, 0};
    sCIspTofGlobalConfig global = {};
    global.modulation.entries[0].period = 96;
    // The bank holds this count in big-endian order, hence the swap.
    bank.exposureCount = __builtin_bswap32(40'000);
    EXPECT_EQ(sensor.TofGlobalConfigSet(&global, &changed, 0x20), 0);
    EXPECT_EQ(sensor.TofBankConfigSet(&first, &changed, &bank), 0);
    // Reading the count also resets it, so that the next check sees only the bytes written after
    // this point.
    EXPECT_EQ(std::exchange(bankBytes, 0), sizeof bank);
    EXPECT_EQ(chip.value(0x0038, 4), 23'999u);
    EXPECT_EQ(chip.value(0x4408, 4), 6249u);
    EXPECT_EQ(sensor.TofBankConfigSet(&first, &changed, &bank), 0);
    EXPECT_FALSE(changed);
    bank.complianceValue = 1;
    sensor.TofBankConfigSet(&first, &changed, &bank);
    EXPECT_EQ(std::exchange(bankBytes, 0), 4u);

    EXPECT_EQ(sensor.TofBankConfigSet(&beyond, &changed, &bank), 1);
    // Spot 2 lies at x = 24, and 24 - 11 = 13 is too close; from x = 0 the distance was 24.
    bank.spots.spx[0] = 11;  // 13 from the next spot on its read-out
    EXPECT_EQ(sensor.TofBankConfigSet(&first, &changed, &bank), 1);
    global.modulation.last = 16;
    EXPECT_EQ(sensor.TofGlobalConfigSet(&global, &changed, 0x20), 1);
    // The count was reset after the last accepted bank, so 0 proves that the three refused calls
    // wrote nothing to the bank.
    EXPECT_EQ(bankBytes, 0u);
  });
}

TEST_F(TimeOfFlightTest, WhatTheSensorMayHaveLostIsWrittenAgain) {
  withSensor([&](CTOFSensor& sensor) {
    const sCIspTofBankCommandParams first = {};
    const sCIspTofBankXyShiftParams right = {1, 0};
    sCIspTofGlobalConfig global = {};
    global.modulation.entries[0].period = 96;
    bank.exposureCount = __builtin_bswap32(40'000);
    for (const int config : {4, 5}) {
      // Clears the value left by the previous round. The bank itself is unchanged, so 6249 can
      // return only if ConfigSet() made the driver forget what it had written.
      chip.setValue(0x4408, 4, 0);
      sensor.ConfigSet(config);
      sensor.TofGlobalConfigSet(&global, &changed, 0x20);
      EXPECT_EQ(sensor.TofBankConfigSet(&first, &changed, &bank), 0);
      EXPECT_EQ(chip.value(0x4408, 4), 6249u);
    }
    // Makes the shift fail. Afterwards the driver cannot rely on its copy of the bank, so the same
    // bank must be written in full.
    chip.setValue(0x01E6, 1, 1);
    EXPECT_EQ(sensor.TofBankXyShiftSet(&first, &changed, &right, nullptr, 0x1'0000, 1, nullptr), 1);
    bankBytes = 0;
    EXPECT_EQ(sensor.TofBankConfigSet(&first, &changed, &bank), 0);
    EXPECT_EQ(bankBytes, sizeof bank);
  });
}

TEST_F(TimeOfFlightTest, ASoftwareFrameStartsOnePeriodAfterTheRequest) {
  std::vector<std::uint8_t> image(CImageSensorIMX590::kModuleImageBytes);
  withSensor([&](CTOFSensor& sensor) {
    sensor.ConfigSet(4);
    sensor.SetSyncMode(SENSOR_SYNC_SOFTWARE);
    // Streaming is refused until the driver has been given the module's image.
    EXPECT_EQ(sensor.StreamingStart(), 1);
    sensor.TofSetExternalNVM(image.data());
    EXPECT_EQ(sensor.StreamingStart(), 0);
    sensor.TofFrameSyncPeriodSet(8'000'000);
    // The period of 8'000'000 ends between the two delays of 5: the start register is still 0
    // after the first and 1 after the second.
    sensor.TriggerManualSync(IspTimeCodeGet());
    KS_delay(0, 5);
    EXPECT_EQ(chip.value(0x01F8, 1), 0u);
    KS_delay(0, 5);
    EXPECT_EQ(chip.value(0x01F8, 1), 1u);
    chip.setValue(0x010C, 1, 243);
    EXPECT_EQ(sensor.SensorTemperatureReadGet(), 85);
    EXPECT_EQ(sensor.ValidateConfig(), 0x10'0000u);
  });
}

TEST_F(TimeOfFlightTest, TheSensorAcceptsAllFramesOfTheBuiltInSequences) {
  withSensor([&](CTOFSensor& sensor) {
    constexpr std::uint32_t kKeep = CTofSequencer::kKeep;
    const auto sequencer = std::make_unique<CTofSequencer>(sensor, sensor, nullptr, sensor.LayoutVersionGet());
    for (const std::uint32_t id : {101, 201, 202, 203, 204, 301, 304}) {
      const auto sequences = sequencer->BuiltinFramesAdd(id, kKeep, kKeep, kKeep, 9);
      ASSERT_TRUE(sequences);
      ASSERT_EQ(sequencer->CreateSequence(*sequences), 0);
      bool paused = false;
      EXPECT_EQ(sequencer->ConfigureHW(&paused), 0) << id;
      const auto& [first, last, repeat] = sequences->sequences[0];
      int refused = 0;
      // Goes one frame beyond the last, so that the step past the end of the sequence is checked
      // as well.
      for (int frame = first; frame <= last + 1; ++frame)
        refused += sequencer->OnFrameDone({}, 0, false, 0).result != 0;
      EXPECT_EQ(refused, 0) << id;
    }
  });
}

TEST_F(TimeOfFlightTest, TheSelfTestMovesThroughItsPhasesAndDescribesEach) {
  std::vector<std::uint8_t> image(CImageSensorIMX590::kModuleImageBytes);
  withSensor([&](CTOFSensor& sensor) {
    sensor.TofSetExternalNVM(image.data());
    sensor.ConfigSet(6);
    sensor.StreamingStart();
    EXPECT_EQ(sensor.SpecialFn(6, 3, 0, 0), 0u);
    EXPECT_EQ(sensor.SpecialFn(6, 2, 0, 0), 2u);
    EXPECT_EQ(chip.value(0x5E88, 1), 0xF4u);
    EXPECT_EQ(chip.value(0xD2AA, 4), 0x0FFFu);
    // This call returns the address of a record as an integer. Its words are little-endian, so the
    // higher index supplies the upper byte.
    const auto* record = reinterpret_cast<const std::uint8_t*>(sensor.SpecialFn(5, 2, 0, 0));
    EXPECT_EQ(record[5] << 8 | record[4], 0xCC02);
    EXPECT_EQ(record[1019] << 8 | record[1018], 0x0FFF);
    EXPECT_EQ(record[1620], 0xD1);
    EXPECT_EQ(sensor.SpecialFn(5, 5, 0, 0), 0u);
  });
}

}  // namespace

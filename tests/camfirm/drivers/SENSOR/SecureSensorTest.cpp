#include <cstring>
#include <memory>
#include <numeric>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX414/CImageSensorIMX414.h"
#include "camfirm/drivers/SENSOR/IMX514/CImageSensorIMX514.h"
#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0.h"
#include "standins/camhw/board/ModuleMemory.h"
#include "standins/camhw/board/SecureSensors.h"
#include "tests/camfirm/BoardTest.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Records = std::vector<sSensorRegister>;

Bytes upload(const Records& certificate, const Records& patch) {
  Bytes blob(32);
  blob[4] = static_cast<std::uint8_t>(3 * certificate.size());
  blob[8] = static_cast<std::uint8_t>(3 * patch.size());
  for (const Records& section : {certificate, patch}) {
    for (const auto [address, value] : section)
      blob.insert(blob.end(), {std::uint8_t(address >> 8), std::uint8_t(address), std::uint8_t(value)});
  }
  return blob;
}

class SecureSensorTest : public BoardTest {
 protected:
  using Probe = decltype(&CImageSensorIMX514::IsAttached);

  SecureSensorTest() { powerOn(); }

  void withSensor(Probe probe, const std::function<void(CImageSensor&)>& body) {
    inTask([&] {
      const std::unique_ptr<CImageSensor> sensor(probe(configurator->SMBInstanceGet(2), "S", configurator, {}, 0, 2));
      ASSERT_TRUE(sensor);
      body(*sensor);
    });
  }
  void become(camhw::SensorChip& chip, camhw::SensorChip::Model model) {
    std::ranges::fill(chip.registers, 0);
    for (const auto& [field, value] : model.presets) chip.setValue(field.number, field.bytes, value);
    chip.model = std::move(model);
  }
  static std::uint64_t framesIn100ms(const camhw::SensorChip& chip) {
    const std::uint64_t before = chip.frames;
    KS_delay(0, 100);
    return chip.frames - before;
  }
  static std::uint32_t held(const camhw::SensorChip& chip, std::uint16_t number, unsigned bytes) {
    KS_delay(0, 2);
    return chip.value(number, bytes);
  }
  bool logged(const char* text) { return takeLog().find(text) != std::string::npos; }

  camhw::SensorChip& front = board.front.sensor;
  camhw::SensorChip& infrared = board.infrared.sensor;
};

TEST_F(SecureSensorTest, TheIMX514BootsAndStreamsEveryModeAsItsListSays) {
  withSensor(CImageSensorIMX514::IsAttached, [&](CImageSensor& sensor) {
    sensor.ModuleInfoGet();
    const std::array<int, 4> expected[] = {{4032, 3024, 15359, 212}, {3136, 2352, 15359, 212}, {4032, 2272, 15359, 212},
                                           {2016, 1136, 30706, 202}, {4032, 6048, 7679, 212},  {3136, 4704, 7679, 212},
                                           {4032, 4544, 7679, 212},  {2016, 1512, 15353, 202}};
    for (int index = 0; const auto& row : expected) {
      const sCImageSensorConfig& mode = *sensor.ConfigGet(index);
      EXPECT_EQ((std::array<int, 4>{mode.outputWidth, mode.outputHeight, mode.maxFrameRate, mode.minFrameRate}), row);
      ASSERT_EQ(sensor.ConfigSet(index), 0);
      EXPECT_EQ(front.value(0x017A, 2), row[1] >> sensor.IsSifrOnGet(index++));
      sensor.LpdpLinkTraining();
      sensor.ExposureUpdate(101 * mode.lineLength);
      sensor.StreamingStart();
      EXPECT_NEAR(framesIn100ms(front), mode.maxFrameRate / 2560.0, 1);
      EXPECT_EQ(front.value(0x014D, 3), 100u);
      sensor.StreamingStop();
    }
    EXPECT_EQ(sensor.ConfigSet(8), 1);
    EXPECT_EQ(sensor.NonImageDataMaxSizeGet(4), 762'048u);
    EXPECT_EQ(sensor.ContextSwitch(0), 1);
    EXPECT_NEAR(sensor.SensorTemperatureReadGet(), 30, 0.1);
  });
  EXPECT_TRUE(logged("LPDP full link training done. 77"));
}

TEST_F(SecureSensorTest, ChoosingARateOfTheTableEndsAnOverride) {
  withSensor(CImageSensorIMX514::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(0);
    sensor.StreamingStart();
    EXPECT_EQ(sensor.MipiFreqConfigSet(32'000), 0);
    EXPECT_EQ(held(front, 0x0528, 2), 32'000u);
    EXPECT_EQ(sensor.MipiFreqConfigSet(0), 0);
    EXPECT_EQ(held(front, 0x0528, 2), 33'000u);
    sensor.StreamingStop();
  });
}

TEST_F(SecureSensorTest, AGainThatTheBusDroppedIsWrittenAgain) {
  withSensor(CImageSensorIMX514::IsAttached, [&](CImageSensor& sensor) {
    sensor.ConfigSet(0);
    sensor.BusControllerGet()->RegisterVBlankMargin([](void*, eDeviceI2CUpdateType) { return 0u; }, this);
    EXPECT_NE(sensor.AnalogGainUpdate(1000), 0);
    EXPECT_NE(sensor.TotalVSizeSet(5000), 0);
    EXPECT_EQ(sensor.TotalVGet(), 3608u);
    sensor.BusControllerGet()->RegisterVBlankMargin(nullptr, nullptr);
    EXPECT_EQ(sensor.AnalogGainUpdate(1000), 0);
    EXPECT_EQ(held(front, 0x0149, 1), 190u);
    EXPECT_EQ(sensor.SensorShutterValueQuery(100'000), 97'292u);
    sensor.ExposureWithTotalVUpdate(7217, 3001, 3052 + 21 * 4712, 100);
    EXPECT_EQ(held(front, 0x014D, 3), 20u);
    EXPECT_EQ(held(front, 0x0195, 3), 2u);
    EXPECT_EQ(held(front, 0x018D, 3), 3000u);
  });
}

TEST_F(SecureSensorTest, AProvisionedIMX514BootsOnlyFromASoundUploadAndGetsTheHostsKey) {
  front.setValue(0x1310, 1, 7);
  front.setValue(0x13FF, 1, 0x5A);
  withSensor(CImageSensorIMX514::IsAttached, [&](CImageSensor& sensor) {
    EXPECT_EQ(sensor.Boot(), 0);
    Bytes key(64), read(128, 1);
    std::iota(key.begin(), key.end(), 1);
    sensor.PublicKeySet(key.data(), 64, 0, nullptr, 0);
    EXPECT_EQ(sensor.PublicKeyGet(read.data(), 128, nullptr, 0), 0);

    const Bytes blob = upload({{0x2000, 9}}, {{0x1207, 1}, {0x1103, 1}, {0x1113, 1}});
    EXPECT_EQ(sensor.SecureBootSeqSet(blob.data(), blob.size() - 1), 1);
    EXPECT_EQ(sensor.SecureBootSeqSet(blob.data(), blob.size()), 0);
    EXPECT_EQ(sensor.SecureBootSeqSet(blob.data(), blob.size()), 1);
    int lastKeyByteAtStart = 0;
    front.onWrite = [&](std::uint16_t number, std::uint8_t) {
      if (number == 0x1113) lastKeyByteAtStart += front.registers[0x127F];
    };
    EXPECT_EQ(sensor.Boot(), 1);
    front.onWrite = {};
    EXPECT_EQ(lastKeyByteAtStart, 64);
    EXPECT_EQ(sensor.PublicKeyGet(read.data(), 100, nullptr, 0), 64);
    EXPECT_EQ(sensor.PublicKeyGet(read.data(), 128, nullptr, 0), 128);
    EXPECT_EQ(read[127], 0x5A);
  });
  EXPECT_TRUE(logged("IMX514: no boot sequence available!"));
}

TEST_F(SecureSensorTest, TheIMX514sDefectsAreMirroredAndAnEndlessListIsCut) {
  camhw::ModuleMemory memory(0);
  memory.bytes = front.model.moduleMemory;
  memory.at(0x326)
      .u8({0, 0})
      .at(0xF01)
      .u8({1})
      .at(0xF05)
      .u8({0xFF, 0xFF})
      .at(0xF0B)
      .bigEndian((100 << 14 | 200 << 2 | 1) << 6, 4);
  front.model.moduleMemory = memory.bytes;
  withSensor(CImageSensorIMX514::IsAttached, [&](CImageSensor& sensor) {
    sensor.ModuleInfoGet();
    sCIspStaticDPCData defects[500];
    std::uint32_t count = 0;
    sensor.StaticDefectTableGet(0, nullptr, &count, defects);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(std::pair(+defects[0].column, +defects[0].row), std::pair(3937, 2837));
    EXPECT_EQ(std::pair(+defects[1].column, +defects[1].row), std::pair(3939, 2839));
    sCImageSensorInfo info;
    sensor.InfoGet(&info);
    EXPECT_EQ(info.module.lens.id, 2);
    EXPECT_EQ(info.module.moduleWorkWeek, 42);
    EXPECT_NE(info.module.colorCal[1].rgD50, 0) << "the absolute ratios, also without a configuration number";
  });
}

TEST_F(SecureSensorTest, BothRevisionsOfTheIMX414ArePatchedAndStream) {
  for (const bool second : {false, true}) {
    become(front, camhw::imx414(second));
    withSensor(CImageSensorIMX414::IsAttached, [&](CImageSensor& sensor) {
      sensor.ChargePumpFreqConfigSet(1);
      sensor.ConfigSet(6);
      EXPECT_EQ(front.value(0x1204, 4), second ? 0x597u : 406u);
      EXPECT_EQ(front.value(0x060D, 1), second ? 8u : 0u);
      EXPECT_EQ(front.value(0x017A, 2), 960u);
      EXPECT_EQ(front.value(0x0528, 2), 27'000u);
      sensor.TestPatternSet(7, true);
      sensor.StreamingStart();
      EXPECT_EQ(front.value(0x099C, 1), second);
      EXPECT_NEAR(framesIn100ms(front), 6, 1);
      sensor.ExposureWithTotalVUpdate(7094, 0, 100'000, 50'000);
      EXPECT_EQ(held(front, 0x014D, 3), 24u);
      EXPECT_EQ(held(front, 0x0195, 3), 12u);
      sensor.StreamingStop();
    });
  }
  become(front, camhw::imx414(true));
  front.setValue(0x1303, 1, 5);
  withSensor(CImageSensorIMX414::IsAttached, [](CImageSensor& sensor) { EXPECT_EQ(sensor.Boot(), 0); });
  EXPECT_TRUE(logged("unrecognized fuse type 5"));
}

TEST_F(SecureSensorTest, EveryBRevisionOfTheVD56G0FinishesAPartialBootAndStreams) {
  for (const std::uint32_t identification : {0x5060'0B0Fu, 0x5060'0B10u, 0x5061'0BA3u}) {
    become(infrared, camhw::vd56g0(identification));
    withSensor(CImageSensorVD56G0::IsAttached, [&](CImageSensor& sensor) {
      EXPECT_EQ(sensor.Boot(), 1);
      EXPECT_EQ(sensor.StreamingStart(), 1);
      sensor.ExposureTimeUpdate(1000);
      infrared.setValue(0x0C00, 1, 0xAA);
      ASSERT_EQ(sensor.ConfigSet(0), 0);
      EXPECT_EQ(infrared.value(0x0C00, 1), 0xAAu) << "patched twice";
      ASSERT_EQ(sensor.ConfigSet(1), 0);
      EXPECT_EQ(infrared.value(0x015E, 2), 1678u);
      sensor.StreamingStart();
      EXPECT_NEAR(framesIn100ms(infrared), 6, 1);
      EXPECT_NEAR(infrared.exposureSeconds(), 1e-3, 1e-5);
      sensor.AnalogGainUpdate(1024);
      sensor.ExposureWithTotalVUpdate(3000, ~0u);
      EXPECT_EQ(held(infrared, 0x0146, 2), 2800u);
      EXPECT_EQ(infrared.value(0x014A, 1), 24u);
      EXPECT_EQ(sensor.ValidateConfig(), 0u);
      infrared.setValue(0x00B0, 2, 0x3FF);
      EXPECT_EQ(sensor.SensorTemperatureReadGet(), -0.5f);
      sensor.StreamingStop();
      EXPECT_EQ(framesIn100ms(infrared), 0u);
    });
  }
}

TEST_F(SecureSensorTest, AProvisionedVD56G0ExchangesKeysAndStartsFromTheNonce) {
  become(infrared, camhw::vd56g0(0x5060'0B00));
  infrared.setValue(0x00A7, 1, 9);
  infrared.setValue(0x0037, 1, 0x77);
  infrared.setValue(0x07EC, 3, 0x01'0203);
  withSensor(CImageSensorVD56G0::IsAttached, [&](CImageSensor& sensor) {
    EXPECT_EQ(sensor.ConfigSet(2), 1);
    const Bytes blob = upload({}, {{0x0C00, 5}});
    ASSERT_EQ(sensor.SecureBootSeqSet(blob.data(), blob.size()), 0);
    Bytes key(56, 3), input(40, 4), check(8);
    sensor.PublicKeySet(key.data(), 56, 0x1122'3344'5566'7788, input.data(), 40);
    EXPECT_EQ(sensor.PublicKeyGet(key.data(), 55, nullptr, 0), 0);
    EXPECT_EQ(sensor.PublicKeyGet(key.data(), 56, check.data(), 8), 56);
    EXPECT_EQ(key[0], 0x77);
    EXPECT_EQ(check, (Bytes{0, 0, 0, 10, 0, 3, 2, 1}));
    EXPECT_EQ(infrared.value(0x0761, 2), 0x0304u);
    EXPECT_EQ(infrared.value(0x0781, 2), 0x0400u);
    ASSERT_EQ(sensor.ConfigSet(2), 0);
    sensor.StreamingStart();
    EXPECT_EQ(infrared.value(0x0725, 2), 0x4455u);
    sensor.StreamingStop();
    sensor.EventDump();
  });
  const std::string log = takeLog();
  EXPECT_NE(log.find("VD56G0 S streaming on"), std::string::npos);
  EXPECT_NE(log.find("reg: 0x2a07"), std::string::npos) << "the host's key";
  for (const char* secret : {"reg: 0x2207", "reg: 0x6207"}) EXPECT_EQ(log.find(secret), std::string::npos);
}

TEST_F(SecureSensorTest, TheVD56G0sShadingIsCheckedAndItsCornersExtrapolated) {
  infrared.model.moduleMemory[0x1E5] = 120;
  infrared.model.moduleMemory[0x236] -= 20;
  withSensor(CImageSensorVD56G0::IsAttached, [&](CImageSensor& sensor) {
    sensor.ModuleInfoGet();
    std::uint8_t valid = 0, table[324];
    sensor.PerModuleLSCGet(&valid, table, nullptr, nullptr);
    EXPECT_EQ(valid, 1);
    EXPECT_EQ(table[3 * 81], 124);
    EXPECT_EQ(table[8], 100);
  });
}

TEST_F(SecureSensorTest, AnARevisionIsNeverConfiguredAndAVD56G2UsesItsOwnRegisters) {
  become(infrared, camhw::vd56g0(0x5060'0A10));
  withSensor(CImageSensorVD56G0::IsAttached, [](CImageSensor& sensor) { EXPECT_EQ(sensor.ConfigSet(0), 1); });

  become(infrared, camhw::vd56g0(0x5062'0B01));
  withSensor(CImageSensorVD56G0::IsAttached, [&](CImageSensor& sensor) {
    ASSERT_EQ(sensor.ConfigSet(0), 0);
    sensor.StreamingStart(2280, ~0u, 512);
    EXPECT_EQ(infrared.value(0x03C2, 2), 883u);
    EXPECT_EQ(infrared.value(0x0202, 1), 2u);
    sensor.Standby(false);
    EXPECT_EQ(infrared.value(0x0202, 1), 1u);
  });

  become(infrared, camhw::vd56g0(0x5061'0BB0));
  inTask([&] { EXPECT_FALSE(CImageSensorVD56G0::IsAttached(configurator->SMBInstanceGet(2), "S", {}, {}, 0, 3)); });
  EXPECT_TRUE(logged("UNRECOGNIZED QUETRA VERSION! 0bb0"));
}

}  // namespace

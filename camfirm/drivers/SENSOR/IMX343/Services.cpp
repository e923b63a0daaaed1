// Thumbnails, flash output, black level, temperature and link patterns of the IMX343.

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

void CImageSensorIMX343::ThumbnailGet(std::uint32_t, std::uint32_t* decimationX, std::uint32_t* decimationY,
                                      std::uint64_t* width, std::uint64_t* height) const {
  HalvedThumbnailGet(decimationX, decimationY, width, height);
}

std::uint64_t CImageSensorIMX343::NonImageDataMaxSizeGet(std::uint32_t config) const {
  return IsSifrOnGet(config) ? 4 * ThumbnailPixels(*ConfigGet(config)) : 0;
}

int CImageSensorIMX343::FlashOutRequest(bool on) {
  if (!on) return CImageSensorLpdp::FlashOutRequest(false);
  TripleBytesUpdateQueue(kFlashDelay, 0);
  FlashFramesQueue();
  OneByteUpdateQueue(kStrobeOutput, 1);
  OneByteUpdateQueue(IsFirstRevision() ? 0x0360 : 0x034C, 1);
  RegistersQueue({{kFlashEnable, 1}, {kFlashStart, 1}});
  return bus_->TriggerNow();
}

int CImageSensorIMX343::FlashOutPulseConfig(float delayMicroseconds, float widthMicroseconds) {
  FlashPulseQueue(delayMicroseconds, widthMicroseconds, 0x3'FFFF);
  if (IsFirstRevision())
    RegistersQueue({{0x034C, 0}, {0x034F, 0}, {0x034D, 1}});
  else
    OneByteUpdateQueue(0x034C, 2);
  OneByteUpdateQueue(0x0360, 1);
  return bus_->TriggerNow();
}

int CImageSensorIMX343::BlackLevelClampEnable(bool on) {
  if (on)
    RegistersQueue({{0x7511, 0x20}, {0x7523, 0x11}});
  else
    RegistersQueue({{0x7511, 0x21}, {0x7523, 0x10}, {0x7514, 0x08}});
  return bus_->TriggerNow();
}

void CImageSensorIMX343::ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) {
  CImageSensor::ReadBlackLevel(image, second, wantTotal, wantColors, wantSecond);
  BlackLevelsRead({0x0400, 0x0404}, image, wantTotal, wantColors);
  BlackLevelsLimit(image, "EV0");
  if (wantSecond) SecondBlackLevelsRead({0x04B5, 0x04BD}, second);
}

void CImageSensorIMX343::ReadEVMBlackLevel(int* values, bool wantTotal, bool wantColors) {
  CImageSensor::ReadEVMBlackLevel(values, wantTotal, wantColors);
  BlackLevelsRead({0x0402, 0x040C}, values, wantTotal, wantColors);
  BlackLevelsLimit(values, "EVM");
}

void CImageSensorIMX343::BlackLevelsLimit(int* values, const char* set) const {
  constexpr int kValues = 5, kLimit = 64;
  const char* const kLogSource = model_.logSource;
  for (int i = 0; i < kValues; ++i) {
    if (values[i] >= -kLimit && values[i] <= kLimit) continue;
    if (LogsWarnings()) FFW_WARNING("BlkAvg %s data dropped (color=%d read=%d)\n", set, i, values[i]);
    values[i] = 0;
  }
}

float CImageSensorIMX343::SensorTemperatureReadGet() {
  constexpr Thermometer kThermometer = {
      .reading = 0x0129, .restart = 0x0128, .bytes = 1, .fullScale = 254, .atZero = -9};
  constexpr std::uint8_t kNoReading = 0xFF;
  if (!streaming_ && !measuresAtRest_) return temperatureReading_;
  if (!streaming_ && Revision() == 1) {
    MakerRegistersOpen();
    RegOneByteUpdate(0x5800, 2);
  }
  std::uint8_t reading = 0;
  int result = RegistersRead(kThermometer.reading, &reading, 1);
  if (reading == kNoReading) {
    for (const std::uint16_t reg : {0x5408, 0x5409, 0x540A, 0x540B, 0x0400, 0x0401})
      result = RegistersRead(reg, &reading, 1);
  }
  if (result == BUS_OK) TemperatureStore(kThermometer, reading);
  RegOneByteUpdate(kThermometer.restart, 1);
  return temperatureReading_;
}

// At rest the descendants measure only while the link's block is switched on. A running link is left alone.
float CImageSensorIMX343::TemperatureReadWithLink(const Thermometer& thermometer) {
  if (!streaming_) {
    RegistersUpdate({{kLinkStart, 1}, {thermometer.restart, 1}});
    KS_delay(0, 2);
  }
  TemperatureTake(thermometer);
  if (!streaming_) RegOneByteUpdate(kLinkStart, 0);
  RegOneByteUpdate(thermometer.restart, 1);
  return temperatureReading_;
}

// This link has four lanes, and gives its PN31 sequence also at rest.
void CImageSensorIMX343::LinkPatternStart(TestPattern pattern) {
  if (pattern == kLinkPN31) return LinkPN31Start();
  if (!streaming_) return CImageSensorLpdp::LinkPatternStart(pattern);  // which refuses
  const bool prbs = pattern == kLinkPRBS7;
  const std::uint16_t clock = prbs ? 0x0F : 0, lane = prbs ? 6 : 1;
  CLogger::Print("%s selected. Issue propertywrite (ch) 0x500 0\n", prbs ? "PRBS7" : "D10.2");
  if (prbs) RegOneByteUpdate(kLanePolarity, 0x0F);
  RegistersUpdate({{kLinkRateChange, 0}, {kLinkRateUpdate, 1}});
  RegOneWordUpdate(kTestPattern, 256);
  RegistersUpdate({{0xA594, 1}, {0xA707, 0}, {0xA717, 0}, {0xA71F, 0}, {0xA0E2, 7}, {0xA0E3, 0xE0}, {0xA509, clock}});
  RegistersUpdateSlowly({{0xA543, lane}, {0xA553, lane}, {0xA563, lane}, {0xA573, lane}});
  RegistersUpdateSlowly({{0xA703, 0}, {0xA544, 1}, {0xA554, 1}, {0xA564, 1}, {0xA574, 1}});
}

int CImageSensorIMX343::DbgLevelSet(int level) {
  constexpr int kFirstCommand = 102;
  level < kFirstCommand ? CObject::DbgLevelSet(level) : CImageSensorLpdp::DbgLevelSet(level);
  return DbgLevel();
}

// Exposure, gain and frame length of the IMX343. Each update is one bundle of queued writes.

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"

using namespace SensorFamily;

std::uint32_t CImageSensorIMX343::FineIntegrationGet(std::uint32_t config) const {
  return config < chip_.fineIntegration.size() ? chip_.fineIntegration[config] : 0;
}

std::uint32_t CImageSensorIMX343::MinEITGet(std::uint32_t config) const {
  return FineIntegrationGet(config) + coarseIntLinesMinGet(config) * ConfigGet(config)->lineLength;
}

std::uint32_t CImageSensorIMX343::MaxIntegrationTimeGet(std::uint32_t config) const {
  const sCImageSensorConfig& mode = *ConfigGet(config);
  return static_cast<std::uint32_t>(
      Quotient(std::uint64_t{kIntegrationMask} * mode.lineLength * 1'000'000, mode.pixelClock));
}

std::uint32_t CImageSensorIMX343::SensorShutterValueQuery(std::uint32_t exposure) const {
  constexpr std::uint32_t kStepLines = 4;
  return FineIntegrationGet(configIndex_) +
         std::max(RoundDown(ExposureLines(exposure), kStepLines), kStepLines) * totalH_;
}

std::uint32_t CImageSensorIMX343::GetMinVSizeForBracketing() const {
  return configIndex_ > 1 ? Mode().frameLength : FrameLengthAt(50 * kUnity);
}

void CImageSensorIMX343::IntegrationQueue(std::uint16_t reg, std::uint32_t exposure, std::uint32_t frameLines,
                                          std::uint32_t mask) {
  TripleBytesUpdateQueue(reg, IntegrationLines(exposure, frameLines, 2) & mask);
}

int CImageSensorIMX343::ExposureUpdate(std::uint32_t exposure) {
  return CImageSensorIMX343::ExposureUpdate(exposure, 0);
}

int CImageSensorIMX343::ExposureUpdate(std::uint32_t exposure, std::uint32_t secondExposure) {
  IntegrationQueue(kIntegration, exposure, totalV_ / 2, integrationMask_);
  if (secondExposure != 0) IntegrationQueue(kSecondIntegration, secondExposure, totalV_ / 2, kIntegrationMask);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorIMX343::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  IntegrationQueue(kIntegration, exposure, totalV, integrationMask_);
  TripleBytesUpdateQueue(kFrameLength, totalV & kLinesMask);
  return FrameLengthTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV);
}

int CImageSensorIMX343::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV,
                                                 std::uint32_t exposure, std::uint32_t secondExposure) {
  IntegrationQueue(kIntegration, exposure, totalV, integrationMask_);
  const bool hasSecond = secondTotalV != 0 && secondExposure != 0;
  if (hasSecond) {
    IntegrationQueue(kSecondIntegration, secondExposure, totalV, kIntegrationMask);
    TripleBytesUpdateQueue(kSecondFrameLength, secondTotalV & kIntegrationMask);
  }
  TripleBytesUpdateQueue(kFrameLength, FrameSizeQuery(totalV, false));
  if (const int result = FrameLengthTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV)) return result;
  if (secondTotalV != 0) secondTotalV_ = secondTotalV;
  if (hasSecond) UpdateSifrQuietTime();
  return 0;
}

int CImageSensorIMX343::TotalVSizeSet(std::uint32_t totalV) {
  TripleBytesUpdateQueue(kFrameLength, totalV & kLinesMask);
  return FrameLengthTrigger(I2C_UPDATE_FRAME_LENGTH, totalV);
}

int CImageSensorIMX343::TotalVSizeSet(std::uint32_t totalV, std::uint32_t secondTotalV) {
  TripleBytesUpdateQueue(kFrameLength, totalV & kLinesMask);
  if (secondTotalV != 0) TripleBytesUpdateQueue(kSecondFrameLength, secondTotalV & 0xFF'FFFF);
  if (const int result = FrameLengthTrigger(I2C_UPDATE_FRAME_LENGTH, totalV)) return result;
  secondTotalV_ = secondTotalV;
  if (secondTotalV != 0) UpdateSifrQuietTime();
  return 0;
}

std::uint16_t CImageSensorIMX343::FrameRateSet(std::uint16_t rate) {
  rate = FrameRateClamp(rate);
  totalV_ = FrameLengthAt(rate);
  RegOneByteUpdate(kFrameLength, totalV_ >> 16 & 0x7F);
  RegOneWordUpdate(kFrameLength + 1, totalV_ & 0xFFFE);
  return rate;
}

int CImageSensorIMX343::AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  return AnalogGainsUpdate(gain, secondGain, static_cast<std::uint8_t>(sifrSkipRatio_));
}

int CImageSensorIMX343::DigitalGainUpdate(std::uint16_t gain) {
  constexpr std::uint16_t kLeastGain = 8;  // with a code other than 0
  return DigitalGainsUpdate(gain, sifrOn_ && gain >= kLeastGain ? gain : 0);
}

int CImageSensorIMX343::DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  return DigitalGainsUpdate(gain, secondGain);
}

// It begins a little after a window that lies in the middle of the rows read.
std::uint32_t CImageSensorIMX343::ComputeQuietTime(std::uint32_t rows, bool) {
  constexpr std::uint32_t kLeadLines = 97;
  const std::uint32_t line = bus_->IsDummy() ? 0 : readOutHeight_ - ((readOutHeight_ - rows) >> 1) + kLeadLines;
  TripleBytesUpdateQueue(kQuietTime, line);
  return line;
}

void CImageSensorIMX343::SifrSkipRatioSet(std::uint32_t ratio) {
  if (ratio == sifrSkipRatio_) return;
  sifrSkipRatio_ = ratio;
  UpdateSifrQuietTime();
  sifrOn_ = ratio != 0;
}

// Exposure, gain and frame length of the IMX405 and IMX505. Each update is one bundle of queued writes.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"

using namespace SensorFamily;

namespace {

constexpr std::uint32_t kShutterStepLines = 4;

}  // namespace

std::uint32_t CImageSensorIMXx05::FineIntegrationGet(std::uint32_t config) const {
  return config < chip_.fineIntegration.size() ? chip_.fineIntegration[config] : 0;
}

std::uint32_t CImageSensorIMXx05::MinEITGet(std::uint32_t config) const {
  return FineIntegrationGet(config) + kShutterStepLines * ConfigGet(config)->lineLength;
}

std::uint32_t CImageSensorIMXx05::SensorShutterValueQuery(std::uint32_t exposure) const {
  const std::uint32_t fine = FineIntegrationGet(configIndex_);
  return fine + std::max(RoundDown(ExposureLines(exposure), kShutterStepLines), kShutterStepLines) * totalH_;
}

// The integration is an even number of lines, at least 2, that ends a margin before `frameLines`.
void CImageSensorIMXx05::IntegrationQueue(std::uint16_t reg, std::uint32_t exposure, std::uint32_t frameLines) {
  TripleBytesUpdateQueue(reg, IntegrationLines(exposure, frameLines, 2) & kLinesMask);
}

int CImageSensorIMXx05::ExposureUpdate(std::uint32_t exposure) {
  IntegrationQueue(kIntegration, exposure, totalV_);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorIMXx05::ExposureUpdate(std::uint32_t exposure, std::uint32_t secondExposure) {
  IntegrationQueue(kIntegration, exposure, totalV_ / 2);
  if (secondExposure != 0) IntegrationQueue(kSecondIntegration, secondExposure, totalV_ / 2);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorIMXx05::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  return CImageSensorIMXx05::ExposureWithTotalVUpdate(totalV, 0, exposure, 0);
}

int CImageSensorIMXx05::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV,
                                                 std::uint32_t exposure, std::uint32_t secondExposure) {
  constexpr std::uint32_t kSecondLinesMask = 0x3FFFF;
  IntegrationQueue(kIntegration, exposure, totalV);
  if (secondExposure != 0) {
    IntegrationQueue(kSecondIntegration, secondExposure, totalV);
    TripleBytesUpdateQueue(kSecondFrameLength, secondTotalV & kSecondLinesMask);
  }
  TripleBytesUpdateQueue(kFrameLength, totalV & kLinesMask);
  if (const int result = TriggerInBlanking(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH)) return result;
  if (secondTotalV != 0) secondTotalV_ = secondTotalV;
  totalV_ = totalV;
  return 0;
}

int CImageSensorIMXx05::TotalVSizeSet(std::uint32_t totalV) {
  TripleBytesUpdateQueue(kFrameLength, totalV);
  if (const int result = TriggerInBlanking(I2C_UPDATE_FRAME_LENGTH)) return result;
  totalV_ = totalV;
  return 0;
}

int CImageSensorIMXx05::TotalVSizeSet(std::uint32_t totalV, std::uint32_t secondTotalV) {
  TripleBytesUpdateQueue(kFrameLength, totalV & kLinesMask);
  if (secondTotalV != 0) TripleBytesUpdateQueue(kSecondFrameLength, secondTotalV);
  if (const int result = TriggerInBlanking(I2C_UPDATE_FRAME_LENGTH)) return result;
  secondTotalV_ = secondTotalV;
  totalV_ = totalV;
  return 0;
}

std::uint16_t CImageSensorIMXx05::FrameRateSet(std::uint16_t rate) {
  constexpr std::uint32_t kMinLinesForTwoImages = 6384;
  rate = FrameRateClamp(rate);
  if (IsSifrOnGet(configIndex_))
    totalV_ = std::max(totalV_, kMinLinesForTwoImages);
  else
    totalV_ = FrameLengthAt(rate);
  TripleBytesUpdateQueue(kFrameLength, totalV_ & kLinesMask);
  return rate;
}

int CImageSensorIMXx05::AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  return AnalogGainsUpdate(gain, secondGain, sifrOn_);
}

int CImageSensorIMXx05::DigitalGainUpdate(std::uint16_t gain) { return DigitalGainsUpdate(gain, sifrOn_ ? gain : 0); }

int CImageSensorIMXx05::DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  return DigitalGainsUpdate(gain, secondGain);
}

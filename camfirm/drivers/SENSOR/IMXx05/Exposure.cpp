// Exposure, gain and frame length of the IMX405 and IMX505. Each update is one bundle of queued writes.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/IMXx05/Registers.h"

using namespace IMXx05;

namespace {

constexpr std::uint32_t kShutterStepLines = 4;

// The sensor's unit is 1/32.
std::uint8_t DigitalGainCode(std::uint16_t gain) { return Saturate<std::uint8_t>(gain >> 3); }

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
  rate = Clamp(rate, Mode().minFrameRate, Mode().maxFrameRate);
  if (IsSifrOnGet(configIndex_))
    totalV_ = std::max(totalV_, kMinLinesForTwoImages);
  else
    totalV_ = static_cast<std::uint32_t>(Quotient(std::uint64_t{mainClock_} * kUnity, std::uint64_t{totalH_} * rate));
  TripleBytesUpdateQueue(kFrameLength, totalV_ & kLinesMask);
  return rate;
}

int CImageSensorIMXx05::AnalogGainUpdate(std::uint16_t gain) {
  const auto code = static_cast<std::uint8_t>(SensorAnalogGainQuery(gain));
  if (code == gainCodes_[0]) return 0;
  OneByteUpdateQueue(kAnalogGain, code);
  if (sifrOn_) OneByteUpdateQueue(kSecondAnalogGain, code);
  if (const int result = TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN)) return result;
  gainCodes_[0] = code;
  if (sifrOn_) gainCodes_[1] = code;
  return 0;
}

int CImageSensorIMXx05::AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  const std::uint32_t first = SensorAnalogGainQuery(gain);
  const std::uint32_t second = secondGain != 0 ? SensorAnalogGainQuery(secondGain) : gainCodes_[1];
  if (first != gainCodes_[0]) OneByteUpdateQueue(kAnalogGain, static_cast<std::uint8_t>(first));
  if (second != gainCodes_[1]) OneByteUpdateQueue(kSecondAnalogGain, static_cast<std::uint8_t>(second));
  OneByteUpdateQueue(kSecondImage, sifrOn_);
  if (const int result = TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN)) return result;
  gainCodes_[0] = first;
  gainCodes_[1] = second;
  return 0;
}

int CImageSensorIMXx05::DigitalGainUpdate(std::uint16_t gain) {
  return CImageSensorIMXx05::DigitalGainUpdate(gain, sifrOn_ ? gain : 0);
}

int CImageSensorIMXx05::DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  OneByteUpdateQueue(kDigitalGain, DigitalGainCode(gain));
  if (secondGain != 0) OneByteUpdateQueue(kSecondDigitalGain, DigitalGainCode(secondGain));
  return TriggerInBlanking(I2C_UPDATE_DIGITAL_GAIN);
}

int CImageSensorIMXx05::InverseBinningGainFactorSet(std::uint16_t factor) {
  constexpr std::uint16_t kQuarter = kUnity / 4;
  if (factor == kUnity) inverseBinningGainFactor_ = kUnity;
  if (factor == kQuarter) inverseBinningGainFactor_ = 4 * kUnity;
  binningGainMode_ = factor == kQuarter ? 2 : 1;
  return 0;
}

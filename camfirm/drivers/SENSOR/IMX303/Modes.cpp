// Modes, exposure and frame length of the IMX303.

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX303/CImageSensorIMX303.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

// Its line counts have only the lower two bytes of the family's registers.
constexpr std::uint16_t kIntegrationWord = kIntegration + 1, kSecondIntegrationWord = kSecondIntegration + 1,
                        kFrameLengthWord = kFrameLength + 1;
constexpr std::uint32_t kFastestMode = 3, kDoubleFrameMode = 7;
constexpr std::uint32_t kMinDoubleFrameLines = 6384;

}  // namespace

void CImageSensorIMX303::ConfigUpdate(std::uint64_t config) {
  if (ModeTake(config)) std::ranges::fill(requestedRows_, kNoConfig);
}

int CImageSensorIMX303::ConfigSet(std::uint64_t config) {
  ConfigUpdate(config);
  if (config >= kModes) return 1;
  InitSettingsSet(Mode().regListIndex);
  OutputSizeSet(Mode().outputWidth, Mode().outputHeight);
  ImageStreamEnable();
  sifrOn_ = streamInfo_.streams[1].enabled = streamInfo_.streams[2].enabled = Data().sifrModes.Has(config);
  ThumbnailSet(thumbnailDecimation_[0], thumbnailDecimation_[1]);
  FlashHiPeriod1Line();
  MultiDeviceSyncConfig();
  return 0;
}

int CImageSensorIMX303::InitSettingsSet(std::uint32_t regListIndex) {
  Reset();
  if (!IsFirstRevision()) UpdateLpdpOutPatch();
  MakerListSend(Data().commonPairs);
  linkParameters_ = {.steps = 0x0210};
  linkUpdate_ = 1;
  linkSleeps_ = !Data().staysAwake.Has(regListIndex);
  if (regListIndex < kModes) ModeListSend(regListIndex);
  MakerListSend(Data().trailingPairs);
  MipiFreqConfigSet(mipiFreqIndex_);
  RegOneWordUpdate(kLinkRate, linkRates_[mipiFreqIndex_]);
  TimingReadBack();
  return 0;
}

void CImageSensorIMX303::ModeListSend(std::uint32_t regListIndex) {
  const std::uint32_t mode = ListModeOf(regListIndex);
  if (mode != regListIndex) CLogger::Print("IMX%x SIFR-S mode not supported with ES1 Revision sensors\n", IDGet());
  linkParameters_.settling = Data().settling[regListIndex];
  const bool thumbnails = Data().sifrModes.Has(mode), doubled = mode == kDoubleFrameMode;
  const std::uint32_t image = ConfigGet(mode)->frameLength, frame = doubled ? 2 * image : image;
  const std::uint32_t second = doubled ? image : 0;
  const sSensorRegister own[] = {{kThumbnail, thumbnails},
                                 {kSecondThumbnail, thumbnails},
                                 {0x055C, linkParameters_.settling},
                                 {kFrameLengthWord, static_cast<std::uint8_t>(frame >> 8)},
                                 {kFrameLengthWord + 1, static_cast<std::uint8_t>(frame)},
                                 {kSecondFrameLength + 1, static_cast<std::uint8_t>(second >> 8)},
                                 {kSecondFrameLength + 2, static_cast<std::uint8_t>(second)}};
  MadeListSend(ModeListMake(mode, 1), Data().modePairs[mode] - std::size(own));
  ListSend(own);
}

void CImageSensorIMX303::GetRegisterValues(RegisterValues* out) const {
  for (std::uint32_t mode = 0; mode < kModes; ++mode) out[mode] = RegisterValuesOf(ModeListMake(ListModeOf(mode), 1));
}

// The quiet time starts a little after the window, which lies in the middle of the rows read.
void CImageSensorIMX303::ReadOutSizeSet(bool window, std::uint16_t, std::uint16_t, std::uint16_t yStart,
                                        std::uint16_t yEnd, bool exact) {
  const sCImageSensorConfig& mode = Mode();
  if ((yStart == requestedRows_[0] && yEnd == requestedRows_[1]) || mode.binH || mode.binV) return;
  const std::uint16_t first = window ? yStart : mode.cropY;
  const auto height = static_cast<std::uint16_t>(window ? yEnd - yStart + 1 : mode.outputHeight);
  OneWordUpdateQueue(kWindowStartRow, first);
  OneWordUpdateQueue(kWindowStartRow + 2, static_cast<std::uint16_t>(first + height - 1));
  OneWordUpdateQueue(kOutputHeight, height);

  const bool fastest = mode.regListIndex == kFastestMode;
  const std::uint32_t lead = fastest ? 120 : mode.regListIndex == kDoubleFrameMode ? 113 + secondTotalV_ : 97;
  const std::uint32_t end = (readOutHeight_ - (readOutHeight_ - height) / 2) >> fastest;
  TripleBytesUpdateQueue(kQuietTime, !exact ? lead + end : fastest ? 4 : 2);
  if (TriggerInBlanking() != BUS_OK) return;
  requestedRows_[0] = yStart;
  requestedRows_[1] = yEnd;
}

std::uint64_t CImageSensorIMX303::NonImageDataMaxSizeGet(std::uint32_t config) const {
  return config == 4 || (config == kDoubleFrameMode && !IsFirstRevision()) ? 4 * ThumbnailPixels(Mode()) : 0;
}

std::uint32_t CImageSensorIMX303::SensorShutterValueQuery(std::uint32_t exposure) const {
  const std::uint32_t step = configIndex_ == kFastestMode ? 4 : 2;
  return std::max(RoundDown(ExposureLines(exposure), step), step) * totalH_;
}

void CImageSensorIMX303::SecondIntegrationQueue(std::uint32_t lines) {
  constexpr std::uint32_t kMaxLines = 408;
  if (!sifrOn_) return;
  const std::uint32_t second = std::min(QuotientUp(lines * kUnity, hdrRatioRequested_), kMaxLines);
  hdrRatioApplied_ = static_cast<std::uint16_t>(Quotient(lines * kUnity, second));
  OneWordUpdateQueue(kSecondIntegrationWord, static_cast<std::uint16_t>(second));
}

// A mode with two images has the frame length of one, and the sensor is told that of both.
std::uint16_t CImageSensorIMX303::FrameLengthCode(std::uint32_t totalV) const {
  return static_cast<std::uint16_t>(HasDoubleFrame() ? std::max(2 * totalV, kMinDoubleFrameLines) : totalV);
}

int CImageSensorIMX303::ExposureUpdate(std::uint32_t exposure) {
  IntegrationQueue(exposure, totalV_);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorIMX303::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  IntegrationQueue(exposure, totalV);
  OneWordUpdateQueue(kFrameLengthWord, FrameLengthCode(totalV));
  return FrameLengthTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV);
}

void CImageSensorIMX303::IntegrationQueue(std::uint32_t exposure, std::uint32_t totalV) {
  const std::uint32_t lines = IntegrationLines(exposure, FrameLengthCode(totalV) >> HasDoubleFrame(), 2) & 0xFFFE;
  OneWordUpdateQueue(kIntegrationWord, static_cast<std::uint16_t>(lines));
  SecondIntegrationQueue(lines);
}

int CImageSensorIMX303::TotalVSizeSet(std::uint32_t totalV) {
  OneWordUpdateQueue(kFrameLengthWord, FrameLengthCode(totalV));
  return FrameLengthTrigger(I2C_UPDATE_FRAME_LENGTH, totalV);
}

// The mode with two images keeps its frame length.
std::uint16_t CImageSensorIMX303::FrameRateSet(std::uint16_t rate) {
  rate = FrameRateClamp(rate);
  if (!HasDoubleFrame()) totalV_ = Saturate<std::uint16_t>(FrameLengthAt(rate));
  RegOneWordUpdate(kFrameLengthWord, FrameLengthCode(totalV_));
  return rate;
}

int CImageSensorIMX303::DigitalGainUpdate(std::uint16_t gain) {
  return DigitalGainsUpdate(gain, sifrOn_ ? std::max<std::uint16_t>(gain, 1) : 0);
}

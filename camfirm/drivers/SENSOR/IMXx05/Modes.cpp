// Modes, register lists and read-out windows of the IMX405 and IMX505.

#include <algorithm>
#include <array>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

constexpr std::uint32_t kRowAlignment = 16;

}  // namespace

void CImageSensorIMXx05::ConfigUpdate(std::uint64_t config) {
  if (!ModeTake(config)) return;
  programmedRows_.reset();
  sifrSkipRatio_ = sifrOn_ = IsSifrOnGet(config);
}

int CImageSensorIMXx05::ConfigSet(std::uint64_t config) {
  ConfigUpdate(config);
  if (config >= Modes().size()) return 1;
  const sCImageSensorConfig& mode = Mode();
  InitSettingsSet(mode.regListIndex);
  ReadOutSizeSet(false, 0, 0, 0, 0, false);
  OutputSizeSet(mode.outputWidth, mode.outputHeight);
  ImageStreamEnable();
  SifrSkipRatioSet(sifrSkipRatio_);
  ThumbnailSet(thumbnailDecimation_[0], thumbnailDecimation_[1]);
  OneByteUpdateQueue(kThumbnail, 0);
  OneByteUpdateQueue(kSecondThumbnail, 0);
  FlashHiPeriod1Line();
  return 0;
}

// A list that comes out shorter than the maker's repeats its last pair.
void CImageSensorIMXx05::ModeListSend(std::uint32_t mode, std::size_t pairs,
                                      std::initializer_list<std::span<const sSensorRegister>> extras) {
  static constexpr sSensorRegister kEveryMode[] = {{kAnalogGain, 0x00},       {kIntegration + 1, 0x00}, {0x01F0, 0x82},
                                                   {kLinkRateStepDown, 0x02}, {kLinkRateChange, 0x01},  {0x0133, 0x01}};
  if (mode >= Modes().size()) return;
  sSensorRegister list[64];
  sSensorRegister* end = std::ranges::copy(kEveryMode, list).out;
  for (const ModeRegister& group : chip_.modeRegisters) {
    for (int i = 0; i < group.bytes; ++i)
      *end++ = {static_cast<std::uint16_t>(group.address + i),
                static_cast<std::uint8_t>(group.values[mode] >> 8 * (group.bytes - 1 - i))};
  }
  for (const auto& extra : extras) end = std::ranges::copy(extra, end).out;
  for (; end < list + pairs; ++end) *end = end[-1];
  sendSensorConfig(end - list, list);
}

// The sensor reads whole groups of 16 rows, and its digital crop drops those before the first that is wanted.
CImageSensorIMXx05::Rows CImageSensorIMXx05::OwnWindowPrepare(std::uint32_t* height) {
  const sCImageSensorConfig& mode = Mode();
  *height = mode.outputHeight >> IsSifrOnGet(configIndex_);
  std::uint16_t firstColumn, firstRow;
  ReadOutOffsetGet(&firstColumn, &firstRow, kCurrentConfig);
  const Rows rows{RoundDown<std::uint32_t>(firstRow, kRowAlignment),
                  RoundDown((*height << mode.binV) + firstRow + 7, kRowAlignment) | 7};
  const auto crop = static_cast<std::uint16_t>((firstRow - rows.start) >> mode.binV);
  OneWordUpdateQueue(kDigitalCropY, crop);
  readOutHeight_ = rows.end - rows.start + 1;
  if (chip_.logsWindow) {
    const ReadOutWindow& expected = chip_.windows[mode.regListIndex];
    CLogger::Print("%s: yAddSta: expected %u, actual %u\n", Name(), expected.yStart, rows.start);
    CLogger::Print("%s: yAddEnd: expected %u, actual %u\n", Name(), expected.yEnd, rows.end);
    CLogger::Print("%s: digScopeYSta: expected %u, actual %u\n", Name(), expected.digitalCropY, crop);
  }
  return rows;
}

// The line of the frame at which the read-out of a window is over. A window lies in the middle of the rows read.
std::uint32_t CImageSensorIMXx05::QuietLine(const Rows& rows, bool exact) const {
  const bool fastest = Mode().regListIndex == chip_.fastestMode;
  if (exact) return fastest ? 4 : 2;
  const std::uint32_t lead = fastest ? 120 : IsSifrOnGet(configIndex_) ? kSecondImageLead + secondTotalV_ : 97;
  return lead + ((readOutHeight_ - ((readOutHeight_ - (rows.end - rows.start + 1)) >> 1)) >> fastest);
}

void CImageSensorIMXx05::ReadOutSizeSet(bool window, std::uint16_t, std::uint16_t, std::uint16_t yStart,
                                        std::uint16_t yEnd, bool exact) {
  const sCImageSensorConfig& mode = Mode();
  if (window && (mode.binH || mode.binV)) return;
  Rows rows{RoundDown<std::uint32_t>(yStart, kRowAlignment), RoundDown(yEnd + 8u, kRowAlignment) | 7};
  std::uint32_t height =
      exact ? yEnd - yStart + 1 : rows.end - rows.start - 2 * chip_.windows[mode.regListIndex].digitalCropY + 1;
  if (!window) rows = OwnWindowPrepare(&height);
  if (rows == programmedRows_) return;

  // The mode's own window sets the rows read and then the same as the rows sent; a caller's sets only the latter.
  std::uint8_t burst[10];
  OneWordUpdateQueue(kOutputHeight, static_cast<std::uint16_t>(height));
  RowsQueue(rows.start, rows.end, !window, burst);
  const bool accepted = TriggerInBlanking() == BUS_OK;

  if (!IsSifrOnGet(configIndex_)) TripleBytesUpdateQueue(kQuietLine, QuietLine(rows, exact));
  if (TriggerInBlanking() == BUS_OK && accepted) programmedRows_ = rows;
}

void CImageSensorIMXx05::ReadOutOffsetGet(std::uint16_t* x, std::uint16_t* y, std::uint64_t config) const {
  const sCImageSensorConfig& mode = config == kCurrentConfig ? Mode() : *ConfigGet(config);
  *x = static_cast<std::uint16_t>(mode.cropX + Corner().column);
  *y = static_cast<std::uint16_t>(mode.cropY + Corner().row);
}

SensorFamily::PixelPosition CImageSensorIMXx05::Corner() const {
  return {(kArrayWidth - Modes()[0].outputWidth) / 2, (kArrayHeight - Modes()[0].outputHeight) / 2};
}

std::uint32_t CImageSensorIMXx05::FrameSizeQuery(std::uint32_t lines, bool roundUp) const {
  return roundUp ? RoundUp(lines, 2) : lines & kLinesMask;
}

// Follows the sensor's black level, and derives the gains and curves that remove it.

#include <algorithm>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/RangeExpansion.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

using Levels = ic::BlackLevelHistory::Levels;
// Index of the one level that stands for all four channels when the sensor is set to a common
// black level.
constexpr std::size_t kCommon = ic::BlackLevelHistory::kCommon;

// The sensors measure with five fraction bits, so levels of eleven bits are already on the 16-bit scale.
constexpr int kMeasuredBits = 11;

// With a common level, one measured value is spread over all four channels; otherwise each channel
// gets its own.
void ChannelsRecord(std::int32_t (&channels)[4], const Levels& levels, bool sameLevel) {
  for (std::size_t i = 0; i < std::size(channels); ++i) channels[i] = levels[sameLevel ? kCommon : i];
}

// The offset is 0 if the service isn't running or has no tuning for the frame's sensor.
std::int32_t TuningOffset(const sMetaData& frame) {
  CSensorTuningParam* tuning =
      CTuningParamService::instance ? CTuningParamService::instance->TuningParamsByID(frame.sensorId) : nullptr;
  return tuning ? tuning->BLCOffsetAdjustmentGet(&frame) : 0;
}

// Fills a curve that maps the range from the black level to `white` onto 16 bits, and returns its slope.
float CurveFill(sLinearisationCurve& curve, std::uint32_t black16, std::uint32_t white, std::uint32_t bits) {
  // The divisor is the span above black in the sensor's own bit depth, so `white` must lie above
  // black. With 10 bits, black16 = 4096 becomes 64, and white = 1023 gives 1024 / 959, about
  // 1.068.
  const float gain = static_cast<float>(1u << bits) / static_cast<float>(white - (black16 >> (16 - bits)));
  GenerateRangeExpansionCurve(curve.lut, sLinearisationCurve::kPoints, black16, gain);
  curve.unityGain = kUnityGain;
  curve.gain = Saturate<std::int16_t>(gain * kUnityGain);
  return gain;
}

}  // namespace

void CImageCaptureTq6::BlackLevelStateClear() {
  blackLevel_.history.Restart();
  blackLevel_.levels = {};
}

// Zeros are recorded when neither mode is on, so ComputeBLC then sums just the tuning offset and
// the mode's level.
void CImageCaptureTq6::BlackLevelsRecord(sMetaData& record) const {
  record.blackLevelPerChannel =
      blackLevel_.softwareMode || blackLevel_.perChannel ? blackLevel_.levels : sBlackLevels{};
  record.statsUseSlin = blackLevel_.statsUseSlin;
}

void CImageCaptureTq6::ComputeBLC() {
  // A frame that goes to memory is already described by the previous record.
  auto* frame = BufferRecord<sMetaData>(Mode() == STREAMING_DMA ? buffers_.previousMetadata : buffers_.outputMetadata);
  if (IsMemoryInput() || IsReplaying() || !frame || !devices_.sensor) return;

  // The order matters: the measurement renews the levels, the next call copies them into the
  // frame, and the sum below reads them from there.
  if (blackLevel_.softwareMode || blackLevel_.perChannel) BlackLevelMeasure(frame->ae.analogGain);
  BlackLevelsRecord(*frame);
  const std::int32_t level = frame->blackLevelPerChannel.average[0] + TuningOffset(*frame) + blackLevel_.modeLevel;
  // In DMA streaming these are two different records. The current one needs the gain too, because
  // MetaBufferGet copies it into its successor.
  record_->blcRangeGain = frame->blcRangeGain = ic::RangeExpansionGain(level);
}

void CImageCaptureTq6::BlackLevelMeasure(std::uint16_t analogGain) {
  IcBlackLevelState& state = blackLevel_;
  Levels measured = {}, secondExposure = {};
  devices_.sensor->ReadBlackLevel(measured.data(), secondExposure.data(), state.perChannel || state.sameLevel,
                                  state.perChannel || !state.sameLevel, state.perChannel);
  // The history takes the levels as measured, before the loop below rescales them in place,
  // because Average() is given the shift itself.
  state.history.Add(measured, analogGain);

  if (auto* section = HostMetaDataOf(buffers_.hostMetadata).Get<sCIspMetaDataSharedRawProc>()) {
    std::ranges::copy(measured, section->measuredBlack);
    std::ranges::copy(secondExposure, section->measuredBlackThird);
    std::ranges::fill(section->measuredBlackSecond, 0);
  }

  // A 10-bit mode shifts left by 1: a black of 64 is measured as 64 * 32 = 2048 and becomes 4096,
  // which is 64 << 6. A 12-bit mode shifts right by 1.
  const int shift = kMeasuredBits - static_cast<int>(RawPixelCountGet(SensorMode().pixelFormat));
  for (std::int32_t& level : measured) level = shift >= 0 ? ShiftLeft(level, shift) : ShiftRight(level, -shift);
  // Clearing comes first, so the averages stay zero unless software mode fills them below.
  sBlackLevels& levels = state.levels = {};
  ChannelsRecord(levels.current, measured, state.sameLevel);
  if (state.softwareMode) ChannelsRecord(levels.average, state.history.Average(shift), state.sameLevel);
}

// The curves stay as they are if a white level does not lie above the black level.
void CImageCaptureTq6::HDRSlinCurveUpdate(const sSensorHDRInfo* info) {
  if (!record_ || !devices_.sensor) return;
  sMetaData& frame = *record_;
  const std::uint32_t bits = RawPixelCountGet(SensorMode().pixelFormat);
  const std::uint32_t pedestal = ic::To16Bits(blackLevel_.pedestalOverride.value_or(info->blackLevel), bits);
  const std::uint16_t black =
      frame.blackLevelPerChannel.average[0] + pedestal + (blackLevel_.softwareMode ? TuningOffset(frame) : 0);
  // Both white levels are checked in the sensor's bit depth, since each gets its own curve and
  // CurveFill divides by its distance from black.
  if (std::min(info->saturation, info->range) <= ShiftRight<std::uint32_t>(black, 16 - bits)) return;

  const float gain = CurveFill(frame.slin, black, info->saturation, bits);
  frame.slin.level = black;
  frame.slinWhiteLevel = Saturate<std::uint32_t>(gain * static_cast<float>(ic::To16Bits(info->range, bits)));
  CurveFill(frame.slinSecond, black, info->range, bits);
  // Unlike the first curve's level, which is black on the 16-bit scale, this one is the saturation
  // in the sensor's own bit depth.
  frame.slinSecond.level = info->saturation;
}

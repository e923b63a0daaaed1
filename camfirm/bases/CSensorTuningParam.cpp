/*
 * Works out the settings a sensor model gets where it overrides nothing, mainly from the gains and
 * the light of a frame. The black-level offset is interpolated on the caller's curve, or on one
 * uploaded through properties. For an upload, the count makes room, the values fill it in turn and
 * the enable switches it on; from then on PropertyWrite ignores count and values until the curve
 * is disabled. The noise filter's curve is computed from the gain, or is a fixed one when the
 * filter is off or bypassed.
 */
#include "camfirm/bases/CSensorTuningParam.h"

#include <algorithm>
#include <iterator>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr std::uint32_t kGain1x = 256;

// Interpolates linearly between the points that `x` and `y` give for an index, and holds the values beyond both ends.
template <typename X, typename Y>
std::int16_t CurveAt(std::uint32_t gain, std::size_t count, X x, Y y) {
  // The x values must ascend. The two end checks also deal with a single point and make sure that
  // the search below stops within the curve.
  if (count == 0) return 0;
  if (gain <= x(0)) return y(0);
  if (gain >= x(count - 1)) return y(count - 1);
  std::size_t k = 1;
  while (gain > x(k)) ++k;
  const std::int64_t below = gain - x(k - 1);
  const std::int64_t above = x(k) - gain;
  // Each end is weighted by the distance to the other one. Between (256, 10) and (512, 30), a gain
  // of 320 gives (10 * 192 + 30 * 64) / 256 = 15. The divisor can't be 0, as the gain lies above
  // x(k - 1) here.
  return static_cast<std::int16_t>((y(k - 1) * above + y(k) * below) / (below + above));
}

// Full strength for the first nine entries, then down to 0 in eight steps.
void NFDefaultCurve(std::uint16_t* curve) {
  // Entry 8 is still 2048, entry 9 is 1792, and entry 16 and those after it are 0.
  for (int i = 0; i < int{sCLRProcNFConfig::kCurveEntries}; ++i)
    curve[i] = static_cast<std::uint16_t>(std::clamp((16 - i) * 256, 0, 2048));
}

// The curve falls from its peak to 0 over four knots. The higher the gain, the higher the second knot lies. Knots have
// eight more fractional bits than the entries.
void NFGainCurve(int gainAboveUnity, std::uint16_t* curve) {
  constexpr int kPeak = 838861;
  constexpr int kKnotEntries[] = {0, 32, 48, 64};
  // At a gain of 2x the second knot is 256 * 1092 = 279552, or 1092 in the entries. It reaches the
  // peak just above 4x, where the first segment becomes flat; below 1x it stays at 0.
  const int knots[] = {kPeak, std::clamp(gainAboveUnity * 1092, 0, kPeak), 0, 0};
  for (int i = 0, segment = 0; i < int{sCLRProcNFConfig::kCurveEntries}; ++i) {
    // One step is enough because the entries rise by one. The knots cover entries up to 64; a
    // longer curve would need another knot, or this would index past the end.
    if (i > kKnotEntries[segment + 1]) ++segment;
    const int first = kKnotEntries[segment];
    const int value =
        knots[segment] + (knots[segment + 1] - knots[segment]) * (i - first) / (kKnotEntries[segment + 1] - first);
    // Rounds to the nearest entry, so the peak of 838861 becomes 3277.
    curve[i] = Saturate<std::uint16_t>((value + 128) >> 8);
  }
}

}  // namespace

constinit sAfStatsConfig CSensorTuningParam::af_stats_config_default = AfStatsConfigDefault();

CSensorTuningParam* CSensorTuningParam::Create(const char* name, CObject* parent) {
  return new CSensorTuningParam(name, parent);
}

CSensorTuningParam::~CSensorTuningParam() { _ffwFree(blc_.values); }

int CSensorTuningParam::MaxDG(std::uint32_t, std::uint32_t* gain) {
  *gain = kGain1x;
  return 0;
}

int CSensorTuningParam::MaxGainCap(std::uint32_t, std::uint32_t* gain) {
  *gain = 16 * kGain1x;
  return 0;
}

// Leaves both ratios unwritten, so the caller must check the result before reading them.
int CSensorTuningParam::ExposureLimit(std::uint32_t*, std::uint32_t*) { return kFailed; }

bool CSensorTuningParam::IsSlowSyncEnabled(const sMetaData* frame) {
  constexpr std::uint32_t kProjects[] = {23, 25, 35, 44, 49, 57, 88};
  // Without a frame, or before SetImageSensorHandle has given a sensor, the answer is false.
  return frame && sensor_ && std::ranges::count(kProjects, sensor_->GetProjectID()) && frame->statMS == frame->prevMS;
}

std::int16_t CSensorTuningParam::BLCOffsetAdjustmentGet(const sMetaData* frame,
                                                        const sBLCTuningCurvePoint* curve) const {
  // The shift keeps the quotient in 8.8: an analog gain of 1024 with a binning factor of 512 gives
  // 512, or 2x.
  const std::uint32_t gain = Quotient(std::uint32_t{frame->ae.analogGain} << 8, frame->ae.binningFactor);
  if (blc_.enabled)
    return CurveAt(
        gain, blc_.count, [this](std::size_t i) { return blc_.values[2 * i]; },
        [this](std::size_t i) { return static_cast<std::int16_t>(blc_.values[2 * i + 1]); });
  // The count is limited to the size of the array, so a larger one can't lead past its end.
  return CurveAt(
      gain, std::min<std::size_t>(curve->count, std::size(curve->x)), [curve](std::size_t i) { return curve->x[i]; },
      [curve](std::size_t i) { return curve->y[i]; });
}

void CSensorTuningParam::BlcCountSet(std::uint32_t count) {
  const auto points = static_cast<std::uint16_t>(count);
  // The block is replaced when the count grows; otherwise the old one is kept along with its
  // values.
  if (points > blc_.count) {
    _ffwFree(blc_.values);
    blc_.values = static_cast<std::uint16_t*>(_ffwCalloc(2 * points, sizeof *blc_.values));
  }
  // If the allocation fails the count becomes 0, which makes PropertyWrite drop the values and
  // refuse to enable the curve.
  blc_.count = blc_.values ? points : 0;
  blc_.writeIndex = 0;
}

int CSensorTuningParam::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  // Handled before the check below, so that writing 0 can unlock an enabled curve. A curve without
  // points stays disabled.
  if (id == kPropertyBlcEnable) blc_.enabled = value != 0 && blc_.count != 0;
  // BlcCountSet may free the block, so it must not run while BLCOffsetAdjustmentGet uses the
  // curve.
  if (blc_.enabled) return 0;
  if (id == kPropertyBlcCount) BlcCountSet(value);
  if (id == kPropertyBlcValue && blc_.writeIndex < 2u * blc_.count)
    blc_.values[blc_.writeIndex++] = static_cast<std::uint16_t>(value);
  return 0;
}

int CSensorTuningParam::PropertyRead(std::uint32_t id, std::uint32_t* value) {
  if (id == kPropertyBlcEnable) {
    *value = blc_.enabled;
  } else if (id == kPropertyBlcCount) {
    *value = blc_.count;
    // Reading the count rewinds, and each later read of the value property returns the next
    // number. Past the end `value` is left as it was.
    blc_.readIndex = 0;
  } else if (id == kPropertyBlcValue && blc_.readIndex < 2u * blc_.count) {
    // Odd places hold the signed offsets. A stored 0xFFFE is returned as 0xFFFFFFFE there, but as
    // 0xFFFE for an x.
    const bool isOffset = blc_.readIndex % 2;
    const std::uint16_t stored = blc_.values[blc_.readIndex++];
    *value = static_cast<std::uint32_t>(isOffset ? static_cast<std::int16_t>(stored) : stored);
  }
  return 0;
}

void CSensorTuningParam::ZeroBiasGet(std::uint16_t* bias, std::uint32_t* range) {
  *bias = 512;
  *range = 0x1'FE00;
}

void CSensorTuningParam::DPCSettings(std::uint32_t analogGain, std::uint32_t digitalGain, std::uint32_t ispGain,
                                     std::uint32_t lux, std::uint32_t exposureMicroseconds, std::uint8_t* mode) {
  constexpr std::uint64_t kMaxTotalGain = 32 * kGain1x;
  constexpr std::uint32_t kMaxExposure = 66667;
  constexpr std::uint32_t kMinLux = 5;
  // The product of three 8.8 gains has 24 fractional bits, and the shift by 16 brings it back to
  // 8.8. Gains of 4x, 1x and 8x give 8192, which just passes the limit. The product needs 64 bits.
  const bool lowGain = analogGain < 6 * kGain1x && digitalGain <= kGain1x &&
                       std::uint64_t{analogGain} * digitalGain * ispGain >> 16 <= kMaxTotalGain;
  *mode = lowGain && exposureMicroseconds <= kMaxExposure && lux >= kMinLux ? 1 : 2;
}

void CSensorTuningParam::CTFScaleFactorGet(bool, std::uint16_t gain, std::uint8_t* a, std::uint8_t* b, std::uint8_t* c,
                                           std::uint8_t* d) {
  // Capped at 1.5x, where the results are 48 and 36. At 1x they are 32 and 24.
  const std::uint32_t limited = std::min<std::uint32_t>(gain, 384);
  *a = *c = static_cast<std::uint8_t>(limited >> 3);
  *b = *d = static_cast<std::uint8_t>(3 * limited >> 5);
}

void CSensorTuningParam::NFSetting(std::uint32_t, std::uint16_t, bool enable, bool, bool bypass, std::uint16_t gain,
                                   sCLRProcNFConfig* config, std::uint8_t*, std::uint16_t* curve) {
  *config = {};
  // Bypass wins over `enable`, and both ways out use the default curve.
  if (bypass) *config = {.strength = {1536, 512, 512, 512}, .lumaGain = 1024, .bypass = 1};
  if (bypass || !enable) return NFDefaultCurve(curve);

  const int gainAboveUnity = gain - int{kGain1x};
  config->lumaGain =
      static_cast<std::uint16_t>(config->lumaGain * std::min<std::uint32_t>(gain, 2 * kGain1x) / kGain1x);
  config->strength[0] = config->strength[1] = config->lumaGain;
  // Multiplying by 171 / 65536 divides by about 383, with rounding: level 1 starts at a gain of
  // 448 and level 2 at 831.
  config->level = static_cast<std::uint8_t>(std::clamp((gainAboveUnity * 171 + 32768) >> 16, 0, 2));
  NFGainCurve(gainAboveUnity, curve);
}

void CSensorTuningParam::NFSettingTq10(bool high, sCLRProcNFConfigTq10* config) {
  constexpr sCLRProcNFConfigTq10 kHigh = {1536, 512, {512, 512, 512, 512}, 1024};
  constexpr sCLRProcNFConfigTq10 kNormal = {717, 717, {614, 614, 512, 512}, 717};
  *config = high ? kHigh : kNormal;
}

void CSensorTuningParam::CropOptionGet(std::uint16_t, bool* sensorCrop, bool* ispCrop, std::uint16_t* sensorAlignX,
                                       std::uint16_t* sensorAlignY, std::uint16_t* ispAlignX,
                                       std::uint16_t* ispAlignY) {
  *sensorCrop = *ispCrop = false;
  *sensorAlignX = *sensorAlignY = *ispAlignX = *ispAlignY = 0;
}

const sAfSearchTuning& CSensorTuningParam::AfSearchTuning() {
  // Static, so the returned reference outlives the call.
  static constexpr sAfSearchTuning kDefault;
  return kDefault;
}

void CSensorTuningParam::SetAfStatsConfigBayer2YCoeff(const std::int16_t* red, const std::int16_t* green,
                                                      const std::int16_t* blue) {
  // Goes through the virtual getter, so a model with its own record gets the weights there and the
  // shared default stays unchanged.
  std::int16_t* weights = GetAfStatsConfig()->bayerToLuma;
  weights[0] = *red;
  weights[1] = *green;
  weights[2] = *blue;
}

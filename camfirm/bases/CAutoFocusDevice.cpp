#include "camfirm/bases/CAutoFocusDevice.h"

#include <algorithm>
#include <initializer_list>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "bases/CAutoFocusDevice";

constexpr int kLastPosition = 0xFFFF;
constexpr float kLogicalPositions = 256.0f;
constexpr float kMacroPosition = 255.0f;
constexpr int kOneG = 256;
constexpr std::uint32_t kMinNeutralPosition = 5120;
constexpr std::uint32_t kMaxNeutralPosition = 40960;

void Clear(std::initializer_list<float*> outputs) {
  for (float* output : outputs)
    if (output) *output = 0;
}

// In these modes a position is a DAC code between the focus limits, not a Z.
bool IsOpenLoop(eLCAbsolutePositionSystemMode mode) { return mode == 0 || mode == 2 || mode == 4 || mode == 9; }

float Difference(std::int32_t a, std::int32_t b) { return static_cast<float>(std::int64_t{a} - b); }

}  // namespace

int CAutoFocusDevice::Info() const {
  CDeviceDriver::Info();
  outputter_("  Min position = %d, Max = %d, Step = %d\n", minDac_, maxDac_, stepSize_);
  outputter_("  Slew Rate Control = %s\n", slewRateControl_ ? "YES" : "NO");
  outputter_("  Reset position = %d\n", resetPosition_);
  outputter_("  Current position = %d\n", position_);
  outputter_("  Current DAC = %d\n", dac_);
  return 0;
}

void CAutoFocusDevice::MoveForward() {
  if (position_ == kLastPosition) return;
  position_ = static_cast<std::uint16_t>(std::min(position_ + stepSize_, kLastPosition));
  MoveToPosition(position_);
}

void CAutoFocusDevice::MoveBackward() {
  if (position_ == 0) return;
  position_ = static_cast<std::uint16_t>(std::max(position_ - stepSize_, 0));
  MoveToPosition(position_);
}

void CAutoFocusDevice::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardsInfinity) const {
  *config = {.limit = static_cast<std::uint16_t>(towardsInfinity ? 255 : 0),
             .stepSize = 3,
             .stepDelay = 1000,
             .slewLimit = static_cast<std::uint16_t>(towardsInfinity ? 80 : 200),
             .slewStepSize = 1,
             .slewStepDelay = 1000,
             .stepControl = false,
             .rate = 1,
             .maxStep = 3,
             .buffer = 0};
}

int CAutoFocusDevice::InfinityToStandby(std::uint32_t* delay) {
  *delay = 0;
  Standby(true);
  return 1;
}

int CAutoFocusDevice::StandbyToInfinity(std::uint32_t* delay) {
  *delay = 0;
  return 1;
}

void CAutoFocusDevice::FocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  minDac_ = min;
  maxDac_ = max;
}

void CAutoFocusDevice::FocusLimitsGet(std::uint16_t* min, std::uint16_t* max) const {
  *min = minDac_;
  *max = maxDac_;
}

void CAutoFocusDevice::NativeFocusLimitsGet(std::uint16_t* min, std::uint16_t* max, std::uint16_t* units) const {
  CAutoFocusDevice::FocusLimitsGet(min, max);
  *units = kDacUnits;
}

void CAutoFocusDevice::APSGetGCOLLinearEnds(std::int32_t* high, std::int32_t* low) const {
  if (high) *high = gcolLinearEnds_.high;
  if (low) *low = gcolLinearEnds_.low;
}

int CAutoFocusDevice::UpdateZGravity(float, bool) {
  gravityUpdatePending_ = false;
  return 0;
}

int CAutoFocusDevice::FocusGravityZOverride(bool enable, std::int16_t gravityZ) {
  if (gravityZ < -kOneG || gravityZ > kOneG) return 1;
  gravityOverride_ = enable;
  gravityOverrideValue_ = static_cast<float>(gravityZ) / kOneG;
  if (enable) gravityUpdatePending_ = true;
  return 0;
}

int CAutoFocusDevice::GravityZImpose(bool enable, std::int16_t gravityZ, bool apply) {
  if (const int result = FocusGravityZOverride(enable, gravityZ)) return result;
  return UpdateZGravity(static_cast<float>(gravityZ) / kOneG, apply);
}

int CAutoFocusDevice::EnableAFRingingControlGet(std::uint8_t* enable) const {
  *enable = false;
  return 1;
}

float CAutoFocusDevice::CorrectForTempTo25(float value, float temperature) const {
  return static_cast<float>(value - (double{temperature} - kReferenceTemperature) * temperatureCoefficient_);
}

float CAutoFocusDevice::CorrectForTempFrom25(float value, float temperature) const {
  return static_cast<float>(value + (double{temperature} - kReferenceTemperature) * temperatureCoefficient_);
}

std::uint32_t CAutoFocusDevice::ApsGetNeutralPositionValue(bool) const {
  const bool plausible = neutralPosition_ >= kMinNeutralPosition && neutralPosition_ <= kMaxNeutralPosition;
  return plausible ? neutralPosition_ : kDefaultNeutralPosition;
}

void CAutoFocusDevice::ApsGetZOffsetEst(float* withOffset, float* estimate, float* relative) {
  Clear({withOffset, estimate, relative});
}

void CAutoFocusDevice::ApsGetZOffsetEstBesc(float* withOffset, float* estimate, float* relative) {
  Clear({withOffset, estimate, relative});
}

void CAutoFocusDevice::APSGetZLogicalFocusPosFromObjectDist(int distance, eLCAbsolutePositionSystemMode mode,
                                                            int* position) {
  if (!position) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Invalid NULL param", Name(), __func__);
    return;
  }
  constexpr float kInverseUnit = 16777216.0f;
  const int z = APSGetPositionFromObjectDistance(Saturate<int>(kInverseUnit / (static_cast<float>(distance) / 256.0f)));
  *position = 0;
  if (mode != LC_APS_MODE_CLOSED_LOOP && mode != LC_APS_MODE_GCOL) return;
  const ZRange& range = mode == LC_APS_MODE_GCOL ? gcolLinearEnds_ : closedLoopLimits_;
  *position = Saturate<int>(Quotient(Difference(z, range.low) * kMacroPosition, Difference(range.high, range.low)));
}

void CAutoFocusDevice::GetAFSensitivityUmPerFwDac(eLCAbsolutePositionSystemMode mode, float* micrometres) const {
  if (IsOpenLoop(mode)) {
    *micrometres = sensitivity_ * dacCurrent_ * Difference(maxDac_, minDac_) / kLogicalPositions;
    return;
  }
  const ZRange& range = mode == LC_APS_MODE_GCOL ? gcolLinearEnds_ : closedLoopLimits_;
  *micrometres = Difference(range.high, range.low) / (256.0f * kLogicalPositions);
}

// The thin-lens equation gives the image distance at which the infinity chart was sharp. The offset is how far the
// wanted image distance lies from there.
void CAutoFocusDevice::GetDefaultFocusPositionInfo(std::uint32_t efl, float hyperfocal, float sensitivity,
                                                   float* offset, float* infinityPosition, float* macroPosition) const {
  if (offset) {
    const float focalLength = static_cast<float>(efl) / 65536.0f;
    const float image = Quotient(focalLength * infinityChartDistance_, infinityChartDistance_ - focalLength);
    *offset = image == 0 ? 0 : Quotient((focalLength + hyperfocal - image) * 1000.0f, sensitivity);
  }
  const auto logical = [this](std::uint16_t dac) {
    if (dac == minDac_) return 0.0f;  // also for an empty range
    return Clamp(kLogicalPositions / Difference(maxDac_, minDac_) * Difference(dac, minDac_), 0.0f, kMacroPosition);
  };
  if (infinityPosition) *infinityPosition = logical(infinityNominalDac_);
  if (macroPosition) *macroPosition = logical(macroNominalDac_);
}

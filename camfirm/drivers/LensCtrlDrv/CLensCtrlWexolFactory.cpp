// The factory calibrations of the stabiliser, and of its effect on the focus actuator's position sensor.

#include <cstdlib>

#include "camfirm/drivers/LensCtrlDrv/CalibrationBench.h"
#include "camfirm/drivers/PDE/Svd.h"
#include "camfirm/ffw64_rtxc/ffw/StackFrame.h"

using namespace Lens;

namespace {

constexpr int X = 0, Y = 1;
constexpr int kPoints = 9, kTerms = 6;
constexpr sLCOISPosition kPattern[kPoints] = {{0, 0},           {21760, 0},      {15360, 15360},
                                              {0, 21760},       {-15360, 15360}, {-21760, 0},
                                              {-15360, -15360}, {0, -21760},     {15360, -15360}};

struct SurfacePoint {
  double x = 0, y = 0, z = 0;  // µm
};

// The step response's estimate, with corrections that were fitted to measured modules, unless the scan has a better
// one.
Resonance ResonanceOf(const StepRecord& step) {
  constexpr int kBins = 41;
  const std::optional<Ringing> ringing = RingingOf(step);
  if (!ringing) return {};
  const Resonance rough = {
      static_cast<float>(ringing->frequency * 0.99618716373019 - 0.846553559990145),
      static_cast<float>((0.5 / ringing->decayDamping + 0.5 / ringing->overshootDamping) * 0.366645848369674 +
                         0.466175786919388)};
  return ResonanceScan(step, rough.frequency, kBins).value_or(rough);
}

}  // namespace

void CLensCtrlDrv::VkfIdentCalibration(sLCVkfIdentCalibration* record) {
  if (HasAps()) WexolPlantCal(*record = {});
}

void CLensCtrlDrv::ApsVkfIntrCalibration(sLCApsVkfIntrCalibration* record) {
  if (HasAps()) APSWExolCal(*record = {});
}

void CLensCtrlDrv::VkfEndStopCalibration(sLCVkfEndStopCalibration* record) {
  if (HasAps()) WexolEndStopCal(*record = {});
}

// The calibrations run in the lens controller's task, whose stack has room for their samples.
LARGE_STACK_FRAME_BEGIN

// Fits z to 1, x, x², y, xy and y² by least squares, through the singular values of the square, zero-padded system.
static void SurfaceFit(const SurfacePoint (&points)[kPoints], double (&coefficients)[kTerms]) {
  double a[kPoints][kPoints] = {}, u[kPoints][kPoints] = {}, w[kPoints][kPoints] = {}, s[kPoints] = {};  // by column
  for (int row = 0; row < kPoints; ++row) {
    const auto [x, y, z] = points[row];
    int column = 0;
    for (double term : {1.0, x, x * x, y, x * y, y * y}) a[column++][row] = term;
  }
  svd_os(kPoints, a[0], u[0], s, w[0]);
  for (int k = 0; k < kTerms; ++k) {
    double component = 0;
    for (int row = 0; row < kPoints; ++row) component += u[k][row] * points[row].z;
    for (int term = 0; term < kTerms; ++term) coefficients[term] += w[term][k] * Quotient(component, s[k]);
  }
}

// Measures each axis's resonance from the response to a step, and its gain from that to a slow circle.
void CLensCtrlDrv::WexolPlantCal(sLCVkfIdentCalibration& record) {
  constexpr int kStep = 50 * kMicrometre, kRadius = 20 * kMicrometre;
  Bench bench(*this);
  if (oisDevice_) {
    sOisCalData nominal;
    bench.BiasSet(true);
    focus_.Reset();
    focus_.Start();
    oisDevice_->OisCalibrationDataGet(&nominal);
    oisDevice_->WexolBoostEnable(true);
    focus_.ApsSetRawActuatorValue(0);

    StepRecord steps[2];
    for (const int target : {0, kStep}) {
      const int cycles = target == 0 ? kHoldCycles : StepRecord::kSamples;
      std::int64_t sums[2] = {};
      bench.OisMove(target, target);
      for (int i = 0; i < cycles; ++i) {
        bench.Cycle();
        for (int axis : {X, Y}) {
          steps[axis].position[i + 1] = bench.ois[axis];
          if (i >= cycles - kAveragedCycles) sums[axis] += bench.ois[axis];
        }
      }
      for (int axis : {X, Y})
        (target == 0 ? steps[axis].position[0] : steps[axis].settled) = sums[axis] / kAveragedCycles;
    }
    if (bench.HasMoved(record.flags)) return;

    Moments commands[2], positions[2];
    for (int i = 0; i < kSineCycles; ++i) {
      const int command[2] = {static_cast<int>(std::sin(i * kSineStep) * kRadius),
                              static_cast<int>(std::cos(i * kSineStep) * kRadius)};
      bench.OisMove(command[X], command[Y]);
      bench.Cycle();
      if (i < kSineSettleCycles) continue;
      for (int axis : {X, Y}) {
        commands[axis].Add(command[axis]);
        positions[axis].Add(bench.ois[axis]);
      }
    }
    if (bench.HasMoved(record.flags)) return;
    oisDevice_->OisSetRawActuatorValue(0, 0);
    KS_delay(0, kRestMs);
    bench.BiasSet(false);

    const Resonance expected[2] = {{nominal.wexolXResFreq, nominal.wexolXResQ},
                                   {nominal.wexolYResFreq, nominal.wexolYResQ}};
    for (int axis : {X, Y}) {
      const Resonance found = ResonanceOf(steps[axis]);
      const Resonance deviation = {expected[axis].frequency - found.frequency, expected[axis].quality - found.quality};
      const float gain = positions[axis].Deviation() / commands[axis].Deviation();
      record.measured[axis] = {found.frequency * 256, found.quality * 256, gain * 256};
      record.deviation[axis] = {deviation.frequency * 256, deviation.quality * 256};
      record.flags |= DeviationFlags(deviation);
    }
  }
  bench.SerialCopy(record.moduleSerialNumString);
  if (bench.temperature > 0) record.flags |= bench.TemperatureFlag();
}

// Visits the pattern near each of the module's two reference heights and fits the error of the focus sensor as a
// quadratic surface. The coefficients are taken to change linearly with the height.
void CLensCtrlDrv::APSWExolCal(sLCApsVkfIntrCalibration& record) {
  constexpr int kGlideSteps = 64, kReads = 16, kMotionCheckPoints = 3;
  constexpr std::uint32_t kRingingMode = 3;
  constexpr Ticks kFocusSettleMs = 40;
  constexpr float kSpreadMax = 10;  // µm
  Bench bench(*this);
  if (oisDevice_) {
    bench.BiasSet(true);
    focus_.Reset();
    focus_.Start();
    focus_.ARCModeSet(kRingingMode);
    oisDevice_->WexolBoostEnable(true);
    const double low = Micrometres(focus_.GeometryGet().dualHeightN),
                 high = Micrometres(focus_.GeometryGet().dualHeightM);
    focus_.ApsSetRawActuatorValue(0);
    bench.OisMove(0, 0);
    KS_delay(0, kRestMs - 1);
    bench.Cycle();
    bench.PlainPositionRead();
    const int restPosition = bench.FocusPosition(0);

    sLCOISPosition from;
    double surfaces[2][kTerms] = {}, heights[2] = {};
    float spreads[2] = {};
    for (int pass : {0, 1}) {
      std::int16_t drive = 0;
      focus_.APSPositionToDAC(ToQ8(pass == 0 ? 1.05 * low : 0.95 * high), restPosition, &drive);
      focus_.ApsSetRawActuatorValue(drive);
      KS_delay(0, kFocusSettleMs);
      SurfacePoint points[kPoints];
      Moments compensated;
      for (int i = 0; i < kPoints; ++i) {
        const sLCOISPosition to = kPattern[pass == 0 ? i : kPoints - 1 - i];
        for (int step = 1; step <= kGlideSteps; ++step) {
          bench.OisMove(from.x + (to.x - from.x) / kGlideSteps * step, from.y + (to.y - from.y) / kGlideSteps * step);
          KS_delay(0, 1);
        }
        from = to;
        double corrected = 0;
        for (int read = 0; read < kReads; ++read) {
          int z = 0;
          bench.Cycle();
          bench.PlainPositionRead();
          corrected += Micrometres(bench.FocusPosition(drive)) / kReads;
          focus_.APSDeltaGetPosition(&z, 0, 0, 0, CAutoFocusDevice::kApsEvaluation);
          focus_.APSDeltaGetTempCorrZ(&z);
          points[i].x += Micrometres(bench.ois[X]) / kReads;
          points[i].y += Micrometres(bench.ois[Y]) / kReads;
          points[i].z += Micrometres(z) / kReads;
        }
        compensated.Add(corrected);
        if (i % kMotionCheckPoints == 0 && bench.HasMoved(record.flags)) return;
      }
      spreads[pass] = compensated.Deviation();
      SurfaceFit(points, surfaces[pass]);
      const float* const c = apsCalData_.APS_Delta_C;
      heights[pass] = c[0] + surfaces[pass][0] * (c[1] + surfaces[pass][0] * c[2]);
    }
    oisDevice_->OisSetRawActuatorValue(0, 0);
    bench.BiasSet(false);

    const double t1 = Quotient(heights[0] - low, high - low), t2 = Quotient(heights[1] - low, high - low);
    for (int term = 1; term < kTerms; ++term) {
      const double first = surfaces[0][term], second = surfaces[1][term];
      record.atHeightN[term - 1] = Quotient(t1 * second - t2 * first, t1 - t2);
      record.atHeightM[term - 1] = Quotient((1 - t2) * first - (1 - t1) * second, t1 - t2);
    }
    for (int pass : {0, 1}) {
      record.height[pass] = heights[pass] * kMicrometre;
      record.spread[pass] = spreads[pass] * kMicrometre;
      if (spreads[pass] > kSpreadMax) record.flags |= pass == 0 ? LC_CAL_FIRST_DEVIATION : LC_CAL_SECOND_DEVIATION;
    }
  }
  bench.SerialCopy(record.moduleSerialNumString);
  record.flags |= bench.TemperatureFlag() | bench.CommonModeFlag();
}

LARGE_STACK_FRAME_END

// Pushes the lens along each axis until the drive saturates, and reads where it stands.
void CLensCtrlDrv::WexolEndStopCal(sLCVkfEndStopCalibration& record) {
  constexpr int kStep = 5 * kMicrometre, kReach = 400 * kMicrometre, kSaturatedDrive = 1020, kHold = 150;
  constexpr std::int32_t kDeviationMax = 100 * kMicrometre;
  Bench bench(*this);
  if (oisDevice_) {
    sOisCalData nominal;
    bench.BiasSet(true);
    oisDevice_->OisCalibrationDataGet(&nominal);
    focus_.Reset();
    focus_.Start();
    oisDevice_->WexolBoostEnable(true);
    focus_.ApsSetRawActuatorValue(0);
    const auto saturates = [&](int axis, int target) {
      bench.OisMove(axis == X ? target : 0, axis == Y ? target : 0);
      bench.Cycle();
      return std::max(std::abs(bench.oisDrive[X]), std::abs(bench.oisDrive[Y])) > kSaturatedDrive;
    };

    std::int32_t stops[4];
    int target = 0;
    for (int side = 0; side < 4; ++side) {
      const int axis = side / 2, direction = side % 2 == 0 ? 1 : -1;
      target = direction > 0 ? 0 : target - 2 * kStep;
      while (direction * target < kReach && !saturates(axis, target)) target += direction * kStep;
      for (int i = 0; i < kHold; ++i) bench.Cycle();
      stops[side] = bench.ois[axis];
      if (bench.HasMoved(record.flags)) return;
    }
    for (target += kStep; target < 0 && !saturates(Y, target);) target += kStep;
    oisDevice_->OisSetRawActuatorValue(0, 0);
    KS_delay(0, kRestMs);
    bench.BiasSet(false);

    const std::int32_t expected[4] = {nominal.hardStopPX, nominal.hardStopNX, nominal.hardStopPY, nominal.hardStopNY};
    for (int side = 0; side < 4; ++side) {
      record.stops[side] = stops[side];
      record.deviation[side] = Difference(expected[side], stops[side]);
      if (std::llabs(record.deviation[side]) > kDeviationMax) record.flags |= LC_CAL_FIRST_DEVIATION;
    }
  }
  bench.SerialCopy(record.moduleSerialNumString);
  record.flags |= bench.TemperatureFlag();
}

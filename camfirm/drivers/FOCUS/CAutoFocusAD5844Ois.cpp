// The AD5844's stabiliser.

#include <cmath>
#include <numbers>
#include <utility>

#include "camfirm/drivers/FOCUS/CAutoFocusAD5844.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Focus;

namespace {

constexpr char kLogSource[] = "drivers/FOCUS/CAutoFocusAD5844Ois";

// There is no constant term, so the change is 0 at the centre and the base matrices hold there.
// With linear 2 and quadratic 0.5, 4 µm gives 8 + 8 = 16 but -4 µm gives -8 + 8 = 0.
float Change(const sOisQuadratic& gain, float micrometres) {
  return gain.linear * micrometres + gain.quadratic * micrometres * micrometres;
}

}  // namespace

// The chip's loop scales the hall readings to drive codes, takes off the coils' fields, and turns the result from the
// hall axes to X and Y and from there to the coils' axes.
void CAutoFocusAD5844::OisCalibrationInnerLoopDataSet() {
  const sOisCalData& c = oisCal_;
  // A sign of -1 adds half a turn, which negates both the cosine and the sine. The inverted sensor
  // is thus part of the rotation and needs no coefficient of its own.
  const auto hallAngle = [&c](int axis) {
    return c.radiansFromXtoH[axis] + (c.signHx[axis] == -1 ? std::numbers::pi : 0);
  };
  const bool swap = HallIsSwapped();
  // The bool serves as an axis index: unswapped, u is the angle of axis 0 and v that of axis 1;
  // swapped, they trade places.
  const double u = hallAngle(swap), v = hallAngle(!swap);
  const double r = Ratio(c.micronsToB[1], c.micronsToB[0]), perR = Ratio(1, r);
  const double b0 = c.radiansFromXtoB[0], b1 = c.radiansFromXtoB[1];
  // This equals sin(b1 - b0). For perpendicular coil axes it is 1 or -1, so multiplying by it
  // carries the handedness: b0 = 0° and b1 = 90° make g the identity when r is 1.
  const double skew = std::cos(b0) * std::sin(b1) - std::cos(b1) * std::sin(b0);
  const double g[] = {std::sin(b1) * skew, -r * std::sin(b0) * skew, -std::cos(b1) * perR * skew, std::cos(b0) * skew};

  // Fixed-point scales for 16-bit coefficients. 16384 leaves room for values just under 2, 4096
  // for just under 8 and 2048 for just under 16; a cosine of 1 becomes 16384.
  constexpr double kScaling = 2048, kFine = 16384, kCoarse = 4096;
  const double coefficients[] = {c.hToBXScaling * kScaling,
                                 c.hToBYScaling * kScaling,
                                 c.emXCorrection * kFine,
                                 c.emYCorrection * kFine,
                                 std::cos(u) * (swap ? perR : 1) * kFine,
                                 std::sin(u) * (swap ? 1 : r) * kFine,
                                 std::cos(v) * (swap ? 1 : perR) * kFine,
                                 std::sin(v) * (swap ? r : 1) * kFine,
                                 g[0] * kCoarse,
                                 g[1] * kCoarse,
                                 g[2] * kCoarse,
                                 g[3] * kCoarse};
  // The array's order is the order of the chip's inputs. Values out of range stop at the 16-bit
  // limits, where wrapping would flip the sign.
  std::ranges::transform(coefficients, loops_.oisInput, [](double value) { return Saturate<std::int16_t>(value); });
  // The shift binds before the mask, so this takes bits 2 and 3: 0x0C gives 3 and 0x07 gives 1.
  loops_.spinMode = c.vkf_Hall_Spin_Mode >> 2 & 3;

  // Codes per µm. OisTargetCodes divides by 65536 instead of 256 because its positions are in
  // 1/256 µm.
  const double perX = micronsToBScaled_[0] / 256.0, perY = micronsToBScaled_[1] / 256.0;
  target_ = {static_cast<float>(g[0] * perX), static_cast<float>(g[2] * perY), static_cast<float>(g[1] * perX),
             static_cast<float>(g[3] * perY)};
  targetInverse_ = target_.Inverse();
}

CAutoFocusOis::Codes CAutoFocusAD5844::HallOrient(Codes readings) const {
  if (HallIsSwapped()) std::swap(readings.x, readings.y);
  // The signs belong to the axes after the swap. The 64-bit product lets -32768 times -1 reach
  // 32768, which then saturates at 32767.
  return {Saturate<std::int16_t>(std::int64_t{readings.x} * oisCal_.signHx[0]),
          Saturate<std::int16_t>(std::int64_t{readings.y} * oisCal_.signHx[1])};
}

Pair<float> CAutoFocusAD5844::HallCorrect(Codes hall) const {
  if (!loops_.oisState.closed) return CAutoFocusAD584x::HallCorrect(hall);
  // Dividing by the scale that the closed loop applied brings the drive codes back to hall units.
  // After a swap, x carries the scaling of Y.
  return {Quotient<float>(hall.x, HallIsSwapped() ? oisCal_.hToBYScaling : oisCal_.hToBXScaling),
          Quotient<float>(hall.y, HallIsSwapped() ? oisCal_.hToBXScaling : oisCal_.hToBYScaling)};
}

void CAutoFocusAD5844::OisUpdateNonlinGains(Pair<float> micrometres, bool final) {
  const auto [x, y] = micrometres;
  // Starting from the base matrix keeps repeated calls from adding up. The gains xx and xy follow
  // the X displacement, yx and yy the Y displacement.
  hall_ = {baseHall_.xx + Change(oisCal_.vkf_H1_quad_x, x), baseHall_.xy + Change(oisCal_.vkf_H2_quad_x, x),
           baseHall_.yx + Change(oisCal_.vkf_H1_quad_y, y), baseHall_.yy + Change(oisCal_.vkf_H2_quad_y, y)};
  // Passes before the final one refine the hall matrix alone and leave the drive matrices as they
  // were.
  if (!final) return;
  drive_.yx = baseDrive_.yx + Change(oisCal_.vkf_B1_quad_y, y);
  drive_.xy = baseDrive_.xy + Change(oisCal_.vkf_B2_quad_x, x);
  // OisMoveToPosition goes from position to codes through the inverse, so it has to change
  // together with the matrix.
  driveInverse_ = drive_.Inverse();
}

// The stream sets the targets of an enabled loop, so until that is closed the drive goes through the registers.
int CAutoFocusAD5844::OisDacWrite(Codes codes, bool force) {
  const auto [enabled, closed] = loops_.oisState;
  const unsigned bitsX = codes.x & kCodeMask, bitsY = codes.y & kCodeMask;
  if (!OisIsSupported()) {
    CLogger::Print(kDeprecatedHardware);
  } else if (oisPwmChanged_ || force || codes != oisWritten_) {
    // One 4-byte transfer carries X in the upper half and Y in the lower. The PWM mode travels
    // with X alone, as in ControlRegSet.
    const std::uint32_t registers = std::uint32_t{DriveWord(codes.x, oisPwm_)} << 16 | bitsY;
    // A disabled loop takes the stream too; the direct registers serve just the state between
    // enabling and closing.
    int result = enabled && !closed ? Port().Queue(REG_OIS_X, registers, 4) : OisStreamQueue(codes);
    if (result != BUS_OK) {
      if (LogsErrors())
        FFW_ERROR("%s: %s: I2C enqueue fail, dac1 %u dac2 %u PWMMode %u ILen %u ILcl %u", Name(), __func__, bitsX,
                  bitsY, oisPwm_, enabled, closed);
      return result;
    }
    if (result = Port().Trigger(); result != BUS_OK) {
      CLogger::Log("%s: %s [%.2f ms]: I2C trigger fail! INNER %s, %8.8d, %8.8d, x msb:0x%03x, y msb:0x%03x\n", Name(),
                   __func__, TimeCodeMilliseconds(), closed ? "CLOSE" : "OPEN", codes.x, codes.y, bitsX, bitsY);
      return result;
    }
    // These change after the chip has taken the write. A failure returns earlier and leaves them
    // alone, so the same codes are tried again on the next call.
    oisPwmChanged_ = false;
    oisWritten_ = codes;
  }
  OisCurrentTrack();
  return 0;
}

CAutoFocusOis::Codes CAutoFocusAD5844::OisTargetCodes(Pair<double> position) const {
  // With 2560 as the scale, 100 µm is 25600, and 25600 * 2560 / 65536 gives code 1000. Fractions
  // are cut towards zero before the code is limited.
  return {LimitedCode(Truncated(position.x * micronsToBScaled_[0] / 65536)),
          LimitedCode(Truncated(position.y * micronsToBScaled_[1] / 65536))};
}

// A closed loop is given the position that these codes would reach.
void CAutoFocusAD5844::OisSetRawActuatorValue(std::int16_t x, std::int16_t y) {
  // The drive matrix turns coil codes into a position. The caller's codes, not the target codes,
  // are kept in oisCodes_ below; oisWritten_ holds what was sent.
  const Pair<double> position = drive_(x, y);
  const Codes codes =
      loops_.oisState.closed ? OisTargetCodes({std::trunc(position.x), std::trunc(position.y)}) : Codes{x, y};
  if (OisDacWrite(codes, false) == 0)
    oisCodes_ = {x, y};
  else
    CLogger::Log("%s: %s: Dac write failed!\n", Name(), __func__);
}

void CAutoFocusAD5844::OisMoveToPosition(int x, int y, int* achievedX, int* achievedY) {
  if (!loops_.oisState.closed) return CAutoFocusAD584x::OisMoveToPosition(x, y, achievedX, achievedY);
  const bool transforms = oisCal_.calFlags & sOisCalData::FLOAT24_LAYOUT;
  Pair<double> target = {static_cast<double>(x), static_cast<double>(y)};
  if (transforms) {
    const Pair<double> drive = driveInverse_(x, y);
    // The inverse takes codes to µm, and the factor 256 makes them the units that OisTargetCodes
    // expects.
    target = targetInverse_(256 * drive.x, 256 * drive.y);
  }
  // The copy must be taken before OisDacWrite, which overwrites oisWritten_.
  const Codes codes = OisTargetCodes(target), previous = oisWritten_;
  if (OisDacWrite(codes, false) != 0) {
    CLogger::Log("%s: %s: Dac write failed!\n", Name(), __func__);
    return OisGetLastDriveValue(achievedX, achievedY);
  }
  if (codes != previous) {
    // Undoes OisTargetCodes for the codes after truncation and limiting, so the report reflects
    // what was sent: 1000 * 65536 / 2560 is 25600 again.
    const double sentX = Quotient(codes.x * 65536, micronsToBScaled_[0]);
    const double sentY = Quotient(codes.y * 65536, micronsToBScaled_[1]);
    const Pair<double> drive = transforms ? target_(sentX / 256, sentY / 256) : driveInverse_(sentX, sentY);
    // Keeps oisCodes_ in coil codes although targets were sent; OisGetCurrentValue relies on that.
    // Unchanged targets skip this step.
    oisCodes_ = {Saturate<std::int16_t>(drive.x), Saturate<std::int16_t>(drive.y)};
  }
  OisAchievedReport(achievedX, achievedY);
}

int CAutoFocusAD5844::OisGetCurrentValue(float* x, float* y) {
  // Code 512 gives 75 mA. The value comes from the stored codes and is not a measurement.
  constexpr float kOisMilliamperesPerCode = 0.14648438f;
  *x = oisCodes_.x * kOisMilliamperesPerCode;
  *y = oisCodes_.y * kOisMilliamperesPerCode;
  return 1;
}

void CAutoFocusAD5844::OisInternalDataGet(COisMetaDataSample* sample) {
  *sample = {.focusCoupling = {ToZ(focusCoupling_.x), ToZ(focusCoupling_.y)},
             .hallMatrix = {ToZ(hall_.xx), ToZ(hall_.yx), ToZ(hall_.xy), ToZ(hall_.yy)},
             .driveMatrix = {ToZ(drive_.xx), ToZ(drive_.yx), ToZ(drive_.xy), ToZ(drive_.yy)}};
}

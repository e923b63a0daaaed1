// The stabiliser's calibration in the fixed layouts.
//
// For each axis a module stores the sensitivity of the hall sensor, the drive of the coil, and a scale for the coil's
// own field at the sensor. They give the conversions from readings to micrometres and from those to drive. A hard stop
// is stored as the two readings there; less the neutral reading and the coils' field, they are projected on the axis.
// An older method, without the coils' field, serves records that are not yet marked as present.

#include <cmath>
#include <numbers>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"

namespace Legacy {
namespace {

// Y follows X.
enum OisOffset : std::size_t {
  kDrive = 896,
  kCoilAngle = 905,
  kNeutral = 920,
  kHallTrim = 924,
  kHall = 926,
  kHallAngle = 935,
  kFieldScale = 946,
  kStops = 960,
};

constexpr std::int32_t kLeastStop = 90 * 256;  // µm, 24.8

float RadiansAt(Fields image, std::size_t at) {
  const auto degrees = static_cast<float>(image.Word(at) + image[at + 2] / 256.0);
  return static_cast<float>(degrees * std::numbers::pi / 180);
}

void AxisDecode(Fields image, const OisRules& rules, int axis, std::int32_t unit, sOisCalData* ois) {
  const float hall = image.Word(kHall + 2 * axis), scale = image.Word(kFieldScale + 2 * axis),
              drive = image.Word(kDrive + 2 * axis);
  const float divisor = scale / 256 * hall;
  const float coupling = Quotient(hall, drive) * (256 - scale);
  ois->hToMicrons[axis] = Saturate<std::int32_t>(65536 / (divisor == 0 ? 2048 : divisor) * static_cast<float>(unit));
  ois->micronsToB[axis] = Saturate<std::int16_t>(Quotient(drive, ois->calFudgeFactor) / 1.22f);
  ois->emCoupling[axis] = Saturate<std::int32_t>((axis == 0 ? -coupling : coupling) * 256);
  ois->neutralHallPosition[axis] = rules.neutral[axis];
}

void OlderAxisDecode(Fields image, int axis, std::int32_t unit, sOisCalData* ois) {
  const float hall = image.Word(kHall + 2 * axis);
  ois->hToMicrons[axis] = Saturate<std::int32_t>((hall == 0 ? 32 : 65536 / hall) * static_cast<float>(unit));
  ois->emCoupling[axis] = image.Word(kFieldScale + 2 * axis) * 256;
  ois->micronsToB[axis] = static_cast<std::int16_t>(Quotient(image.Word(kDrive + 2 * axis) * 256, unit));
  ois->neutralHallPosition[axis] = image.Signed(kNeutral + 2 * axis) / 256;
}

struct Stop {
  std::int32_t sOisCalData::*field;
  bool onY, negative;
  int fieldSign[2];
};
constexpr Stop kStopOrder[] = {{&sOisCalData::hardStopPX, false, false, {+1, +1}},
                               {&sOisCalData::hardStopNX, false, true, {-1, -1}},
                               {&sOisCalData::hardStopPY, true, false, {-1, +1}},
                               {&sOisCalData::hardStopNY, true, true, {+1, -1}}};

double StopPosition(const Stop& stop, Fields readings, int drive, const sOisCalData& ois) {
  double position = 0;
  for (const int axis : {0, 1}) {
    const double angle = ois.radiansFromXtoH[axis], share = stop.onY ? std::sin(angle) : std::cos(angle);
    const std::int64_t reading = readings.Signed(2 * axis), neutral = ois.neutralHallPosition[axis];
    if (ois.calFlags & sOisCalData::PRESENT) {
      const double field = stop.fieldSign[axis] * (ois.emCoupling[axis] / 65536.0 * drive);
      position +=
          ois.hToMicrons[axis] / 256.0 * std::trunc(static_cast<double>(reading - neutral / 256) + field) * share;
    } else {
      const auto distance = static_cast<float>((reading - neutral) * ois.hToMicrons[axis] / 256);
      position = static_cast<float>(position) + distance * static_cast<float>(share);
    }
  }
  return position;
}

void HardStopsDecode(Fields image, int drive, sOisCalData* ois) {
  const bool measured =
      image.As<Nvm::Integer<std::uint64_t>>(kStops) || image.As<Nvm::Integer<std::uint64_t>>(kStops + 8);
  std::size_t at = kStops;
  for (const Stop& stop : kStopOrder) {
    const auto position = measured ? Saturate<std::int32_t>(StopPosition(stop, image.From(at), drive, *ois)) : 0;
    ois->*stop.field = stop.negative ? std::min(position, -kLeastStop) : std::max(position, kLeastStop);
    at += 4;
  }
}

}  // namespace

void OisDecode(Fields image, const OisRules& rules, sOisCalData* ois) {
  ois->autofocusDampingGel = 1;
  ois->wexolDampingGel = image[kActuator] >> 3 & 1;
  ois->vcmSensitivity = (image[kActuator] & 0xF0) == 0x10 ? 5.1667e-6f : 5.2313e-6f;
  const bool present = ois->calFlags & sOisCalData::PRESENT;
  const auto unit = Saturate<std::int32_t>(ois->calFudgeFactor * 312.32f);
  for (const int axis : {0, 1}) {
    ois->hallOffsetTrim[axis] = image[kHallTrim + axis];
    ois->radiansFromXtoH[axis] = RadiansAt(image, kHallAngle + 4 * axis);
    ois->radiansFromXtoB[axis] = RadiansAt(image, kCoilAngle + 4 * axis);
    present ? AxisDecode(image, rules, axis, unit, ois) : OlderAxisDecode(image, axis, unit, ois);
  }
  if (!present) ois->vcmSensitivityLegacy = image[kSensitivityCode] / 100.0f + 2;
  const auto start = static_cast<std::int16_t>(image.Word(rules.format & 0x0E ? 1219 : 1212) + kDacOffset);
  ois->vcmStartStepDAC = static_cast<std::uint16_t>(start / 2);
  ois->vcmStartStepValid = 1;
  HardStopsDecode(image, rules.stopDrive, ois);
}

std::int32_t OisControllerOf(Nvm::Bytes image) {
  const int actuator = image[kActuator] >> 5;
  return actuator == 1 ? 5 : actuator == 2 ? 6 : 2;
}

}  // namespace Legacy

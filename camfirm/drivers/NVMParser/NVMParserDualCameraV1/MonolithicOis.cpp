/*
 * Turns the stabiliser's stored section into the record's neutral positions, gains, couplings,
 * angles and hard stops. The project and layout select a mounting, which tells how sensors and
 * coils map to X and Y. A short-lived decoder then fills the record step by step. Later steps read
 * what earlier ones left there: the fudge factor scales the gains, and the gains, couplings and
 * angles turn stop readings into positions. Reordering the steps would therefore compute with
 * stale values.
 */
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicOis.h"

#include <array>
#include <cmath>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/drivers/NVMParser/WexolLayout.h"

namespace Nvm::Monolithic {
namespace {

using namespace Wexol;

// The order is that of the drive tables, the stored stop readings and the pointer tables below,
// which are all indexed by it. kStops is the count and not a stop.
enum Stop { kPX, kNX, kPY, kNY, kStops };
using IntPair = std::array<int, 2>;  // X and Y
using DriveSigns = IntPair[kStops];  // how the two coils were driven at each stop

// What the layouts know of a kind of module.
struct Mounting {
  bool hallSwap;  // The first hall sensor measures Y.
  // Turns a sensor's reading to the direction of its axis. It is indexed by axis, not by sensor.
  IntPair sign;
  DriveSigns firstDrive, drive;  // in layout 1, and later
  float reCalFudgeFactor;        // in layout 2
  int firstController, secondController;
  int thirdControllers[3];   // for actuator 1, actuator 2 and any other
  int fourthControllers[2];  // for actuator 1 and any other
};
constexpr Mounting kWideMounting = {.hallSwap = true,
                                    .sign = {1, -1},
                                    .firstDrive = {{-1, -1}, {1, 1}, {1, -1}, {-1, 1}},
                                    .drive = {{-1, 1}, {1, -1}, {1, 1}, {-1, -1}},
                                    .reCalFudgeFactor = 0.9637f,
                                    .firstController = 7,
                                    .secondController = 8,
                                    .thirdControllers = {15, 12, 11},
                                    .fourthControllers = {15, 13}};
// After layout 1 each stop of this mounting was reached with a single coil driven, for example the
// second one alone at the positive X stop, while the other mountings drive both.
constexpr Mounting kTeleMounting = {.hallSwap = false,
                                    .sign = {-1, 1},
                                    .firstDrive = {{-1, -1}, {1, 1}, {1, 1}, {-1, -1}},
                                    .drive = {{0, 1}, {0, -1}, {-1, 0}, {1, 0}},
                                    .reCalFudgeFactor = 1,
                                    .firstController = 8,
                                    .secondController = 7,
                                    .thirdControllers = {19, 17, 16},
                                    .fourthControllers = {19, 17}};
// The empty drive table and the controller 0 for layout 1 are never reached, since MountingOf
// gives this mounting only from layout 2 on.
constexpr Mounting kMounting25 = {.hallSwap = false,
                                  .sign = {1, 1},
                                  .firstDrive = {},
                                  .drive = {{-1, -1}, {1, 1}, {1, -1}, {-1, 1}},
                                  .reCalFudgeFactor = 0.9794f,
                                  .firstController = 0,
                                  .secondController = 8,
                                  .thirdControllers = {10, 9, 9},
                                  .fourthControllers = {10, 9}};

// Null means that the layout does not know the project, and the decoder then stops after Begin.
// Project 25 is unknown in layout 1, and kTele36 and kWideXKQ are unknown before layout 4.
const Mounting* MountingOf(std::uint32_t project, int layout) {
  if (project == kWide23 || (project == kWideXKQ && layout >= 4)) return &kWideMounting;
  if (project == kTele24 || (project == kTele36 && layout >= 4)) return &kTeleMounting;
  return project == kWide25 && layout >= 2 ? &kMounting25 : nullptr;
}

// Limits the value to the range of 32 bits, because a bare cast of a double outside that range is
// undefined.
std::int32_t Whole(double value) { return Saturate<std::int32_t>(value); }

// Positions count in 1/256 µm, so a stop lies at least 90 µm, or 23040, from the centre. A
// positive stop computed as 20000 becomes 23040 and a negative one at -30000 stays. If the
// position is not a number, fmax and fmin return the limit.
double OutsideLeastTravel(Stop stop, double position) {
  constexpr double kLeastTravel = 90 * 256;
  return stop == kPX || stop == kPY ? std::fmax(position, kLeastTravel) : std::fmin(position, -kLeastTravel);
}

// Lives for one call of OisDecode. It keeps references to the sections, the module and the
// caller's record, so all three must outlive it. SensorOf, Signed and MagnetShare use the mounting
// without a check and may be called only once Run has found one.
class Decoder {
 public:
  Decoder(const OisSections& sections, const BuildInfo& module, sOisCalData* ois)
      : sections_(sections),
        layout_(sections.layout),
        stored_(sections.section.As<Section>()),
        reCal_(sections.reCal.As<ReCalSection>()),
        module_(module),
        project_(module.GetBuildInfoCameraProject()),
        mounting_(MountingOf(project_, layout_)),
        ois_(*ois) {}

  // For an unknown project the record ends up marked PRESENT but not DERIVED. The fudge factor
  // must be settled before the gains, and both axes must be complete before the stops, because
  // each stop combines both sensors. The corrections also have to come first, since StopCompute
  // applies them to the tele camera.
  void Run() {
    Begin();
    if (!mounting_) return;
    FudgeFactorAdjust();
    for (const int axis : {0, 1}) {
      NeutralDecode(axis);
      GainsDerive(axis);
    }
    if (layout_ >= 2) FocusCouplingDecode();
    if (layout_ >= 3 && IsTele()) CorrectionsDecode();
    HardStopsDerive();
    if (layout_ == 7 && project_ == kWide25) ContactStopsDerive();
    ois_.controllerVersion = Controller();
    // Project 25 leaves this flag clear although its gains and stops are filled in as well.
    FlagSet(&ois_, sOisCalData::DERIVED, project_ != kWide25);
  }

 private:
  bool IsTele() const { return mounting_ == &kTeleMounting; }
  bool IsPrecise() const { return IsTele() && sections_.precise; }
  // With swapped sensors, axis 0 gives sensor 1 and axis 1 gives sensor 0. Hall values in the
  // section are indexed by sensor, but coil values and the record by axis.
  int SensorOf(int axis) const { return axis ^ mounting_->hallSwap; }
  float Signed(int axis, float value) const { return static_cast<float>(mounting_->sign[axis]) * value; }

  // The share of the magnet's movement in what a hall sensor reads. The rest is the coil's own field.
  float MagnetShare(int axis) const {
    // The section keeps these shares by axis for either arrangement, so SensorOf is not applied
    // here.
    if (mounting_->hallSwap) return axis == 0 ? stored_.swappedGainX : stored_.swappedGainY;
    return axis == 0 ? stored_.alignedGainX : stored_.alignedGainY;
  }

  // One plant's re-calibration of its prototypes is not trusted.
  bool UsesReCal() const {
    const bool isDistrusted = IsOneOf(project_, {kWide23, kTele24}) && module_.GetBuildInfoIntegratorPlantCode() == 2 &&
                              module_.GetBuildInfoCameraBuild() == 'P';
    // The answer governs the fudge factor as well as the neutral position: when it is false,
    // FudgeFactorAdjust falls back to 1 for all but the tele camera from layout 3 on.
    return reCal_.flags & ReCalSection::kHasNeutral && !isDistrusted;
  }

  void Begin();
  void FudgeFactorAdjust();
  void NeutralDecode(int axis);
  void GainsDerive(int axis);
  void FocusCouplingDecode();
  void CorrectionsDecode();
  void HardStopsDerive();
  void ContactStopsDerive();
  std::int32_t StopCompute(Stop stop, IntPair readings, IntPair drive) const;
  int Controller() const;

  const OisSections& sections_;
  const int layout_;
  const Section stored_;
  const ReCalSection reCal_;
  const BuildInfo& module_;
  const std::uint32_t project_;
  // Members are initialised in the order of their declaration, so this one has to stay below the
  // layout and the project it is computed from.
  const Mounting* const mounting_;
  sOisCalData& ois_;
};

// Stores what does not depend on the mounting, so it also runs for unknown projects. Clearing
// DERIVED first keeps an old flag from surviving the early return in Run.
void Decoder::Begin() {
  FlagSet(&ois_, sOisCalData::PRESENT, true);
  FlagSet(&ois_, sOisCalData::DERIVED, false);
  // From layout 4 on the presence of the re-calibration section is enough, while earlier layouts
  // need its flag for the fudge factor.
  const bool isReScaled = layout_ >= 4 ? bool{sections_.reCal} : reCal_.flags & ReCalSection::kHasFudgeFactor;
  ois_.calFudgeFactor = isReScaled ? reCal_.fudgeFactor : stored_.fudgeFactor;
  std::ranges::copy(stored_.hallOffsetTrim, ois_.hallOffsetTrim);
  ois_.focusActuatorId = static_cast<std::uint8_t>(module_.GetBuildInfoActuator());
  if (layout_ >= 3) ResonancesStore(stored_, &ois_);
  if (sections_.colorAF) FocusOf(sections_.colorAF).ResonancesStoreIn(&ois_);
}

// Corrects the factor that Begin chose. The tele camera from layout 3 on keeps it, apart from
// plant 2 in layout 3. For the others it becomes 1 without a usable re-calibration. With one,
// layout 2 takes the mounting's constant, 0.9637 for the wide camera, and the other layouts keep
// what Begin stored.
void Decoder::FudgeFactorAdjust() {
  constexpr float kTeleOfPlant2 = 0.87f;
  if (IsTele() && layout_ >= 3) {
    if (layout_ == 3 && module_.GetBuildInfoIntegratorPlantCode() == 2) ois_.calFudgeFactor = kTeleOfPlant2;
  } else if (!UsesReCal() || (project_ == kWideXKQ && module_.GetBuildInfoCameraBuild() == 'P')) {
    ois_.calFudgeFactor = 1;
  } else if (layout_ == 2) {
    ois_.calFudgeFactor = mounting_->reCalFudgeFactor;
  }
}

// After layout 1 a re-calibrated position counts in whole readings.
void Decoder::NeutralDecode(int axis) {
  // For the wide camera in layout 2, Y reads sensor 0. A re-calibrated 100.7 is cut to 100, gets
  // the sign -1 and is stored as -25600, that is -100 in 1/256.
  const float neutral = (UsesReCal() ? reCal_.neutral : stored_.neutral)[SensorOf(axis)];
  ois_.neutralHallPosition[axis] = ToQ8(Signed(axis, UsesReCal() && layout_ >= 2 ? std::trunc(neutral) : neutral));
}

// Sensitivities are per µm and are scaled by the fudge factor.
void Decoder::GainsDerive(int axis) {
  const int sensor = SensorOf(axis);
  const auto precise = sections_.precise.As<Precise>();
  const float fudge = ois_.calFudgeFactor, share = MagnetShare(axis);
  // Applies to the coil gain and to the plain hall gain, but not to the precise hall gain.
  const float driveScale = IsTele() && layout_ >= 2 ? 1.0f : 1.22f;
  const float plainHall = Quotient(float{stored_.hallSensitivity[sensor]}, fudge);
  const float preciseHall = precise.hall[sensor].sensitivity;
  const float coil =
      Quotient(IsPrecise() ? float{precise.coil[axis].sensitivity} : stored_.coilSensitivity[axis], fudge);

  // A coil sensitivity of 24.4 with a fudge factor of 1 and the scale 1.22 gives 20, stored as
  // 5120. Larger results are limited to 16 bits.
  ois_.micronsToB[axis] = Saturate<std::int16_t>(coil / driveScale * 256);
  // Micrometres per reading, times 65536. A plain sensitivity of 100 and a magnet share of 0.8
  // give 65536 / 80 * 1.22, about 999.
  ois_.hToMicrons[axis] = IsPrecise() ? Whole(Quotient(65536.0f, Quotient(share * preciseHall, fudge)))
                                      : Whole(Quotient(65536.0, plainHall * share) * driveScale);
  // Before layout 4 the coupling rests on the plain sensitivity even when precise values exist.
  const float coupledHall = IsPrecise() && layout_ >= 4 ? Quotient(preciseHall, fudge) : plainHall;
  const bool isCouplingNegative = layout_ == 1 ? mounting_->sign[axis] < 0 : project_ == kWide25 && axis == 0;
  // Readings caused by one unit of drive, times 65536. With a hall sensitivity of 100, a coil
  // sensitivity of 20 and a share of 0.8 this is 5 * 0.2 = 1, stored as 65536. Numerator and
  // denominator are both divided by the fudge factor, so it cancels out.
  ois_.emCoupling[axis] = ToQ16(Quotient(coupledHall, coil) * (1 - share) * (isCouplingNegative ? -1.0f : 1.0f));

  const float hallAngle = IsPrecise() ? float{precise.hall[sensor].angle} : stored_.hallAngle[sensor];
  // Reversing the sign of a reading turns its direction by half a circle: 170 degrees become -10.
  ois_.radiansFromXtoH[axis] = Radians(mounting_->sign[axis] < 0 ? hallAngle - 180.0 : hallAngle);
  ois_.radiansFromXtoB[axis] = Radians(IsPrecise() ? float{precise.coil[axis].angle} : stored_.coilAngle[axis]);
}

void Decoder::FocusCouplingDecode() {
  for (const int axis : {0, 1}) {
    ois_.vkf_BzH_emCoupling_n[axis] = Signed(axis, stored_.focusCoupling[SensorOf(axis)].negative);
    ois_.vkf_BzH_emCoupling_p[axis] = Signed(axis, stored_.focusCoupling[SensorOf(axis)].positive);
  }
  // For these two builds only the positive coupling of X remains.
  if (layout_ >= 4 && IsTele() && IsOneOf(module_.GetBuildInfoCameraBuild(), {0x31, 0x20}))
    ois_.vkf_BzH_emCoupling_n[0] = ois_.vkf_BzH_emCoupling_n[1] = ois_.vkf_BzH_emCoupling_p[1] = 0;
}

// They are all 0 without precise values.
void Decoder::CorrectionsDecode() {
  const auto precise = sections_.precise.As<Precise>();
  // The hall terms are divided by the signed magnet share, so they carry the sign of their axis.
  // In X, where the tele sign is -1, a term of 0.002 with a factor of 1 and a share of 0.8 becomes
  // 0.002 * 256 / -0.8 = -0.64.
  const auto scaled = [this](const F24(&terms)[2], float divisor) {
    return sOisQuadratic{Quotient(terms[0] * ois_.calFudgeFactor * 256, divisor),
                         Quotient(terms[1] * ois_.calFudgeFactor * 256, divisor)};
  };
  ois_.vkf_B1_quad_y = scaled(precise.coil1AlongY, 1);
  ois_.vkf_B2_quad_x = scaled(precise.coil2AlongX, 1);
  ois_.vkf_H1_quad_y = scaled(precise.hall1AlongY, Signed(0, MagnetShare(0)));
  ois_.vkf_H2_quad_x = scaled(precise.hall2AlongX, Signed(1, MagnetShare(1)));
}

void Decoder::HardStopsDerive() {
  constexpr int kFullDrive = 1023;
  std::int32_t* const stops[] = {&ois_.hardStopPX, &ois_.hardStopNX, &ois_.hardStopPY, &ois_.hardStopNY};
  for (const Stop stop : {kPX, kNX, kPY, kNY}) {
    const IntPair signs = (layout_ == 1 ? mounting_->firstDrive : mounting_->drive)[stop];
    IntPair readings = {stored_.stopReadings[stop][0], stored_.stopReadings[stop][1]};
    // This one pair is stored with its two sensors in the opposite order. The swap works on a copy
    // and leaves the section's data alone.
    if (layout_ == 1 && IsTele() && stop == kPY) std::swap(readings[0], readings[1]);
    *stops[stop] = StopCompute(stop, readings, {signs[0] * kFullDrive, signs[1] * kFullDrive});
  }
}

// Only project version 17 has these stops, and it is also recorded under another project number.
// Unlike the hard stops, the drive levels are stored with the readings and not assumed to be full.
void Decoder::ContactStopsDerive() {
  const bool hasContactStops = module_.GetBuildInfoProjectVersion() == 17;
  FlagSet(&ois_, sOisCalData::CONTACT_HARD_STOPS_VALID, hasContactStops);
  if (!hasContactStops) return;
  ois_.calProject = kWideXKQ;
  // Contact stops occupy the place in the section where the precise values lie in the general
  // layout.
  const auto [drive, readings] = sections_.section.As<ContactStops>(offsetof(Section, precise));
  std::int32_t* const stops[] = {&ois_.contactHardStopPX, &ois_.contactHardStopNX, &ois_.contactHardStopPY,
                                 &ois_.contactHardStopNY};
  for (const Stop stop : {kPX, kNX, kPY, kNY})
    *stops[stop] = StopCompute(stop, {readings[stop][0], readings[stop][1]}, {drive[stop][0], drive[stop][1]});
}

// A reading, less the neutral reading and the coil's field, times the sensor's gain along the stop's axis, is that
// sensor's share of the position. In the tele camera the gain of the sensor across that axis changes with the position:
// layout 3 corrects it once, by a parabola, and later ones twice, by a limited line.
std::int32_t Decoder::StopCompute(Stop stop, IntPair readings, IntPair drive) const {
  const bool alongX = stop == kPX || stop == kNX;
  double gain[2], deviation[2];
  for (const int axis : {0, 1}) {
    // From layout 4 on the stops are measured against the section's own neutral reading, even if a
    // re-calibrated one went into the record.
    const double neutral =
        layout_ >= 4 ? Whole(Signed(axis, stored_.neutral[SensorOf(axis)])) : ois_.neutralHallPosition[axis] / 256;
    const double coupled = drive[axis] / 65536.0 * ois_.emCoupling[axis];
    deviation[axis] = std::trunc(mounting_->sign[axis] * readings[SensorOf(axis)] - neutral - coupled);
    // Layout 1 divides whole numbers and drops the fraction: a gain of 999 counts as 3 there and
    // as about 3.9 later.
    const double perReading = layout_ == 1 ? ois_.hToMicrons[axis] / 256 : ois_.hToMicrons[axis] / 256.0;
    gain[axis] = perReading * (alongX ? std::cos(ois_.radiansFromXtoH[axis]) : std::sin(ois_.radiansFromXtoH[axis]));
  }
  const double uncorrected = gain[0] * deviation[0] + gain[1] * deviation[1];
  if (!IsTele() || layout_ < 3) return Whole(OutsideLeastTravel(stop, uncorrected));

  const int across = alongX ? 1 : 0;
  const sOisQuadratic& correction = alongX ? ois_.vkf_H2_quad_x : ois_.vkf_H1_quad_y;
  const auto corrected = [&](double change) {
    return OutsideLeastTravel(stop, uncorrected + change * deviation[across]);
  };
  if (layout_ == 3) {
    const double microns = std::trunc(uncorrected) / 256;
    // The correction is a change of gain. At 100 µm, a linear term of 0.01 and a quadratic one of
    // 0.0001 add (0.01 + 0.01) * 100 = 2 to the gain of the sensor across.
    return Whole(corrected((correction.linear + correction.quadratic * microns) * microns));
  }
  // The change may reach a tenth of the gain for stops along X but only a fiftieth along Y: with a
  // gain of 4, that is 0.4 or 0.08.
  const double limit = std::abs(gain[across]) * (alongX ? 0.1 : 0.02);
  double position = uncorrected;
  // Each pass starts again from the uncorrected position, so the changes do not add up. The second
  // pass only evaluates the line at a better estimate.
  for (int pass = 0; pass < 2; ++pass) {
    const double microns = Quotient(std::trunc(position) / 256, ois_.calFudgeFactor);
    position = corrected(std::fmin(std::fmax(correction.linear * microns, -limit), limit));
  }
  return Whole(position);
}

// Needs the actuator number that Begin stored. In layout 3 the wide camera with actuator 2 gets
// 12. Layouts 4 and 7 share the last table, where anything but actuator 1 takes the second entry.
int Decoder::Controller() const {
  const int actuator = ois_.focusActuatorId;
  if (layout_ < 3) return layout_ == 1 ? mounting_->firstController : mounting_->secondController;
  if (layout_ == 3) return mounting_->thirdControllers[actuator == 1 ? 0 : actuator == 2 ? 1 : 2];
  return mounting_->fourthControllers[actuator == 1 ? 0 : 1];
}

}  // namespace

void OisDecode(const OisSections& sections, const BuildInfo& module, sOisCalData* ois) {
  Decoder(sections, module, ois).Run();
}

}  // namespace Nvm::Monolithic

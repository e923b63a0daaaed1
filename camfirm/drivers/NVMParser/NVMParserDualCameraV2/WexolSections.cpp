/*
 * Derives sensor gains, angles, neutral position, end stops and damping for the lens position
 * control from the stored sections. Begin fills what doesn't depend on the project, GainsDerive
 * reads the flags and the fudge factor that Begin left in the record, and the stops are then
 * computed from that record, so this order must be kept. Later revisions run their parent's query
 * and overwrite what their layout changes, which is why some values are derived twice. The
 * alignment of sensors and coils is detected on construction and used by the queries. A
 * recalibration section replaces just the fudge factor and the neutral position.
 */
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/WexolSections.h"

#include <numbers>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/drivers/NVMParser/WexolLayout.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;
using namespace Nvm::Wexol;

namespace {

using Base = CNVMParserWexolCalBase;
using Pair = Base::Pair;

constexpr const char* kOperation = "GetOISCalData";
// Goes into the record like any controller number where no controller is known. It must differ
// from the real ones, which run from 9 to 25 here.
constexpr std::int32_t kNoController = 26;

// Revision 8 has this before the contact stops.
struct FurtherCorrections {
  // Each array holds a linear term and then a quadratic one, like the corrections in the main
  // section.
  F24 hall2AlongY[2], hall1AlongX[2];
};
constexpr std::size_t kContactStopsSince8 = sizeof(Section) + sizeof(FurtherCorrections);

// The damping follows the contact stops.
struct DampingTerm {
  F32 tauX, rhoX, tauY, rhoY;
};
// The temperature directly follows the first term here, but comes after the second term and the
// resonances in the two-term form. Reading a section as the wrong type would take it from other
// data.
struct OneTermDamping {
  DampingTerm first;
  F16 temp;
};
struct TwoTermDamping {
  DampingTerm first, second;
  F16 resonance[2], resonanceQ[2], temp;
};
constexpr std::size_t kDamping = sizeof(Section) + sizeof(ContactStops);
constexpr std::size_t kDampingSince8 = kContactStopsSince8 + sizeof(ContactStops);
// Pins the stored layout. Damping starts at 166, or at 178 since revision 8, and the two-term
// temperature lies 40 bytes further on, which gives 218. A change to one of the structures that
// moves these places stops the build.
static_assert(kDamping == 166 && kDampingSince8 + offsetof(TwoTermDamping, temp) == 218);

// What the first generation knows about each project.
constexpr struct ProjectRule {
  std::uint32_t project;
  std::int32_t controllerForActuator1, controller, innerLoopController;
  float driveScale;
  Base::StopRefinement refinement;
  bool derived;
} kProjectRules[] = {
    {kWideXKQ, 15, 13, 20, 1.4f, {}, true},
    {kWideKJQ, 15, 13, 20, 1.4f, {}, true},
    {kWide23, 15, 13, kNoController, 1.22f, {}, true},
    {kTele24, 19, 17, kNoController, 1.0f, {.iterations = 2, .linear = true}, true},
    {kTele36, 19, 17, 21, 1.0f, {.iterations = 2}, true},
    {kWide25, 10, 9, kNoController, 1.22f, {}, false},
};
// The drive scale of 0 reaches the divisions in GainsDerive and the corrections. They use Quotient
// instead of a bare slash, so the treatment of a zero divisor is decided there.
constexpr ProjectRule kUnknownProject = {0, kNoController, kNoController, kNoController, 0, {}, false};

// The section lists the stops first and the two sensors or coils within each, while the stop
// computation wants one row of stops per sensor or coil. The value at stored[2][1] ends up in
// out[1][2].
void Transpose(const StopValues& stored, Base::QuadParams (&out)[2]) {
  for (int stop = 0; stop < Base::kStops; ++stop) {
    for (int i = 0; i < 2; ++i) out[i][stop] = stored[stop][i];
  }
}

// The linear term is scaled by the fudge factor and 256, and the quadratic one is also divided by
// the drive scale. With a fudge factor of 1 and a scale of 1.4, stored terms of 0.5 and 0.5 give
// 128 and about 91.4.
sOisQuadratic CoilCorrection(const F24 (&stored)[2], float fudgeFactor, float driveScale) {
  return {stored[0] * fudgeFactor * 256, Quotient(stored[1] * fudgeFactor * 256, driveScale)};
}

// Like CoilCorrection, but both terms are also divided by the selected gain, the magnet's share of
// the signal. A linear term of 0.5 with a fudge factor of 1 and a gain of 0.8 gives 128 / 0.8 =
// 160.
sOisQuadratic HallCorrection(float linear, float quadratic, float fudgeFactor, float driveScale, float gain) {
  return {Quotient(linear * fudgeFactor * 256, gain),
          Quotient(Quotient(quadratic * fudgeFactor * 256, driveScale), gain)};
}

void OneTermDecode(Bytes stored, sOisCalData* ois) {
  const auto [first, temp] = stored.As<OneTermDamping>();
  // Members that aren't named here get their initial values, so no second term from an earlier
  // decode stays in the record.
  ois->viscoElasticX = {.tau1 = first.tauX, .rho1 = first.rhoX, .temp = temp};
  ois->viscoElasticY = {.tau1 = first.tauY, .rho1 = first.rhoY, .temp = temp};
  // The flags hold the number of terms, 1 here and 2 in TwoTermsDecode. The valid mark stays 0 for
  // a single term, so the decode that runs last decides both.
  ois->viscoElasticFlags = 1;
  ois->viscoElasticValid = 0;
}

void TwoTermsDecode(Bytes stored, sOisCalData* ois) {
  const auto [first, second, resonance, q, temp] = stored.As<TwoTermDamping>();
  // The record takes both tau values before both rho values, whereas the section stores tau and
  // rho of a term side by side. The initializers go by position, so their order matters.
  ois->viscoElasticX = {first.tauX, second.tauX, first.rhoX, second.rhoX, resonance[0], q[0], temp};
  ois->viscoElasticY = {first.tauY, second.tauY, first.rhoY, second.rhoY, resonance[1], q[1], temp};
  ois->viscoElasticFlags = 2;
  ois->viscoElasticValid = 1;
}

void ExtensionLog(const char* className, Bytes section, int base) {
  CLogger::Print("%s pWexolCal = %p version = 0x%x, NOTE extends on version 0x%x\n", className, section.Address(),
                 section[0] & Section::kRevisionMask, base);
}

// Takes the revision as an argument because the second-generation constructor may replace the
// stored one before it logs.
void ReCalLog(const char* className, Bytes section, int revision) {
  CLogger::Print("%s pWexolReCal = %p version = 0x%x\n", className, section.Address(), revision);
}

}  // namespace

CNVMParserWexolCal::CNVMParserWexolCal(const Origin& origin, const char* className) : CNVMParserWexolCalBase(origin) {
  const auto stored = pNVM.As<Section>();
  CLogger::Print("%s pWexolCal = %p version = 0x%x\n", className, pNVM.Address(),
                 stored.revision & Section::kRevisionMask);
  // Uses the coarse angles even if the section has precise ones. Both pairs of gains are passed,
  // because the fitting pair depends on whether the sensors turn out to be swapped.
  DetectHxBxAlignment({.hallAngle = {stored.hallAngle[0], stored.hallAngle[1]},
                       .coilAngle = {stored.coilAngle[0], stored.coilAngle[1]},
                       .alignedPair = {stored.alignedGainX, stored.alignedGainY},
                       .swappedPair = {stored.swappedGainX, stored.swappedGainY}});
}

int CNVMParserWexolCal::GetAPSCalData(sApsCalData* aps) const {
  aps->oisBiasReg = pNVM.As<Section>().bias;
  return 0;
}

// Everything that does not depend on the camera project.
void CNVMParserWexolCal::Begin(sOisCalData* ois, float fudgeFactor) const {
  // Has to run before the other steps. It also clears the mark for trimmed contact stops, so that
  // one from an earlier use of the record doesn't survive.
  const auto stored = pNVM.As<Section>();
  FlagSet(ois, sOisCalData::HALL_SWAP, hallSwap);
  FlagSet(ois, sOisCalData::FLOAT24_APPLIED, stored.revision & Section::kHasPrecise);
  FlagSet(ois, sOisCalData::PRESENT, true);
  FlagSet(ois, sOisCalData::CONTACT_HARD_STOPS_TRIMMED, false);
  ois->signHx[0] = signX;
  ois->signHx[1] = signY;
  // kOwnFudgeFactor asks for the section's own value. The recalibration parser returns it when it
  // has no factor, so its answer can be passed on unchanged.
  ois->calFudgeFactor = fudgeFactor == kOwnFudgeFactor ? stored.fudgeFactor : fudgeFactor;
  ois->focusActuatorId = static_cast<std::uint8_t>(container_.GetBuildInfoActuator());

  std::ranges::copy(stored.hallOffsetTrim, ois->hallOffsetTrim);
  ResonancesStore(stored, ois);
  ois->vkf_Hall_Spin_Mode = stored.hallSpinMode;
  NeutralPositionSet(ois, stored.neutral[0], stored.neutral[1]);
  const auto& [first, second] = stored.focusCoupling;
  // The couplings go through the same helper as the neutral position in StopsCompute, so that both
  // follow the detected alignment.
  std::ranges::copy(CheckHxSignFlip<float>(first.positive, second.positive, kWithSign), ois->vkf_BzH_emCoupling_p);
  std::ranges::copy(CheckHxSignFlip<float>(first.negative, second.negative, kWithSign), ois->vkf_BzH_emCoupling_n);
}

// A hall sensor sees the magnet's movement and the coil's own field. The selected gain is the share of the first, and
// the rest is the coupling. Sensitivities are per µm and are scaled by the fudge factor.
void CNVMParserWexolCal::GainsDerive(sOisCalData* ois, float driveScale) const {
  const auto stored = pNVM.As<Section>();
  // Asks the record, not the section, because a caller may have cleared the flag after Begin to
  // force the coarse values.
  const bool precise = ois->calFlags & sOisCalData::FLOAT24_APPLIED;
  const float fudge = ois->calFudgeFactor;
  const float sign[] = {static_cast<float>(signX), static_cast<float>(signY)};
  Pair scaling, correction;
  for (int axis = 0; axis < 2; ++axis) {
    // With hallSwap at 1, axis 0 reads sensor 1 and axis 1 reads sensor 0. The coils aren't
    // swapped and go by axis.
    const int sensor = axis ^ hallSwap;
    const float hall = precise ? float{stored.precise.hall[sensor].sensitivity} : stored.hallSensitivity[sensor];
    const float hallAngle = precise ? float{stored.precise.hall[sensor].angle} : stored.hallAngle[sensor];
    const float coil = precise ? float{stored.precise.coil[axis].sensitivity} : stored.coilSensitivity[axis];
    const float coilAngle = precise ? float{stored.precise.coil[axis].angle} : stored.coilAngle[axis];
    const float share = selectedGain[axis];
    // Take a coil sensitivity of 2, a hall sensitivity of 4, a share of 0.8, and a fudge factor
    // and drive scale of 1. This gives 2 * 256 = 512, and the next line about 65536 / 3.2 = 20480.
    // The coupling is 4 / 2 * 0.2 = 0.4 before its conversion to Q16. The fudge factor cancels out
    // of the coupling, since it divides both sensitivities.
    ois->micronsToB[axis] = Saturate<std::int16_t>(Quotient(Quotient(coil, fudge), driveScale) * 256);
    ois->hToMicrons[axis] = Saturate<std::int32_t>(Quotient(driveScale * 65536, Quotient(hall, fudge) * share));
    ois->emCoupling[axis] = ToQ16(Quotient(Quotient(hall, fudge), Quotient(coil, fudge)) * (1 - share));
    // A negative sign means that the sensor reads the axis backwards, so its angle is turned by
    // half a circle: 170 degrees becomes -10.
    ois->radiansFromXtoH[axis] = Radians(sign[axis] < 0 ? hallAngle - 180.0 : hallAngle);
    ois->radiansFromXtoB[axis] = Radians(coilAngle);
    // These two are filed by sensor, unlike the values above, which go by axis. With the numbers
    // above they are 2 / 4 / 0.8 = 0.625 and, for a positive sign, 0.2 / 0.8 = 0.25.
    scaling[sensor] = Quotient(Quotient(coil, hall), share);
    correction[sensor] = Quotient((1 - share) * sign[axis], share);
  }
  ois->hToBXScaling = scaling[0];
  ois->hToBYScaling = scaling[1];
  ois->emXCorrection = correction[0];
  ois->emYCorrection = correction[1];

  // Cleared before the early return, so that a section without precise data leaves no old
  // corrections in the record. The first two stay zero here in either case, and revision 8 may
  // fill them later.
  ois->vkf_H1_quad_x = ois->vkf_H2_quad_y = {};
  ois->vkf_H1_quad_y = ois->vkf_H2_quad_x = ois->vkf_B1_quad_y = ois->vkf_B2_quad_x = {};
  if (!precise) return;
  const auto hallCorrection = [&](const F24(&terms)[2], int axis) {
    return HallCorrection(terms[0] * sign[axis], terms[1] * sign[axis], fudge, driveScale, selectedGain[axis]);
  };
  ois->vkf_B1_quad_y = CoilCorrection(stored.precise.coil1AlongY, fudge, driveScale);
  ois->vkf_B2_quad_x = CoilCorrection(stored.precise.coil2AlongX, fudge, driveScale);
  ois->vkf_H1_quad_y = hallCorrection(stored.precise.hall1AlongY, 0);
  ois->vkf_H2_quad_x = hallCorrection(stored.precise.hall2AlongX, 1);
}

// The shared end of both kinds of stop. They differ in the readings and drives that the caller
// gathers, and share the least travel of 90, held in steps of 1/256 as 23040.
Base::QuadParams CNVMParserWexolCal::StopsCompute(const sOisCalData& ois, StopRefinement refinement,
                                                  const StopReadings& readings) const {
  constexpr int kLeastTravel = 90 * 256;
  const auto stored = pNVM.As<Section>();
  const Pair neutral = CheckHxSignFlip<float>(stored.neutral[0], stored.neutral[1], kWithSign);
  return ComputeHardStop(ois, refinement, kLeastTravel, neutral, readings);
}

// These stops were measured with both coils at full drive towards them.
void CNVMParserWexolCal::HardStopsDerive(sOisCalData* ois, StopRefinement refinement) const {
  constexpr float kFullDrive = 1023;
  StopReadings readings;
  Transpose(pNVM.As<Section>().stopReadings, readings.hall);
  for (int coil = 0; coil < 2; ++coil) {
    // Picks the sign of the drive that pushes towards the positive side of each axis. A coil at
    // 135 degrees has a negative cosine and a positive sine, so its row is {-1023, 1023, 1023,
    // -1023}. The angles come from the record, so GainsDerive must have run.
    const float x = std::cos(ois->radiansFromXtoB[coil]) < 0 ? -kFullDrive : kFullDrive;
    const float y = std::sin(ois->radiansFromXtoB[coil]) < 0 ? -kFullDrive : kFullDrive;
    readings.drive[coil] = {x, -x, y, -y};
  }
  const QuadParams stops = StopsCompute(*ois, refinement, readings);
  ois->hardStopPX = Saturate<std::int32_t>(stops[kPX]);
  ois->hardStopNX = Saturate<std::int32_t>(stops[kNX]);
  ois->hardStopPY = Saturate<std::int32_t>(stops[kPY]);
  ois->hardStopNY = Saturate<std::int32_t>(stops[kNY]);
}

// Unlike the hard stops, these come with the drive at which they were read. The offset is a
// parameter because revision 8 puts further corrections in front of them.
void CNVMParserWexolCal::ContactStopsDerive(sOisCalData* ois, StopRefinement refinement, std::size_t offset) const {
  const auto stored = pNVM.As<ContactStops>(offset);
  StopReadings readings;
  Transpose(stored.drive, readings.drive);
  Transpose(stored.readings, readings.hall);
  const QuadParams stops = StopsCompute(*ois, refinement, readings);
  ois->contactHardStopPX = Saturate<std::int32_t>(stops[kPX]);
  ois->contactHardStopNX = Saturate<std::int32_t>(stops[kNX]);
  ois->contactHardStopPY = Saturate<std::int32_t>(stops[kPY]);
  ois->contactHardStopNY = Saturate<std::int32_t>(stops[kNY]);
  FlagSet(ois, sOisCalData::CONTACT_HARD_STOPS_VALID, true);
}

// Only kTele54 gets refinement steps. An unsupported project is logged and goes on without any.
// Derived queries call this again under their own name, so one query may log the same project
// several times.
Base::StopRefinement CNVMParserWexolCal::RefinementChoose(const char* logSource) const {
  if (Project() == kTele54) return {.iterations = 2};
  if (Project() != kWideKJQ) UnsupportedProjectLog(logSource, kOperation, Project());
  return {};
}

// Other projects keep the controllers that the parent's query chose.
void CNVMParserWexolCal::TwoTermControllerChoose(sOisCalData* ois) const {
  if (Project() == kWideKJQ) ois->controllerVersion = ois->controllerVersionIL = 24;
  if (Project() == kTele54) ois->controllerVersion = ois->controllerVersionIL = 25;
}

int CNVMParserWexolCal::DampingInfo(std::size_t offset, int printedTerms) const {
  // The two-term form also serves sections with one term. The bytes beyond the first term then
  // mean something else, but they aren't printed unless kSecondTerm is asked for.
  const auto stored = pNVM.As<TwoTermDamping>(offset);
  const auto print = [this](const DampingTerm& term, const char* suffix) {
    outputter_("  vkf_ViscoElastic_tau_x%s = %.3f\n", suffix, double{term.tauX});
    outputter_("  vkf_ViscoElastic_rho_x%s = %.3f\n", suffix, double{term.rhoX});
    outputter_("  vkf_ViscoElastic_tau_y%s = %.3f\n", suffix, double{term.tauY});
    outputter_("  vkf_ViscoElastic_rho_y%s = %.3f\n", suffix, double{term.rhoY});
  };
  PointerInfo();
  if (printedTerms & kFirstTerm) print(stored.first, "");
  if (printedTerms & kSecondTerm) print(stored.second, "2");
  // The requested terms tell which form the section has, and thus where its temperature lies.
  outputter_("  vkf_ViscoElastic_temp  = %.1f\n",
             double{printedTerms & kSecondTerm ? stored.temp : pNVM.As<OneTermDamping>(offset).temp});
  return 0;
}

int CNVMParserWexolCalV4::GetOISCalData(sOisCalData* ois, float fudgeFactor) const {
  const std::uint32_t project = Project(), build = container_.GetBuildInfoCameraBuild();
  Begin(ois, fudgeFactor);
  FlagSet(ois, sOisCalData::FLOAT24_LAYOUT, false);
  FlagSet(ois, sOisCalData::CONTACT_HARD_STOPS_VALID, false);

  const ProjectRule* rule = std::ranges::find(kProjectRules, project, &ProjectRule::project);
  // An unknown project isn't refused. It is logged and computed with a drive scale of 0 and no
  // controller, and the result is still 0.
  if (rule == std::end(kProjectRules)) {
    UnsupportedProjectLog(NVM_SECTION_SOURCE("CNVMParserWexolCalV4"), kOperation, project);
    rule = &kUnknownProject;
  }
  // The focus actuator decides between two controllers. For kWideXKQ, actuator 1 gives 15 and
  // another one 13.
  ois->controllerVersion = ois->focusActuatorId == 1 ? rule->controllerForActuator1 : rule->controller;
  ois->controllerVersionIL = rule->innerLoopController;
  FlagSet(ois, sOisCalData::DERIVED, rule->derived);
  // Covers the builds 0x50 to 0x5F and overrides even a fudge factor that the caller passed in. It
  // must follow Begin, which sets the factor, and precede GainsDerive, which uses it.
  if (IsOneOf(project, {kWideXKQ, kWideKJQ}) && container_.GetBuildInfoProjectVersion() == 25 && (build & 0xF0) == 0x50)
    ois->calFudgeFactor = 1;
  if (project == kTele24 && IsOneOf(build, {0x31, 0x20}))
    ois->vkf_BzH_emCoupling_n[0] = ois->vkf_BzH_emCoupling_n[1] = ois->vkf_BzH_emCoupling_p[1] = 0;
  // This query decodes no damping, so values from an earlier use of the record are cleared.
  ois->viscoElasticX = ois->viscoElasticY = {};
  ois->viscoElasticFlags = ois->viscoElasticValid = 0;

  GainsDerive(ois, rule->driveScale);
  HardStopsDerive(ois, rule->refinement);
  return 0;
}

int CNVMParserWexolCalV5::GetOISCalData(sOisCalData* ois, float fudgeFactor) const {
  constexpr std::int32_t kPositiveTrim = 10 * 256, kNegativeTrim = 20 * 256;
  // The parent clears the mark for valid contact stops, and ContactStopsDerive sets it again, so
  // the parent has to run first.
  const int result = CNVMParserWexolCalV4::GetOISCalData(ois, fudgeFactor);
  const std::uint32_t project = Project();
  // kWideXKQ is recorded as itself, the other two as kWide25. An unsupported project leaves
  // calProject as the caller had it.
  if (IsOneOf(project, {kWideXKQ, kWideKJQ, kTele36}))
    ois->calProject = project == kWideXKQ ? kWideXKQ : kWide25;
  else
    UnsupportedProjectLog(NVM_SECTION_SOURCE("CNVMParserWexolCalV5"), kOperation, project);
  ContactStopsDerive(ois, {.iterations = static_cast<std::uint8_t>(project == kTele36 ? 2 : 0)}, kContactStops);

  if (project != kWideXKQ || container_.GetBuildInfoProjectVersion() != 27 || !ThisBoard().trimsContactStops)
    return result;
  // Both trims move the stops inwards. A positive stop of 100, held as 25600, becomes 23040, which
  // is 90, and a negative one of -100 becomes -20480, which is -80.
  ois->contactHardStopPX -= kPositiveTrim;
  ois->contactHardStopNX += kNegativeTrim;
  ois->contactHardStopPY -= kPositiveTrim;
  ois->contactHardStopNY += kNegativeTrim;
  FlagSet(ois, sOisCalData::CONTACT_HARD_STOPS_TRIMMED, true);
  return result;
}

// Writes no damping values. The caller's stay in the record unless a derived class decodes its
// own.
int CNVMParserWexolCal_H2V5::GetOISCalData(sOisCalData* ois, float fudgeFactor) const {
  Begin(ois, fudgeFactor);
  // Taken before the precise values may be switched off below, so this flag still tells that the
  // section has them.
  FlagSet(ois, sOisCalData::FLOAT24_LAYOUT, ois->calFlags & sOisCalData::FLOAT24_APPLIED);
  ois->calProject = kWide25;

  const bool wide = Project() == kWideKJQ, tele = Project() == kTele54;
  StopRefinement refinement = RefinementChoose(NVM_SECTION_SOURCE("CNVMParserWexolCal_H2V5"));
  ois->controllerVersion = ois->controllerVersionIL = wide ? 22 : tele ? 23 : kNoController;
  FlagSet(ois, sOisCalData::DERIVED, wide || tele);
  // This build falls back to the coarse values and does without refinement. The flag must be
  // cleared before GainsDerive, which reads it.
  if (tele && container_.GetBuildInfoCameraBuild() == 'P') {
    FlagSet(ois, sOisCalData::FLOAT24_APPLIED, false);
    refinement = {};
  }
  GainsDerive(ois, wide ? 1.4f : tele ? 1.0f : 0);
  HardStopsDerive(ois, refinement);
  ContactStopsDerive(ois, refinement, kContactStops);
  return 0;
}

int CNVMParserWexolCal_H2V7::GetOISCalData(sOisCalData* ois, float fudgeFactor) const {
  const int result = CNVMParserWexolCal_H2V6::GetOISCalData(ois, fudgeFactor);
  OneTermDecode(pNVM.From(kDamping), ois);
  return result;
}

// The tele camera's sensors are corrected along both axes.
int CNVMParserWexolCal_H2V8::GetOISCalData(sOisCalData* ois, float fudgeFactor) const {
  // The parent reads contact stops and damping at the offsets of revision 7, where this layout has
  // other data. Damping, for one, lies at 178 instead of 166. Both must therefore be decoded again
  // below.
  const int result = CNVMParserWexolCal_H2V7::GetOISCalData(ois, fudgeFactor);
  const StopRefinement refinement = RefinementChoose(NVM_SECTION_SOURCE("CNVMParserWexolCal_H2V8"));
  if (Project() == kTele54 && (ois->calFlags & sOisCalData::FLOAT24_APPLIED)) {
    // Takes the terms of both sensors along one direction and brings them into the detected order
    // and sign before scaling. The drive scale is 1, the one that the tele camera also has in
    // GainsDerive.
    const auto correct = [&](const F24(&first)[2], const F24(&second)[2], sOisQuadratic& x, sOisQuadratic& y) {
      const Pair linear = CheckHxSignFlip<float>(first[0], second[0], kWithSign);
      const Pair quadratic = CheckHxSignFlip<float>(first[1], second[1], kWithSign);
      x = HallCorrection(linear[0], quadratic[0], ois->calFudgeFactor, 1, selectedGain[0]);
      y = HallCorrection(linear[1], quadratic[1], ois->calFudgeFactor, 1, selectedGain[1]);
    };
    const auto stored = pNVM.As<Section>();
    const auto further = pNVM.As<FurtherCorrections>(sizeof stored);
    // Replaces the correction that GainsDerive computed for the first sensor and adds the one for
    // the second. The next line does the reverse along the other axis.
    correct(stored.precise.hall1AlongY, further.hall2AlongY, ois->vkf_H1_quad_y, ois->vkf_H2_quad_y);
    correct(further.hall1AlongX, stored.precise.hall2AlongX, ois->vkf_H1_quad_x, ois->vkf_H2_quad_x);
  }
  // Repeated because the stops are computed from the record, whose corrections may just have
  // changed.
  HardStopsDerive(ois, refinement);
  ContactStopsDerive(ois, refinement, kContactStopsSince8);
  OneTermDecode(pNVM.From(kDampingSince8), ois);
  return result;
}

int CNVMParserWexolCal_H2V9::GetOISCalData(sOisCalData* ois, float fudgeFactor) const {
  const int result = CNVMParserWexolCal_H2V8::GetOISCalData(ois, fudgeFactor);
  if (!IsOneOf(Project(), {kWideKJQ, kTele54}))
    UnsupportedProjectLog(NVM_SECTION_SOURCE("CNVMParserWexolCal_H2V9"), kOperation, Project());
  TwoTermControllerChoose(ois);
  // Replaces the single term that the parent read at the same offset. The first term's bytes are
  // the same in both forms, but the temperature moves.
  TwoTermsDecode(pNVM.From(kDampingSince8), ois);
  return result;
}

int CNVMParserWexolCal_H2V16::GetOISCalData(sOisCalData* ois, float fudgeFactor) const {
  // Builds on revision 7 and not on 8 or 9, so the contact stops have no further corrections in
  // front of them and damping starts at 166.
  const int result = CNVMParserWexolCal_H2V7::GetOISCalData(ois, fudgeFactor);
  const StopRefinement refinement = RefinementChoose(NVM_SECTION_SOURCE("CNVMParserWexolCal_H2V16"));
  TwoTermControllerChoose(ois);
  // The refinement now depends on the project alone, so a tele camera of build 'P' gets two
  // iterations here, although revision 5 computed it without any.
  HardStopsDerive(ois, refinement);
  ContactStopsDerive(ois, refinement, kContactStops);
  TwoTermsDecode(pNVM.From(kDamping), ois);
  return result;
}

// The offsets here must match those that the same class decodes in GetOISCalData.
int CNVMParserWexolCal_H2V7::Info() const { return DampingInfo(kDamping, kFirstTerm); }
int CNVMParserWexolCal_H2V8::Info() const { return DampingInfo(kDampingSince8, kFirstTerm); }
int CNVMParserWexolCal_H2V9::Info() const { return DampingInfo(kDampingSince8, kSecondTerm); }
int CNVMParserWexolCal_H2V16::Info() const { return DampingInfo(kDamping, kFirstTerm | kSecondTerm); }

// Parent constructors run first and log too, so a section of revision 6 leaves several lines, with
// the line of revision 5 before this one.
CNVMParserWexolCalV6::CNVMParserWexolCalV6(const Origin& origin) : CNVMParserWexolCalV5(origin) {
  CLogger::Print("%s pWexolCal = %p version = 0x%x, NOTE only name change from version 0x%x\n", "CNVMParserWexolCalV6",
                 pNVM.Address(), pNVM[0] & Section::kRevisionMask, 5);
}

CNVMParserWexolCal_H2V6::CNVMParserWexolCal_H2V6(const Origin& origin) : CNVMParserWexolCal_H2V5(origin) {
  CLogger::Print("%s pWexolCal = %p version = 0x%x, NOTE based on version 0x%x\n", "CNVMParserWexolCal_H2V6",
                 pNVM.Address(), pNVM[0] & Section::kRevisionMask, 5);
}

CNVMParserWexolCalV5::CNVMParserWexolCalV5(const Origin& origin) : CNVMParserWexolCalV4(origin) {
  ExtensionLog("CNVMParserWexolCalV5", pNVM, 4);
}

CNVMParserWexolCal_H2V7::CNVMParserWexolCal_H2V7(const Origin& origin) : CNVMParserWexolCal_H2V6(origin) {
  ExtensionLog("CNVMParserWexolCal_H2V7", pNVM, 6);
}

CNVMParserWexolCal_H2V8::CNVMParserWexolCal_H2V8(const Origin& origin) : CNVMParserWexolCal_H2V7(origin) {
  ExtensionLog("CNVMParserWexolCal_H2V8", pNVM, 7);
}

CNVMParserWexolCal_H2V9::CNVMParserWexolCal_H2V9(const Origin& origin) : CNVMParserWexolCal_H2V8(origin) {
  ExtensionLog("CNVMParserWexolCal_H2V9", pNVM, 8);
}

CNVMParserWexolCal_H2V10::CNVMParserWexolCal_H2V10(const Origin& origin) : CNVMParserWexolCal_H2V9(origin) {
  ExtensionLog("CNVMParserWexolCal_H2V10", pNVM, 9);
}

// The parent isn't the class with the next lower number: 16 extends 7, and 17 below extends 9.
// What counts is whether the layout has the further corrections of revision 8.
CNVMParserWexolCal_H2V16::CNVMParserWexolCal_H2V16(const Origin& origin) : CNVMParserWexolCal_H2V7(origin) {
  ExtensionLog("CNVMParserWexolCal_H2V16", pNVM, 7);
}

CNVMParserWexolCal_H2V17::CNVMParserWexolCal_H2V17(const Origin& origin) : CNVMParserWexolCal_H2V9(origin) {
  ExtensionLog("CNVMParserWexolCal_H2V17", pNVM, 9);
}

float CNVMParserWexolReCal::GetFudgeFactor() const {
  const auto stored = pNVM.As<ReCalSection>();
  // Without a factor of its own the section yields the marker that makes Begin take the one from
  // the main section.
  return stored.flags & ReCalSection::kHasFudgeFactor ? stored.fudgeFactor : Base::kOwnFudgeFactor;
}

// The stops stay as they were computed from the first neutral position.
int CNVMParserWexolReCal::GetOISCalData(sOisCalData* ois, const CNVMParserWexolCalBase* calibration) const {
  const auto stored = pNVM.As<ReCalSection>();
  // Has to run after the main section's query, since Begin would overwrite the new position.
  // Without a main parser or a stored position the record stays as it is, and the result is still
  // 0.
  if (calibration && (stored.flags & ReCalSection::kHasNeutral))
    calibration->NeutralPositionSet(ois, stored.neutral[0], stored.neutral[1]);
  return 0;
}

CNVMParserWexolReCalV4::CNVMParserWexolReCalV4(const Origin& origin) : CNVMParserWexolReCal(origin) {
  // The revision is in the upper four bits, so a first byte of 0x40 gives 4.
  ReCalLog("CNVMParserWexolReCalV4", pNVM, pNVM[0] >> 4);
}

CNVMParserWexolReCal_H2V4::CNVMParserWexolReCal_H2V4(const Origin& origin) : CNVMParserWexolReCal(origin) {
  constexpr const char* kClass = "CNVMParserWexolReCal_H2V4";
  int revision = pNVM[0] >> 4;
  // A revision of 0 is read as 4 for modules known to be mislabelled, and is otherwise reported as
  // unexpected. Neither case stops the construction, and the correction affects the logged number,
  // not the stored byte.
  if (revision == 0 && IsMislabelledKJQ(container_)) {
    CLogger::Print("%s R8.0 KJQ module revision is written incorrectly as 0x%x, changing to 0x4\n", kClass, revision);
    revision = 4;
  } else if (revision == 0) {
    CLogger::Print("Unexpected build info for WexolReCal\n");
  }
  ReCalLog(kClass, pNVM, revision);
}

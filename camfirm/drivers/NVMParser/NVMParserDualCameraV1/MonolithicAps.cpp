#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicAps.h"

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/drivers/NVMParser/WexolLayout.h"

namespace Nvm::Monolithic {
namespace {

using Aps::InteractionSet;
using Aps::kFirstLayout;
using Polynomial = Aps::Drive::Polynomial;

// Layout 1 has temperatures and resistances in 8.8.
struct FirstHead {
  U8 unused0[12], calibrationOption, unused1;
  BeU16 currentBias;
  U16 afeOffsetTele, afeOffset;
  BeU16 afeGain;
  S16 frequency;
  U8 unused2[2];
  U16 pflDac;
  U8 unused3[5];
  S16 temperature;
  U8 unused4[9];
  F24 delta[3];
};
static_assert(sizeof(FirstHead) == 53);

struct FirstBody {
  S16 coilResistance, initialTemp;
  U8 unused0[24];
  F24 alpha, beta, a[2], rho;
  U8 unused1[12];
  U16 westReading, eastReading;
  U8 unused2[2];
  S16 stopCoilResistance, deltaTemp;
  U8 unused3[2];
  F24 westTemp, eastTemp;
  U8 unused4[18];
  F24 couplingP, couplingN, interactionB0, interactionB1;
  InteractionSet wide, tele;
  Polynomial drive;
  S16 bottomDac;
};
static_assert(offsetof(FirstBody, couplingP) == 91 && sizeof(FirstBody) == 192);

// The tele camera has the linear model before the body, and the wide camera behind it.
struct FirstOffsets {
  std::size_t linear, body;
};
constexpr FirstOffsets kFirstWide = {.linear = 258, .body = 56}, kFirstTele = {.linear = 56, .body = 62};
constexpr std::size_t kFirstCrossCoupling = 105;

// What stands in layout 2 where later ones have Aps::EndStops.
struct SecondEndStops {
  U16 deltaReading, westReading, eastReading, unused0;
  F16 deltaTemp, westTemp, eastTemp, unused1;
  S16 bottomDac;
  U8 unused2[6];
  F24 couplingP, couplingN, interactionB0, interactionB1, crossCoupling[2];
  InteractionSet own, partner;
};
static_assert(sizeof(SecondEndStops) == 114);

struct Line {
  F24 constant, slope;
};

void DriveStore(const Polynomial& drive, sApsCalData* aps) {
  std::ranges::copy(drive.coefficients, aps->aps_vcm_c_mAum);
  aps->vcmHighPrecision = aps->vcmSensitivity = drive.sensitivity;
  aps->vcmSensitivityInv = Quotient(1.0f, drive.sensitivity);
}

// The fields that all three layouts have, under the same names.
template <typename Thermal, typename Stops>
void ModelStore(const Thermal& thermal, const Stops& stops, sApsCalData* aps) {
  aps->alpha_Delta = thermal.alpha;
  aps->beta_Delta = thermal.beta;
  aps->rho_Delta = thermal.rho;
  std::ranges::copy(thermal.a, aps->APS_Delta_A);
  aps->endstop_MI_W = stops.westReading;
  aps->endstop_MI_E = stops.eastReading;
  aps->endstop_temp_W = stops.westTemp;
  aps->endstop_temp_E = stops.eastTemp;
  aps->Bottom_endStop_DAC = stops.bottomDac;
  aps->Bz_emCoupling_p_Delta = stops.couplingP;
  aps->Bz_emCoupling_n_Delta = stops.couplingN;
  aps->ois_inter_b0 = stops.interactionB0;
  aps->ois_inter_b1 = stops.interactionB1;
}

void FirstHeadStore(const FirstHead& head, sApsCalData* aps) {
  aps->apsCalibrationOption = head.calibrationOption;
  aps->apsCurrentBiasReg = head.currentBias;
  aps->afeOffsetReg = head.afeOffset;
  aps->afeGainReg = head.afeGain;
  aps->pflDac = head.pflDac;
  aps->aps_EFL_Model_T = head.temperature;
  aps->EFL_Temp_Delta = Fixed8_8ToFloat32(head.temperature);
  std::ranges::copy(head.delta, aps->APS_Delta_C);
}

void FirstBodyStore(const FirstBody& body, sApsCalData* aps) {
  ModelStore(body, body, aps);
  aps->coilInitialRes_Delta = Fixed8_8ToFloat32(body.coilResistance);
  aps->ApsInitialTemp_Delta = Fixed8_8ToFloat32(body.initialTemp);
  aps->endstop_MI_Delta = static_cast<std::int16_t>(body.westReading);
  aps->endstop_coil_res = body.stopCoilResistance;
  aps->endstop_APS_Delta_temp = Fixed8_8ToFloat32(body.deltaTemp);
  Aps::InteractionStore(body.wide, Aps::kWide, aps);
  Aps::InteractionStore(body.tele, Aps::kTele, aps);
  DriveStore(body.drive, aps);
}

// Layouts 2 and 3 differ only from the end stops on.
template <typename Stops>
void CommonDecode(Bytes section, std::size_t driveOffset, sApsCalData* aps) {
  const auto head = section.As<Aps::Head>();
  aps->apsDeltaMode = aps->apsDeltaValid = 0;
  aps->apsCalibrationOption = head.calibrationOption;
  aps->aps_EFL_Model_T = aps->EFL_Temp_Delta = head.infinityTemp;
  aps->pflDac = head.pflDac;
  aps->singleModulePFL = head.pfl;
  aps->pflChartDistance = head.infinityChartDistance;
  aps->PFL_Temp_Delta = head.pflTemp;
  aps->apsAuxQ8 = ToQ8(head.pflTempCoefficient);

  const auto model = section.As<Aps::Model>(kFirstLayout.model);
  aps->afResFrequency = model.frequency;
  std::ranges::copy(model.delta, aps->APS_Delta_C);
  aps->APS_Lin_C0 = model.linear[0];
  aps->APS_Lin_C1 = model.linear[1];

  const auto thermal = section.As<Aps::Thermal>(kFirstLayout.thermal);
  const auto stops = section.As<Stops>(kFirstLayout.endStops);
  ModelStore(thermal, stops, aps);
  aps->coil_init_temp_Delta = aps->ApsInitialTemp_Delta = thermal.initialTemp;
  aps->coilInitialRes_Delta = section.As<F16>(Aps::kCoilResistance);
  aps->endstop_MI_Delta = static_cast<std::int16_t>(stops.deltaReading);
  aps->endstop_APS_Delta_temp = stops.deltaTemp;
  aps->Cross_AF_emCoupling_C0 = stops.crossCoupling[0];
  aps->Cross_AF_emCoupling_C1 = stops.crossCoupling[1];
  const bool wide = IsOneOf(aps->cameraModule, {kWide23, kWide25});
  Aps::InteractionStore(wide ? stops.own : stops.partner, Aps::kWide, aps);
  Aps::InteractionStore(wide ? stops.partner : stops.own, Aps::kTele, aps);
  DriveStore(section.As<Polynomial>(driveOffset), aps);
}

}  // namespace

void FirstApsDecode(Bytes section, Bytes wexol, sApsCalData* aps) {
  const auto head = section.As<FirstHead>();
  aps->apsDeltaMode = aps->apsDeltaValid = 0;
  aps->afResFrequency = head.frequency;
  if (!IsOneOf(aps->cameraModule, {kWide23, kTele24})) return;

  const bool tele = aps->cameraModule == kTele24;
  const FirstOffsets offsets = tele ? kFirstTele : kFirstWide;
  FirstHeadStore(head, aps);
  FirstBodyStore(section.As<FirstBody>(offsets.body), aps);
  const auto linear = section.As<Line>(offsets.linear), cross = section.As<Line>(kFirstCrossCoupling);
  aps->APS_Lin_C0 = linear.constant;
  aps->APS_Lin_C1 = linear.slope;
  aps->Cross_AF_emCoupling_C0 = cross.constant;
  aps->Cross_AF_emCoupling_C1 = cross.slope;
  aps->oisBiasReg = wexol.As<Wexol::Section>().bias;
  aps->controllerVersion = Aps::ControllerOf(aps->cameraModule);
  if (tele)
    aps->afeOffsetRegC = head.afeOffsetTele;
  else
    aps->coil_init_temp_Delta = aps->ApsInitialTemp_Delta;
}

void SecondApsDecode(Bytes section, sApsCalData* aps) {
  constexpr std::int32_t kControllerOf25And26 = 4;
  CommonDecode<SecondEndStops>(section, kFirstLayout.endStops + sizeof(SecondEndStops), aps);
  if (IsOneOf(aps->cameraModule, {kWide23, kTele24})) aps->controllerVersion = Aps::ControllerOf(aps->cameraModule);
  if (IsOneOf(aps->cameraModule, {kWide25, kTele26})) aps->controllerVersion = kControllerOf25And26;
}

void ThirdApsDecode(Bytes section, sApsCalData* aps) {
  CommonDecode<Aps::EndStops>(section, kFirstLayout.drive, aps);
  aps->afResFrequencyQ = section.As<Aps::Model>(kFirstLayout.model).q;
  // This layout has whole numbers for the ends of the linear region.
  aps->linear_zLaser_BottomLin = section.As<S16>(kFirstLayout.endStops + offsetof(Aps::EndStops, linearBottomZ)) * 256;
  aps->linear_zLaser_TopLin = section.As<S16>(kFirstLayout.endStops + offsetof(Aps::EndStops, linearTopZ)) * 256;
  if (IsOneOf(aps->cameraModule, {kWide23, kTele24, kWide25, kTele26}))
    aps->controllerVersion = Aps::ControllerOf(aps->cameraModule);
  std::ranges::copy(std::initializer_list<float>{400, 700, 1000, 1000, 2000}, aps->chartDistance);
}

void RegistersDecode(Bytes section, Bytes wexol, std::initializer_list<std::uint32_t> stabilisedProjects,
                     sApsCalData* aps) {
  const bool isStabilised = wexol && IsOneOf(aps->cameraModule, stabilisedProjects);
  if (isStabilised) aps->oisBiasReg = wexol.As<Wexol::Section>().bias;
  if (isStabilised || aps->cameraModule == kTele26) Aps::FirstRegistersDecode(section, aps);
}

void CrossCouplingDecode(Bytes section, sApsCalData* aps) {
  const auto stops = section.As<Aps::EndStops>(kFirstLayout.endStops);
  aps->Cross_AF_emCoupling_C0 = stops.crossCoupling[0];
  aps->Cross_AF_emCoupling_C1 = stops.crossCoupling[1];
}

void PeakDistancesDecode(Bytes section, sApsCalData* aps) {
  aps->APS_infinity_ChartDistance = section.As<Aps::Head>().infinityChartDistance;
  aps->APS_macro_ChartDistance = section.As<Aps::Macro>(kFirstLayout.macro).chartDistance;
}

void PeakTemperaturesDecode(Bytes section, sApsCalData* aps) {
  aps->APS_sensor_infinity_temp = section.As<Aps::Head>().infinityTemp;
  aps->APS_sensor_macro_temp = section.As<Aps::Macro>(kFirstLayout.macro).temp;
}

float FocusChartDistance(std::uint32_t project) {
  if (IsOneOf(project, {kWide23, kWide25})) return Aps::kWideChartDistance;
  return IsOneOf(project, {kTele24, kTele26}) ? Aps::kTeleChartDistance : 0;
}

}  // namespace Nvm::Monolithic

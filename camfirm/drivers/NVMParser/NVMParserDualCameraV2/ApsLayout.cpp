/*
 * Unpacks the focus actuator's section into its calibration record. A layout gives the offsets of
 * most parts, so the same functions serve several layouts, while the head is read from the
 * section's start. The functions fill separate groups of fields and the caller combines them.
 * Those for the first layout run the general decoding and then overwrite what differs. They decide
 * by the build information in the record, so BuildInfoCopy must have run before them.
 */
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ApsLayout.h"

#include <utility>

#include "camfirm/drivers/NVMParser/SharedSections.h"

namespace Nvm::Aps {
namespace {

// One stored value often feeds several fields: the temperature at infinity goes to three of them
// unchanged and to a fourth in whole degrees. A change to one of these assignments must keep the
// others in step.
void FocalLengthDecode(const Head& head, const Macro& macro, sApsCalData* aps) {
  aps->pflChartDistance = aps->APS_infinity_ChartDistance = head.infinityChartDistance;
  aps->singleModulePFL = head.pfl;
  aps->aps_EFL_Model_T = aps->EFL_Temp_Delta = aps->APS_sensor_infinity_temp = head.infinityTemp;
  aps->apsNeutralE = WholeDegrees(head.infinityTemp);
  aps->pflDac = head.pflDac;
  aps->PFL_Temp_Delta = head.pflTemp;
  aps->apsAuxQ8 = ToQ8(head.pflTempCoefficient);
  aps->APS_macro_ChartDistance = macro.chartDistance;
  aps->APS_sensor_macro_temp = macro.temp;
  aps->apsNeutralW = WholeDegrees(macro.temp);
  // These distances are fixed and do not come from the section. The repeated 1000 fills a place of
  // its own, so the later entries depend on it.
  std::ranges::copy(std::initializer_list<float>{400, 700, 1000, 1000, 2000}, aps->chartDistance);
}

void SensorModelDecode(const Model& model, const Thermal& thermal, sApsCalData* aps) {
  aps->afResFrequency = model.frequency;
  aps->afResFrequencyQ = model.q;
  // The number of elements copied is that of the stored array, so the record's array must be at
  // least as long. The same holds for the other copies in these functions.
  std::ranges::copy(model.delta, aps->APS_Delta_C);
  aps->APS_Lin_C0 = model.linear[0];
  aps->APS_Lin_C1 = model.linear[1];
  aps->pAps_B_zPos = thermal.referenceZ;
  aps->beta_Delta = thermal.beta;
  aps->alpha_Delta = thermal.alpha;
  std::ranges::copy(thermal.a, aps->APS_Delta_A);
  aps->rho_Delta = thermal.rho;
  aps->coil_init_temp_Delta = aps->ApsInitialTemp_Delta = thermal.initialTemp;
}

void EndStopsDecode(const EndStops& stops, sApsCalData* aps) {
  // This reading alone is taken as signed: a stored 0xFFF0 becomes -16.
  aps->endstop_MI_Delta = static_cast<std::int16_t>(stops.deltaReading);
  aps->endstop_MI_W = stops.westReading;
  aps->endstop_MI_E = stops.eastReading;
  aps->apsAuxCode3 = stops.auxReading;
  aps->endstop_APS_Delta_temp = stops.deltaTemp;
  aps->endstop_temp_W = stops.westTemp;
  aps->endstop_temp_E = stops.eastTemp;
  aps->apsAuxValue3 = stops.auxTemp;
  aps->Bottom_endStop_DAC = stops.bottomDac;
  aps->linear_Bottom_Delta_DAC = stops.linearBottomDac;
  aps->linear_Top_Delta_DAC = stops.linearTopDac;
  aps->Top_endStop_DAC = stops.topDac;
  aps->aps_bottomEndStop_zPos = stops.bottomZ;
  // Just the two ends of the linear range are converted to 1/256 steps, so 1.5 is stored as 384.
  // The positions of the end stops themselves are stored without that scaling.
  aps->linear_zLaser_BottomLin = ToQ8(stops.linearBottomZ);
  aps->linear_zLaser_TopLin = ToQ8(stops.linearTopZ);
  aps->aps_topEndStop_zPos = stops.topZ;
  aps->Bz_emCoupling_p_Delta = stops.couplingP;
  aps->Bz_emCoupling_n_Delta = stops.couplingN;
}

}  // namespace

// The three numbers have the same type, so the compiler does not notice an exchange. The order is
// closed loop, inner loop, open loop.
void ControllersSet(sApsCalData* aps, std::int32_t closedLoop, std::int32_t innerLoop, std::int32_t openLoop) {
  aps->controllerVersion = closedLoop;
  aps->controllerVersionIL = innerLoop;
  aps->controllerVersionIDOL = openLoop;
}

// Must come before FirstRegistersDecode and FirstMeasurementsDecode, which test the project, build
// and plant stored here. Each number is cut to its low byte.
void BuildInfoCopy(const BuildInfo& module, sApsCalData* aps) {
  aps->cameraModule = static_cast<std::uint8_t>(module.GetBuildInfoCameraProject());
  aps->cameraVersion = static_cast<std::uint8_t>(module.GetBuildInfoProjectVersion());
  aps->cameraBuild = static_cast<std::uint8_t>(module.GetBuildInfoCameraBuild());
  aps->cameraConfig = static_cast<std::uint8_t>(module.GetBuildInfoConfigNumber());
  aps->integratorPlantCode = static_cast<std::uint8_t>(module.GetBuildInfoIntegratorPlantCode());
}

void RegistersDecode(Bytes section, sApsCalData* aps) {
  const auto head = section.As<Head>();
  aps->apsCurrentBiasReg = head.currentBias;
  aps->afeOffsetReg = head.afeOffset;
  aps->afeGainReg = head.afeGain;
}

// Projects without an entry get the same value that DefaultsSet stores, so an unknown project
// looks like one whose controller was not set.
std::int32_t ControllerOf(std::uint32_t project) {
  switch (project) {
    case kWide23:
      return 8;
    case kTele24:
    case kTele36:
      return 9;
    case kWide25:
      return 10;
    case kTele26:
      return 11;
    default:
      return kNoController;
  }
}

// The driver chip of project 26 has a bias of one byte and two offsets.
void FirstRegistersDecode(Bytes section, sApsCalData* aps) {
  RegistersDecode(section, aps);
  if (aps->cameraModule != kTele26) return;
  const auto head = section.As<Head>();
  // Replaces the full value that the general function has just stored with its upper byte: 0x1234
  // becomes 0x12. The gain register is kept from the general function.
  aps->apsCurrentBiasReg = head.currentBias >> 8;
  aps->afeOffsetRegC = head.afeOffset;
  // The common offset has moved to register C, and this project's own offset takes its usual
  // place.
  aps->afeOffsetReg = head.afeOffsetTele26;
}

// The position over the current is outside the section on early builds. One plant exchanged the two sensitivities.
void FirstMeasurementsDecode(Bytes section, Bytes image, bool earlyBuild, sApsCalData* aps,
                             std::initializer_list<std::uint32_t> exchangedProjects) {
  constexpr std::size_t kEarlyPolynomialInImage = 1224;
  constexpr std::uint8_t kSensitivitiesInOrder = 0x80;  // in the sensor type
  // Comes first because the code below replaces or exchanges values that it stores.
  MeasurementsDecode(section, kFirstLayout, aps);
  aps->coilInitialRes_Delta = section.As<F16>(kCoilResistance);
  if (earlyBuild) {
    // The offset counts from the start of the whole image. Builds that take this branch are not
    // checked for exchanged sensitivities.
    const auto polynomial = image.As<Drive::Polynomial>(kEarlyPolynomialInImage);
    std::ranges::copy(polynomial.coefficients, aps->aps_vcm_c_ummA);
    aps->vcmSensitivity = polynomial.sensitivity;
  } else if (IsOneOf(aps->cameraModule, exchangedProjects) && aps->cameraBuild == '0' &&
             aps->integratorPlantCode == 2 && !(aps->apsSensorType & kSensitivitiesInOrder)) {
    // All conditions must hold. A sensor type of 0x05 lacks the bit 0x80 and permits the exchange,
    // while 0x85 says that the order is already right.
    std::swap(aps->vcmSensitivity, aps->vcmSensitivityInv);
  }
  // MeasurementsDecode copied the sensitivity before it was replaced or exchanged, so the copy has
  // to be renewed.
  aps->vcmHighPrecision = aps->vcmSensitivity;
}

// Has to run before anything that chooses controllers, as it resets all three of them.
void DefaultsSet(sApsCalData* aps) {
  ControllersSet(aps, kNoController, kNoController, kNoController);
  aps->apsLimitFactorLow = 0.8f;
  aps->apsLimitFactorHigh = 1.2f;
  aps->apsFeatureFlagA = aps->apsModeFlagB = 1;
  aps->apsFeatureFlagC = aps->apsFeatureFlagD = aps->apsModeFlagA = aps->apsAuxFlag = 0;
  aps->afCalChartDistance = aps->EFL_Temp_Delta_Offset = 0;
  aps->apsAuxValue = aps->apsAuxCount = 0;
}

// Also clears the delta mode and the cross coupling, so a function that fills those must be called
// afterwards.
void MeasurementsDecode(Bytes section, const Layout& layout, sApsCalData* aps) {
  const auto head = section.As<Head>();
  aps->apsCalibrationOption = head.calibrationOption;
  aps->apsSensorType = head.sensorType;
  aps->apsDeltaMode = aps->apsDeltaValid = 0;
  aps->Cross_AF_emCoupling_C0 = aps->Cross_AF_emCoupling_C1 = 0;
  FocalLengthDecode(head, section.As<Macro>(layout.macro), aps);
  SensorModelDecode(section.As<Model>(layout.model), section.As<Thermal>(layout.thermal), aps);
  EndStopsDecode(section.As<EndStops>(layout.endStops), aps);

  const auto drive = section.As<Drive>(layout.drive);
  std::ranges::copy(drive.currentOfPosition.coefficients, aps->aps_vcm_c_mAum);
  std::ranges::copy(drive.positionOfCurrent.coefficients, aps->aps_vcm_c_ummA);
  aps->vcmSensitivityInv = drive.currentOfPosition.sensitivity;
  aps->vcmHighPrecision = aps->vcmSensitivity = drive.positionOfCurrent.sensitivity;
}

// Reads the same two parts as MeasurementsDecode but fills other fields, so it can be left out for
// a layout without them. The two positions are stored in steps of 1/256: 100 becomes 25600.
void LinearRegionDecode(Bytes section, const Layout& layout, sApsCalData* aps) {
  const auto stops = section.As<EndStops>(layout.endStops);
  aps->emCouplingCodeP = stops.couplingCodeP;
  aps->emCouplingCodeN = stops.couplingCodeN;
  const auto drive = section.As<Drive>(layout.drive);
  aps->aps_topFullLinearRegionDAC = drive.topLinearDac;
  aps->aps_bottomFullLinearRegionDAC = drive.bottomLinearDac;
  aps->aps_topFullLinearRegionADC = drive.topLinearAdc;
  aps->aps_bottomFullLinearRegionADC = drive.bottomLinearAdc;
  aps->aps_topFullLinearRegionZPos = drive.topLinearZ * 256;
  aps->aps_bottomFullLinearRegionZPos = drive.bottomLinearZ * 256;
}

// Both validity flags are set whatever the section holds, so the caller must decide by the layout
// whether the damping values exist.
void DampingDecode(Bytes section, const Layout& layout, sApsCalData* aps) {
  const auto drive = section.As<Drive>(layout.drive);
  aps->viscoElasticValid = aps->viscoElasticValid2 = 1;
  aps->viscoElasticLowTempTau1 = drive.cold.tau1;
  aps->viscoElasticLowTempTau2 = drive.cold.tau2;
  aps->viscoElasticLowTempRho1 = drive.cold.rho1;
  aps->viscoElasticLowTempRho2 = drive.cold.rho2;
  aps->viscoElasticLowTemp = drive.cold.temp;
  aps->viscoElasticHighTempTau1 = drive.hot.tau1;
  aps->viscoElasticHighTempTau2 = drive.hot.tau2;
  aps->viscoElasticHighTempRho1 = drive.hot.rho1;
  aps->viscoElasticHighTempRho2 = drive.hot.rho2;
  aps->viscoElasticHighTemp = drive.hot.temp;
  aps->afResFrequencyHTemp = drive.hotFrequency;
  aps->afResFrequencyQHTemp = drive.hotQ;
  aps->afResFrequencyQSaddleHTemp = drive.hotSaddleQ;
}

// Every side other than kTele goes to the arrays without tele in their names.
void InteractionStore(const InteractionSet& set, Side side, sApsCalData* aps) {
  std::ranges::copy(set.neutral, side == kTele ? aps->ois_inter_tele_c : aps->ois_inter_c);
  std::ranges::copy(set.macro, side == kTele ? aps->ois_inter_tele_c_M : aps->ois_inter_c_M);
}

void InteractionDecode(Bytes section, const Layout& layout, Side side, sApsCalData* aps) {
  const auto stops = section.As<EndStops>(layout.endStops);
  aps->ois_inter_b0 = stops.interactionB0;
  aps->ois_inter_b1 = stops.interactionB1;
  InteractionStore(stops.own, side, aps);
  // A tele section thus fills the tele arrays from its own set and the wide ones from the
  // partner's. Without a partner set the other side's arrays keep what they held.
  if (layout.hasPartnerSet) InteractionStore(stops.partner, side == kTele ? kWide : kTele, aps);
}

void SaddleDecode(Bytes section, const Layout& layout, const NominalQ* nominal, sApsCalData* aps) {
  const auto drive = section.As<Drive>(layout.drive);
  const float q = drive.saddleQ;
  aps->afResFrequencyQSaddle = q;
  aps->afResFrequencyPhaseSaddle = drive.saddlePhase;
  // Both bounds are exclusive. With a nominal value of 3, a highest of 4 and a measured 2 the
  // scale is 1.5. A measured value of 0.75 or less, at or above the highest, or not a number gives
  // 1, as does a missing nominal, so there is no division by zero.
  aps->afResQScale = nominal && q > 0.75f && q < nominal->highest ? nominal->value / q : 1;
}

}  // namespace Nvm::Aps

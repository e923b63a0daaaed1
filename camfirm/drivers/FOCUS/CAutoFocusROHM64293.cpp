#include "camfirm/drivers/FOCUS/CAutoFocusROHM64293.h"

#include <cmath>
#include <cstdlib>
#include <utility>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"
#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Focus;

namespace {

constexpr std::uint16_t kAddress = 0x0C;
constexpr std::uint16_t kCalibratedActuator = 0x57, kPlainActuator = 0x47;
constexpr int kMidScale = 512, kMaxDac = 1023;
constexpr float kCodesPerMilliampere = 8.525f;
constexpr std::uint32_t kStepNs = 1'000'000;

enum eCommand : unsigned { STANDBY = 0x5000, DAC = 0xD000, REFERENCE = 0xD800, RESONANCE = 0xE002, SET_UP = 0xF821 };

}  // namespace

CAutoFocusDevice* CAutoFocusROHM64293::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                  const sCImageSensorInfo* info, std::uint64_t) {
  constexpr std::uint8_t kPowerUp = 0xC0, kPowerDown = 0x00, kExpected = 0x0C;
  const std::uint16_t actuator = info->module.actuator.id;
  if (actuator != kCalibratedActuator && actuator != kPlainActuator) return nullptr;
  if (bus->Write(kAddress, nullptr, 0, &kPowerUp, 1, kBusDefaultTimeout) != BUS_OK) return nullptr;
  std::uint8_t status[2] = {};
  const bool found = bus->Read(kAddress, nullptr, 0, status, 2, kBusDefaultTimeout) == BUS_OK && status[1] == kExpected;
  auto* driver = found ? new CAutoFocusROHM64293(name, parent, bus, info->module) : nullptr;
  bus->Write(kAddress, nullptr, 0, &kPowerDown, 1, kBusDefaultTimeout);
  return driver;
}

CAutoFocusROHM64293::CAutoFocusROHM64293(const char* name, CObject* parent, CSMBusController* bus,
                                         const sCImageSensorModuleInfo& module)
    : CAutoFocusDevice(name, parent, bus, kAddress) {
  state_ = DEVICE_STANDBY;
  stepSize_ = 143;
  standbyStep_ = 2;
  dac_ = rawDac_ = 384;
  minDac_ = infinityPeakDac_ = infinityNominalDac_ = 132;
  maxDac_ = macroPeakDac_ = 732;
  macroNominalDac_ = kMaxDac;
  openLoopWindow_ = {minDac_, maxDac_};
  sensitivity_ = 3.2f;
  dacCurrent_ = 0.117301f;
  infinityChartDistance_ = 2700;
  macroChartDistance_ = 120;
  gcolAvailable_ = true;

  isrc_ = module.actuator.id == kCalibratedActuator;
  if (isrc_) {
    project_ = static_cast<std::uint8_t>(module.cameraProject);
    referencePosition_ = module.vcmStartStepValid ? Saturate<std::uint8_t>(module.vcmStartStepDAC) : 0x80;
    resonanceHz_ = module.vcmResonanceValid ? module.vcmResonance : 83;
    sensitivity_ = module.vcmSensitivity;
    infinityChartDistance_ = module.infinityChartDistance;
    macroChartDistance_ = module.macroChartDistance;
    infinityPeakDac_ = module.afInfinityPeak;
    macroPeakDac_ = module.afMacroPeak;
  }
  CLogger::Print("refPos set to 0x%x\n", referencePosition_);
  CLogger::Print("vcmResFreq set to %f\n", resonanceHz_);
}

int CAutoFocusROHM64293::Info() const {
  CAutoFocusDevice::Info();
  const Dump dump(outputter_, Dump::AT_ONCE);
  dump("refPos", referencePosition_);
  dump("vcmResFreq", resonanceHz_);
  dump("enableISRC, modeSelect", unsigned{isrc_}, ModeBits() >> 8);
  dump("project", project_);
  dump("sensitivity", sensitivity_);
  dump("chart distance inf, macro", infinityChartDistance_, macroChartDistance_);
  dump("inf down, macro up", infinityNominalDac_, macroNominalDac_);
  dump("peak inf down, macro up", infinityPeakDac_, macroPeakDac_);
  dump.Aps(cal_);
  dump.Series("aps_vcm_down_c", 0, "_mAum", cal_.apsBlockCoefA);
  dump.Series("aps_vcm_down_c", 0, "_ummA", cal_.apsBlockCoefB);
  dump("linear_Bottom_Delta_down_DAC", cal_.apsBlockDac[0]);
  dump("linear_Top_Delta_down_DAC", cal_.apsBlockDac[1]);
  dump("InfDownPeak zPos (NVM)", cal_.apsNvmHalf[0]);
  dump("MacroUp  zPos (NVM)", cal_.apsNvmHalf[1]);
  dump("aps_down_bottomEndStop_zPos", cal_.apsBlockHalf[0]);
  dump("aps_down_topEndStop_zPos", cal_.apsBlockHalf[1]);
  dump("linear_Bottom_Delta_z", Micrometres(faceUp_.bottomZ));
  dump("linear_Top_Delta_z", Micrometres(faceUp_.topZ));
  dump("linear_Bottom_Delta_down_z", Micrometres(faceDown_.bottomZ));
  dump("linear_Top_Delta_down_z", Micrometres(faceDown_.topZ));
  dump.Z("m_zMacroUp", zMacroUp_);
  dump.Z("m_zInfDown", zInfDown_);
  dump.Z("m_zMacroUpPeak", zMacroUpPeak_);
  dump.Z("m_zInfDownPeak", zInfDownPeak_);
  dump.Z("aps_down_bottomEndStop_calc", modelledStops_[0]);
  dump.Z("aps_down_topEndStop_calc", modelledStops_[1]);
  dump.Z("gravity sag", halfSag_);
  dump("linearBottom, linearTop", Micrometres(closedLoopLimits_.low), Micrometres(closedLoopLimits_.high));
  return 0;
}

int CAutoFocusROHM64293::WordWrite(unsigned word) {
  bus_->EnqueueQuickWrite(Address(), 0, 0, word, 2, kBusDefaultTimeout);
  return bus_->TriggerNow();
}

// A larger value would run into the command's own bits.
int CAutoFocusROHM64293::DacWrite(int dac) {
  rawDac_ = Clamp(dac, 0, kMaxDac);
  return WordWrite(DAC | ModeBits() | rawDac_);
}

int CAutoFocusROHM64293::Standby(bool on) {
  if (!on) {
    // The chip counts the resonance in steps of 5 Hz from 45 Hz.
    WordWrite(RESONANCE | Saturate<std::uint8_t>(resonanceHz_ * 20 / 100 - 9 + 0.5f) << 3);
    WordWrite(REFERENCE | referencePosition_);
    WordWrite(SET_UP);
    state_ = DEVICE_ACTIVE;
    return 0;
  }
  if (state_ != DEVICE_STANDBY) {
    if (dac_ != ParkDac()) DacWrite(ParkDac());
    dac_ = ParkDac();
    state_ = DEVICE_STANDBY;
  }
  WordWrite(STANDBY | ModeBits() | ParkDac());
  return 0;
}

// With ringing control the chip can take the whole way at once.
void CAutoFocusROHM64293::StepTowards(int target) {
  dac_ = isrc_ ? target : Clamp(target, dac_ - standbyStep_, dac_ + standbyStep_);
  DacWrite(dac_);
}

int CAutoFocusROHM64293::InfinityToStandby(std::uint32_t* delay) {
  *delay = kStepNs;
  if (dac_ == ParkDac())
    Standby(true);
  else
    StepTowards(ParkDac());
  return dac_ == ParkDac();
}

int CAutoFocusROHM64293::StandbyToInfinity(std::uint32_t* delay) {
  *delay = kStepNs;
  if (dac_ == minDac_) return 1;
  StepTowards(minDac_);
  return 0;
}

std::uint32_t CAutoFocusROHM64293::InfinityToStandbyDelayGet() const {
  return isrc_ ? 33'333'000 : Quotient(minDac_, standbyStep_) * kStepNs;
}

void CAutoFocusROHM64293::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                           bool towardsInfinity) const {
  *config = OneStepPerFrame(towardsInfinity, 16'667, 170);
  if (isrc_) return;
  config->stepSize = config->rate = 4;
  config->stepDelay = 1900;
  config->slewLimit = towardsInfinity ? 80 : 200;
  config->slewStepDelay = 700;
  config->stepControl = true;
  config->maxStep = 6;
}

int CAutoFocusROHM64293::FocusISRCEnableSet(bool on) {
  isrc_ = on;
  return 0;
}

int CAutoFocusROHM64293::MoveToPosition(std::uint16_t position, std::uint16_t) {
  position_ = position;
  dac_ = DacWindow{minDac_, maxDac_}.DacOf(position);
  return DacWrite(dac_);
}

void CAutoFocusROHM64293::NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  FocusLimitsSet(min, max);
  infinityNominalDac_ = min;
  macroNominalDac_ = max;
  openLoopWindow_ = {min, max};
  CalculateSearchRange();
}

int CAutoFocusROHM64293::UpdateZGravity(float gravityZ, bool) {
  if (gravityOverride_) gravityZ = gravityOverrideValue_;
  const bool first = !std::exchange(gravitySeen_, true);
  if (!std::exchange(gravityUpdatePending_, false) && !first && gravityZ == gravity_) return 0;
  GetInterpolatedVCMGravity(gravity_ = gravityZ);
  return 0;
}

void CAutoFocusROHM64293::GetInterpolatedVCMGravity(float gravityZ) {
  const auto blend = [gravityZ](double up, double down) -> float {
    return (gravityZ + 1.0) / 2 * up + (1.0 - gravityZ) / 2 * down;
  };
  for (int i = 0; i < 4; ++i) {
    blended_.position[i] = blend(faceUp_.position[i], faceDown_.position[i]);
    current_[i] = blend(cal_.aps_vcm_c_mAum[i], cal_.apsBlockCoefA[i]);
  }
  blended_.codesPerMa = kCodesPerMilliampere;
  for (const auto end : {&OpenLoopModel::bottom, &OpenLoopModel::top, &OpenLoopModel::bottomZ, &OpenLoopModel::topZ})
    blended_.*end = blend(faceUp_.*end, faceDown_.*end);
  bottomStop_ = blend(cal_.aps_bottomEndStop_zPos, cal_.apsBlockHalf[0]);
  topStop_ = blend(cal_.aps_topEndStop_zPos, cal_.apsBlockHalf[1]);
}

void CAutoFocusROHM64293::GetOLTargetPosition(std::int16_t code, int* z, float) {
  *z = ToZ(Clamp<double>(Micrometres(blended_.ZOf(code)), bottomStop_, topStop_));
}

void CAutoFocusROHM64293::APSMoveToPositionOL(int z, int* reached) {
  const std::int32_t code = Truncated(kCodesPerMilliampere * Polynomial(current_, Micrometres(z)));
  dac_ = Clamp(code, -kMidScale, kMaxDac - kMidScale) + kMidScale;
  if (dac_ != rawDac_) DacWrite(dac_);
  GetOLTargetPosition(dac_ - kMidScale, reached, gravity_);
}

void CAutoFocusROHM64293::ApsSetRawActuatorValue(std::int16_t dac) {
  if (Clamp<int>(dac, 0, kMaxDac) != rawDac_) DacWrite(dac);
}

void CAutoFocusROHM64293::APSCalibrationDataSet(const sApsCalData* data) {
  cal_ = *data;
  temperatureCoefficient_ = cal_.EFL_Model_Temp_COE;
  infinityChartDistance_ = cal_.APS_infinity_ChartDistance;
  macroChartDistance_ = cal_.APS_macro_ChartDistance;
  infinityPeakDac_ = cal_.infdPeak;
  macroPeakDac_ = cal_.mcupPeak;
  const std::int32_t neutral = ToZ(cal_.aps_vcm_c_ummA[0]);
  neutralPosition_ = neutral;
  halfSag_ = ToZ(std::fabs(cal_.aps_vcm_c_ummA[0] - cal_.apsBlockCoefB[0]) / 2);
  Reexpand(cal_.aps_vcm_c_mAum, Micrometres(neutral), cal_.aps_vcm_d_Delta);
  CalculateSearchRange();
  APSGetFocusOffset();
  openLoopWindow_ = {minDac_, maxDac_};
}

// The search covers what either posture's linear region does, 10 µm off the end stops and at most 30 µm beyond the
// nominal limits. It always includes the infinity end.
void CAutoFocusROHM64293::CalculateSearchRange() {
  const sApsCalData& c = cal_;
  faceUp_ = OpenLoopModel(c.aps_vcm_c_ummA, c.linear_Bottom_Delta_DAC - kMidScale, c.linear_Top_Delta_DAC - kMidScale,
                          kCodesPerMilliampere);
  faceDown_ =
      OpenLoopModel(c.apsBlockCoefB, c.apsBlockDac[0] - kMidScale, c.apsBlockDac[1] - kMidScale, kCodesPerMilliampere);
  const auto at = [](const OpenLoopModel& model, int dac) {
    return ToZ(Polynomial(model.position, (dac - kMidScale) / kCodesPerMilliampere));
  };
  zMacroUp_ = at(faceUp_, macroNominalDac_);
  zInfDown_ = at(faceDown_, infinityNominalDac_);
  zMacroUpPeak_ = at(faceUp_, macroPeakDac_);
  zInfDownPeak_ = at(faceDown_, infinityPeakDac_);

  GetInterpolatedVCMGravity(1);
  GetOLTargetPosition(c.Bottom_endStop_DAC - kMidScale, &modelledStops_[0], 1);
  GetOLTargetPosition(c.Top_endStop_DAC - kMidScale, &modelledStops_[1], 1);
  if (gravitySeen_) GetInterpolatedVCMGravity(gravity_);

  const double offStop = ToZ(10), beyond = ToZ(30);
  const double lowest = std::max<double>(modelledStops_[0] + offStop, std::min(faceUp_.bottomZ, faceDown_.bottomZ));
  const double highest = std::min<double>(modelledStops_[1] - offStop, std::max(faceUp_.topZ, faceDown_.topZ));
  closedLoopLimits_ = gcolLinearEnds_ = {.high = Truncated(std::min(zMacroUp_ + beyond, highest)),
                                         .low = Truncated(Clamp<double>(lowest, zInfDown_ - beyond, zInfDown_))};
}

void CAutoFocusROHM64293::ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance,
                                                     bool) {
  *west = *east = 0;
  if (coilResistance) *coilResistance = 0;
}

void CAutoFocusROHM64293::APSDeltaGetPosition(int* z, int, int, float, std::uint32_t) {
  GetOLTargetPosition(rawDac_ - kMidScale, &zGcol_, gravity_);
  z_ = zFeedback_ = sample_.z[0] = sample_.z[1] = zGcol_;
  sample_.gravityZ = ToZ(gravity_);
  if (z) *z = z_;
}

std::uint32_t CAutoFocusROHM64293::ApsGetEFL() {
  const float warming = actuatorTemperature_ - cal_.EFL_Temp_Delta - cal_.EFL_Temp_Delta_Offset;
  return EflAtTemperature(cal_.EFL, warming, temperatureCoefficient_);
}

void CAutoFocusROHM64293::GetHyperFocalObjectDistance(int efl, float* blur, int* distance) {
  constexpr float kBlurMm = 0.00324f;
  HyperFocalDistance(efl, kBlurMm, blur, distance);
}

int CAutoFocusROHM64293::APSGetOpticalFocusPosition(int z) {
  return sample_.opticalFocusPosition = OpticalPosition(z, focusOffset_);
}

int CAutoFocusROHM64293::APSGetObjectDistance(int opticalPosition) {
  return sample_.objectDistance = ObjectDistanceNearLimited(VergenceSingle(ApsGetEFL(), opticalPosition));
}

int CAutoFocusROHM64293::APSGetPositionFromObjectDistance(int inverseDistance) {
  return ZOfInverseDistance(inverseDistance, ApsGetEFL(), focusOffset_);
}

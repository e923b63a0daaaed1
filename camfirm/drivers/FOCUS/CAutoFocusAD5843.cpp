#include "camfirm/drivers/FOCUS/CAutoFocusAD5843.h"

#include <cmath>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace Focus;

namespace {

constexpr std::uint8_t kChipId = 4;
constexpr std::uint8_t kStatusRegister = 0x28;

// A gain that follows the position, within a share of its base value.
float Adapted(float base, float change, float share) {
  const float reach = std::fabs(base) * share;
  return base + Clamp(change, -reach, reach);
}

}  // namespace

CAutoFocusDevice* CAutoFocusAD5843::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo*, std::uint64_t channel) {
  const sPowerRailInfo rails = ProbeBegin(channel);
  CAutoFocusDevice* driver = nullptr;
  std::uint16_t id;
  if (RegisterPort(bus, kAddress).Probe(REG_ID, &id)) {
    if ((id & 0xFF) == kChipId)
      driver = new CAutoFocusAD5843(name, parent, bus, kAddress);
    else
      CLogger::Print("Failed to instantiate CAutoFocusAD5843 line %d rcv: %02x %02x !!!!\n", __LINE__, id >> 8,
                     id & 0xFF);
  } else if (RegisterPort(bus, kLowAddress).Probe(REG_ID, &id)) {
    if ((id & 0xFF) == kChipId) driver = new CAutoFocusAD5843(name, parent, bus, kLowAddress);
  } else {
    CLogger::Print("Failed to instantiate CAutoFocusAD5843 for ZVJ line %d rcv: %02x %02x !!!!\n", __LINE__, id >> 8,
                   id & 0xFF);
  }
  return ProbeEnd(driver, rails, channel);
}

CAutoFocusAD5843::CAutoFocusAD5843(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusAD584x(name, parent, bus, address, kChip) {
  stepSize_ = 143;
  OisPresetLoad();
  OisMatricesSet();
  FirstReset("drivers/FOCUS/CAutoFocusAD5843");
}

CAutoFocusAD584x::eGroup CAutoFocusAD5843::Group() const {
  if (IsModule(cal_, {kWide23, kWide25, kWide35})) return eGroup::Wide;
  return IsModule(cal_, {kTele24, kTele36}) ? eGroup::Tele : eGroup::None;
}

NominalLens CAutoFocusAD5843::Lens() const {
  return Group() == eGroup::Tele ? kTeleLens : NominalLensOf(cal_.cameraModule);
}

int CAutoFocusAD5843::Reset() {
  thermalChecks_ = 0;
  return CAutoFocusAD584x::Reset();
}

void CAutoFocusAD5843::RegistersInit() {
  ShadowsQueue();
  Port().Trigger();
  Port().Send({{0x0C, 0x040F}, {0x07, 0x8080}, {0x0D, 0x0018}, {0x10, 0x12D5}, {0x13, 0x11E3}});
  KS_delay(0, 2);
  Port().Send({{0x16, 0x0111}, {0x0B, 0x0A02}});
}

int CAutoFocusAD5843::Start() {
  const bool prototype = IsModule(cal_, {kWide23, kTele24}) && cal_.cameraBuild == 'P' && cal_.integratorPlantCode == 2;
  return Port().Send(REG_START, prototype ? 0x0703 : 0x4F03);
}

bool CAutoFocusAD5843::HasThermalShutdown() const { return cal_.cameraModule == kWide25 && cal_.cameraVersion == 17; }

bool CAutoFocusAD5843::GetThermalShutdownStatus(sAFTSDDetectionVar* detection) {
  constexpr float kHot = 120, kImplausibleJump = 40;  // °C
  constexpr int kChecksBetweenReads = 20;
  if (!HasThermalShutdown()) return false;
  const sAFTSDDetectionVar& d = *detection;
  const bool frozen = std::ranges::equal(d.aps, d.previousAps) && std::ranges::equal(d.hall, d.previousHall);
  const bool hot = d.temperature > kHot || std::fabs(d.temperature - d.previousTemperature) > kImplausibleJump;
  const bool due = thermalChecks_ > kChecksBetweenReads;
  thermalChecks_ = due ? 0 : thermalChecks_ + 1;
  return (frozen || hot || due) && (Port().Read(kStatusRegister) & kThermalShutdownStatus);
}

int CAutoFocusAD5843::ApsDACWrite(std::int16_t code, bool) {
  const std::uint16_t ringing = UpdateARCControl(code, focusCode_, ringing_.word);
  if (ringing != ringing_.word) Port().Queue(chip_.ringing, ringing_.word = ringing);
  focusCode_ = code;
  return Port().Send(REG_FOCUS, DriveWord(code, focusPwm_));
}

void CAutoFocusAD5843::APSMoveToPosition(int z, int* drive) {
  const double sensitivity = WithinCalibratedFactors(sensitivityFactor_ * SecantAt(LimitedZ(zFeedback_)));
  const std::int32_t wanted = CodeOf(sensitivity, z);
  const std::int16_t code = checkBzClampLimits(wanted, 0.9, 1.1);
  dac_ = code + kMidScale;
  ApsDACWrite(code, false);
  *drive = lastDrive_ = code == wanted ? z : DriveOf(code, sensitivity);
}

void CAutoFocusAD5843::OpenLoopDrive(int z, std::int32_t wanted, double sensitivity) {
  const std::int16_t code = checkBzClampLimits(wanted, 1, 1);
  dac_ = code + kMidScale;
  if (code != focusCode_) ApsDACWrite(code, false);
  lastDrive_ = code == wanted ? z : DriveOf(code, sensitivity);
}

void CAutoFocusAD5843::APSDeltaGetPosition(int* z, int oisX, int oisY, float current, std::uint32_t how) {
  const bool read = how & kApsRead;
  const float reading = Reading(read, false);
  const Interference terms = {.oisPosition = oisInteraction_ ? OisInteraction(oisX, oisY).offset : 0,
                              .drive = cal_.Cross_AF_emCoupling_C1 * current,
                              .self = selfInteraction_ ? SelfGain() * focusCode_ : 0};
  EstimateFinish(reading - terms.oisPosition - terms.self, terms, z);
}

void CAutoFocusAD5843::SensorOptionsTake() {
  CAutoFocusAD584x::SensorOptionsTake();
  if (cal_.cameraModule == kWide25 && cal_.cameraVersion == 15 && cal_.cameraBuild == kFirstLateBuild &&
      cal_.cameraConfig <= 3)
    sensorsAdd_ = false;
  if (Group() != eGroup::None) sensitivityFactor_ = 1;
}

std::uint32_t CAutoFocusAD5843::MacroLimitEfl() const {
  if (cal_.EFL != 0) return cal_.EFL;
  return IsModule(cal_, {kTele24, kTele26, kTele36}) ? kEfl6_6mm : kEfl4_0mm;
}

// The search reaches 25 µm below and 30 µm above the calibrated range, but stays 15 µm and 5 µm off the end stops.
void CAutoFocusAD5843::ApsCalculateSearchRange() {
  const double below = ToZ(25), above = ToZ(30), offBottom = ToZ(15), offTop = ToZ(5);
  const auto codeAt = [this](std::int32_t z) -> float {
    return Truncated(kCodesPerMilliampere * Polynomial(cal_.aps_vcm_c_mAum, Micrometres(z)));
  };
  const bool calibrated = cal_.linear_Bottom_Delta_DAC != 0 && cal_.linear_Top_Delta_DAC != 0;
  openLoop_ = {cal_.aps_vcm_c_ummA, calibrated ? cal_.linear_Bottom_Delta_DAC : codeAt(closedLoopLimits_.low),
               calibrated ? cal_.linear_Top_Delta_DAC : codeAt(closedLoopLimits_.high), kCodesPerMilliampere};

  MacroAndInfinityDerive();
  const bool hasTopStop = cal_.aps_topEndStop_zPos != 0;
  const double top = zMacroUp_ + above;
  gcolLinearEnds_.high = Truncated(hasTopStop ? std::min(top, ToZ(cal_.aps_topEndStop_zPos) - offTop) : top);
  gcolLinearEnds_.low =
      Truncated(std::max(std::min(zInfUp_, zInfDown_) - below, ToZ(cal_.aps_bottomEndStop_zPos) + offBottom));

  ApsCalculateLinearRange();
  range_.GainsDerive(cal_);
  range_.bottom = std::min(range_.bottom, ToZ(45));
  closedLoopLimits_.low =
      Truncated(std::max(range_.bottom - range_.bottomGain * below, range_.bottomStop + range_.bottomGain * offBottom));
  closedLoopLimits_.high =
      Truncated(std::min(range_.top + range_.topGain * above, range_.topStop - range_.topGain * offTop));
}

bool CAutoFocusAD5843::UsesThinLensOffset() const {
  return cal_.cameraModule == kWide25 && (cal_.cameraVersion == 17 || cal_.cameraVersion == 14);
}

std::uint32_t CAutoFocusAD5843::ApsGetEFL() {
  return EflAtTemperature(cal_.EFL, actuatorTemperature_ - cal_.EFL_Temp_Delta, temperatureCoefficient_);
}

int CAutoFocusAD5843::APSGetObjectDistance(int opticalPosition) {
  return sample_.objectDistance = ObjectDistance(Vergence(ApsGetEFL(), opticalPosition));
}

std::uint32_t CAutoFocusAD5843::ApsGetBzNearEndStop(std::int16_t* near, std::int16_t* endStop, bool top) {
  const float shift = gravitySeen_ ? SagShift(gravity_) : top ? sagCodes_ : 0;
  if (near) *near = Saturate<std::int16_t>(cal_.linear_Bottom_Delta_DAC + shift);
  if (endStop) *endStop = Saturate<std::int16_t>(cal_.Bottom_endStop_DAC + shift);
  return gravitySeen_;
}

CAutoFocusOis::Codes CAutoFocusAD5843::HallOrient(Codes readings) const {
  const auto negatedFirst = static_cast<std::int16_t>(-readings.x);
  if (IsModule(cal_, {kWide23, kWide35})) return {readings.y, negatedFirst};
  return Group() == eGroup::Tele ? Codes{negatedFirst, readings.y} : readings;
}

void CAutoFocusAD5843::OisUpdateNonlinGains(Pair<float> micrometres, bool) {
  constexpr float kShareY = 0.02f, kShareX = 0.1f;
  hall_.yx = Adapted(baseHall_.yx, oisCal_.vkf_H1_quad_y.linear * micrometres.y, kShareY);
  drive_.yx = Adapted(baseDrive_.yx, oisCal_.vkf_B1_quad_y.linear * micrometres.y, kShareY);
  hall_.xy = Adapted(baseHall_.xy, oisCal_.vkf_H2_quad_x.linear * micrometres.x, kShareX);
  drive_.xy = Adapted(baseDrive_.xy, oisCal_.vkf_B2_quad_x.linear * micrometres.x, kShareX);
  driveInverse_ = drive_.Inverse();
}

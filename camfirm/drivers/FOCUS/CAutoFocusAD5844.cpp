#include "camfirm/drivers/FOCUS/CAutoFocusAD5844.h"

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FOCUS/aps/CApsController.h"
#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace Focus;

namespace {

constexpr std::uint8_t kChipId = 5;
constexpr std::uint8_t kStatusRegister = 0xFF;

}  // namespace

CAutoFocusDevice* CAutoFocusAD5844::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo*, std::uint64_t channel) {
  const sPowerRailInfo rails = ProbeBegin(channel);
  std::uint16_t id;
  const bool low = !RegisterPort(bus, kAddress).Probe(REG_ID, &id);
  if (low) id = RegisterPort(bus, kLowAddress).Read(REG_ID);
  if ((id & 0xFF) != kChipId) {
    bus->ErrorCountAdd(-1);
    return ProbeEnd(nullptr, rails, channel);
  }
  auto* driver = new CAutoFocusAD5844(name, parent, bus, low ? kLowAddress : kAddress);
  CLogger::Log(low ? "%s: %s AD5844 succeed\n" : "%s: %s AD5844 succeed!\n", name, __func__);
  return ProbeEnd(driver, rails, channel);
}

CAutoFocusAD5844::CAutoFocusAD5844(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusAD584x(name, parent, bus, address, kChip) {
  hasOisInnerLoop_ = true;
  oisCal_.calFlags = kSwappedAxes | sOisCalData::HALL_SWAP;
  oisCal_.signHx[0] = 1;
  oisCal_.signHx[1] = -1;
  FirstReset("drivers/FOCUS/CAutoFocusAD5844");
}

CAutoFocusAD584x::eGroup CAutoFocusAD5844::Group() const {
  if (IsModule(cal_, {kWide13, kWide23, kWide25, kWide35, kWide44, kWide49, kWide57, kWide88})) return eGroup::Wide;
  return IsModule(cal_, {kTele14, kTele24, kTele26, kTele36, kTele54, kTele60, kTele63}) ? eGroup::Tele : eGroup::None;
}

NominalLens CAutoFocusAD5844::Lens() const {
  if (cal_.cameraModule == kTele54) return {409600, 0.002f * 2.0f};
  if (cal_.cameraModule == kTele36) return {kEfl6_6mm, 0.002f * 2.4f};
  return {278528, 0.0028f * 1.8f};
}

void CAutoFocusAD5844::ChipInfo(const Dump& dump) const {
  dump.Series("OIS inner loop coefficient ", 0, "", loops_.oisInput);
  dump("hybrid Z enable, valid", HasHybrid(), hybridValid_);
  dump("hybrid Z thresholds", stopDeltas_[0], stopDeltas_[1]);
  dump("Inner Loop Gain", innerLoopGain_);
  dump.Series("IL Gain Change C", 0, "", gainChange_);
}

double CAutoFocusAD5844::TimeCodeMilliseconds() { return IspSecondsGet() * 1000; }

int CAutoFocusAD5844::Reset() {
  loops_.focusState = loops_.oisState = {};
  return CAutoFocusAD584x::Reset();
}

void CAutoFocusAD5844::RegistersInit() {
  Port().Write({{kStatusRegister, 0},
                {REG_OIS_X, 0x1000},
                {REG_OIS_Y, 0},
                {REG_FOCUS, 0x1000},
                {0x0E, 0x0A02},
                {0x0F, 0x040F},
                {0x10, 0x0018},
                {0x13, 0x75D5},
                {0x16, 0x73E5},
                {0x19, 0x0111}});
  // All three drives are 0 now. Unchanged codes are not sent, so the driver must know.
  focusCode_ = 0;
  oisWritten_ = {};
  ShadowsQueue();
  Port().Trigger();
}

int CAutoFocusAD5844::ControlRegSet() {
  AD5844InnerLoop::SwitchesQueue(Port(), HallIsSwapped());
  return CAutoFocusAD584x::ControlRegSet();
}

int CAutoFocusAD5844::Start() {
  constexpr unsigned kTries = 2;
  if (bus_->IsDummy()) return 0;
  Port().Send(REG_START, 0x00E3);
  for (unsigned i = 0; i < kTries; ++i) {
    if (IsDeviceActive()) return 0;
    KS_delay(0, 1);
  }
  CLogger::Log("%s: %s AD5844 device inactive after %u tries\n", Name(), __func__, kTries);
  return 1;
}

bool CAutoFocusAD5844::IsDeviceActive() const {
  constexpr std::uint16_t kActiveBits = 0x1FFF;
  std::uint16_t control;
  if (Port().Read(REG_CONTROL, &control) != BUS_OK) CLogger::Log("%s: %s I2C read failed\n", Name(), __func__);
  return control & kActiveBits;
}

bool CAutoFocusAD5844::GetThermalShutdownStatus(sAFTSDDetectionVar*) {
  const std::uint16_t status = Port().Read(kStatusRegister);
  CLogger::Log("%s: %s Status %#04x\n", Name(), __func__, status);
  return status & kThermalShutdownStatus;
}

void CAutoFocusAD5844::ApsInnerLoopParamSet(const sInnerLoopParams* parameters) {
  if (!parameters) return;
  innerLoopGain_ = parameters->gain;
  loops_.focus.Take(*parameters);
}

void CAutoFocusAD5844::OisInnerLoopParamSet(const sInnerLoopParams* x, const sInnerLoopParams* y) {
  if (!x || !y) return;
  loops_.oisX.Take(*x);
  loops_.oisY.Take(*y);
}

void CAutoFocusAD5844::ApsInnerLoopGainSet(float gain) {
  innerLoopGain_ = gain;
  loops_.FocusGainWrite(Port(), gain);
}

int CAutoFocusAD5844::ApsInnerLoopEnable(bool on) {
  return loops_.Enable(Port(), AD5844InnerLoop::FOCUS, on, __func__);
}
int CAutoFocusAD5844::OisInnerLoopEnable(bool on) { return loops_.Enable(Port(), AD5844InnerLoop::OIS, on, __func__); }
int CAutoFocusAD5844::ApsInnerLoopClose(bool close) {
  // The drive register holds the code of an open loop, and only the modulation of a closed one.
  focusWordDue_ |= close != loops_.focusState.closed;
  return loops_.Close(Port(), AD5844InnerLoop::FOCUS, close, __func__);
}
int CAutoFocusAD5844::OisInnerLoopClose(bool close) {
  return loops_.Close(Port(), AD5844InnerLoop::OIS, close, __func__);
}

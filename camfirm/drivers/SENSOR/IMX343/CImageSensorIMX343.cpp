#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/SENSOR/IMX343/ModeTables.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

constexpr CImageSensorLpdp::Link kLink = {.auxWindow = 0x05E0, .auxPolls = 1001, .auxPollWaits = false};
constexpr std::uint16_t kLinkRates[] = {31080, 30500, 30020, 29950};

constexpr CImageSensorIMX343::Chip kChip = {.model = {.id = 0x343,
                                                      .address = 0x10,
                                                      .logSource = "drivers/SENSOR/IMX343/CImageSensorIMX343",
                                                      .modes = IMX343::kModes,
                                                      .nvmBytes = CImageSensorIMX343::kNvmBytes,
                                                      .powerOn = CImageSensorIMX343::kPowerOn,
                                                      .powerOff = CImageSensorIMX343::kPowerOff,
                                                      .info = {.modeRegister = 0x0138, .frameTimeOfMode = true}},
                                            .modes198 = IMX343::kModes198,
                                            .firstRevisionModes = IMX343::kFirstRevisionModes,
                                            .windows = {IMX343::kWindows, IMX343::kModes.size()},
                                            .focusPixels = PDAF::QFX_IMX343_1x1HVC,
                                            .legacyDacOffset = 1024};

}  // namespace

CImageSensor* CImageSensorIMX343::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  return Probe<CImageSensorIMX343>(kChip.model, bus, name, parent, deviceData, channel);
}

CImageSensorIMX343::CImageSensorIMX343(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX343(name, parent, bus, deviceData, fake, kChip) {
  thumbnailDecimation_[0] = 16;
  thumbnailDecimation_[1] = 12;
}

CImageSensorIMX343::CImageSensorIMX343(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip)
    : CImageSensorLpdp(name, parent, bus, deviceData, fake, chip.model, kLink),
      chip_(chip),
      focusPixels_(chip.focusPixels) {
  configIndex_ = 0;
  totalH_ = 4224;
  totalV_ = 3024;
  integrationMargin_ = 14;
  hdrRatioRequested_ = hdrRatioApplied_ = 4 * kUnity;
  sifrSkipRatio_ = ~0u;
  syncParameter_ = 40;
  linkRates_ = kLinkRates;
}

int CImageSensorIMX343::Reset() {
  CLogger::Print("%s::%s STRT TS: %f\n", Name(), __func__, IspSecondsGet());
  RegistersUpdate({{kLinkStart, 0}, {kLinkEnable, 0}});
  for (const std::uint8_t reset : {1, 0}) {
    KS_delay(0, 1);
    RegOneByteUpdate(kSoftwareReset, reset);
  }
  KS_delay(0, 1);
  MakerRegistersOpen();
  KS_delay(0, 1);
  CLogger::Print("%s::%s DONE TS: %f\n", Name(), __func__, IspSecondsGet());
  return 0;
}

int CImageSensorIMX343::Standby(bool on) {
  if (!streaming_) return 1;
  RegOneByteUpdate(kModeSelect, !on);
  return 0;
}

int CImageSensorIMX343::FullLinkTraining() {
  LanesSet();
  RegOneByteUpdate(kLinkPhyStop, 0);
  LinkTrain(0x11);
  return 0;
}

void CImageSensorIMX343::LanesSet() {
  const std::uint16_t furtherLanes = Mode().ifParamB;
  RegOneByteUpdate(kLinkLanes, static_cast<std::uint8_t>(furtherLanes < 4 ? 0x81 + furtherLanes : 0x80));
}

void CImageSensorIMX343::sendInit(std::span<const sSensorRegister> list) {
  for (const sSensorRegister& pair : list) RegistersUpdate({pair});
}

void CImageSensorIMX343::LinkTrain(std::uint8_t trainingMode) {
  const sSensorRegister list[] = {{0x051D, 0}, {0x052C, trainingMode}, {0x0524, 1}, {kLinkEnable, 1}, {kLinkStart, 1}};
  SetHSOutputReg(driveLevel_);
  sendInit(list);
  KS_delay(0, 2);
  LinkTrainingWait({.lanes = kFirstLane, .attempts = 1001});
}

std::optional<std::uint8_t> CImageSensorIMX343::DriveLevelCode(int millivolts) const {
  if (IsDriveLevel(millivolts)) return static_cast<std::uint8_t>((millivolts - 100) / 25);
  CLogger::Print("HsOutputVoltage Illegal voltage IMX%x:sensorHsOutputVoltage: %d mV\n", IDGet(), millivolts);
  return std::nullopt;
}

void CImageSensorIMX343::SetHSOutputReg(int millivolts) {
  const auto code = DriveLevelCode(millivolts);
  if (!code) return;
  for (std::uint16_t lane = 0; lane < 4; ++lane) RegOneByteUpdate(kDriveLevel + lane, *code);
  CLogger::Print("HsOutputVoltage (indv) IMX%x: %d mV: reg: 0x%02x%02x%02x%02x\n", IDGet(), millivolts, *code, *code,
                 *code, *code);
}

int CImageSensorIMX343::MipiFreqConfigSet(std::uint64_t value) {
  if (Build(kFormat) == 0) return 1;  // a blank module
  if (value < linkRates_.size()) {
    if (value != mipiFreqIndex_ || linkRateOverride_ != 0) LinkRateQueue(linkRates_[value]);
    mipiFreqIndex_ = static_cast<std::uint16_t>(value);
    linkRateOverride_ = 0;
  } else {
    if (value <= kMaxRefusedRate) return 1;
    CLogger::Print("%s: DEBUG Override: frequency (Hz): %lld\n", __func__, static_cast<long long>(value * kRateUnitHz));
    if (streaming_ && RunningLinkRateOverride(value) != 0) return 1;
  }
  return streaming_ ? bus_->TriggerNow() : 0;
}

int CImageSensorIMX343::LinkRateForce(std::uint64_t value, std::size_t updateBytes) {
  constexpr const char* kOperation = "MipiFreqConfigSet";
  const auto choice = static_cast<std::int16_t>(value);
  const bool inTable = static_cast<std::uint16_t>(choice) < linkRates_.size(), staysAwake = choice == -1;
  if (!inTable && !staysAwake && choice <= static_cast<std::int16_t>(kMaxRefusedRate)) return 1;
  mipiFreqIndex_ = static_cast<std::uint16_t>(choice);
  linkRateOverride_ = staysAwake ? 0 : inTable ? linkRates_[mipiFreqIndex_] : mipiFreqIndex_;
  linkUpdate_ = 1;
  linkSleeps_ = !staysAwake;
  if (staysAwake)
    CLogger::Print("%s: DEBUG Override: ALPM disable\n", kOperation);
  else
    CLogger::Print("%s: DEBUG Override: frequency (Hz): %llu\n", kOperation,
                   static_cast<unsigned long long>(linkRateOverride_ * kRateUnitHz));
  if (!streaming_) return 0;
  if (linkRateOverride_ != 0) OneWordUpdateQueue(kLinkRate, LinkRate());
  Queue(kLinkRateUpdate, updateBytes == 2 ? linkUpdate_ * 0x0101 : linkUpdate_, updateBytes);
  OneByteUpdateQueue(kLinkRateChange, linkSleeps_);
  return bus_->TriggerNow();
}

// Both switches are on until they are set.
void CImageSensorIMX343::LinkPowerProgram(std::size_t updateBytes) {
  const auto step = static_cast<std::uint8_t>(linkParameters_.steps);
  const std::uint8_t update = linkUpdate_ == kUnset ? 1 : linkUpdate_;
  RegistersUpdate({{kLinkRateStepUp, step}, {kLinkRateStepDown, step}});
  updateBytes == 2 ? RegOneWordUpdate(kLinkRateUpdate, update * 0x0101) : RegOneByteUpdate(kLinkRateUpdate, update);
  RegOneByteUpdate(kLinkRateChange, linkSleeps_ == kUnset ? 1 : linkSleeps_);
  if (linkSleeps_ != 0) RegOneWordUpdate(kLinkRate, LinkRate());
}

void CImageSensorIMX343::AdcSupplySet(bool raised, bool tele) {
  if (CPowerSupply::instance) CPowerSupply::instance->MiscOutputSet(POWER_OUTPUT_ADC_SUPPLY, 0, raised, tele);
}

std::uint16_t CImageSensorIMX343::StreamingRegister() const { return IsFirstRevision() ? 0x71C3 : +kModeSelect; }

void CImageSensorIMX343::StreamingSwitchOn() {
  RegOneByteUpdate(StreamingRegister(), 1);
  streaming_ = true;
}

void CImageSensorIMX343::SifrQuietTimeRenew() {
  if (IsSifrOnGet(configIndex_) && sifrSkipRatio_ != 0) UpdateSifrQuietTime();
}

int CImageSensorIMX343::StreamingStart() {
  std::ranges::fill(gainCodes_, kNoGainCode);
  if (syncMode_ != SENSOR_SYNC_SLAVE) StreamingSwitchOn();
  SifrQuietTimeRenew();
  return 0;
}

int CImageSensorIMX343::StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) {
  return CImageSensorIMX343::StreamingStart(totalV, exposure, gain, 0);
}

int CImageSensorIMX343::StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain,
                                       std::uint32_t secondExposure) {
  if (IsSifrOnGet(configIndex_))
    ExposureWithTotalVUpdate(totalV, secondTotalV_, exposure, secondExposure);
  else
    ExposureWithTotalVUpdate(totalV, exposure);
  return StreamingStartWith(gain);
}

int CImageSensorIMX343::StreamingStartWith(std::uint32_t gain) {
  std::ranges::fill(gainCodes_, kNoGainCode);
  AnalogGainUpdate(static_cast<std::uint16_t>(gain));
  StreamingSwitchOn();
  SifrQuietTimeRenew();
  return 0;
}

int CImageSensorIMX343::StreamingStop() {
  RegistersUpdate({{kModeSelect, 0}, {kLinkPhyStop, 1}, {kLinkStart, 0}, {kLinkEnable, 0}});
  streaming_ = false;
  return 0;
}

void CImageSensorIMX343::FrameSkipIntervalSet(std::uint32_t interval) {
  OneByteUpdateQueue(kFrameSkip, static_cast<std::uint8_t>(interval));
  TriggerInBlanking();
}

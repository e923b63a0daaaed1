#include "sensfirm/XWQALSDrivers/ALSCT721.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"

VnxService* Services::ambientLight() {
  static ALSCT721 service;
  return &service;
}

namespace {

constexpr char kSource[] = "ALSCT721";

enum Register : std::uint8_t {
  kSetup = 0x86,
  kGain = 0x87,
  kIntegration = 0x88,
  kSwitch = 0x89,
  kResult = 0x8a,
  kAutoZero = 0x97,
  kIdentity = 0xa4,
  kRevision = 0xe1,
  kChipWord = 0xe3,
};

constexpr std::uint32_t toMicroseconds(std::uint32_t milliseconds) { return milliseconds * 1000; }

}  // namespace

VnxStatus ALSCT721::init(RunLoop* runLoop) {
  const VnxStatus status = ALSXWQDriver::init(runLoop);
  log_.note(__LINE__, "%s: result = 0x%x\n", "init", status);
  return status;
}

VnxStatus ALSCT721::probe(RunLoop*, std::uint32_t*) {
  constexpr int kAttempts = 10;
  constexpr std::uint8_t kKnownBits = 0xfc;
  constexpr std::uint8_t kKnown = 0xf8;
  std::uint8_t identity = 0;
  VnxStatus status = VNX_ST_ERROR;
  for (int i = 0; i < kAttempts && status != VNX_ST_OK; ++i) status = readRegister(kIdentity, &identity, 1);
  if (status == VNX_ST_OK && (identity & kKnownBits) == kKnown) {
    if (readRegister(kChipWord, &chipWord_, sizeof chipWord_) != VNX_ST_OK) chipWord_ = 0;
    status = readRegister(kRevision, &revision_, 1);
    if (status != VNX_ST_OK) revision_ = 0;
  } else {
    Vnx_log(3, kSource, __LINE__, "%s - probed HW is not CT721 (0x%x)\n", "probe", identity);
    status = VNX_ST_UNSUPPORTED;
  }
  Vnx_log(3, kSource, __LINE__, "%s device %sfound.", isSecondRevision() ? "CT723" : "CT721",
          status == VNX_ST_OK ? "" : "NOT ");
  return status;
}

VnxStatus ALSCT721::start(RunLoop* runLoop) {
  constexpr std::uint8_t kSetupValue = 4;
  log_.note(__LINE__, "%s", "start");
  device_.listen(runLoop, methodAction<&ALSCT721::handleInterrupt>, this);
  device_.stream({.address = kResult, .length = sizeof(Result), .depth = 2, .trigger = 0});

  enableTimer_.init(methodAction<&ALSCT721::enableSensorTimerCallback>, this);
  enableTimer_.interval = 100'000;
  autoZeroTimer_.init(methodAction<&ALSCT721::readAZOffsetsCallback>, this);
  autoZeroTimer_.interval = 5'000;
  for (TimerRunLoopEventSource* timer : {&enableTimer_, &autoZeroTimer_}) {
    runLoop->addEventSource(timer);
    timer->enable();
  }
  setNames(chipWord_, isSecondRevision() ? "Saprel2" : "Saprel", isSecondRevision() ? "CT723" : "CT721", "0");
  return writeRegister(kSetup, &kSetupValue, 1);
}

// The register counts cycles, downwards from 256. With less than one cycle it gets 0, which is the longest time.
std::uint8_t ALSCT721::integrationCode(std::uint32_t microseconds) {
  constexpr std::uint32_t kLongest = 256 * kCycleTime;
  return microseconds >= kLongest ? 1 : static_cast<std::uint8_t>(256 - microseconds / kCycleTime);
}

std::uint32_t ALSCT721::integrationTime() const { return (256u - integrationCode_) * kCycleTime; }

VnxStatus ALSCT721::loadALSCalibrationData(const void* block, std::uint32_t length) {
  if (const VnxStatus status = calibration_.load(block, length)) return status;
  exposure_.calibrated();
  hasAutomaticGain_ = true;
  calibration_.describe(log_);
  return VNX_ST_OK;
}

VnxStatus ALSCT721::setSensorEnabled(bool on) {
  constexpr std::uint8_t kOn = 0x23;
  constexpr std::uint8_t kSynchronised = 0x04;
  constexpr std::uint8_t kOcclusion = 0x08;
  if (!on) return disableSensor();
  const auto enable =
      static_cast<std::uint8_t>(kOn | (isSynchronised_ ? kSynchronised : 0) | (detectsOcclusion_ ? kOcclusion : 0));
  const struct {
    std::uint8_t address;
    const std::uint8_t* value;
  } kWrites[] = {{kIntegration, &integrationCode_}, {kGain, &exposure_.gain}, {kSwitch, &enable}};
  for (const auto& each : kWrites) {
    device_.queue(QuarnSMBOperation::writeRegister(each.address));
    device_.queue(QuarnSMBOperation::write(each.value, 1));
  }
  if (const VnxStatus status = device_.runQueued(nullptr)) {
    Vnx_log_failure(kSource, __LINE__, status);
    return status;
  }
  log_.note(__LINE__, "%s: enable sensor: _enableReg=0x%x _integTimeReg=0x%x, _analogGainReg=0x%x", "setSensorEnabled",
            enable, integrationCode_, exposure_.gain);
  isPowered_ = true;
  return VNX_ST_OK;
}

VnxStatus ALSCT721::disableSensor() {
  constexpr std::uint8_t kOff = 0;
  enableTimer_.cancel();
  isPausing_ = false;
  const VnxStatus status = writeRegister(kSwitch, &kOff, 1);
  int discarded = 0;
  Result result;
  for (std::uint64_t time; device_.readSample(&result, &time);) ++discarded;
  log_.note(__LINE__, "%s: disable sensor, number of discarded samples: %d", "setSensorEnabled", discarded);
  if (status == VNX_ST_OK) isPowered_ = false;
  return status;
}

// Settings only take effect when the sensor is switched on.
VnxStatus ALSCT721::restartSensor() {
  disableSensor();
  return setSensorEnabled(true);
}

VnxStatus ALSCT721::switchOn(std::uint32_t interval) {
  const VnxStatus status = setALSReportInterval(interval);
  updatePowerResidency(isPowered_);
  return status;
}

VnxStatus ALSCT721::switchOff() {
  followsWakeHint_ = false;
  wantedInterval_ = 0;
  const VnxStatus status = setSensorEnabled(false);
  updatePowerResidency(isPowered_);
  return status;
}

VnxStatus ALSCT721::setALSReportInterval(std::uint32_t interval) {
  constexpr char kName[] = "setALSReportInterval";
  disableSensor();
  exposure_.restart(interval);
  log_.note(__LINE__, "%s: setting report interval %u us \n", kName, interval);
  integrationCode_ = integrationCode(interval);
  if (isTesting_) {
    exposure_.boostSteps = 2;
  } else if (detectsOcclusion_) {
    integrationCode_ = integrationCode(toMicroseconds(calibration_.occlusionTime()));
    exposure_.gain = calibration_.occlusionGain();
  } else if (calibration_.isLoaded()) {
    selectMode(interval);
  }
  exposure_.updateThresholds();
  log_.note(__LINE__, "%s: _integTimeReg = 0x%x", kName, integrationCode_);
  return setSensorEnabled(true);
}

// The shorter the interval, the less room there is for a longer integration.
void ALSCT721::selectMode(std::uint32_t interval) {
  constexpr std::uint32_t kShort = 100'000;
  constexpr std::uint8_t kShortCode = 0xdd;
  if (!interval) {
    exposure_.mode = 0;
    return;
  }
  const bool isLong = interval >= toMicroseconds(calibration_.referenceTime());
  const bool isMedium = interval >= toMicroseconds(calibration_.secondModeTime());
  exposure_.mode = isLong ? 3 : isMedium ? 2 : 1;
  exposure_.gain = calibration_.modeGain(exposure_.mode);
  exposure_.boostSteps = exposure_.mode - 1;
  if (exposure_.mode == 1 && interval < kShort) integrationCode_ = kShortCode;
}

VnxStatus ALSCT721::updateGain() {
  exposure_.updateThresholds();
  log_.note(__LINE__, "%s: setting gain %d register 0x%x", "updateGain", 1 << exposure_.gain, exposure_.gain);
  return isPowered_ ? restartSensor() : writeRegister(kGain, &exposure_.gain, 1);
}

VnxStatus ALSCT721::updateIntegrationTime() {
  integrationCode_ = integrationCode(exposure_.integrationTime());
  log_.note(__LINE__, "%s: Udate integration time %d", "updateIntegrationTime", integrationTime());
  return restartSensor();
}

void ALSCT721::alsWakeUpCallback() {
  log_.note(__LINE__, "%s: ALS WAKEUP _powerON = %d, _wakeHintMode = %d", "alsWakeUpCallback", isPowered_,
            followsWakeHint_);
  if (!calibration_.isLoaded() || followsWakeHint_ || isPowered_ || isPausing_) return;
  followsWakeHint_ = switchOn(toMicroseconds(calibration_.wakeHintTime())) == VNX_ST_OK;
}

void ALSCT721::enableSensorTimerCallback() {
  isPausing_ = false;
  setSensorEnabled(true);
  updatePowerResidency(isPowered_);
}

// Two bytes for each channel: sign and magnitude, from the most significant bit of the second one down.
void ALSCT721::readAZOffsetsCallback() {
  std::uint8_t bytes[2 * kALSChannels];
  if (const VnxStatus status = readRegister(kAutoZero, bytes, sizeof bytes))
    return Vnx_log_failure(kSource, __LINE__, status);
  for (std::uint32_t i = 0; i < kALSChannels; ++i) {
    const std::uint8_t low = bytes[2 * i];
    const std::uint8_t high = bytes[2 * i + 1];
    const int magnitude = (high & 0x7f) << 3 | low >> 5;
    autoZero_[i] = static_cast<std::int16_t>(high & 0x80 ? -magnitude : magnitude);
  }
  log_.note(__LINE__, "%s: AZ offsets: CH0: %d CH1: %d CH2: %d CH3: %d CH4: %d CH5: %d\n", "readAZOffsetsCallback",
            autoZero_[0], autoZero_[1], autoZero_[2], autoZero_[3], autoZero_[4], autoZero_[5]);
}

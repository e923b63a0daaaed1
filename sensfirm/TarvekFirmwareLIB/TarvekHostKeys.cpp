// The radar as the host sees it. Every setting, reading and test has a key, the first byte of what is read or written.

#include <algorithm>
#include <cstring>

#include "sensfirm/TarvekFirmwareLIB/DummyTolvinDriver.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekService.h"
#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"

namespace {

enum Key : std::uint8_t {
  kPathChoice = 0x41,
  kFullRate = 0x42,
  kEcoRate = 0x43,
  kChannel = 0x44,
  kHostBlock = 0x47,
  kFirstConstant = 0x49,
  kChannelFactors = 0x4a,
  kChannelRates = 0x4b,
  kSecondConstant = 0x4d,
  kChipBytes = 0x4e,
  kOverride = 0x4f,
  kMode = 0x50,
  kFaceModule = 0x60,
  kFaceModuleState = 0x61,
  kRestart = 0xa1,
  kAccumulators = 0xa2,
  kHistory = 0xa3,
  kRawAccess = 0xb1,
  kRawData = 0xb2,
  kFlush = 0xb4,
  kVerbose = 0xb5,
  kStateOverride = 0xb6,
  kCalibration = 0xc0,
  kDetection = 0xc1,
  kUnnamed = 0xc2,
  kOutput = 0xe0,
  kSerialNumber = 0xe1,
  kVersion = 0xf0,
  kFlags = 0xf1,
  kCounters = 0xf2,
  kErrors = 0xf3,
};

constexpr VnxStatus kReplyTooSmall{0xe00002e8};

// Keys that only hold a byte.
constexpr struct Setting {
  std::uint8_t key;
  std::uint8_t TarvekSettings::*value;
  std::uint16_t updates = 0;
  std::uint8_t highest = 255;
} kSettings[] = {
    {0x40, &TarvekSettings::ecoAllowed},
    {0x45, &TarvekSettings::gainSearchEnabled},
    {0x46, &TarvekSettings::chirpMode, VL62L0::kChirps},
    {0x48, &TarvekSettings::calibrationEnabled, VL62L0::kChirps | VL62L0::kOverride},
    {0x4c, &TarvekSettings::trimEnabled},
    {0x51, &TarvekSettings::reportMask},
    {0x52, &TarvekSettings::alwaysReport},
    {0x53, &TarvekSettings::statusWordMode, 0, 1},
    {0x54, &TarvekSettings::gainCompensation},
    {0x55, &TarvekSettings::suppressInFastMode},
    {0xa0, &TarvekSettings::option80},
    {0xa4, &TarvekSettings::detectorOption},
};

// Keys that are written otherwise, and how much.
constexpr struct {
  std::uint8_t key;
  std::uint8_t length;
} kWritten[] = {
    {kPathChoice, 2},
    {kFullRate, 2},
    {kEcoRate, 2},
    {kChannel, 1},
    {kHostBlock, sizeof(VL62L0ChipInfo::Cells)},
    {kOverride, 2},
    {kMode, 1},
    {kRawAccess, 2},
    {kVerbose, 1},
    {kStateOverride, 2},
    {kFaceModule, sizeof(DummyTolvinDriver::Request)},
    {kRestart, 1},
    {kFlush, 0},
    {kCalibration, sizeof(TarvekCalibration)},
};

const Setting* findSetting(std::uint8_t key) {
  const auto* found = std::ranges::find(kSettings, key, &Setting::key);
  return found == std::end(kSettings) ? nullptr : found;
}

std::uint16_t rateOf(const std::uint8_t* data) { return static_cast<std::uint16_t>(data[0] << 8 | data[1]); }

bool isRate(std::uint16_t rate) {
  constexpr std::uint16_t kUnlimited = 0xffff;
  return rate == kUnlimited || VL62L0::repetitions(rate) <= VL62L0::kMostRepetitions;
}

// Registers that only the driver may write. Behind the last one the chip goes on with register 0.
bool coversProtected(std::uint8_t first, std::uint32_t count) {
  static constexpr std::uint8_t kProtected[] = {9, 21, 22, 23, 29, 52, 53, 93, 94, 95, 100, 109, 110, 168, 169};
  return std::ranges::any_of(kProtected,
                             [=](std::uint8_t number) { return static_cast<std::uint8_t>(number - first) < count; });
}

class GateGuard {
 public:
  explicit GateGuard(RunLoop* runLoop) : runLoop_(runLoop) { MVK_workloop_lock(runLoop); }
  ~GateGuard() { MVK_workloop_unlock(runLoop_); }
  GateGuard(const GateGuard&) = delete;
  GateGuard& operator=(const GateGuard&) = delete;

 private:
  RunLoop* runLoop_;
};

}  // namespace

// An answer behind its key.
class TarvekService::Value {
 public:
  template <typename... T>
  VnxStatus set(const T&... parts) {
    length = 0;
    (append(&parts, sizeof parts), ...);
    return VNX_ST_OK;
  }
  std::uint8_t* reserve(std::uint32_t count) {
    length = count;
    return bytes;
  }

  std::uint8_t bytes[144] = {};
  std::uint32_t length = 0;

 private:
  void append(const void* data, std::uint32_t count) {
    std::memcpy(bytes + length, data, count);
    length += count;
  }
};

VnxStatus TarvekService::readData(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length,
                                  VnxRequest*) {
  const std::uint32_t capacity = *length;
  *length = 0;
  if (!input || inputLength != 1) return VNX_ST_BAD_ARGUMENT;
  const std::uint8_t key = *static_cast<const std::uint8_t*>(input);
  Value value;
  if (const VnxStatus status = readValue(key, capacity, value)) return status;
  if (capacity < value.length + 1) return kReplyTooSmall;
  auto* bytes = static_cast<std::uint8_t*>(out);
  bytes[0] = key;
  std::memcpy(bytes + 1, value.bytes, value.length);
  *length = value.length + 1;
  return VNX_ST_OK;
}

VnxStatus TarvekService::readValue(std::uint8_t key, std::uint32_t capacity, Value& value) {
  constexpr std::uint32_t kVersionNumber = 84;
  const VL62L0ChipInfo& chip = chip_.info();
  if (const Setting* setting = findSetting(key)) return value.set(settings_.*setting->value);
  switch (key) {
    case kPathChoice:
      return value.set(settings_.channelMode, settings_.channelParameter);
    case kFullRate:
      return value.set(__builtin_bswap16(settings_.rateFull));
    case kEcoRate:
      return value.set(__builtin_bswap16(settings_.rateEco));
    case kChannel:
      return value.set(settings_.channel);
    case kHostBlock:
      return value.set(chip_.hostBlock);
    case kFirstConstant:
      return value.set(std::uint8_t{4});
    case kChannelFactors:
      return value.set(chip_.channelFactors(), chip_.channelScale(0), chip_.channelScale(1), chip_.channelScale(2),
                       chip_.channelScale(3));
    case kChannelRates:
      return value.set(chip.rates);
    case kSecondConstant:
      return value.set(std::uint8_t{5});
    case kChipBytes:
      return value.set(chip.usualGain, chip.minimumGain, chip.code118, chip.packed96, chip.packed92);
    case kOverride:
      return value.set(settings_.overrideByte, settings_.overrideEnable);
    case kMode:
      return value.set(requestedMode_);
    case kRawAccess:
      return value.set(settings_.rawRegister, settings_.rawLength);
    case kRawData:
      return readRegisters(value);
    case kStateOverride:
      return value.set(settings_.stateOverride);
    case kFaceModuleState:
      return value.set(coex_.snapshot());
    case kAccumulators:
    case kHistory:
    case kCalibration:
    case kDetection:
    case kOutput:
      return readDetector(key, value);
    case kUnnamed:
      return capacity < 3 ? kReplyTooSmall : VNX_ST_UNSUPPORTED;
    case kSerialNumber:
      return readSerialNumber(value);
    case kVersion:
      return value.set(kVersionNumber, std::uint8_t{1});
    case kFlags:
      return value.set(status_.flags());
    case kCounters:
      return value.set(status_.counters());
    case kErrors:
      return value.set(status_.errors());
    default:
      return VNX_ST_UNSUPPORTED;
  }
}

VnxStatus TarvekService::readDetector(std::uint8_t key, Value& value) {
  const GateGuard guard(runLoop_);
  switch (key) {
    case kAccumulators:
      return value.set(detector_.record().accumulators);
    case kHistory:
      return value.set(detector_.history());
    case kCalibration:
      return value.set(calibration_);
    case kDetection:
      return value.set(calibration_.detection);
    default:
      return value.set(latestOutput());
  }
}

VnxStatus TarvekService::readRegisters(Value& value) {
  const GateGuard guard(runLoop_);
  const std::uint32_t length = settings_.rawLength;
  return chip_.access(settings_.rawRegister, value.reserve(length), length, VL62L0::kRead);
}

VnxStatus TarvekService::readSerialNumber(Value& value) {
  const GateGuard guard(runLoop_);
  if (currentMode_ != TarvekMode::kIdle || scanState_ != kIdle) return VNX_ST_BUSY;
  std::array<char, VL62L0ChipInfo::kSerialNumberLength> number;
  const VnxStatus status = chip_.readSerialNumber(&number);
  return status == VNX_ST_OK ? value.set(number) : status;
}

VnxStatus TarvekService::writeData(const void* input, std::uint32_t inputLength, void*, std::uint32_t* length,
                                   VnxRequest*) {
  *length = 0;
  if (!input || !inputLength) return VNX_ST_BAD_ARGUMENT;
  const auto* bytes = static_cast<const std::uint8_t*>(input);
  return writeValue(bytes[0], bytes + 1, inputLength - 1);
}

VnxStatus TarvekService::writeValue(std::uint8_t key, const std::uint8_t* data, std::uint32_t length) {
  if (const Setting* setting = findSetting(key)) {
    if (length != 1 || data[0] > setting->highest) return VNX_ST_BAD_ARGUMENT;
    const ScopedLock guard(&stateLock_);
    settings_.*setting->value = data[0];
    updates_ |= setting->updates;
    return VNX_ST_OK;
  }
  if (key == kRawData) return writeRegisters(data, length);
  const auto* written = std::ranges::find(kWritten, key, [](const auto& each) { return each.key; });
  if (written == std::end(kWritten)) return VNX_ST_UNSUPPORTED;
  if (length != written->length) return VNX_ST_BAD_ARGUMENT;
  switch (key) {
    case kMode:
      return requestMode(data[0]);
    case kFaceModule:
      return simulateFaceModule(data);
    case kFlush:
      statistics_.flush();
      return VNX_ST_OK;
    case kRestart:
    case kCalibration:
      return controlDetector(key, data);
  }
  const ScopedLock guard(&stateLock_);
  return tune(key, data);
}

VnxStatus TarvekService::simulateFaceModule(const std::uint8_t* data) {
  static DummyTolvinDriver driver(coex_);
  DummyTolvinDriver::Request request;
  std::memcpy(&request, data, sizeof request);
  return driver.control(request);
}

VnxStatus TarvekService::controlDetector(std::uint8_t key, const std::uint8_t* data) {
  const GateGuard guard(runLoop_);
  if (key == kCalibration) return loadCalibration(data);
  restartDetector(data[0]);
  return VNX_ST_OK;
}

void TarvekService::restartDetector(std::uint8_t what) {
  enum What : std::uint8_t { kBaseline = 1, kClientBaseline = 2 };
  constexpr std::uint32_t kRestarted = 20;
  if (what & kClientBaseline) detector_.restartClients();
  if (!(what & kBaseline)) return;
  detector_.restart();
  statistics_.count(kRestarted);
  pendingExcess_ = detector_.record().excess;
  hasPendingExcess_ = true;
}

VnxStatus TarvekService::tune(std::uint8_t key, const std::uint8_t* data) {
  constexpr std::uint8_t kMostRawBytes = 16;
  switch (key) {
    case kPathChoice:
      setPathChoice(data[0], data[1]);
      return VNX_ST_OK;
    case kFullRate:
    case kEcoRate:
      if (!isRate(rateOf(data))) return VNX_ST_BAD_ARGUMENT;
      (key == kFullRate ? settings_.rateFull : settings_.rateEco) = rateOf(data);
      return VNX_ST_OK;
    case kChannel:
      if (data[0] >= VL62L0ChipInfo::kChannels) return VNX_ST_BAD_ARGUMENT;
      if (data[0] != settings_.channel) updates_ |= VL62L0::kChannel;
      settings_.channel = data[0];
      return VNX_ST_OK;
    case kHostBlock:
      std::copy_n(data, chip_.hostBlock.size(), chip_.hostBlock.begin());
      if (settings_.channelMode == TarvekSettings::kHostBlock) updates_ |= VL62L0::kBlock;
      return VNX_ST_OK;
    case kOverride:
      settings_.overrideByte = data[0];
      settings_.overrideEnable = data[1];
      updates_ |= VL62L0::kOverride;
      return VNX_ST_OK;
    case kRawAccess:
      if (!data[1] || data[1] > kMostRawBytes) return VNX_ST_BAD_ARGUMENT;
      settings_.rawRegister = data[0];
      settings_.rawLength = data[1];
      return VNX_ST_OK;
    case kVerbose:
      tarvek_log_verbose = data[0];
      return VNX_ST_OK;
    default:
      std::memcpy(&settings_.stateOverride, data, sizeof settings_.stateOverride);
      return VNX_ST_OK;
  }
}

void TarvekService::setPathChoice(std::uint8_t mode, std::uint8_t parameter) {
  const bool usedHostBlock = settings_.channelMode == TarvekSettings::kHostBlock;
  const bool usesHostBlock = mode == TarvekSettings::kHostBlock;
  if (usedHostBlock != usesHostBlock) updates_ |= VL62L0::kBlock;
  if (usesHostBlock) updates_ |= VL62L0::kChirps;
  if (mode == TarvekSettings::kAdaptive) paths_.restart();
  settings_.channelMode = mode;
  settings_.channelParameter = parameter;
}

VnxStatus TarvekService::writeRegisters(const std::uint8_t* data, std::uint32_t length) {
  constexpr VnxStatus kWrongMode{0xe00002c4};
  constexpr VnxStatus kProtected{0xe00002cf};
  if (length != settings_.rawLength) return VNX_ST_BAD_ARGUMENT;
  const GateGuard guard(runLoop_);
  if (requestedMode_ != TarvekMode::kIdle) return kWrongMode;
  if (coversProtected(settings_.rawRegister, length)) return kProtected;
  std::uint8_t bytes[16];
  std::copy_n(data, length, bytes);
  return chip_.access(settings_.rawRegister, bytes, length, VL62L0::kWrite);
}

VnxStatus TarvekService::requestMode(std::uint8_t mode) {
  if (!mayBeRequested(mode)) return VNX_ST_BAD_ARGUMENT;
  const auto wanted = static_cast<TarvekMode>(mode);
  if (wanted == requestedMode_) return VNX_ST_OK;
  clients_.dispatchMode(mode);
  const ScopedLock guard(&stateLock_);
  requestedMode_ = pendingMode_ = wanted;
  // A mode that is still pending has been replaced by this one. The current one may only be there for a client.
  if (wanted == currentMode_ && wanted == configuredMode_) return VNX_ST_OK;
  hasPendingMode_ = true;
  fireScanTimer();
  return VNX_ST_OK;
}

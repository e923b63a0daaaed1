#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0B0.h"

#include <algorithm>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/SENSOR/SensorProbe.h"
#include "camfirm/drivers/SENSOR/VD56G0/Lists.h"
#include "camfirm/drivers/SecureDefaults.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

using namespace VD56G0;

namespace {

constexpr char kLogSource[] = "drivers/SENSOR/VD56G0/CImageSensorVD56G0B0";

constexpr std::uint8_t kLateBootImage = 10;

}  // namespace

CImageSensorVD56G0B0::CImageSensorVD56G0B0(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* deviceData, std::uint16_t version)
    : CImageSensorVD56G0(name, parent, bus, deviceData), version_(version) {
  if (WaitForState(kSystemStatus, kSystemUp, kSystemUp, 20))
    SensorConfigUpdate(kClockList);
  else if (LogsErrors())
    FFW_ERROR("sensor not up!\n");
}

void CImageSensorVD56G0B0::BootSeqLoad() { bootLists_ = {kClockList, kImagesB0.certificate, kImagesB0.patch, {}}; }

std::uint32_t CImageSensorVD56G0B0::QueryBootStatus(std::uint32_t) {
  std::uint8_t status[2];
  if (RegistersRead(kBootStatus, status, sizeof status) == BUS_OK) return status[0] << 8 | status[1];
  if (LogsErrors()) FFW_ERROR("QueryBootStatus fail!\n");
  return 0;
}

int CImageSensorVD56G0B0::BootSequence(std::uint32_t flags) {
  constexpr std::uint64_t kReportSupplies = 0xADC;
  TracePoint(KTRACE_EVENT_IC_Vexhelboot);
  if (bus_->IsDummy()) return 1;
  UpdateTimeStamp("BootSequence start");
  const bool succeeded = BootUnderLock(flags);
  UpdateTimeStamp("BootSequence end");
  if (succeeded) {
    CLogger::Log("VD56G0 %s boot up(%d). %x %d\n", flags & kBootPartially ? "partially" : "successfully", bootCount_,
                 flags, booted_);
    return 1;
  }
  CLogger::Log("VD56G0 boot up(%d) failed. %x\n", bootCount_, flags);
  if (CPowerSupply::instance) CPowerSupply::instance->SpecialFn(kReportSupplies, 0, 0, 0);
  if (!(flags & kBootForReading)) StatusRegistersDump();
  return 0;
}

bool CImageSensorVD56G0B0::BootUnderLock(std::uint32_t flags) {
  const CResourceLock lock(bootLock_);
  if (chipStatus_ == 0) {
    chipStatus_ = (version_ & 0xFFFu) << 20 | Preboot();
    CLogger::Log("VD56G0 chip status: %08x %s\n", chipStatus_, IsProvisioned() ? "provisioned" : "non-provisioned");
  }
  CLogger::Log("VD56G0 %s(%d) started %x %llu\n", "BootSequence", ++bootCount_, flags, IspTimeCodeMicroseconds());

  const std::uint8_t state = StateRead();
  if (state == kHalted) {
    if (LogsErrors()) FFW_ERROR("Sensor in Halt state! A power cycle is needed.\n");
    return false;
  }
  if (state >= kReady) {
    CLogger::Log("Vexhal already boot up.\n");
    booted_ = true;
    return true;
  }
  if (!BootListsChoose() || !ImagesLoad(state)) return false;
  if (!(flags & kBootWithoutKeys)) {
    secureStreaming_ = false;
    if (PublicKeyExchange(flags) != 0) return false;
  }
  return (flags & kBootPartially) || BootLeave();
}

// An absent list counts as accepted.
bool CImageSensorVD56G0B0::BootListSend(RegisterList list, std::uint16_t reg, std::uint8_t expected, std::uint8_t mask,
                                        std::uint32_t polls) {
  if (list.empty()) return true;
  SensorConfigUpdate(list);
  return WaitForState(reg, expected, mask, polls);
}

// Each step is skipped if the sensor shows it as done.
bool CImageSensorVD56G0B0::ImagesLoad(std::uint8_t state) {
  constexpr std::uint32_t kCertificateBits = 0x0006, kPatchBits = 0x7B7E;
  constexpr std::uint8_t kCertificateTaken = 0x02, kPatchTaken = 0x40;
  if (!WaitForState(kSystemStatus, kSystemUp, kSystemUp, 20)) {
    if (LogsErrors()) FFW_ERROR("system not up!\n");
    return false;
  }
  if (state < kClocksSet && !bootLists_.clock.empty()) {
    sensorKeyValid_ = secureStreaming_ = false;
    if (!BootListSend(bootLists_.clock, chip_.registers.state, kClocksSet, 0xFF, 20)) {
      if (LogsErrors()) FFW_ERROR("VD56G0_Bx_DEV_0_clock_config time out\n");
      return false;
    }
  }
  const bool certified = (QueryBootStatus(1) & kCertificateBits) == kCertificateBits ||
                         BootListSend(bootLists_.certificate, kBootProgress, kCertificateTaken, kCertificateTaken, 100);
  const bool patched = certified && ((QueryBootStatus(2) & kPatchBits) == kPatchBits ||
                                     BootListSend(bootLists_.patch, kBootStatus, kPatchTaken, kPatchTaken, 100));
  if (!patched) {
    if (LogsErrors()) FFW_ERROR("VD56G0_Bx_DEV_0_patch_header time out\n");
    return false;
  }
  QueryBootStatus(3);
  if (!bootLists_.postPatch.empty()) SensorConfigUpdate(bootLists_.postPatch);
  return true;
}

bool CImageSensorVD56G0B0::BootLeave() {
  if (!BootListSend(kReadyList, chip_.registers.state, kReady, 0xFF, 45)) {
    if (LogsErrors()) FFW_ERROR("VD56G0_Bx_VT_patch time out\n");
    CLogger::Log("sensorStatus %d\n", StateRead());
    return false;
  }
  RegistersRead(kMemoryRevision, &memoryRevision_, 1);
  RegistersRead(kKeyCheckValue, keyCheckValue_, sizeof keyCheckValue_);
  TracePoint(KTRACE_EVENT_IC_VexhelBootDone);
  booted_ = true;
  return true;
}

int CImageSensorVD56G0B0::PublicKeyExchange(std::uint32_t flags) {
  constexpr std::uint8_t kSensorKeysReady = 1 << 2;
  if ((flags & kBootForReading) && IsProvisioned()) {
    if (!BootListSend(kKeyRequestList, kKeyStatus, kSensorKeysReady, kSensorKeysReady, 100)) {
      if (LogsErrors()) FFW_ERROR("Wait for sensor public keys time out\n");
    } else if (RegistersRead(kSensorKey, sensorKey_, kKeyBytes) == BUS_OK) {
      sensorKeyValid_ = true;
    } else if (LogsErrors()) {
      FFW_ERROR("PublicKey Read fail!\n");
    }
  }
  if (flags & kBootWithoutKeys) return 0;
  KDF_HMACBoot();
  const auto& fallback = SecureDefaults::instance.sensorHostPublicKey;
  if (hostKeyGiven_) return HostKeySend(hostKey_, 10);
  return std::ranges::count(fallback, 0) == kKeyBytes ? 0 : HostKeySend(fallback, 10);
}

int CImageSensorVD56G0B0::HostKeySend(const std::uint8_t (&key)[kKeyBytes], std::uint32_t polls) {
  constexpr std::uint8_t kHostKeysTaken = 1 << 4, kEpochStarted = 1 << 4;
  if (secureStreaming_ || !IsProvisioned()) return 0;
  const auto list =
      RegisterListBuilder<kKeyBytes + 1>().Run(kHostKey, key).Add({{kBootCommandG0, kHostKeyDone}}).Done();
  if (!BootListSend(list, kKeyStatus, kHostKeysTaken, kHostKeysTaken, polls)) {
    if (LogsErrors()) FFW_ERROR("Wait for host public keys time out\n");
    return 1;
  }
  if (!WaitForState(kBootProgress, kEpochStarted, kEpochStarted, 100)) {
    if (LogsErrors()) FFW_ERROR("Wait for EPOCH time out\n");
    return 1;
  }
  secureStreaming_ = hostKeyGiven_;
  return 0;
}

void CImageSensorVD56G0B0::SettingsSend(RegisterList list, std::uint32_t variant) {
  SensorConfigUpdate(list);
  UpdateClockConfig();
  if (variant != kSecureMode) SensorConfigUpdate(kPlainOutput);
}

int CImageSensorVD56G0B0::InitSettingsSet(std::uint32_t variant) {
  SensorConfigUpdate(kAnalogB0);
  SettingsSend(kSettingsB0, variant);
  ApplyMiscSettings(variant);
  return 0;
}

CImageSensorVD56G0B2::CImageSensorVD56G0B2(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* deviceData, std::uint16_t version)
    : CImageSensorVD56G0B0(name, parent, bus, deviceData, version) {
  PresetAllocate();
}

void CImageSensorVD56G0B2::BootSeqLoad() {
  const BootImages& images = (chipStatus_ >> 8 & 0x7F) == kLateBootImage ? kImagesB2Late : kImagesB2;
  bootLists_ = {kClockList, images.certificate, images.patch, kReadyList};
}

int CImageSensorVD56G0B2::InitSettingsSet(std::uint32_t variant) {
  SettingsSend(kSettingsB2, variant);
  MiscellaneousQueue();
  return 0;
}

CImageSensorVD56G0BA::CImageSensorVD56G0BA(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* deviceData, std::uint16_t version)
    : CImageSensorVD56G0B0(name, parent, bus, deviceData, version) {
  PresetAllocate();
  CLogger::Print("Quetra %04x\n", version);
}

void CImageSensorVD56G0BA::BootSeqLoad() {
  if (!bootLists_.certificate.empty()) return;
  std::uint8_t image = 0;
  if (RegistersRead(kBootImage, &image, 1) != BUS_OK) CLogger::Log("%s BootSeqLoad fail!\n", Name());
  const BootImages& images = image == kLateBootImage ? kImagesBALate : kImagesBA;
  bootLists_ = {kClockList, images.certificate, images.patch, kReadyList};
}

int CImageSensorVD56G0BA::PublicKeyExchange(std::uint32_t flags) {
  if ((flags & kBootForReading) && IsProvisioned()) {
    SensorConfigUpdate(kKeyRequestList);
    sensorKeyValid_ = RegistersRead(kSensorKey, sensorKey_, kKeyBytes) == BUS_OK;
  }
  if (flags & kBootWithoutKeys) return 0;
  KDF_HMACBoot();
  return hostKeyGiven_ ? HostKeySend(hostKey_, 100) : 0;
}

int CImageSensorVD56G0BA::InitSettingsSet(std::uint32_t variant) {
  SettingsSend(kSettingsBA, variant);
  MiscellaneousQueue();
  return 0;
}

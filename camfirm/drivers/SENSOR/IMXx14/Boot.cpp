// The secure boot and its keys.
#include <algorithm>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"
#include "camfirm/drivers/SENSOR/IMXx14/Registers.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace IMXx14;

CImageSensorIMXx14::Fuses CImageSensorIMXx14::FusesRead(const char* chipName, const char* revisionName) {
  const char* const kLogSource = model_.logSource;
  Fuses fuses = {};
  if (RegistersRead(kFuseType, &fuses.type, 1) && LogsErrors()) FFW_ERROR("%s: ERROR read fuse type\n", chipName);
  if (RegistersRead(kFuseReference0, &fuses.reference[0], 1) && LogsErrors())
    FFW_ERROR("%s: ERROR read frev0\n", revisionName);
  if (RegistersRead(kFuseReference1, &fuses.reference[1], 1) && LogsErrors())
    FFW_ERROR("%s: ERROR read frev1\n", revisionName);
  return fuses;
}

// The sensor shows its unique ID only once it has a clock. Module data from the host brings the ID along.
void CImageSensorIMXx14::ProvisioningFind(const char* chipName) {
  constexpr std::uint32_t kIdReadyMs = 75;
  const char* const kLogSource = model_.logSource;
  if (!data_) return;
  const std::span<std::uint8_t> id(data_ + kNvmBytes, kUniqueIdBytes);
  if (!deviceData_) {
    BootListSend(bootLists_.clock);
    ISP_delay(0, kIdReadyMs);
    if (RegistersRead(kUniqueId, id.data(), id.size()) && LogsErrors()) FFW_ERROR("%s: ERROR read uID\n", chipName);
  }
  provisioned_ = std::ranges::any_of(id, [](std::uint8_t byte) { return byte != 0; });
}

// From the top: the fuse type, the low bytes of the next two words and of the second word of progress, and the first.
std::uint64_t CImageSensorIMXx14::GetSensorState() {
  std::uint8_t status[12] = {}, progress[8] = {};
  RegistersRead(kBootStatus, status, sizeof status);
  RegistersRead(kBootProgress, progress, chip_.progressBytes);
  std::uint64_t state = 0;
  for (const std::uint8_t byte :
       {status[3], status[7], status[11], progress[7], progress[0], progress[1], progress[2], progress[3]})
    state = state << 8 | byte;
  return state;
}

bool CImageSensorIMXx14::IsBooted(std::uint64_t state) const {
  constexpr std::uint64_t kRunning = 0x210, kAuthenticated = 0x003;
  const std::uint64_t wanted = provisioned_ ? kRunning | kAuthenticated : kRunning;
  return (state & wanted) == wanted;
}

bool CImageSensorIMXx14::MayBoot() {
  const char* const kLogSource = model_.logSource;
  if (upload_ || !provisioned_) return true;
  const unsigned long long state = GetSensorState();
  if (LogsErrors()) FFW_ERROR("IMX%x: no boot sequence available! %016llx\n", model_.id, state);
  return false;
}

bool CImageSensorIMXx14::BootListsRun(std::uint32_t flags, int clockSettleMs, int unprovisionedTicks) {
  if (IsBooted(GetSensorState())) return true;
  BootListSend(bootLists_.clock);
  ISP_delay(0, clockSettleMs);
  for (const RegisterList list : {bootLists_.certificate, bootLists_.patch, bootLists_.postPatch}) {
    if (!list.empty()) BootListSend(list);
  }
  if (!provisioned_) {
    if (unprovisionedTicks) KS_delay(0, unprovisionedTicks);
    return true;
  }
  const bool booted = AuthenticationWait();
  if (!(flags & kBootWithoutKey)) SensorKeyRead();
  return booted;
}

bool CImageSensorIMXx14::AuthenticationWait() {
  constexpr int kPolls = 101, kPollMs = 10;
  const char* const kLogSource = model_.logSource;
  unsigned long long state = 0;
  for (int poll = 0; poll < kPolls; ++poll) {
    ISP_delay(0, kPollMs);
    state = GetSensorState();
    if (IsBooted(state)) return true;
  }
  if (LogsErrors()) FFW_ERROR("IMX%x timeout! %016llx\n", model_.id, state);
  return false;
}

void CImageSensorIMXx14::SensorKeyRead() {
  sensorKeyValid_ = RegistersRead(kSensorKey, sensorKey_, kKeyBytes) == 0 &&
                    RegistersRead(kSensorKey + kKeyBytes, sensorKey_ + kKeyBytes, kKeyBytes) == 0;
}

int CImageSensorIMXx14::BootResult(bool booted) {
  streaming_ = false;
  if (!booted) StatusRegistersDump();
  return booted;
}

int CImageSensorIMXx14::SecureBootSeqSet(const void* sequence, std::uint32_t size) {
  const char* const kLogSource = model_.logSource;
  if (upload_) {
    if (LogsErrors()) FFW_ERROR("boot sequence already uploaded.\n");
    return 1;
  }
  if (!provisioned_ && LogsWarnings()) FFW_WARNING("attempt to secure boot a non-provisioned sensor!\n");
  if (!upload_.Open(sequence, size, kKeyBytes + std::size(kBootStepEnd))) return 1;

  upload_.SectionTake();
  bootLists_.certificate = upload_.List();
  upload_.SectionTake();
  if (provisioned_ && upload_.List().size() >= std::size(kBootStepEnd)) KeyBlockInsert();
  bootLists_.patch = upload_.List();
  upload_.SectionTake();
  bootLists_.postPatch = upload_.List();
  return 0;
}

// The key must be in place before the commands that start the patch.
void CImageSensorIMXx14::KeyBlockInsert() {
  if (upload_.EndsWith(kBootGo)) upload_.DropLast();
  if (upload_.EndsWith(kBootLoaded)) upload_.DropLast();
  for (std::uint16_t reg = kHostKey; const std::uint8_t byte : hostKey_) upload_.Append({reg++, byte});
  for (const sSensorRegister& command : kBootStepEnd) upload_.Append(command);
}

int CImageSensorIMXx14::PublicKeySet(const std::uint8_t* key, std::uint32_t keySize, std::uint64_t, std::uint8_t*,
                                     std::uint32_t) {
  if (key && keySize == kKeyBytes) std::copy_n(key, kKeyBytes, hostKey_);
  return 0;
}

int CImageSensorIMXx14::PublicKeyGet(std::uint8_t* key, std::uint32_t keySize, std::uint8_t* aux,
                                     std::uint32_t auxSize) {
  const char* const kLogSource = model_.logSource;
  if (aux) std::fill_n(aux, auxSize, 0);
  if (keySize >= kKeyBytes && provisioned_ && sensorKeyValid_) {
    const int bytes = keySize >= sizeof sensorKey_ ? sizeof sensorKey_ : kKeyBytes;
    std::copy_n(sensorKey_, bytes, key);
    return bytes;
  }
  std::fill_n(key, keySize, 0);
  if (LogsErrors()) FFW_ERROR("PublicKeyGet: Not Available. %d %d %d\n", keySize, provisioned_, sensorKeyValid_);
  return 0;
}

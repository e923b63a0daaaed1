// The steps that every boot has, the keys, and the secure start.
#include <algorithm>
#include <cstring>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/SensorProbe.h"
#include "camfirm/drivers/SENSOR/VD56Gx/CImageSensorVD56Gx.h"
#include "camfirm/drivers/SecureDefaults.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace VD56Gx;

namespace {

// True for an empty span as well.
bool AllAre(std::span<const std::uint8_t> bytes, std::uint8_t value) {
  return std::ranges::all_of(bytes, [value](std::uint8_t byte) { return byte == value; });
}

}  // namespace

// Polls until the masked value equals the expected one. Bits of expected that lie outside the mask
// could never match. A bus error ends the wait at once, and with no retries nothing is read and
// last keeps its old value.
bool CImageSensorVD56Gx::WaitForState(std::uint16_t reg, std::uint8_t expected, std::uint8_t mask,
                                      std::uint32_t retries, std::uint8_t* last) {
  for (std::uint8_t value; retries > 0; --retries) {
    if (RegistersRead(reg, &value, 1) != BUS_OK) return false;
    if (traceFlags_ & kTracePolls)
      CLogger::Print("%s %04x State: %02x @%llu uS\n", chip_.name, reg, value, IspTimeCodeMicroseconds());
    // Stored before the comparison, so that after a timeout the caller can log the last value
    // seen.
    if (last) *last = value;
    if ((value & mask) == expected) return true;
    ISP_delay(0, 1);
  }
  return false;
}

std::uint8_t CImageSensorVD56Gx::StateRead() {
  const auto state = static_cast<std::uint8_t>(RegisterRead(chip_.registers.state, 1));
  if (traceFlags_ & kTraceStates) CLogger::Print("%s state %02x\n", chip_.name, state);
  return state;
}

// Returns the boot image number in the high byte and the system status in the low byte, or 0 if
// the sensor does not get ready. Image 2 with status 9 gives 0x0209.
std::uint16_t CImageSensorVD56Gx::Preboot() {
  const char* const kLogSource = model_.logSource;
  // Tests one bit rather than the whole state, so kReady (7) passes as well as kClocksSet (4),
  // while kStreaming (8) does not.
  if (!WaitForState(chip_.registers.state, kClocksSet, kClocksSet, 20)) {
    if (LogsErrors()) FFW_ERROR("sensor not ready!\n");
    return 0;
  }
  const std::uint32_t status = RegisterRead(kSystemStatus, 1);
  return static_cast<std::uint16_t>(RegisterRead(kBootImage, 1) << 8 | status);
}

// Returns false only for a provisioned sensor without uploaded lists, since the built-in ones are
// not used for it. A sensor that is not provisioned takes the built-in lists, or keeps uploaded
// ones with a warning.
bool CImageSensorVD56Gx::BootListsChoose() {
  const char* const kLogSource = model_.logSource;
  if (IsProvisioned()) return static_cast<bool>(upload_);
  if (!upload_)
    BootSeqLoad();
  else if (LogsWarnings())
    FFW_WARNING("attempt to secure boot a non-provisioned sensor!!!\n");
  return true;
}

// Each section gets its boot command unless it brings one. The clock list stays the built-in one.
int CImageSensorVD56Gx::UploadTake(const void* sequence, std::uint32_t size) {
  const char* const kLogSource = model_.logSource;
  // An upload is accepted once. While one is held, a second is refused and the lists in use stay
  // as they are.
  if (upload_) {
    if (LogsErrors()) FFW_ERROR("boot sequence already uploaded.\n");
    return 1;
  }
  const auto& [certificateDone, patchDone, postPatchDone] = chip_.sectionCommands;
  if (!upload_.Open(sequence, size, std::size(chip_.sectionCommands))) return 1;
  // Fills in all the built-in lists first; the three uploaded sections then replace theirs. In the
  // other order they would be overwritten.
  BootSeqLoad();
  // Sections are taken in sequence, so the three calls below must keep the order certificate,
  // patch, post-patch.
  const auto nextList = [this](std::uint8_t command, bool mayBeEmpty) {
    upload_.SectionTake();
    // Only the post-patch section may stay empty, and then it gets no command. An empty
    // certificate or patch section becomes a list with just its boot command.
    const bool staysEmpty = mayBeEmpty && upload_.List().empty();
    if (!staysEmpty && !upload_.EndsWith(chip_.bootCommand)) upload_.Append({chip_.bootCommand, command});
    return upload_.List();
  };
  bootLists_.certificate = nextList(certificateDone, false);
  bootLists_.patch = nextList(patchDone, false);
  bootLists_.postPatch = nextList(postPatchDone, true);
  return 0;
}

void CImageSensorVD56Gx::SecretWrite(std::uint16_t reg, std::span<const std::uint8_t> bytes) {
  // The register number goes out high byte first.
  const std::uint8_t number[] = {static_cast<std::uint8_t>(reg >> 8), static_cast<std::uint8_t>(reg)};
  bus_->Write(deviceAddress_, number, sizeof number, bytes.data(), bytes.size(), kBusDefaultTimeout);
}

// An input that starts with eight zeros counts as none.
void CImageSensorVD56Gx::KDF_HMACBoot() {
  const std::span<const std::uint8_t> fallback = SecureDefaults::instance.sensorKeyDerivationInput;
  std::uint8_t bytes[kDerivationBytes];
  // Bytes that the chosen input does not cover stay 0xFF: a given input of 16 bytes leaves the
  // rest so. The given input comes first, then the default one, and without either the whole field
  // is 0xFF.
  std::ranges::fill(bytes, 0xFF);
  if (!AllAre({derivationInput_, 8}, 0))
    std::copy_n(derivationInput_, derivationBytes_, bytes);
  else if (!AllAre(fallback, 0))
    std::ranges::copy(fallback, bytes);
  SecretWrite(kDerivationInput, bytes);
}

// The three arguments are taken independently. A key of the wrong size, a nonce of 0 or an empty
// input leaves the earlier value in place, and the result is 0 in each case.
int CImageSensorVD56Gx::PublicKeySet(const std::uint8_t* key, std::uint32_t keySize, std::uint64_t nonce,
                                     std::uint8_t* input, std::uint32_t inputSize) {
  if (key && keySize == kKeyBytes) {
    std::copy_n(key, kKeyBytes, hostKey_);
    hostKeyGiven_ = true;
  }
  if (nonce != 0) nonce_ = nonce;
  if (input && inputSize != 0) {
    // A longer input is cut to the field's size. After a shorter one the rest is zeroed, so that
    // nothing of an earlier input remains.
    derivationBytes_ = std::min<std::uint32_t>(inputSize, kDerivationBytes);
    std::fill(std::copy_n(input, derivationBytes_, derivationInput_), std::end(derivationInput_), 0);
  }
  return 0;
}

int CImageSensorVD56Gx::EmbeddedDataSet(eImageSensorEmbeddedDataType type, const void* data, std::uint32_t size) {
  // Copied as bytes, because the data may not be aligned for a 64-bit read. More data than the
  // nonce needs is ignored.
  if (type == SENSOR_EMBEDDED_NONCE && data && size >= sizeof nonce_) std::memcpy(&nonce_, data, sizeof nonce_);
  return 1;
}

// Returns the number of key bytes, or 0 on failure. The key may already have been copied when 0 is
// returned because of the check value.
int CImageSensorVD56Gx::PublicKeyGet(std::uint8_t* key, std::uint32_t keySize, std::uint8_t* check,
                                     std::uint32_t checkSize) {
  const char* const kLogSource = model_.logSource;
  if (keySize < kKeyBytes || !IsProvisioned()) {
    if (LogsWarnings()) FFW_WARNING("PublicKeyGet: Not Available. %d\n", keySize);
    return 0;
  }
  if (!sensorKeyValid_) {
    CLogger::Log("%s %s reading ...\n", Name(), "PublicKeyGet");
    ISP_delay(0, 5);
    // The boot for reading is expected to set sensorKeyValid_, so both are tested. Later calls
    // find the key already held and skip the boot.
    if (!BootSequence(kBootForReading) || !sensorKeyValid_) return 0;
  }
  std::copy_n(sensorKey_, kKeyBytes, key);
  // A caller without room for the check value gets the key without the test below.
  if (!check || checkSize < kKeyCheckBytes) return kKeyBytes;

  std::fill_n(check, checkSize, 0);
  // A revision of 0 or 0xFF with every check byte equal to it is what blank memory looks like.
  // Such a revision with different check bytes is let through.
  if ((memoryRevision_ == 0 || memoryRevision_ == 0xFF) && AllAre(keyCheckValue_, memoryRevision_)) {
    if (LogsErrors())
      FFW_ERROR("PublicKeyGet: Invalid nvm rev & kcv status. %x %x %x %x\n", memoryRevision_, keyCheckValue_[0],
                keyCheckValue_[1], keyCheckValue_[2]);
    return 0;
  }
  check[3] = memoryRevision_;
  std::ranges::reverse_copy(keyCheckValue_, check + 5);
  return kKeyBytes;
}

// A sensor that does not take the nonce is started plainly.
int CImageSensorVD56Gx::SecureStreamingStart() {
  const char* const kLogSource = model_.logSource;
  const std::uint8_t state = StateRead();
  if (state != kReady && state != kStreaming && LogsErrors())
    FFW_ERROR("SecureStreamingStart: Unexpected sensor state %x\n", state);
  // A stream that is still running gets up to 50 polls to end. After a timeout the start goes on
  // all the same.
  if (state == kStreaming) {
    CLogger::Print("%s is streaming\n", chip_.name);
    if (!WaitForState(chip_.registers.state, kReady, 0xFF, 50) && LogsErrors())
      FFW_ERROR("Wait for streaming off time out %x\n", StateRead());
  }
  // A nonce of 0 counts as not set and is replaced by all ones. On a little-endian core the swap
  // puts the highest byte first on the bus.
  const std::uint64_t nonce = __builtin_bswap64(nonce_ ? nonce_ : ~std::uint64_t{0});
  SecretWrite(kNonce, {reinterpret_cast<const std::uint8_t*>(&nonce), sizeof nonce});
  // The nonce has to be in its registers before this command tells the sensor to load it.
  SensorConfigUpdate({kNonceCommand, kLoadNonce});
  std::uint8_t command = 0;
  // The sensor has taken the nonce when the kLoadNonce bit reads 0; the other bits are ignored.
  // The start below depends on this result.
  const bool taken = WaitForState(chip_.registers.streamCommand, 0, kLoadNonce, 20, &command);
  if (!taken && LogsErrors()) FFW_ERROR("Wait for nonce update time out %x\n", command);
  StartLog(taken);
  return RegOneByteUpdate(chip_.registers.streamCommand, taken ? kStartSecure : kStart);
}

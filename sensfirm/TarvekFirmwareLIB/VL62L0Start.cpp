// Finds the chip, loads what its fuses say into its registers, and takes it through power-down and back.

#include <algorithm>

#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0Registers.h"
#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/kernel/MVK_thread.h"

using namespace VL62L0Registers;

// A third number is the wait after the write. These sequences depend on their order.
const VL62L0::Step VL62L0::kReset[5] = {{254, 1}, {254, 0}, {4, 24}, {13, 12}, {22, 4}};
const VL62L0::Step VL62L0::kAnalogue[3] = {{3, 6}, {117, 0}, {193, 0}};
// Reading fuses and trimming happen with the oscillator on. probe() and wakeUp() leave it on, and
// configure() turns it off.
const VL62L0::Step VL62L0::kOscillatorOn[5] = {{113, 0}, {20, 1}, {12, 14}, {197, 1, 17}, {9, 26, 75}};
const VL62L0::Step VL62L0::kOscillatorOff[4] = {{9, 24}, {197, 0}, {12, 0}, {20, 0}};
// Has to follow kOscillatorOff, which clears registers 12 and 197; in the other order they would
// stay at 0.
const VL62L0::Step VL62L0::kClock[8] = {{113, 4}, {12, 14}, {197, 1}, {7, 1}, {8, 1}, {90, 1}, {2, 2}, {19, 0}};
const VL62L0::Step VL62L0::kFusesOpen[3] = {{5, 4}, {39, 1, 50}, {38, 1}};
// Undoes kFusesOpen in reverse order.
const VL62L0::Step VL62L0::kFusesClose[3] = {{38, 0}, {39, 0}, {5, 9}};

namespace {
constexpr std::uint8_t kThisChip = 0xd0;
}  // namespace

VnxStatus VL62L0::probe() {
  if (!device_) {
    tarvek_log(3, kSource, __LINE__, "Failed to get I2C handle");
    return VNX_ST_ERROR;
  }
  device_->start();
  tarvek_log(3, kSource, __LINE__, "Tarvek using %s", isSequenced_ ? "SCM" : "I2C");
  constexpr std::uint8_t kLastUnknown = 16;
  std::uint8_t revision = 0;
  // The revision is only filled in when the identity matches, and counts as 0 otherwise.
  const bool isFound = identify(&revision) && revision > kLastUnknown;
  tarvek_log(3, kSource, __LINE__, "%s device %sfound.", "VL62L0", isFound ? "" : "NOT ");
  if (!isFound) {
    status_.set(TarvekStatus::kNotFound);
    return VNX_ST_NO_DEVICE;
  }
  run(kReset);
  run(kAnalogue);
  run(kOscillatorOn);
  // Without the fuses there is nothing to load, so this ends before the chip's registers are
  // filled from them.
  if (const VnxStatus status = readChipInfo()) return status;
  loadChipInfo();
  const auto& control = info_.revisionControl;
  tarvek_log(3, kSource, __LINE__, "rev ctrl: %x %x %x %x", control[0], control[1], control[3], control[2]);
  if (!isReady()) {
    status_.set(TarvekStatus::kNotReady);
    return kChipNotReady;
  }
  write(5, 9);
  // Needs the chip ready, and leaves kPaths on the last path until configure() selects all of
  // them.
  measurePaths();
  return VNX_ST_OK;
}

bool VL62L0::identify(std::uint8_t* revision) {
  std::uint8_t identity = 0;
  write(4, 24);
  return device_->read(kIdentity, &identity, 1) == VNX_ST_OK && identity == kThisChip &&
         device_->read(kRevision, revision, 1) == VNX_ST_OK;
}

VnxStatus VL62L0::readChipInfo() {
  // Just the ranges that from() uses; the other bytes stay zero. The second ends at 79, where the
  // last deviation of revision 37 stands.
  static constexpr struct { std::uint8_t address, length; } kRanges[] = {{8, 4}, {36, 44}, {88, 21}, {118, 1}};
  VL62L0ChipInfo::Fuses fuses = {};
  VnxStatus status = run(kFusesOpen);
  // The first failure skips the remaining ranges but not the closing below, and info_ keeps its
  // old content.
  for (const auto& range : kRanges)
    if (status == VNX_ST_OK) status = readFuse(range.address, &fuses[range.address], range.length);
  run(kFusesClose);
  if (status == VNX_ST_OK) info_ = VL62L0ChipInfo::from(fuses);
  return status;
}

// The fuses are read in words of four bytes.
VnxStatus VL62L0::readFuse(std::uint32_t address, std::uint8_t* buffer, std::uint32_t length) {
  constexpr std::uint32_t kWordBytes = 4;
  while (length) {
    std::uint8_t word[kWordBytes];
    // kFuseRead goes back to 0 and then to 1 for each word.
    const Step select[] = {
        {kFuseWord, static_cast<std::uint8_t>(address / kWordBytes)}, {kFuseRead, 0}, {kFuseRead, 1}};
    if (const VnxStatus status = run(select)) return status;
    if (const VnxStatus status = device_->read(kFuseData, word, sizeof word)) return status;
    const std::uint32_t skipped = address % kWordBytes;
    const std::uint32_t count = std::min(length, kWordBytes - skipped);
    buffer = std::copy_n(word + skipped, count, buffer);
    address += count;
    length -= count;
  }
  return VNX_ST_OK;
}

VnxStatus VL62L0::readSerialNumber(std::array<char, VL62L0ChipInfo::kSerialNumberLength>* out) {
  constexpr std::uint32_t kAddress = 92;
  VL62L0ChipInfo::Fuses fuses = {};
  // from() takes the revision from this place, and it decides how the characters are read. So
  // probe() must have filled info_ before.
  fuses[10] = info_.revision();
  run(kOscillatorOn);
  run(kFusesOpen);
  const VnxStatus status = readFuse(kAddress, &fuses[kAddress], VL62L0ChipInfo::kSerialNumberLength);
  run(kFusesClose);
  // Puts the chip back as configure() left it, also after a failed read.
  run(kOscillatorOff);
  run(kClock);
  if (status == VNX_ST_OK) *out = VL62L0ChipInfo::from(fuses).serialNumber;
  return status;
}

VnxStatus VL62L0::loadChipInfo() {
  constexpr std::uint32_t kPart = 6;
  std::uint8_t* const cells = info_.cells.data();
  // The three parts don't go in the order of the register numbers: bytes 0 to 5 belong to 78, 6 to
  // 11 to 72, and 12 to 17 to 84.
  access(78, cells, kPart, kWrite);
  access(72, cells + kPart, kPart, kWrite);
  access(84, cells + 2 * kPart, kPart, kWrite);
  access(kBlockA, info_.blockA.data(), info_.blockA.size(), kWrite);
  // Sets channelTrim_ for the step below. What trimOscillator() had corrected is lost, so a
  // power-down undoes it.
  resetTrim();
  const Step kRest[] = {{kTrim, channelTrim_}, {15, 144}, {53, 7}};
  return run(kRest);
}

bool VL62L0::isReady() {
  static constexpr Step kAsk[] = {{5, 1, 750}};
  constexpr std::uint8_t kReady = 0x20;
  std::uint8_t status[2] = {};
  run(kAsk);
  // The bit has to be set in both bytes: 0x20 and 0x60 are ready, 0x20 and 0x40 aren't.
  return device_->read(kStatus, status, sizeof status) == VNX_ST_OK && (status[0] & status[1] & kReady);
}

void VL62L0::measurePaths() {
  for (std::uint32_t i = 0; i < pathCosts_.size(); ++i) {
    // One path at a time, by its bit. The result comes in the temperature's registers and format,
    // and a read that brings nothing counts as 0.
    const Step kMeasurePath[] = {
        {kPaths, static_cast<std::uint8_t>(1 << i)}, {kPathSetup, 0}, {kPathMeasure, 1, 5}, {kPathMeasure, 0}};
    std::uint8_t temperature[2] = {};
    run(kMeasurePath);
    device_->read(kTemperature, temperature, sizeof temperature);
    pathCosts_[i] = temperatureValue(temperature);
  }
}

VnxStatus VL62L0::configure() {
  static constexpr Step kFirst[] = {{14, 11}, {6, 5},  {36, 3}, {37, 3}, {196, 69}, {24, 3}, {23, 62},
                                    {93, 2},  {94, 5}, {95, 1}, {98, 2}, {99, 2},   {96, 5}, {97, 5}};
  constexpr std::uint16_t kSampleWord = 2434;
  constexpr std::uint8_t kGainIsSet = 0x40;
  run(kOscillatorOff);
  // All eight paths.
  scanParameter_ = 255;
  write(kPaths, scanParameter_);
  run(kClock);
  run(kFirst);
  writeWord(107, kSampleWord);
  writeWord(104, kSampleWord);
  rate_ = kOwnRate;
  writeWord(kRateWord, rate_);
  write(100, 12);
  // Matches what kFirst has just written to 36, 37, 96 and 97, so that the next override is seen
  // as a change.
  override_ = 0;
  std::uint8_t status = 0;
  if (const VnxStatus failure = access(kStatus, &status, 1, kRead)) return failure;
  // The chip has a gain already, so neither the register nor gainCode_ is touched.
  if (status & kGainIsSet) return VNX_ST_OK;
  gainCode_ = static_cast<std::uint8_t>(info_.usualGain + info_.minimumGain);
  return write(kGain, gainCode_);
}

VnxStatus VL62L0::setPower(bool down) {
  if (down == isDown_) return VNX_ST_OK;
  if (!down) return wakeUp();
  constexpr int kAttempts = 3;
  static constexpr Step kOff[] = {{kPowerDown, 3, 1000}};
  write(kMode, 0);
  VnxStatus status = VNX_ST_ERROR;
  // Each attempt takes at least a millisecond, the wait after the write.
  for (int i = 0; i < kAttempts && status != VNX_ST_OK; ++i) status = run(kOff);
  // Changes only on success, so that a failed call can simply be repeated.
  isDown_ = status == VNX_ST_OK;
  return status;
}

VnxStatus VL62L0::wakeUp() {
  constexpr int kAttempts = 30;
  constexpr std::int64_t kSettling = 70;
  constexpr std::int64_t kPause = 1000;
  std::uint8_t identity = 0;
  // At most 30 attempts of at least 1,070 microseconds each, about 32 milliseconds.
  for (int i = 0; i < kAttempts && identity != kThisChip; ++i) {
    // Clears kPowerDown as well, the register behind it, where setPower() wrote 3.
    writeWord(kPowerUp, 0);
    MVK_thread_sleep(kSettling);
    write(4, 24);
    // A failed read must not pass for an answer.
    if (device_->read(kIdentity, &identity, 1) != VNX_ST_OK) identity = 0;
    MVK_thread_sleep(kPause);
  }
  if (identity != kThisChip) return VNX_ST_NO_DEVICE;
  // From here the same steps as in probe(), but with the fuses' values still in info_, so they
  // needn't be read again.
  run(kReset);
  run(kAnalogue);
  run(kOscillatorOn);
  loadChipInfo();
  // isDown_ is still true here, so the next setPower(false) tries again.
  if (!isReady()) return kChipNotReady;
  isDown_ = false;
  return write(5, 9);
}

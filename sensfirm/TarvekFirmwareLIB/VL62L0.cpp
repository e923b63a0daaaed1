/*
 * Holds the register access that the rest of the class is built on, the settings that can change
 * between measurements, and the start and abandoning of a measurement. The settings go through
 * update(), which hands each to its own method. These write the chip's registers and keep a copy,
 * from which duration() and channelScale() calculate without asking the chip.
 */
#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"

#include <algorithm>

#include "sensfirm/TarvekFirmwareLIB/VL62L0Registers.h"
#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/kernel/MVK_thread.h"

using namespace VL62L0Registers;

// At most four bytes fit. {1, 2} gives 1 * 256 + 2 = 258.
std::uint32_t VL62L0::bigEndian(const std::uint8_t* bytes, std::uint32_t count) {
  std::uint32_t value = 0;
  for (std::uint32_t i = 0; i < count; ++i) value = value << 8 | bytes[i];
  return value;
}

float VL62L0::temperatureValue(const std::uint8_t (&bytes)[2]) {
  // The second byte is the whole part and the first a fraction in steps of 0.1333: {3, 25} gives
  // about 25.4.
  return static_cast<float>(bytes[0]) * 0.1333f + static_cast<float>(bytes[1]);
}

float VL62L0::channelScale(std::uint32_t channel) const {
  return channelFactors_[channel] / info_.frequencies[channel] / 64;
}

std::uint64_t VL62L0::duration() const {
  // One more than repetitions() says. kOwnRate gives 126 << 2 = 504, so 505 times 2048 + 256
  // samples, about 8,333 microseconds on channel 3 with a factor of 1. For 0xffff the sum wraps to
  // 0, and so does the duration.
  const std::uint32_t times = (repetitions(rate_) + 1) & 0xffff;
  return static_cast<std::uint64_t>(channelScale(channel_) * 6 *
                                    static_cast<float>((samples() + referenceSamples()) * times));
}

VnxStatus VL62L0::run(std::span<const Step> steps) {
  VnxStatus failure = VNX_ST_OK;
  for (const Step& step : steps) {
    const VnxStatus status = device_->write(step.number, &step.value, 1);
    // Goes on after a failure, so that the later steps of a sequence that switches something off
    // are still tried.
    if (status != VNX_ST_OK) failure = status;
    if (step.wait) MVK_thread_sleep(step.wait);
  }
  return failure;
}

// The low byte lands in the register after this one. That lets one write set a value and start the
// chip, as startMeasurement() does with kPaths and kMode.
VnxStatus VL62L0::writeWord(std::uint8_t number, std::uint16_t value) {
  const std::uint8_t bytes[] = {static_cast<std::uint8_t>(value >> 8), static_cast<std::uint8_t>(value)};
  return device_->write(number, bytes, sizeof bytes);
}

VnxStatus VL62L0::writeTwice(std::uint8_t number, std::uint8_t value) {
  return writeWord(number, static_cast<std::uint16_t>(value << 8 | value));
}

VnxStatus VL62L0::access(std::uint8_t number, void* buffer, std::uint32_t length, std::uint32_t direction) {
  if (direction != kRead && direction != kWrite) return VNX_ST_UNSUPPORTED;
  const VnxStatus status =
      direction == kRead ? device_->read(number, buffer, length) : device_->write(number, buffer, length);
  if (status != VNX_ST_OK)
    tarvek_log(3, kSource, __LINE__, "i2c %s to register %u returned error 0x%X", direction == kRead ? "read" : "write",
               number, status);
  return status;
}

void VL62L0::update(Change what, std::uint32_t value) {
  switch (what) {
    case kScanParameter:
      // Unlike the other settings, this one is only remembered and not written here.
      scanParameter_ = static_cast<std::uint8_t>(value);
      break;
    case kBlock:
      selectBlock(value);
      break;
    case kRate:
      selectRate(static_cast<std::uint16_t>(value));
      break;
    case kChirps:
      selectChirps(value);
      break;
    case kChannel:
      selectChannel(static_cast<std::uint8_t>(value));
      break;
    case kOverride:
      overrideRegisters(static_cast<std::uint16_t>(value));
      break;
  }
}

void VL62L0::selectBlock(std::uint32_t block) {
  if (block > kHostBlock) return;
  VL62L0ChipInfo::Cells& bytes = block == kHostBlock ? hostBlock : info_.blockA;
  access(kBlockA, bytes.data(), bytes.size(), kWrite);
}

void VL62L0::selectRate(std::uint16_t rate) {
  // A rate of 0 stands for our own. searchGain() changes the register behind rate_ and restores
  // it, so that this comparison stays right.
  const std::uint16_t wanted = rate ? rate : kOwnRate;
  if (wanted == rate_) return;
  rate_ = wanted;
  writeWord(kRateWord, rate_);
}

void VL62L0::selectChirps(std::uint32_t chirps) {
  constexpr std::uint8_t kOneChirp = 10;
  constexpr std::uint8_t kEightChirps = 56;
  // Everything but 1 counts as 8. samples() and referenceSamples() follow this field.
  chirps_ = chirps == 1 ? 1 : 8;
  write(kChirpSetup, chirps == 1 ? kOneChirp : kEightChirps);
}

void VL62L0::selectChannel(std::uint8_t channel) {
  // The channel is an index into arrays of four.
  if (channel >= VL62L0ChipInfo::kChannels) return;
  channel_ = channel;
  // Goes back to the fuses' trim for the new channel, and drops what correctTrim() found for the
  // old one.
  resetTrim();
  write(kTrim, channelTrim_);
}

void VL62L0::resetTrim() {
  // A deviation of 50 gives a factor of 1.005. All channels are set anew, not just the current
  // one.
  std::ranges::transform(info_.deviations, channelFactors_.begin(),
                         [](std::uint8_t deviation) { return static_cast<float>(deviation) / 10'000 + 1; });
  channelTrim_ = info_.trims[channel_];
}

void VL62L0::overrideRegisters(std::uint16_t value) {
  constexpr std::uint16_t kOn = 0x100;
  if (value == override_) return;
  override_ = value;
  const auto byte = static_cast<std::uint8_t>(value);
  const bool on = value & kOn;
  // 0x140 writes 0x40 to all six registers. Without bit 8, registers 36, 37, 96 and 97 get back
  // the values that configure() gives them.
  writeTwice(36, on ? byte : 3);
  writeTwice(96, on ? byte : 5);
  writeTwice(34, on ? byte : 0);
}

VnxStatus VL62L0::startMeasurement(std::uint8_t parameter) {
  // Comes before the start, so that a result can't arrive unnoticed. A failed start takes it back.
  enableDataReady(true);
  const VnxStatus status = writeWord(kPaths, static_cast<std::uint16_t>(parameter << 8 | kStart));
  if (status == VNX_ST_OK) return status;
  status_.countError();
  enableDataReady(false);
  return status;
}

void VL62L0::abandonMeasurement() {
  enableDataReady(false);
  status_.countReadFailure();
}

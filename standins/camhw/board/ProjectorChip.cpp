#include "standins/camhw/board/ProjectorChip.h"

#include <algorithm>
#include <utility>

namespace camhw {
namespace {

enum Register : std::uint8_t {
  kDieSamples = 0x03,
  kState = 0x07,
  kPulseCount = 0x08,
  kNtcSamples = 0x0E,
  kPage = 0x24,
  kArm = 0x2E,
  kLatch = 0x46,
  kSelect = 0x49,
  kSelectC = 0x4A,
  kCurrents = 0x4B,
  kOutputConfig = 0x55,
  kFirstStatus = 0x7C,
  kLastStatus = 0x84,
  kMemory = 0xB0,
};

constexpr std::uint8_t kArmed = 0x69, kStateOn = 0x38;
constexpr std::size_t kLimitsAt = 0x35, kRevisionAt = 0x3F;
constexpr std::uint8_t kLimits[] = {0x00, 0x0C, 0x0A, 0x0F};  // 1894, 1578 and 1909 mA

}  // namespace

ProjectorChip::ProjectorChip() {
  losePower();
  for (std::uint8_t i = 0; i < kLimitsAt; ++i) memory[i] = i + 1;
  std::ranges::copy(kLimits, &memory[kLimitsAt]);
  memory[kRevisionAt] = 4;
}

void ProjectorChip::losePower() {
  std::ranges::fill(registers_, 0);
  registers_[0] = 0x01;
  registers_[1] = 0xB6;
  setSamples(kDieSamples, 700);
  setSamples(kNtcSamples, ntcSample_);
  pulsesBefore_ = pulses + darkPulses;
  pulseDue_ = false;
}

void ProjectorChip::setSamples(std::uint8_t first, unsigned sample) {
  const std::uint32_t packed = sample << 20 | sample << 10 | sample;
  for (unsigned i = 0; i < 4; ++i) registers_[first + i] = packed >> 8 * i;
}

void ProjectorChip::setNtcSample(unsigned sample) {
  ntcSample_ = sample;
  setSamples(kNtcSamples, sample);
}

void ProjectorChip::interrupt(std::uint8_t statusRegister, std::uint8_t bits) {
  registers_[statusRegister] |= bits;
  registers_[kArm] = 0;
}

double ProjectorChip::strobe() {
  if (armed() && !registers_[kOutputConfig]) ++darkPulses;
  return std::exchange(pulseDue_, false) ? milliamps() : 0;
}

bool ProjectorChip::armed() const { return registers_[kArm] == kArmed; }

double ProjectorChip::milliamps(Output output) const {
  if (!armed() || !registers_[kOutputConfig] || !(registers_[kSelect] >> output & 1)) return 0;
  const unsigned code = registers_[kCurrents + static_cast<int>(output)];
  return output == kFlood ? std::max(code - 10.0, 0.0) * 8.297 : code * 9.86;
}

std::uint8_t ProjectorChip::readRegister(std::uint8_t number) {
  if (number >= kMemory && registers_[kPage]) return memory[number - kMemory];
  if (number >= kFirstStatus && number <= kLastStatus) return std::exchange(registers_[number], 0);
  if (number == kState) return armed() ? kStateOn : 0;
  if (number == kPulseCount) return (pulses + darkPulses - pulsesBefore_) << 2;
  return number == kSelectC ? 0x80 : registers_[number];
}

void ProjectorChip::writeRegister(std::uint8_t number, std::uint8_t value) {
  ++writes;
  (number >= kMemory && registers_[kPage] ? memory[number - kMemory] : registers_[number]) = value;
  if (number != kLatch) return;
  pulseDue_ = emits();
  if (pulseDue_) ++pulses;
}

}  // namespace camhw

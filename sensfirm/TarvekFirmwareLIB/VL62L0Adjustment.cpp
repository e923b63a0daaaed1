// Finds the gain that gives the wanted level, and trims the chip's oscillator to its channel's frequency.

#include <algorithm>
#include <cmath>

#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0Registers.h"
#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/bus/IntervalMeter.h"
#include "sensfirm/kernel/MVK_thread.h"

using namespace VL62L0Registers;

namespace {
constexpr std::uint32_t kWantedLevel = 384;
}

VnxStatus VL62L0::searchGain() {
  constexpr std::uint16_t kShortRate = 0x0015;
  constexpr std::uint8_t kHighest = 42;
  // Written past rate_, which keeps the rate to return to.
  VnxStatus status = writeWord(kRateWord, kShortRate);
  gainCode_ = std::min(gainCode_, kHighest);
  // Starts at least one above the minimum, so that findGain() has room for a step down and
  // measureLevel() never subtracts below zero.
  if (gainCode_ <= info_.minimumGain) gainCode_ = static_cast<std::uint8_t>(info_.minimumGain + 1);
  if (status == VNX_ST_OK) status = findGain();
  if (status != VNX_ST_OK) status_.countError();

  std::uint8_t ignored;
  // Runs after a failed search too, as the short rate must not stay.
  writeWord(kRateWord, rate_);
  access(kStatus, &ignored, 1, kRead);
  // During the search this register held the gain above the minimum. From here on it holds the
  // whole code, as after configure().
  write(kGain, gainCode_);
  return status;
}

// The lowest code whose level is above the wanted one, or from below the first that reaches it.
VnxStatus VL62L0::findGain() {
  constexpr int kSteps = 10;
  constexpr std::uint8_t kLastRaised = 41;
  std::uint32_t level = 0;
  if (const VnxStatus status = measureLevel(&level)) return status;
  if (level > kWantedLevel) {
    // With levels of 450 at code 30, 400 at 29 and 380 at 28, the loop ends at 28 and the step
    // back up gives 29. That step is also taken when the loop ends at the minimum or after ten
    // steps, so the result stays above the minimum.
    for (int i = 0; i < kSteps && level > kWantedLevel && info_.minimumGain < gainCode_; ++i) {
      --gainCode_;
      if (const VnxStatus status = measureLevel(&level)) return status;
    }
    ++gainCode_;
    return VNX_ST_OK;
  }
  // The last raise goes from 41 to 42, the highest code that searchGain() starts from. A level of
  // exactly 384 leaves the code alone.
  for (int i = 0; i < kSteps && level < kWantedLevel && gainCode_ <= kLastRaised; ++i) {
    ++gainCode_;
    if (const VnxStatus status = measureLevel(&level)) return status;
  }
  return VNX_ST_OK;
}

VnxStatus VL62L0::measureLevel(std::uint32_t* level) {
  constexpr std::int64_t kDuration = 1037;  // microseconds
  const auto gain = static_cast<std::uint8_t>(gainCode_ - info_.minimumGain);
  // One write sets the gain and starts the measurement with the register behind it: code 20 with a
  // minimum of 10 sends 0x0a16.
  if (const VnxStatus status = writeWord(kGain, static_cast<std::uint16_t>(gain << 8 | kStart))) return status;
  MVK_thread_sleep(kDuration);
  std::uint8_t bytes[4];
  const VnxStatus status = device_->read(kLevel, bytes, sizeof bytes);
  // On failure the caller's level stays as it was.
  if (status == VNX_ST_OK) *level = bigEndian(bytes, sizeof bytes);
  return status;
}

// The chip counts its own cycles while its data line, which is an output of ours meanwhile, is high.
VnxStatus VL62L0::trimOscillator() {
  constexpr std::uint32_t kOutput = MVK_GPIO_KEEP_PULL | MVK_GPIO_OUTPUT;
  constexpr std::uint32_t kTrigger = MVK_GPIO_KEEP_PULL | MVK_GPIO_FUNCTION;  // of the sequencer
  constexpr std::uint32_t kInput = MVK_GPIO_KEEP_PULL | MVK_GPIO_INPUT;
  static constexpr Step kAfter[] = {{kCountCycles, 0}, {3, 6}};
  static constexpr Step kLast[] = {{10, 0}, {11, 0}};
  if (const MVK_status status = MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, wiring_.dataPin, kOutput, nullptr);
      MVK_ST_IS_ERROR(status))
    tarvek_log(3, kSource, __LINE__, "Configuring GPIO on SOC for oscillator trim returned error 0x%X", status);
  // Errors up to here are only logged. Whether the trim works is decided by the measurement, and
  // the steps after it run in either case, to leave the pin and the chip as a radar measurement
  // needs them.
  if (const VnxStatus status = run(kOscillatorOn))
    tarvek_log(3, kSource, __LINE__, "Enabling Oscillator returned error 0x%X", status);

  double frequency = 0;
  VnxStatus status = measureOscillator(&frequency);
  if (status == VNX_ST_OK) status = correctTrim(frequency);

  // The chip leaves its counting before our pin stops driving the line.
  run(kAfter);
  // The pin goes back to whoever waits for results: the sequencer, or the processor through an
  // input.
  MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, wiring_.dataPin, isSequenced_ ? kTrigger : kInput, nullptr);
  run(kLast);
  run(kOscillatorOff);
  run(kClock);
  if (status != VNX_ST_OK) status_.set(TarvekStatus::kTrimFailed);
  return status;
}

VnxStatus VL62L0::measureOscillator(double* frequency) {
  static constexpr Step kPrepare[] = {{10, 1}, {11, 1, 110}, {3, 7}, {kCountCycles, 64}};
  constexpr std::int64_t kPulseAndMore = 1100;  // microseconds
  constexpr std::uint64_t kMicroseconds = 1'000'000;
  run(kPrepare);
  SPISCMDevice::initGlobal(wiring_.dataPin);
  IntervalMeter meter(&SPISCMDevice::global);
  if (const VnxStatus status = meter.start())
    tarvek_log(3, kSource, __LINE__, "Generation of Pulse returned error: 0x%X", status);
  // Has to outlast the pulse, or the length and the count would be read too early.
  MVK_thread_sleep(kPulseAndMore);
  // The measured length is used and not the nominal one, since an error in it would go straight
  // into the frequency: 13,090 cycles in 1,000 microseconds are 13.09 MHz.
  const std::uint64_t length = meter.elapsed() * kMicroseconds / meter.ticksPerSecond();
  std::uint8_t bytes[2] = {};
  device_->read(kCycles, bytes, sizeof bytes);
  const std::uint64_t cycles = bigEndian(bytes, sizeof bytes);
  // The bytes begin as zeros, so a read that brings nothing ends here too. A length of zero would
  // be a division by zero below.
  if (!cycles || !length) {
    tarvek_log(3, kSource, __LINE__, "Tarvek oscillator trim attempted and failed! Invalid number of clock cycles");
    status_.countError();
    return VNX_ST_ERROR;
  }
  *frequency = static_cast<double>(cycles * kMicroseconds / length);
  return VNX_ST_OK;
}

// Each code is a step of about half a percent; higher ones are slower.
VnxStatus VL62L0::correctTrim(double measured) {
  constexpr double kStep = 0.0052;
  constexpr int kHighest = 127;
  const double wanted = static_cast<double>(info_.frequencies[channel_]) * 1e6;
  const double step = std::trunc(kStep * wanted);
  // Too slow needs lower codes, too fast higher ones.
  const int direction = measured < wanted ? -1 : 1;
  double frequency = measured;
  int change = 0;
  // Calculates the steps without measuring again. For 13.09 MHz a step is about 68 kHz and the
  // tolerance 51 kHz: a measured 13.25 MHz goes to 13.181 and then 13.113, so the change is 2. The
  // accepted band is one and a half steps wide, so a step can't jump across it.
  while (std::abs(frequency - wanted) > 0.75 * step) {
    const int next = channelTrim_ + change + direction;
    // At the end of the range the change so far is kept, and this isn't an error.
    if (next < 0 || next > kHighest) break;
    frequency *= 1 - direction * kStep;
    change += direction;
  }
  channelTrim_ = static_cast<std::uint8_t>(channelTrim_ + change);
  // What remains after the change: (13,250,000 - 2 * 68,068) / 13,090,000 is about 1.0018. It
  // replaces the fuses' deviation until resetTrim() runs.
  channelFactors_[channel_] = static_cast<float>((measured - step * change) / wanted);
  return change ? write(kTrim, channelTrim_) : VNX_ST_OK;
}

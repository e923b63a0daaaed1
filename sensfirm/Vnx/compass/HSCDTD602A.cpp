/*
 * Drives a compass chip that gathers samples in a FIFO up to a watermark. start() must come first,
 * as it sets control_, which later changes build on. configure() picks the measurement mode, the
 * interval, the watermark and the rate, and keeps the rate code for setEnabled(), which clears the
 * rate and mode bits when it stops the chip. Changing the watermark flushes the FIFO and restarts
 * the stream.
 */
#include "sensfirm/Vnx/compass/HSCDTD602A.h"

#include <algorithm>

#include "sensfirm/Vnx/compass/CompassProperty.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

// chip_ is private to the base class, so this driver names its log source itself.
constexpr char kSource[] = "HSCDTD602A";

enum Register : std::uint8_t {
  kSecondIdentity = 0x00,
  kIdentity = 0x01,
  kRevision = 0x02,
  kSelfTest = 0x12,
  kFifo = 0x16,
  kControl = 0x17,
  kCrossAxis = 0x6f,
};

constexpr std::uint8_t kRateBits = 0x03;  // of the control register
constexpr std::uint8_t kModeBits = 0x0c;
constexpr std::uint8_t kLowNoise = 0x04;
constexpr std::uint8_t kLowPower = 0x08;

constexpr std::uint8_t kWatermarkBits = 0x3f;  // of the FIFO's register
constexpr std::uint8_t kFifoOn = 0x40;
// Contains kFifoOn: with a watermark of 20, arming writes 0x54 and flushing 0xd4.
constexpr std::uint8_t kFifoFlush = 0xc0;

constexpr TablePair kRates[] = {{100'000, 3}, {20'000, 2}, {10'000, 1}, {5'000, 0}};

}  // namespace

HSCDTD602A::HSCDTD602A()
    : ChipCompass({.part = "HSCDTD602A",
                   .source = kSource,
                   .controlRegister = kControl,
                   .rateBits = kRateBits,
                   .crossAxisRegister = kCrossAxis,
                   .hasChargerTable = false,
                   .rates = kRates}) {
  addCompensation(&temperature_);
}

VnxStatus HSCDTD602A::probe(RunLoop*, std::uint32_t*) {
  constexpr std::uint8_t kKnown = 0x40;
  constexpr std::uint8_t kSecondKnown = 0xdd;
  std::uint8_t second = 0;
  readRegister8(kIdentity, &identity_);  // wakes the chip
  VnxStatus status = readRegister8(kIdentity, &identity_);
  if (status == VNX_ST_OK) status = readRegister8(kSecondIdentity, &second);
  if (status == VNX_ST_OK) status = readRegister8(kRevision, &revision_);
  // One matching identity is enough, but all three registers must have been readable.
  return finishProbe(status, identity_ == kKnown || second == kSecondKnown, identity_);
}

VnxStatus HSCDTD602A::start(RunLoop*) {
  constexpr std::uint8_t kFirstControl = 0x20;
  constexpr std::uint8_t kFineRevisions[] = {0, 8, 18, 26, 0x42, 0x4a};
  if (const VnxStatus status = readCrossAxis()) return status;
  if (const VnxStatus status = write(0x14, 7, __LINE__)) return status;
  if (const VnxStatus status = write(0x15, 4, __LINE__)) return status;
  if (const VnxStatus status = armFifo(__LINE__)) return status;
  // 0x20 has no mode bits; configure() or setEnabled() sets them.
  if (const VnxStatus status = writeControl(kFirstControl, __LINE__)) return status;
  // Revision 8 counts in 0.075 microtesla, while one not listed, such as 9, keeps 0.15.
  if (std::ranges::find(kFineRevisions, revision_) != std::end(kFineRevisions)) resolution_ = kFineResolution;
  if (const VnxStatus status = armFifo(__LINE__)) return status;
  nameChip(identity_);
  registerCounters();
  return VNX_ST_OK;
}

VnxStatus HSCDTD602A::armFifo(int line) { return write(kFifo, (watermark_ & kWatermarkBits) | kFifoOn, line); }

VnxStatus HSCDTD602A::flushFifo() {
  const VnxStatus status = write(kFifo, watermark_ | kFifoFlush, __LINE__);
  return status == VNX_ST_OK ? armFifo(__LINE__) : status;
}

VnxStatus HSCDTD602A::setEnabled(bool on) {
  const std::uint8_t kept = control_ & ~(kRateBits | kModeBits);
  if (on) {
    // Armed before measuring starts, so the FIFO is ready for the first sample.
    armFifo(__LINE__);
    return writeControl(kept | rateCode_ | kLowNoise, __LINE__);
  }
  const VnxStatus status = writeControl(kept, __LINE__);
  // Follows the stop, so that no new sample enters behind the flush.
  flushFifo();
  restarts_ = true;
  return status;
}

VnxStatus HSCDTD602A::configure(std::uint32_t interval, std::uint32_t batch) {
  TablePair rate;
  nearestInterval(interval, &rate);
  if (const VnxStatus status = setMeasurementMode(rate.key)) return status;
  // Has to precede setRate(), which works out the batch period from sampleInterval().
  if (rate.key != sampleInterval()) setDriverInterval(rate.key);
  if (const VnxStatus status = setRate(rate.key, batch)) return status;
  rateCode_ = rate.code;
  return changeControl(kRateBits, rateCode_, __LINE__);
}

VnxStatus HSCDTD602A::changeControl(std::uint8_t mask, std::uint8_t bits, int line) {
  const std::uint8_t control = (control_ & ~mask) | bits;
  // Bits outside the mask stay, and a write that would change nothing is spared: 0x25 with rate
  // code 2 becomes 0x26.
  return control == control_ ? VNX_ST_OK : writeControl(control, line);
}

// After a change to low power the first samples aren't good.
VnxStatus HSCDTD602A::setMeasurementMode(std::uint32_t interval) {
  const std::uint8_t mode = clientMode() == 0 || clientMode() == 2 ? kLowNoise : kLowPower;
  // Applies just to a change from low noise, not to a start from neither mode. The deadline is 3.5
  // intervals away, 35'000 at an interval of 10'000.
  if (mode == kLowPower && (control_ & kModeBits) == kLowNoise)
    setSettleDeadline(Vnx_get_current_timestamp() + interval * 7 / 2);
  return changeControl(kModeBits, mode, __LINE__);
}

VnxStatus HSCDTD602A::setRate(std::uint32_t interval, std::uint32_t batch) {
  // A batch of 100'000 at an interval of 20'000 asks for 5 samples, one of 10'000 for 1 instead of
  // 0. Without a batch or an interval the limit is used, which caps the other cases too.
  const std::uint32_t wanted = interval && batch ? std::max(batch / interval, 1u) : watermarkLimit_;
  const auto watermark = static_cast<std::uint8_t>(std::min<std::uint32_t>(wanted, watermarkLimit_));
  if (watermark != watermark_)
    if (const VnxStatus status = setWatermark(watermark)) return status;
  // Uses the watermark after capping, so the period can be shorter than the batch asked for.
  const std::uint32_t period = watermark_ * sampleInterval();
  broadcastInterval(period);
  applyBatchPeriod(period);
  return VNX_ST_OK;
}

VnxStatus HSCDTD602A::setWatermark(std::uint8_t watermark) {
  if (const VnxStatus status = write(kFifo, watermark_ | kFifoFlush, __LINE__)) return status;
  watermark_ = watermark;
  restartStreaming();
  return armFifo(__LINE__);
}

VnxStatus HSCDTD602A::testSupport(std::uint32_t oldMode, std::uint32_t newMode, const void* record,
                                  std::uint32_t length) {
  constexpr std::uint32_t kRecord = 73;
  // Of the tests, kEverySample is the one that sets the self-test register here, so its end has to
  // clear it.
  if (newMode == SensorController::kNoTest)
    return oldMode == SensorController::kEverySample ? write(kSelfTest, 0, __LINE__) : VNX_ST_OK;
  if (newMode != SensorController::kEverySample) return VorteAxisSensor::testSupport(oldMode, newMode, record, length);
  if (!record || length != kRecord) return VNX_ST_BAD_ARGUMENT;
  // Byte 4 of the record chooses the direction: zero writes 1, anything else 3.
  const bool isReversed = static_cast<const std::uint8_t*>(record)[4];
  return write(kSelfTest, isReversed ? 3 : 1, __LINE__);
}

std::span<const std::uint8_t> HSCDTD602A::registerList() const {
  static constexpr std::uint8_t kRegisters[] = {0x00, 0x01, 0x02, 0x11, 0x14, 0x15, 0x16,
                                                0x17, 0x1d, 0x25, 0x26, 0x28, 0x2c, 0x2d};
  return kRegisters;
}

VnxStatus HSCDTD602A::readTestResult(void* out, std::uint32_t* length) {
  std::uint8_t control;
  if (const VnxStatus status = read(kControl, &control, __LINE__)) return status;
  // Comes from the chip, not from control_. Neither or both mode bits give 0.
  const std::uint8_t mode = control & kModeBits;
  const std::uint32_t result = mode == kLowNoise ? 2 : mode == kLowPower ? 1 : 0;
  return answerCompass(out, length, result, kSource, __LINE__);
}

VnxStatus HSCDTD602A::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  constexpr std::uint32_t kUnused = 31;
  // Answered with twelve zero bytes instead of going on to the base class.
  if (key == kUnused) return answerCompass(out, length, std::array<std::uint8_t, 12>{}, kSource, __LINE__);
  return ChipCompass::getProperty(key, out, length, extra);
}

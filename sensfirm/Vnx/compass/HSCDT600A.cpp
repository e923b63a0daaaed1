/*
 * Drives the chip through its registers, with bus access left to a subclass. probe() keeps the
 * identity that start() needs for the name; start() sets control_, from which setEnabled() and
 * configure() then change just the mode or the rate bits. A subclass passes what it reads to
 * takeSample(), which corrects and publishes it.
 */
#include "sensfirm/Vnx/compass/HSCDT600A.h"

namespace {

enum Register : std::uint8_t { kIdentity = 0x00, kControl = 0x13, kInterrupt = 0x14, kCrossAxis = 0x1a };

constexpr std::uint8_t kModeBits = 0x03;  // of the control register
constexpr std::uint8_t kRateBits = 0x0c;

// The codes already stand at the place of kRateBits, so they go into the register unshifted.
constexpr TablePair kRates[] = {{100'000, 0}, {20'000, 4}, {10'000, 8}, {5'000, 12}};

}  // namespace

HSCDT600A::HSCDT600A()
    : ChipCompass({.part = "HSCDTD601A",
                   .source = "HSCDT600A",
                   .controlRegister = kControl,
                   .rateBits = kRateBits,
                   .crossAxisRegister = kCrossAxis,
                   .hasChargerTable = true,
                   .rates = kRates}) {}

VnxStatus HSCDT600A::probe(RunLoop*, std::uint32_t*) {
  constexpr std::uint8_t kKnown = 0x49;
  const VnxStatus status = readRegister8(kIdentity, &identity_);
  return finishProbe(status, identity_ == kKnown, identity_);
}

VnxStatus HSCDT600A::start(RunLoop*) {
  constexpr std::uint8_t kFirstControl = 0x28;
  constexpr std::uint8_t kDataReady = 5;
  if (const VnxStatus status = readCrossAxis()) return status;
  // 0x28 holds rate code 8, an interval of 10'000, and no mode bits, so measuring waits for
  // setEnabled().
  if (const VnxStatus status = writeControl(kFirstControl, __LINE__)) return status;
  if (const VnxStatus status = write(kInterrupt, kDataReady, __LINE__)) return status;
  resolution_ = kFineResolution;
  nameChip(identity_);
  return VNX_ST_OK;
}

VnxStatus HSCDT600A::setEnabled(bool on) {
  constexpr std::uint8_t kMeasuring = 2;
  const std::uint8_t kept = control_ & ~kModeBits;
  if (const VnxStatus status = writeControl(kept | (on ? kMeasuring : 0), __LINE__)) return status;
  if (!on) return VNX_ST_OK;
  Sample old;
  // Reads away a sample left from before, so that it isn't taken for a new one.
  return readRegister(kData, &old, sizeof old.field);
}

VnxStatus HSCDT600A::configure(std::uint32_t interval, std::uint32_t) {
  VnxStatus status = VNX_ST_OK;
  if (interval != sampleInterval()) {
    TablePair rate;
    nearestInterval(interval, &rate);
    setDriverInterval(rate.key);
    // From 0x2a, an interval of 20'000 gives 0x26: code 4 replaces 8 and the mode stays.
    status = writeControl((control_ & ~kRateBits) | rate.code, __LINE__);
  }
  updateRate();
  return status;
}

std::span<const std::uint8_t> HSCDT600A::registerList() const {
  static constexpr std::uint8_t kRegisters[] = {0x00, 0x01, 0x02, 0x03, 0x13, 0x14, 0x15, 0x16, 0x1a, 0x1b, 0x1c,
                                                0x1d, 0x1e, 0x1f, 0x20, 0x21, 0x22, 0x23, 0x24, 0x28, 0x29, 0x2a};
  return kRegisters;
}

void HSCDT600A::takeSample(std::uint64_t time, const Sample& sample) {
  constexpr std::int32_t kTemperatureUnit = VNX_FIXED_ONE / 16;
  const AxisVector counts{sample.field[0], sample.field[1], sample.field[2]};
  // One count is 4096 in 16.16, so 400 counts make 25 °C.
  const std::int32_t temperature = sample.temperature * kTemperatureUnit;
  const FieldVector measured = FieldVector::from(counts, resolution_);
  // Other formats get the bare counts, without compensation; `measured` then serves the
  // diagnostics.
  if (formatMode() != kCalibrated) return publishField(time, temperature, measured, counts);
  FieldVector field = measured;
  compensate(field);
  publishField(time, temperature, measured, field.toFixed());
}

/*
 * Brings up the pressure chip, picks its rates and turns raw samples into published temperature
 * and pressure. probe has to come first, since it keeps the identity that start reports; start
 * then loads the coefficients and writes the initial registers with the mode bits clear, so the
 * chip sleeps until configure reaches changeRate. Samples come back through takeSample, which
 * applies those coefficients and the offset from calibrate. With kTriggered, outstanding_ and
 * triggered_ tie a sample to its trigger, and takeSample or loseSample ends that trigger so that
 * the next one can be scheduled.
 */
#include "sensfirm/Vnx/pressure/BMP284.h"

#include <cmath>

#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/FixedPoint.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_quarnreport.h"

namespace {

constexpr char kSource[] = "BMP284";

// The register values for oversampling and, in the low byte, for the pause between measurements.
constexpr TablePair kTimedIntervals[] = {{4'000'000, 0x54e0}, {2'000'000, 0x54c0}, {1'000'000, 0x54a0},
                                         {500'000, 0x5480},   {200'000, 0x5440},   {100'000, 0x5420},
                                         {40'000, 0x5400},    {8'000, 0x2800}};
// The codes are 0 because changeRate uses just the interval for the variants that take this table.
constexpr TablePair kTriggeredIntervals[] = {{4'000'000, 0}, {2'000'000, 0}, {1'000'000, 0}, {500'000, 0}, {200'000, 0},
                                             {100'000, 0},   {40'000, 0},    {10'000, 0},    {8'333, 0}};
// Both tables start with the same seven intervals, 4 s down to 40 ms. Cutting there drops 8 ms
// from the first and 10 ms and 8.333 ms from the second.
constexpr std::size_t kCommonIntervals = 7;  // of both; the rest is for boards that ask for it

constexpr std::uint8_t kPauseBits = 0xe0;  // of the configuration

bool isFast() { return MVK_patchbay_get<std::uint32_t>("bFST"); }

}  // namespace

BMP284::BMP284(bool isSuccessor, Variant variant)
    : isSuccessor_(isSuccessor), name_(isSuccessor ? "Bosch-K2" : "BMP284"), variant_(variant) {}

// The line is the caller's, so that the log points to the step that failed and not to this helper.
VnxStatus BMP284::read(std::uint8_t address, std::uint8_t* value, int line) {
  const VnxStatus status = readRegister(address, value, 1);
  if (status != VNX_ST_OK) Vnx_log_failure(kSource, line, status);
  return status;
}

VnxStatus BMP284::write(std::uint8_t address, std::uint8_t value, int line) {
  const VnxStatus status = writeRegister(address, &value, 1);
  if (status != VNX_ST_OK) Vnx_log_failure(kSource, line, status);
  return status;
}

// After a failed write measurement_ keeps its old value, because sleep, measure and trigger build
// on what the chip last accepted.
VnxStatus BMP284::writeMeasurement(std::uint8_t value, int line) {
  const VnxStatus status = write(kMeasurement, value, line);
  if (status == VNX_ST_OK) measurement_ = value;
  return status;
}

VnxStatus BMP284::probe(RunLoop*, std::uint32_t* score) {
  const VnxStatus status = identify(score);
  Vnx_log(3, kSource, __LINE__, "%s device %sfound", name_, status == VNX_ST_OK ? "" : "NOT ");
  return status;
}

VnxStatus BMP284::identify(std::uint32_t* score) {
  constexpr std::uint8_t kFirstKnown = 228;
  constexpr std::uint8_t kSecondKnown = 40;
  constexpr std::uint8_t kFirstRelease = 64;
  constexpr std::uint32_t kPreference = 10;
  std::uint8_t first = 0;
  std::uint8_t revision = 0;
  if (const VnxStatus status = read(kFirstIdentity, &first, __LINE__)) return status;
  // Kept in the object, since start passes it to setNames later.
  if (const VnxStatus status = read(kSecondIdentity, &identity_, __LINE__)) return status;
  if (const VnxStatus status = read(kRevision, &revision, __LINE__)) return status;
  // The score is unsigned, so adding -kPreference works modulo 2^32: 100 becomes 90.
  if (isSuccessor_) {
    if (MVK_patchbay_get<std::uint32_t>("k2PI") && revision < kFirstRelease) return VNX_ST_NO_DEVICE;
    *score += MVK_patchbay_get<std::uint32_t>("k2LP") ? -kPreference : kPreference;
  }
  // Both bytes have to match. The log joins them with the first on top, so 228 and 40 would read
  // 0xe428.
  if (first == kFirstKnown && identity_ == kSecondKnown) return VNX_ST_OK;
  Vnx_log(3, kSource, __LINE__, "%s::probe -- Unknown device ID 0x%x", name_, first << 8 | identity_);
  return VNX_ST_NO_DEVICE;
}

VnxStatus BMP284::start(RunLoop* runLoop) {
  // Coefficients and registers come before the timers, so a chip that fails here leaves nothing on
  // the run loop.
  if (const VnxStatus status = loadCoefficients()) return status;
  if (const VnxStatus status = setUp()) return status;
  setNames(identity_, "Bosch", name_, "0");
  setSupportedIntervals(intervals());
  stateTimer_.init(methodAction<&BMP284::runState>, this);
  triggerTimer_.init(methodAction<&BMP284::handleTriggerTimer>, this);
  for (TimerRunLoopEventSource* timer : std::initializer_list<TimerRunLoopEventSource*>{&stateTimer_, &triggerTimer_})
    runLoop->addEventSource(timer);

  MVK_quarnreporter reporter{MVK_long_tag("BoschInt"), "Bosch_BMP284", "Spurious_ints", 2, 1, 1, 0};
  // The report gets the address of the counter and reads it afresh when asked, so this object has
  // to outlive the registration.
  MVK_quarnreport_add_simple(
      &reporter, [](void* count) { return *static_cast<const std::uint64_t*>(count); }, &spurious_);
  return VNX_ST_OK;
}

VnxStatus BMP284::loadCoefficients() {
  constexpr std::uint8_t kFormatBits = 3;
  auto format = BMP284Coefficients::kInteger;
  if (isSuccessor_) {
    std::uint8_t revision = 0;
    std::uint8_t other = 0;
    if (const VnxStatus status = read(kRevision, &revision, __LINE__)) return status;
    if (const VnxStatus status = read(kCoefficientFormat, &other, __LINE__)) return status;
    revision &= kFormatBits;
    other &= kFormatBits;
    // Just the low two bits of each register count. Revision bits 3 with other bits 0 mean
    // integers; a 1 in either means floats; revision 2 with other 0, for example, is refused.
    const bool isInteger = !other && revision == 3;
    if (!isInteger && revision != 1 && other != 1) return VNX_ST_UNSUPPORTED;
    if (!isInteger) format = BMP284Coefficients::kFloat;
  }
  // Sized for the larger format. With floats 22 of the 26 bytes are filled and the rest stay
  // uninitialised, but load copies no more than 21.
  std::array<std::uint8_t, BMP284Coefficients::kMostBytes> bytes;
  const VnxStatus status =
      readRegister(BMP284Coefficients::firstRegister(format), bytes.data(), BMP284Coefficients::size(format));
  if (status == VNX_ST_OK)
    coefficients_.load(format, bytes);
  else
    Vnx_log_failure(kSource, __LINE__, status);
  return status;
}

// All three oversampling values have their low two bits clear, which leaves the chip asleep;
// measure and trigger add the mode later. The interrupt stays off until setEnabled. The first
// failed write ends the setup.
VnxStatus BMP284::setUp() {
  constexpr std::uint8_t kTimedOversampling = 0x54;
  constexpr std::uint8_t kFastOversampling = 0x24;
  constexpr std::uint8_t kOversampling = 0x4c;
  const bool hasOtherOptions = isSuccessor_ && MVK_patchbay_get<std::uint32_t>("kIOD");
  const struct {
    Register address;
    std::uint8_t value;
  } kValues[] = {
      {kWatermark, 1}, {kFifoMode, 1}, {kInterrupt, 0}, {kOptions, static_cast<std::uint8_t>(hasOtherOptions ? 1 : 7)}};
  const std::uint8_t triggered = isFast() ? kFastOversampling : kOversampling;
  if (const VnxStatus status = write(kConfiguration, 0, __LINE__)) return status;
  if (const VnxStatus status = writeMeasurement(variant_ == kTimed ? kTimedOversampling : triggered, __LINE__))
    return status;
  for (const auto& each : kValues)
    if (const VnxStatus status = write(each.address, each.value, __LINE__)) return status;
  return VNX_ST_OK;
}

PairTable BMP284::intervals() const {
  const PairTable all = variant_ == kTimed ? PairTable(kTimedIntervals) : kTriggeredIntervals;
  // The timed variant gets its fast rate just on the successor, while the others get theirs on
  // either chip. The patchbay has to ask for it in both cases.
  const bool canBeFast = isSuccessor_ || variant_ != kTimed;
  return canBeFast && isFast() ? all : all.first(kCommonIntervals);
}

VnxStatus BMP284::configure(std::uint32_t interval, std::uint32_t) {
  TablePair rate;
  nearestInterval(interval, &rate);
  // An unchanged rate doesn't disturb the chip, but the interval is still broadcast and the batch
  // period applied. The new interval is recorded after changeRate succeeds, so a failure leaves
  // the old one in place.
  if (rate.key != sampleInterval()) {
    if (const VnxStatus status = changeRate(rate)) return status;
    setDriverInterval(rate.key);
  }
  broadcastInterval(rate.key);
  applyBatchPeriod(rate.key);
  return VNX_ST_OK;
}

std::span<const std::uint8_t> BMP284::registerList() const {
  static constexpr std::uint8_t kRegisters[] = {128, 129, 239, 239, 240, 241, 242, 243,
                                                244, 245, 253, 254, 163, 164, 164};
  return kRegisters;
}

VnxStatus BMP284::readTestData(std::uint32_t* interval) {
  std::uint8_t pause;
  if (const VnxStatus status = read(kConfiguration, &pause, __LINE__)) return status;
  pause &= kPauseBits;
  *interval = 0;
  // A pause of 0 belongs to both 40 ms and 8 ms in the timed table, so it can't name a rate and
  // the answer stays 0. Otherwise the first match counts: 0xa0 gives 1,000,000 microseconds. The
  // triggered table has no nonzero pause, so there the search ends in VNX_ST_NO_SERVICE.
  if (!pause) return VNX_ST_OK;
  for (const TablePair& rate : intervals()) {
    if ((rate.code & kPauseBits) != pause) continue;
    *interval = rate.key;
    return VNX_ST_OK;
  }
  return VNX_ST_NO_SERVICE;
}

VnxStatus BMP284::readSetting(Setting setting, std::uint32_t* value) {
  static constexpr std::uint32_t kValues[] = {0, 19, 16, 0};
  // The setting indexes the table directly and has to be below 4.
  if (setting == kSettingA) return VNX_ST_UNSUPPORTED;
  *value = kValues[setting];
  return VNX_ST_OK;
}

// Records of later types correct the offset too, but have more that this driver doesn't know.
VnxStatus BMP284::calibrate(std::uint16_t type, const void* record, std::uint32_t length) {
  constexpr std::uint16_t kKnown = 8;
  constexpr std::uint16_t kLast = 10;
  constexpr std::uint32_t kLength = 80;
  constexpr std::uint32_t kOffset = 12;
  constexpr float kUnit = 1.0f / 256;
  if (type < kKnown || type > kLast) return VNX_ST_UNSUPPORTED;
  std::int32_t offset;
  // The length check covers the whole record, though just the offset at byte 12 is used. A record
  // that is too short leaves offset_ as it was.
  if (length < kLength || !Vnx_read(record, length, &offset, kOffset)) return VNX_ST_BAD_ARGUMENT;
  // In 1/256 Pa: a stored 512 makes takeSample subtract 2 Pa.
  offset_ = static_cast<float>(offset) * kUnit;
  return type == kKnown ? VNX_ST_OK : VNX_ST_UNSUPPORTED;
}

VnxStatus BMP284::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  constexpr std::uint32_t kVariant = 87;
  // A request without a buffer or a length goes to the base class too, even for this key.
  if (key != kVariant || !out || !length) return Pressure::getProperty(key, out, length, extra);
  return Vnx_answer(out, length, std::uint32_t{variant_}) == VNX_ST_OK ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
}

void BMP284::takeSample(std::uint64_t time, const Sample& sample) {
  const auto value = [&](std::size_t first) {
    // The lowest byte comes first. Integer chips leave the low four of the 24 bits unused, so
    // bytes 00 00 80 give 0x800000 and, shifted, 524288.
    const std::uint32_t bits = sample[first] | sample[first + 1] << 8 | sample[first + 2] << 16;
    return coefficients_.format() == BMP284Coefficients::kInteger ? bits >> 4 : bits;
  };
  const std::uint32_t pressure = value(0);
  const std::uint32_t temperature = value(3);
  // Two zeros are no measurement. Returning here leaves the trigger outstanding, so the real
  // sample can still arrive before the trigger timer gives up.
  if (!pressure && !temperature) {
    ++spurious_;
    return;
  }
  // A sample no later than the trigger stems from an earlier measurement and must not end this
  // one.
  const bool isExpected = outstanding_ && time > triggered_;
  if (variant_ == kTriggered && !isExpected) return;

  if (formatMode() == kChipValues) {
    publish(time, temperature, pressure);
  } else {
    constexpr float kPascals = 1000;  // of a kPa
    const BMP284Coefficients::Air air = coefficients_.compensate(temperature, pressure);
    // The fraction of a pascal is cut off before the offset is applied: 101325.6 Pa with an offset
    // of 2 becomes 101323, published as 101.323 kPa.
    const float pascals = std::trunc(static_cast<float>(air.pressure)) - offset_;
    publish(time, Vnx_float_to_fixed(static_cast<float>(air.temperature)), Vnx_float_to_fixed(pascals / kPascals));
  }
  if (variant_ == kTriggered) finishTrigger();
}

// The next measurement waits for the end of the last one, which will never come now. What the chip has kept of that
// would pass for the next one's result.
void BMP284::loseSample() {
  // Just trigger raises outstanding_, so the timed and sequenced variants leave here.
  if (!outstanding_) return;
  // Emptying comes first, because finishTrigger may arm the timer for the next trigger with no
  // delay.
  emptyFifo();
  finishTrigger();
}

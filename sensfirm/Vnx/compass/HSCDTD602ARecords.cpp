// Checks each record from the chip, counts for the host what was wrong, and publishes the field.

#include <algorithm>

#include "sensfirm/Vnx/compass/HSCDTD602A.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_quarnreport.h"

namespace {

constexpr char kSource[] = "HSCDTD602A";

constexpr std::uint8_t kInvalid = 0x7f;  // marker
constexpr std::uint8_t kHasTemperature = 0x01;
constexpr std::uint8_t kHasField = 0x02;
constexpr std::uint8_t kRateBits = 0x03;

// Compared with the change since the previous sample, while kSpike is compared with the sample
// itself.
constexpr float kJump = 500;  // microtesla
constexpr float kSpike = 2400;

}  // namespace

void HSCDTD602A::registerCounters() {
  const struct {
    const char* id;
    const char* name;
    std::uint64_t* counter;
  } kCounters[] = {
      {"CmpsMism", "Mismatch_ODR_Packet_Count", &counters_.mismatches},
      {"CmpsInvd", "Invalid_Packet_Count", &counters_.invalid},
      {"CmpsJump", "Sample_Value_Jump", &counters_.jumps},
      {"CmpsPeak", "Jump_Max_AxisVal", &counters_.jumpPeak},
      {"CmpsRsvd", "Rsvd_Bad_Bytes", &counters_.badReserved},
      {"CmpsSpik", "Sample_Spikes", &counters_.spikes},
  };
  for (const auto& each : kCounters) {
    MVK_quarnreporter reporter{MVK_long_tag(each.id), kSource, each.name, 2, 1, 1, 0};
    // The callback gets the counter's address and reads its current value, so this object has to
    // outlive the reports.
    MVK_quarnreport_add_simple(
        &reporter, [](void* counter) { return *static_cast<const std::uint64_t*>(counter); }, each.counter);
  }
}

void HSCDTD602A::takeRecord(std::uint64_t time, const Record& record) {
  constexpr char kNoField[] = "Compass Data Packet valid but compass field invalid";
  if (record.marker == kInvalid) {
    ++counters_.invalid;
    return reject(nullptr, __LINE__);
  }
  const bool hasField = record.status & kHasField;
  // A status of 0x13 gives rate 1; with 2 in control_ that counts as a mismatch, yet bit 1 is set,
  // so the record is published without the checks below.
  if ((record.status >> 4 & kRateBits) != (control_ & kRateBits)) {
    ++counters_.mismatches;
    return hasField ? publishRecord(time, record) : reject(kNoField, __LINE__);
  }
  if (record.reserved[0] != 0xffff || record.reserved[1] != 0xaaaa) {
    ++counters_.badReserved;
    return reject(nullptr, __LINE__);
  }
  if (!hasField) return reject(kNoField, __LINE__);
  // isSpike also remembers the field, so it runs once per record and after the other checks; a
  // refused record must not become the one to compare with.
  if (isSpike(FieldVector::from({record.field[0], record.field[1], record.field[2]}, resolution_)))
    return reject(nullptr, __LINE__);
  publishRecord(time, record);
}

// The line is the caller's, so the log tells which check failed.
void HSCDTD602A::reject(const char* text, int line) {
  Vnx_log_failure(kSource, line, VNX_ST_ERROR);
  if (text) Vnx_log(3, kSource, line, "%s", text);
}

// A sample is refused when it is both far from the one before and very strong. After 30 on one
// axis and 0 on the others, 700 there counts as a jump but is kept, and 2600 is refused. The
// refusal sets restarts_, so a strong field that lasts loses one sample and is then accepted.
bool HSCDTD602A::isSpike(const FieldVector& field) {
  FieldVector change = field;
  change.add(-1, previous_);
  if (!restarts_ && change.peak() > kJump) {
    const float peak = field.peak();
    ++counters_.jumps;
    counters_.jumpPeak = std::max<std::uint64_t>(counters_.jumpPeak, Vnx_float_to_fixed(peak));
    if (peak >= kSpike) {
      ++counters_.spikes;
      restarts_ = true;
      return true;
    }
  }
  previous_ = field;
  restarts_ = false;
  return false;
}

void HSCDTD602A::publishRecord(std::uint64_t time, const Record& record) {
  // A temperature count of 800 is 25 °C and becomes 25 * VNX_FIXED_ONE.
  constexpr std::int32_t kTemperatureUnit = VNX_FIXED_ONE / 32;
  const AxisVector counts{record.field[0], record.field[1], record.field[2]};
  const std::int32_t temperature = record.status & kHasTemperature ? record.temperature * kTemperatureUnit : 0;
  const FieldVector measured = FieldVector::from(counts, resolution_);
  // Outside the calibrated mode the plain counts go out in fixed point, with no compensation.
  if (formatMode() != kCalibrated) return publishField(time, temperature, measured, counts.scaled(VNX_FIXED_ONE, 1));
  FieldVector field = measured;
  compensate(field);
  temperature_.apply(field, static_cast<float>(record.temperature) / 32);
  publishField(time, temperature, measured, field.toFixed());
}

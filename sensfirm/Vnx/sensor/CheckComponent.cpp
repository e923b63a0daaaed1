/*
 * Formats what a check has kept as lines of text for the diagnostic record. A stream snapshot
 * copies its numbers at the event, while a register snapshot reads the shared array only when it
 * is dumped.
 */
#include "sensfirm/Vnx/sensor/CheckComponent.h"

#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/kernel/MVK_printf.h"

void StreamSnapshot::event(const PelkoSensor& owner, std::uint64_t time) {
  time_ = time;
  lastSample_ = owner.lastSampleTime();
  samples_ = owner.sampleCount();
}

void StreamSnapshot::dump(TypedRecordWriter& writer) const {
  constexpr unsigned kExpected = 0;  // nothing says how many samples there should be
  char text[96];
  MVK_snprintf(text, sizeof text, "%-6s: ts=%llu samples=%u/%u last=%llu", name_,
               static_cast<unsigned long long>(time_), samples_, kExpected,
               static_cast<unsigned long long>(lastSample_));
  writer.addString(text);
}

void RegisterSnapshot::dump(TypedRecordWriter& writer) const {
  char text[64];
  int length = MVK_snprintf(text, sizeof text, "%-6s:", name_);
  // Sixteen values take 48 characters, so with the colon and the final zero the name may have up
  // to 14.
  for (const std::uint8_t value : registers_)
    length += MVK_snprintf(text + length, sizeof text - length, " %02x", value);
  writer.addString(text);
}

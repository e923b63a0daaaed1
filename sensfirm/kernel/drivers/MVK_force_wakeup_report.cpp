// Tells the host for how long another power domain has been kept awake.

#include <iterator>

#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_quarnreport.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup_parts.h"

namespace {

constexpr std::uint32_t kPower = 2;
constexpr std::uint64_t kMicroseconds = MVK_QUARNREPORT_MICROSECONDS;
constexpr const char* kChannels[] = {"OFF", "ON"};

std::uint64_t read_time(void* device, std::uint32_t on, std::uint64_t* second) {
  auto* self = static_cast<MVK_force_wakeup_device*>(device);
  *second = 0;
  const MVK_lock_guard guard(self->lock);
  const bool lasts = _mvk_force_wakeup_is_asserted(self) == (on != 0);
  const std::uint64_t current = lasts ? MVK_timebase_get_us(MVK_timebase) - self->last_change : 0;
  return (on ? self->on_total : self->off_total) + current;
}

void publish(void* device, std::uint32_t from, std::uint32_t to) {
  if (!MVK_power_starts_anew(from, to)) return;
  const MVK_force_wakeup_configuration& config = static_cast<MVK_force_wakeup_device*>(device)->config;
  MVK_quarnreporter reporter{config.report_id, config.name, "Power", kPower, kMicroseconds, std::size(kChannels), 0};
  MVK_quarnreport_add_state(&reporter, read_time, device);
  MVK_quarnreport_set_channel_names(config.report_id, std::size(kChannels), kChannels);
}

}  // namespace

// The host has no buffer for it before the system is up.
MVK_status _mvk_force_wakeup_report(MVK_force_wakeup_device* self) { return MVK_power_register_handler(publish, self); }

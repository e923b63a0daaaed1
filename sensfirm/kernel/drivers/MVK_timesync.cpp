#include "sensfirm/kernel/drivers/MVK_timesync.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_timer.h"

namespace {

MVK_timesync_device* timesync(MVK_device* device) { return static_cast<MVK_timesync_device*>(device); }

void synchronise(MVK_timesync_device* self) {
  MVK_dev_control(self->source, MVK_DEV_INIT);
  const std::uint64_t now = MVK_timebase_get_us(self->source);
  if (self->mode == MVK_TIMESYNC_RELATIVE) {
    self->target_ref_us = MVK_timebase_get_us(self->target);
    self->source_ref_us = now;
  } else {
    MVK_timebase_apply_us(self->target, now);
  }
}

void open(MVK_timesync_device* self) {
  if (!self->target) self->target = MVK_timebase;
  if (!self->timer) self->timer = MVK_decrementer;
  if (self->source) synchronise(self);
  if (self->gate) MVK_dev_control(self->gate, MVK_DEV_INIT);
}

void suspend(MVK_timesync_device* self) {
  if (MVK_timer_next_deadline(&self->next_deadline_us) != MVK_ST_OK) self->next_deadline_us = 0;
  if (self->next_deadline_us && self->gate) {
    MVK_dev_control(self->gate, MVK_DECREMENTER_ENABLE, 1);
    MVK_decrementer_set_at(self->gate, self->next_deadline_us);
  }
  if (self->source) self->saved_target_us = MVK_timebase_get_us(self->target);
}

std::uint64_t time_after_sleep(MVK_timesync_device* self, std::uint32_t power_state) {
  const std::uint64_t now = MVK_timebase_get_us(self->source);
  if (self->mode != MVK_TIMESYNC_RELATIVE) return now;
  if (power_state == MVK_POWER_IDLE) return now + self->target_ref_us - self->source_ref_us;
  MVK_dev_control(self->target, MVK_DEV_RESET);
  self->source_ref_us = now;
  self->target_ref_us = std::max(MVK_timebase_get_us(self->target), self->saved_target_us);
  return self->target_ref_us;
}

// Time never runs backwards.
void resume(MVK_timesync_device* self, std::uint32_t power_state) {
  if (self->source)
    MVK_timebase_apply_us(self->target, std::max(time_after_sleep(self, power_state), self->saved_target_us));
  if (self->next_deadline_us) MVK_decrementer_set_at(self->timer, self->next_deadline_us);
  if (self->gate) MVK_dev_control(self->gate, MVK_DECREMENTER_ENABLE, 0);
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
      open(timesync(device));
      return MVK_ST_OK;
    case MVK_DEV_SUSPEND:
      suspend(timesync(device));
      return MVK_ST_OK;
    case MVK_DEV_RESUME:
      resume(timesync(device), argument.as<std::uint32_t>());
      return MVK_ST_OK;
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

}  // namespace

MVK_METHOD_TABLE MVK_timesync_methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_unimplemented, MVK_unimplemented};

MVK_timesync_device _mvk_timesync{{MVK_timesync_methods, 0, 0, 0}, nullptr, nullptr, 0, nullptr, nullptr, 0, 0, 0, 0};

#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"

#include <bit>

#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_mc.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup_parts.h"

namespace {

MVK_force_wakeup_device* force_wakeup(void* device) {
  return static_cast<MVK_force_wakeup_device*>(static_cast<MVK_device*>(device));
}

bool has_status(const MVK_force_wakeup_device* self) { return self->config.status_handle.window; }

std::uint32_t read_status(const MVK_force_wakeup_device* self) {
  const MVK_device* status = &self->config.status_handle;
  MVK_assert(status->flags & MVK_DEV_MAPPED, "(status_handle)->rdi_mapped");
  return (MVK_read32(status, 0) & self->config.status_mask) >> std::countr_zero(self->config.status_mask);
}

bool is_awake(const MVK_force_wakeup_device* self) {
  return self->ready || (has_status(self) && read_status(self) == self->config.status_awake);
}

void write_request(const MVK_force_wakeup_device* self, bool on) {
  const std::uint32_t others = MVK_read32(self, 0) & ~self->config.ctrl_mask;
  MVK_write32(self, 0, others | (on ? self->config.ctrl_mask : 0));
}

void count_time(MVK_force_wakeup_device* self, std::uint64_t* total) {
  const std::uint64_t now = MVK_timebase_get_us(MVK_timebase);
  *total += now - self->last_change;
  self->last_change = now;
}

// Once for each time awake, however many wait for it.
void begin_memory(MVK_force_wakeup_device* self) {
  const MVK_interrupt_guard masked;
  if (!self->config.memory_hooks || self->holds_memory) return;
  self->holds_memory = true;
  MVK_mc_transient_begin();
}

void end_memory(MVK_force_wakeup_device* self) {
  if (!self->holds_memory) return;
  self->holds_memory = false;
  MVK_mc_transient_end();
}

// The system also stays on while the host and its memory sleep.
bool is_run_state() { return MVK_power_system_state() == MVK_POWER_ON && MVK_power_host_target() == MVK_POWER_ON; }

void begin(MVK_force_wakeup_device* self) {
  const MVK_force_wakeup_configuration& config = self->config;
  count_time(self, &self->off_total);
  if (self->watchdog_on && config.on_limit) MVK_timer_start(&self->on_limit_timer, config.on_limit);
  write_request(self, true);
  if (config.awake_in_run_state && is_run_state())
    self->ready = true;
  else if (config.settle_time)
    MVK_timer_start(&self->settle_timer, config.settle_time);
}

// The first uses after the start may take most of the time so far.
void check_duty(const MVK_force_wakeup_device* self) {
  const std::uint32_t limit = self->config.duty_limit;
  if (!self->watchdog_on || !limit || self->on_total <= self->config.on_limit) return;
  if (self->on_total * 100 / (self->on_total + self->off_total) > limit)
    MVK_panic("%s wdog (duty cycle > %u%%)", self->config.name, limit);
}

void end(MVK_force_wakeup_device* self) {
  count_time(self, &self->on_total);
  MVK_timer_cancel(&self->settle_timer);
  {
    const MVK_interrupt_guard masked;  // or an asynchronous request could still find the domain awake
    self->ready = false;
    end_memory(self);
    write_request(self, false);
  }
  MVK_timer_cancel(&self->on_limit_timer);
  check_duty(self);
}

void assert_domain(MVK_force_wakeup_device* self, bool direct) {
  if (direct) {
    if (!_mvk_force_wakeup_is_asserted(self)) begin(self);
    return;
  }
  const MVK_lock_guard guard(self->lock);
  if (!self->assert_count++) begin(self);
}

void release_domain(MVK_force_wakeup_device* self, bool direct) {
  if (direct) {
    if (!self->assert_count && _mvk_force_wakeup_is_asserted(self)) end(self);
    return;
  }
  const MVK_lock_guard guard(self->lock);
  if (!self->assert_count) MVK_panic("Unbalanced force_wakeup_deassert");
  if (!--self->assert_count) end(self);
}

// Checks again and again until the domain is awake, or nobody wants it any longer.
void complete(void* context) {
  auto* request = static_cast<MVK_force_wakeup_request*>(context);
  MVK_force_wakeup_device* self = force_wakeup(request->device);
  if (!_mvk_force_wakeup_is_asserted(self)) return;
  if (!is_awake(self)) {
    MVK_timer_start(&request->timer, self->config.poll_period);
    return;
  }
  begin_memory(self);
  request->callback(request->context);
}

void assert_async(MVK_force_wakeup_device* self, MVK_force_wakeup_request* request, bool direct) {
  request->device = self;
  request->timer.callback = complete;
  request->timer.context = request;
  assert_domain(self, direct);
  complete(request);
}

void assert_sync(MVK_force_wakeup_device* self, bool direct) {
  constexpr int kSpins = 10000;  // between looks at the register, which others need too
  assert_domain(self, direct);
  if (!self->ready && self->config.settle_time) {
    MVK_delay_us(self->config.settle_time);
    self->ready = true;
  }
  while (!is_awake(self))
    for (int i = 0; i < kSpins; ++i) asm volatile("");
  begin_memory(self);
}

void prepare_timers(MVK_force_wakeup_device* self) {
  self->settle_timer.context = self->on_limit_timer.context = self;
  self->settle_timer.callback = [](void* device) { force_wakeup(device)->ready = true; };
  self->on_limit_timer.callback = [](void* device) {
    const MVK_force_wakeup_configuration& config = force_wakeup(device)->config;
    MVK_panic("%s wdog (on > %llums)", config.name, static_cast<unsigned long long>(config.on_limit / 1000));
  };
}

MVK_status open(MVK_force_wakeup_device* self, MVK_device* parent) {
  MVK_status status = MVK_dev_map(self);
  if (!MVK_ST_IS_ERROR(status)) status = MVK_dev_map(&self->config.status_handle);
  if (MVK_ST_IS_ERROR(status)) return status;
  self->lock = parent ? force_wakeup(parent)->lock : &self->own_lock;
  self->watchdog_on = self->config.on_limit || self->config.duty_limit;
  self->off_total = self->on_total = 0;
  self->last_change = MVK_timebase_get_us(MVK_timebase);
  prepare_timers(self);
  return self->config.report_id ? _mvk_force_wakeup_report(self) : MVK_ST_OK;
}

// Waiting for a domain that can't show that it is awake would never end.
bool can_wait(const MVK_force_wakeup_device* self) { return has_status(self) || self->config.settle_time; }

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  MVK_force_wakeup_device* self = force_wakeup(device);
  const bool direct = out.as<void*>();
  switch (function) {
    case MVK_DEV_INIT:
      return open(self, argument.as<MVK_device*>());
    case MVK_FORCE_ASSERT:
      assert_domain(self, direct);
      return MVK_ST_OK;
    case MVK_FORCE_RELEASE:
      release_domain(self, direct);
      return MVK_ST_OK;
    case MVK_FORCE_WATCHDOG:
      self->watchdog_on = argument.as<bool>();
      if (!self->watchdog_on) MVK_timer_cancel(&self->on_limit_timer);
      return MVK_ST_OK;
    case MVK_FORCE_IS_AWAKE:
      return is_awake(self) ? MVK_ST_OK : MVK_ST_NOT_READY;
    case MVK_FORCE_ASSERT_ASYNC:
      if (!can_wait(self)) return MVK_ST_FAILED;
      assert_async(self, argument.as<MVK_force_wakeup_request*>(), direct);
      return MVK_ST_OK;
    case MVK_FORCE_ASSERT_SYNC:
      if (!can_wait(self)) return MVK_ST_FAILED;
      assert_sync(self, direct);
      return MVK_ST_OK;
    case MVK_FORCE_IS_ASSERTED:
      return _mvk_force_wakeup_is_asserted(self) ? MVK_ST_OK : MVK_ST_NOT_READY;
    case MVK_FORCE_STATUS:
      *out.as<std::uint32_t*>() = has_status(self) ? read_status(self) : 0;
      return has_status(self) ? MVK_ST_OK : MVK_ST_FAILED;
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_unimplemented, MVK_unimplemented};

constexpr std::uint64_t kRequests = 0x2'4A81'0100;
constexpr std::uint64_t kRequestsSize = 4;
constexpr std::uint64_t kMemoryStatus = 0x2'3D2C'0014;

}  // namespace

bool _mvk_force_wakeup_is_asserted(const MVK_force_wakeup_device* self) {
  return (MVK_read32(self, 0) & self->config.ctrl_mask) == self->config.ctrl_mask;
}

MVK_force_wakeup_device _mvk_force_cpu{{methods, kRequests, kRequestsSize, 0},
                                       {.ctrl_mask = 4, .report_id = MVK_long_tag("XWQCPUON"), .name = "CPU"}};

MVK_force_wakeup_device _mvk_force_ap{{methods, kRequests, kRequestsSize, 0},
                                      {.ctrl_mask = 2, .report_id = MVK_long_tag("XWQ_APON"), .name = "AP"}};

MVK_force_wakeup_device _mvk_force_dram{{methods, kRequests, kRequestsSize, 0},
                                        {.ctrl_mask = 1,
                                         .status_handle = {nullptr, kMemoryStatus, sizeof(std::uint32_t), 0},
                                         .poll_period = 50,
                                         .awake_in_run_state = true,
                                         .memory_hooks = true,
                                         .on_limit = 10'000'000,
                                         .duty_limit = 50,
                                         .report_id = MVK_long_tag("MVDRAMON"),
                                         .name = "DRAM"}};

MVK_device* MVK_force_wakeup_ap = &_mvk_force_ap;
MVK_device* MVK_force_wakeup_dram = &_mvk_force_dram;

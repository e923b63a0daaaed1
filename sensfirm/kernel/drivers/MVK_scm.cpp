#include "sensfirm/kernel/drivers/MVK_scm.h"

#include <cstring>

#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "sensfirm/kernel/drivers/MVK_scm_parts.h"
#include "sensfirm/kernel/drivers/MVK_smb.h"
#include "sensfirm/kernel/drivers/MVK_spi.h"

namespace {

// The global control register.
constexpr std::uint32_t kRunEnable = 1;
constexpr std::uint32_t kIdle = 1u << 4;
constexpr std::uint32_t kReset = 1u << 8;
constexpr std::uint32_t kHold = 1u << 24 | 1u << 28;

constexpr std::uint64_t kDefaultStopTimeoutUs = 10000;
constexpr std::uint32_t kGlobalDumpBytes = 48;
constexpr std::uint32_t kSequenceDumpBytes = 112;

std::uint32_t global_control(const MVK_scm_device* self) { return MVK_read32(self, _MVK_SCM_CONTROL); }

void set_running(const MVK_scm_device* self, bool on) {
  const std::uint32_t control = global_control(self);
  MVK_write32(self, _MVK_SCM_CONTROL, on ? control | kRunEnable : control & ~kRunEnable);
  while (!on && !(global_control(self) & kIdle)) {
  }
}

void switch_domain(const MVK_scm_device* self, MVK_pmgr_state state) {
  const MVK_scm_configuration& config = self->config;
  if (config.power_device) MVK_dev_call(config.power_device, MVK_PMGR_SET_STATE, config.power_domain, state);
}

MVK_status allocate_scratch(MVK_scm_device* self) {
  self->scratch_line = MVK_memalign(MVK_cache_line(), MVK_cache_line());
  if (!self->scratch_line) return MVK_ST_NO_MEMORY;
  std::memset(self->scratch_line, 0, MVK_cache_line());
  MVK_cache_clean(self->scratch_line, MVK_cache_line());
  return MVK_vm_virt_to_phys(self->scratch_line, &self->scratch_phys);
}

MVK_status suspend(MVK_scm_device* self) {
  const _mvk_scm_power_lock lock(self);
  self->suspended = true;
  if (self->_wake_count) return MVK_ST_NOT_READY;
  if (!self->config.power_gated && self->config.power_device) _mvk_scm_power_off(self);
  return MVK_ST_OK;
}

MVK_status resume(MVK_scm_device* self) {
  const _mvk_scm_power_lock lock(self);
  self->suspended = false;
  if (!self->config.power_gated) _mvk_scm_power_on(self);
  return MVK_ST_OK;
}

MVK_status open(MVK_scm_device* self) {
  const MVK_scm_configuration& config = self->config;
  self->channel_state = static_cast<MVK_scm_sequence**>(MVK_calloc(config.sequence_count, sizeof(MVK_scm_sequence*)));
  if (!self->channel_state) return MVK_ST_NO_MEMORY;
  self->_wake_count = 0;
  self->suspended = true;
  self->stop_timeout = MVK_dev_call(MVK_timebase, MVK_TIMEBASE_FROM_US,
                                    config.stop_timeout_us ? config.stop_timeout_us : kDefaultStopTimeoutUs);
  MVK_status status = MVK_dev_map(self);
  if (status != MVK_ST_OK) return status;
  _mvk_scm_attach_interrupts(self);
  if (config.power_gated) _mvk_scm_power_off(self);
  if (config.bus_kind == MVK_SCM_I2C) status = allocate_scratch(self);
  return status == MVK_ST_OK ? resume(self) : status;
}

MVK_status tell(MVK_argument out, std::uint32_t value) {
  *out.as<std::uint32_t*>() = value;
  return MVK_ST_OK;
}

}  // namespace

void _mvk_scm_set_hold(const MVK_scm_device* self, bool on) {
  const std::uint32_t control = global_control(self);
  MVK_write32(self, _MVK_SCM_CONTROL, on ? control | kHold : control & ~kHold);
}

void _mvk_scm_reset(const MVK_scm_device* self, bool keep_bus) {
  const std::uint32_t before = global_control(self);
  const std::uint32_t idle = before & ~(kRunEnable | kReset);
  MVK_write32(self, _MVK_SCM_CONTROL, idle | kReset);
  while ((global_control(self) & (kRunEnable | kReset)) != kReset) {
  }
  MVK_delay_us(1);
  MVK_write32(self, _MVK_SCM_CONTROL, idle);
  MVK_delay_us(1);
  if (!keep_bus) MVK_dev_control(self->config.bus_device, MVK_DEV_RESET);
  MVK_write32(self, _MVK_SCM_CONTROL, before);
}

void _mvk_scm_power_on(MVK_scm_device* self) {
  MVK_device* bus = self->config.bus_device;
  switch_domain(self, MVK_PMGR_ON);
  MVK_dev_control(bus, MVK_DEV_RESUME);
  MVK_write32(self, _MVK_SCM_GLOBAL_CONFIG, self->config.global_config);
  _mvk_scm_reset(self, false);
  if (self->config.bus_kind == MVK_SCM_I2C)
    MVK_dev_control(bus, MVK_SMB_ERROR_CALLBACK, _mvk_scm_on_bus_error, static_cast<MVK_device*>(self));
  set_running(self, true);
}

void _mvk_scm_power_off(const MVK_scm_device* self) {
  set_running(self, false);
  MVK_dev_control(self->config.bus_device, MVK_DEV_SUSPEND);
  switch_domain(self, MVK_PMGR_OFF);
}

MVK_status _mvk_scm_control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  MVK_scm_device* self = _mvk_scm(device);
  switch (function) {
    case MVK_DEV_INIT:
      return open(self);
    case MVK_DEV_RESET:
      _mvk_scm_reset(self, argument.as<bool>());
      return MVK_ST_OK;
    case MVK_DEV_SUSPEND:
      return suspend(self);
    case MVK_DEV_RESUME:
      return resume(self);
    case MVK_SCM_CONFIGURE:
      return _mvk_scm_configure(self, argument.as<const MVK_scm_channel*>());
    case MVK_SCM_RUN_ENABLE:
      set_running(self, argument.as<bool>());
      return MVK_ST_OK;
    case MVK_SCM_HOLD_OFF:
      _mvk_scm_set_hold(self, !argument.as<bool>());
      return MVK_ST_OK;
    case MVK_SCM_GLOBAL_DUMP_SIZE:
      return tell(out, kGlobalDumpBytes);
    case MVK_SCM_SEQUENCE_DUMP_SIZE:
      return tell(out, kSequenceDumpBytes);
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_scm_device _mvk_scm_spi0{{_mvk_scm_methods, 0x2'4A84'0000, 0x4000, 0},
                             {.bus_device = &_mvk_spi,
                              .name = "spi0",
                              .bus_kind = MVK_SCM_SPI,
                              .sequence_count = 16,
                              .stop_timeout_us = 20000,
                              .irq_kind1 = MVK_peripheral_interrupt(0),
                              .irq_threshold = MVK_peripheral_interrupt(2),
                              .irq_error = MVK_peripheral_interrupt(4)}};

MVK_scm_device _mvk_scm_i2cm0{{_mvk_scm_methods, 0x2'4A84'4000, 0x4000, 0},
                              {.bus_device = &_mvk_smb_0,
                               .name = "i2cm0",
                               .bus_kind = MVK_SCM_I2C,
                               .sequence_count = 8,
                               .stop_timeout_us = 50000,
                               .irq_kind1 = MVK_peripheral_interrupt(32),
                               .irq_threshold = MVK_peripheral_interrupt(34),
                               .irq_error = MVK_peripheral_interrupt(36)}};

MVK_scm_device _mvk_scm_i2cm1{{_mvk_scm_methods, 0x2'4A84'8000, 0x4000, 0},
                              {.bus_device = &_mvk_smb_1,
                               .name = "i2cm1",
                               .bus_kind = MVK_SCM_I2C,
                               .sequence_count = 8,
                               .stop_timeout_us = 50000,
                               .irq_kind1 = MVK_peripheral_interrupt(37),
                               .irq_threshold = MVK_peripheral_interrupt(39),
                               .irq_error = MVK_peripheral_interrupt(41)}};

#include "sensfirm/kernel/drivers/MVK_smb.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/drivers/MVK_instance_name.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "sensfirm/kernel/drivers/MVK_smb_parts.h"

namespace {

constexpr std::uint64_t kBusState = 0x0c;
constexpr std::uint64_t kSetUp = 0x10;
constexpr std::uint64_t kControl = 0x1c;
constexpr std::uint64_t kTimings[] = {0x2c, 0x30, 0x34, 0x38, 0x3c};
constexpr std::uint32_t kSetUpValue = 0x80000000;
constexpr std::uint32_t kControlOn = 0xf00;
constexpr std::uint32_t kFlush = 0x600;

constexpr std::uint32_t kDefaultLength = 128;

void program(const MVK_smb_device* self) {
  for (std::size_t i = 0; i < std::size(kTimings); ++i) MVK_write32(self, kTimings[i], self->config.timing[i]);
  MVK_write32(self, kControl, (self->config.clock_setting & 0xff) | kControlOn);
  MVK_write32(self, kSetUp, kSetUpValue);
  MVK_write32(self, _MVK_SMB_STATUS, MVK_read32(self, _MVK_SMB_STATUS));
  MVK_write32(self, _MVK_SMB_ENABLE, self->error_callback ? _MVK_SMB_ON_ERROR : _MVK_SMB_ON_COMPLETION);
}

MVK_status reset(const MVK_smb_device* self) {
  const MVK_status status = MVK_dev_call(&_mvk_pmgr, MVK_PMGR_PULSE_RESET, self->config.power_domain, 1, 0);
  if (self->power_refs) program(self);
  return status;
}

void flush(const MVK_smb_device* self) { MVK_write32(self, kControl, MVK_read32(self, kControl) | kFlush); }

void switch_power(const MVK_smb_device* self, MVK_pmgr_state state) {
  MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, self->config.power_domain, state);
}

// The byte that arrived tells how many are to be read now.
void continue_block(MVK_smb_device* self) {
  constexpr std::uint32_t kMost = 0xff;  // more don't fit into a command word
  self->block_pending = false;
  MVK_write32(self, _MVK_SMB_ENABLE, self->saved_enable);
  MVK_write32(self, _MVK_SMB_STATUS, MVK_read32(self, _MVK_SMB_STATUS));
  const std::uint32_t count = MVK_read32(self, _MVK_SMB_RECEIVED) & 0xff;
  self->block_count = std::min(count + self->config.pec, kMost);
  MVK_write32(self, _MVK_SMB_COMMANDS, self->block_count | _MVK_SMB_READ_BYTES);
}

MVK_status error_of(std::uint32_t status) {
  if (status & _MVK_SMB_TIMEOUTS) return MVK_ST_TIMED_OUT;
  if (status & _MVK_SMB_BUS_ERRORS) return MVK_ST_FAILED;
  return status & _MVK_SMB_NOT_ACKNOWLEDGED ? MVK_ST_NOT_FOUND : MVK_ST_OK;
}

void on_interrupt(void* device) {
  MVK_smb_device* self = _mvk_smb(device);
  if (self->block_pending && MVK_read32(self, _MVK_SMB_TRANSFER) >> 8 & 0xff) return continue_block(self);
  if (!self->error_mode) {
    MVK_interrupt_disable(self->config.irq);
    MVK_semaphore_signal(&self->done_sema);
    return;
  }
  const std::uint32_t status = MVK_read32(self, _MVK_SMB_STATUS);
  self->error_callback(self->error_context, error_of(status));
  flush(self);
  MVK_write32(self, _MVK_SMB_STATUS, status);
}

std::size_t write_crash_section(void* device, void* destination, std::size_t room) {
  struct Section {
    char name[16];
    std::uint32_t status, transfer, bus_state, enable;
  };
  const MVK_smb_device* self = _mvk_smb(device);
  if (!self->power_refs) return 0;
  if (room < sizeof(Section)) return MVK_CRASHLOG_NO_ROOM;
  Section section{{},
                  MVK_read32(self, _MVK_SMB_STATUS),
                  MVK_read32(self, _MVK_SMB_TRANSFER),
                  MVK_read32(self, kBusState),
                  MVK_read32(self, _MVK_SMB_ENABLE)};
  _mvk_instance_name(section.name, self->config.name, self);
  std::memcpy(destination, &section, sizeof section);
  return sizeof section;
}

// Whoever started the processor may have left the controller on.
void adopt_power(MVK_smb_device* self) {
  std::uint32_t state = MVK_PMGR_OFF;
  MVK_dev_call(&_mvk_pmgr, MVK_PMGR_GET_STATE, self->config.power_domain, &state);
  if (state != MVK_PMGR_ON) return;
  self->power_refs = 1;
  program(self);
}

MVK_status open(MVK_smb_device* self) {
  constexpr std::uint32_t kVersion = 0x100;
  MVK_smb_configuration& config = self->config;
  if (!config.clock_setting || std::ranges::count(config.timing, 0u)) return MVK_ST_BAD_ARGUMENT;
  MVK_status status = MVK_dev_map(self);
  if (status == MVK_ST_OK) status = MVK_semaphore_init(&self->done_sema);
  if (status == MVK_ST_OK) status = MVK_interrupt_set_handler(config.irq, on_interrupt, self);
  if (status != MVK_ST_OK) return status;
  if (!config.max_read) config.max_read = kDefaultLength;
  if (!config.max_write) config.max_write = kDefaultLength;
  adopt_power(self);
  return MVK_crashlog_register(MVK_tag("Csmb"), kVersion, write_crash_section, self);
}

MVK_status set_clock(MVK_smb_device* self, std::uint32_t setting) {
  if (!setting) return MVK_ST_BAD_ARGUMENT;
  self->config.clock_setting = setting;
  return reset(self);
}

MVK_status set_error_callback(MVK_smb_device* self, MVK_smb_error_callback callback, void* context) {
  _mvk_smb_set_error_mode(self, false);
  self->error_callback = callback;
  self->error_context = context;
  if (callback) _mvk_smb_set_error_mode(self, true);
  return MVK_ST_OK;
}

MVK_status change(MVK_smb_device* self, std::uint32_t function, MVK_argument first, MVK_argument second) {
  switch (function) {
    case MVK_DEV_RESET:
      return reset(self);
    case MVK_DEV_SUSPEND:
      return _mvk_smb_drop_power(self);
    case MVK_DEV_RESUME:
      _mvk_smb_add_power(self);
      return MVK_ST_OK;
    case MVK_SMB_CLOCK:
      return set_clock(self, first.as<std::uint32_t>());
    case MVK_SMB_ERROR_CALLBACK:
      return set_error_callback(self, first.as<MVK_smb_error_callback>(), second.as<void*>());
    default:
      return MVK_ST_BAD_FUNCTION;
  }
}

}  // namespace

void _mvk_smb_add_power(MVK_smb_device* self) {
  if (self->power_refs++) return;
  switch_power(self, MVK_PMGR_ON);
  program(self);
}

MVK_status _mvk_smb_drop_power(MVK_smb_device* self) {
  if (!self->power_refs) return MVK_ST_NOT_READY;
  if (!--self->power_refs) switch_power(self, MVK_PMGR_OFF);
  return MVK_ST_OK;
}

void _mvk_smb_recover(MVK_smb_device* self) {
  if (self->config.reset_on_error)
    reset(self);
  else
    flush(self);
}

void _mvk_smb_set_error_mode(MVK_smb_device* self, bool on) {
  MVK_interrupt_disable(self->config.irq);
  self->error_mode = on;
  MVK_write32(self, _MVK_SMB_ENABLE, on ? _MVK_SMB_ON_ERROR : _MVK_SMB_ON_COMPLETION);
  if (on) MVK_interrupt_enable(self->config.irq);
}

MVK_status _mvk_smb_control(MVK_device* device, std::uint32_t function, MVK_argument first, MVK_argument second) {
  MVK_smb_device* self = _mvk_smb(device);
  switch (function) {
    case MVK_DEV_INIT:
      return open(self);
    case MVK_DEV_STOP:
      return MVK_ST_OK;
    case MVK_DEV_METHOD:
      return MVK_dev_get_method(device, first, second);
    default:
      break;
  }
  // A sequencer recovers in its interrupt handler, where no transaction can be under way.
  if (!MVK_arch_in_thread_context()) return change(self, function, first, second);
  const MVK_lock_guard guard(&self->lock);
  return change(self, function, first, second);
}

MVK_smb_device _mvk_smb_0{{_mvk_smb_methods, 0x2'4A85'4000, 0x48, 0},
                          {.irq = MVK_peripheral_interrupt(6),
                           .power_domain = 11,
                           .clock_setting = 2,
                           .timing = {0x81006020, 0x81040020, 0x096004b0, 0x33332229, 0x000927c0},
                           .timeout_us = 50000,
                           .auto_power = true}};

MVK_smb_device _mvk_smb_1{{_mvk_smb_methods, 0x2'4A85'8000, 0x48, 0},
                          {.irq = MVK_peripheral_interrupt(7),
                           .power_domain = 12,
                           .clock_setting = 4,
                           .timing = {0x46336020, 0x46340020, 0x096004b0, 0x43333209, 0x000927c0},
                           .timeout_us = 50000,
                           .auto_power = true}};

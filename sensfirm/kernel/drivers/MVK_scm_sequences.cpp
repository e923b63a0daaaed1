// The driver's table of methods, and those methods that load, time, arm and run a sequence.

#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/drivers/MVK_scm_parts.h"

namespace {

constexpr std::uint32_t kTriggerOption = 1u << 3;  // of the options
constexpr std::uint32_t kPeriodMode = 1u << 29;
constexpr std::uint32_t kPeriodOn = 1u << 31;
constexpr std::uint32_t kLongestPeriod = 0x3fffffff;
constexpr std::uint32_t kProgramOption = 1u << 20;
constexpr std::uint32_t kFailingValid = 1u << 31;
constexpr std::uint32_t kNotSupportedFlag = 1;

MVK_status load_program(MVK_device* device, std::uint32_t sequence, std::uint64_t program, std::uint32_t words,
                        std::uint32_t option, std::uint32_t flags) {
  if (flags & kNotSupportedFlag) return MVK_ST_NOT_SUPPORTED;
  MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(device), sequence);
  const _mvk_scm_pause pause(device, sequence);
  MVK_scm_free_program(device, sequence);
  state->program_caller_owned = true;
  state->flags |= MVK_SCM_HAS_PROGRAM;
  const _mvk_scm_registers registers(device, sequence);
  registers.writeLong(_MVK_SCM_PROGRAM, program);
  registers.write(_MVK_SCM_PROGRAM_WORDS, words | (option ? kProgramOption : 0));
  return MVK_ST_OK;
}

MVK_status set_period(MVK_device* device, std::uint32_t sequence, std::uint32_t enable, std::uint32_t period) {
  if (period > kLongestPeriod) return MVK_ST_BAD_ARGUMENT;
  const _mvk_scm_registers registers(device, sequence);
  if (enable) {
    MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(device), sequence);
    const std::uint32_t mode = registers.read(_MVK_SCM_MODE) & ~kPeriodMode;
    registers.write(_MVK_SCM_MODE, mode | (state->flags & MVK_SCM_PERIOD_MODE ? kPeriodMode : 0));
    state->flags &= ~MVK_SCM_PERIOD_MODE;
  }
  registers.write(_MVK_SCM_PERIOD, enable ? period | kPeriodOn : 0);
  return MVK_ST_OK;
}

MVK_status arm(MVK_device* device, std::uint32_t sequence, std::uint32_t on, std::uint32_t option) {
  const _mvk_scm_registers registers(device, sequence);
  registers.set(_MVK_SCM_ARMED, false);
  if (!on) return MVK_ST_OK;
  const std::uint32_t options = registers.read(_MVK_SCM_OPTIONS) & ~kTriggerOption;
  registers.write(_MVK_SCM_OPTIONS, options | (option ? kTriggerOption : 0));
  registers.set(_MVK_SCM_ARMED, true);
  return MVK_ST_OK;
}

MVK_status run(MVK_device* device, std::uint32_t sequence) {
  const _mvk_scm_registers registers(device, sequence);
  while (registers.has(_MVK_SCM_BUSY)) {
  }
  registers.set(_MVK_SCM_BUSY, true);
  return MVK_ST_OK;
}

MVK_status set_threshold(MVK_device* device, std::uint32_t sequence, std::uint32_t threshold) {
  if (threshold > 0xff) return MVK_ST_BAD_ARGUMENT;
  _mvk_scm_registers(device, sequence).change(_MVK_SCM_THRESHOLD, threshold << 16);
  return MVK_ST_OK;
}

// 0 when the kind has no interrupt of its own.
std::uint32_t interrupt_of(std::uint32_t kind) {
  if (kind == MVK_SCM_ON_THRESHOLD) return _MVK_SCM_THRESHOLD_INTERRUPT;
  if (kind == MVK_SCM_ON_KIND_1) return _MVK_SCM_KIND_1_INTERRUPT;
  return 0;
}

MVK_status set_callback(MVK_device* device, std::uint32_t sequence, std::uint32_t kind, std::uint32_t threshold,
                        MVK_scm_callback callback, void* context) {
  if (kind > MVK_SCM_ON_FLUSH) return MVK_ST_BAD_ARGUMENT;
  const MVK_interrupt_guard masked;
  if (kind == MVK_SCM_ON_THRESHOLD) {
    const MVK_status status = set_threshold(device, sequence, threshold);
    if (status != MVK_ST_OK) return status;
  }
  _mvk_scm_state(_mvk_scm(device), sequence)->listeners[kind] = {callback, context};
  const std::uint32_t interrupt = interrupt_of(kind);
  _mvk_scm_registers(device, sequence).set(interrupt, callback);
  return MVK_ST_OK;
}

MVK_status rearm(MVK_device* device, std::uint32_t sequence, std::uint32_t kind) {
  const std::uint32_t interrupt = interrupt_of(kind);
  if (!interrupt) return MVK_ST_BAD_ARGUMENT;
  _mvk_scm_registers(device, sequence).set(interrupt, true);
  return MVK_ST_OK;
}

MVK_status error_status(MVK_device* device, std::uint64_t* status) {
  if (!status) return MVK_ST_BAD_ARGUMENT;
  *status = MVK_read32(device, _MVK_SCM_ERRORS) | std::uint64_t{MVK_read32(device, _MVK_SCM_ERRORS + 4)} << 32;
  return MVK_ST_OK;
}

}  // namespace

MVK_scm_sequence* _mvk_scm_state(const MVK_scm_device* self, std::uint32_t sequence) {
  const bool is_configured = sequence < self->config.sequence_count && self->channel_state[sequence];
  MVK_assert(is_configured, "channel_state", _MVK_SCM_FILE);
  return self->channel_state[sequence];
}

MVK_status _mvk_scm_enable(MVK_device* device, std::uint32_t sequence, std::uint32_t enable) {
  const _mvk_scm_registers registers(device, sequence);
  if (registers.has(_MVK_SCM_TRIGGER_ENABLE) == !!enable) return MVK_ST_OK;
  registers.set(_MVK_SCM_TRIGGER_ENABLE, enable);
  if (enable) return MVK_ST_OK;
  const std::uint64_t deadline = MVK_now() + _mvk_scm(device)->stop_timeout;
  // The time is taken before the state, since other threads may run in between.
  for (std::uint64_t now = 0; !registers.has(_MVK_SCM_IS_STOPPED); now = MVK_now())
    if (now > deadline) MVK_panic("SCMto:%u", sequence);
  return MVK_ST_OK;
}

MVK_status _mvk_scm_mask(MVK_device* device, std::uint32_t sequence) {
  _mvk_scm_registers(device, sequence).set(_MVK_SCM_THRESHOLD_INTERRUPT | _MVK_SCM_KIND_1_INTERRUPT, false);
  return MVK_ST_OK;
}

MVK_status _mvk_scm_failing_sequence(MVK_device* device, std::uint32_t* sequence) {
  const std::uint32_t failing = MVK_read32(device, _MVK_SCM_FAILING);
  if (!(failing & kFailingValid)) return MVK_ST_NOT_READY;
  *sequence = failing & 0xf;
  return MVK_ST_OK;
}

MVK_METHOD_TABLE _mvk_scm_methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, _mvk_scm_control),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_SCM_LOAD_PROGRAM, load_program),
    MVK_METHOD(MVK_SCM_SET_RING, _mvk_scm_set_ring),
    MVK_METHOD(MVK_SCM_SET_PERIOD, set_period),
    MVK_METHOD(MVK_SCM_ENABLE, _mvk_scm_enable),
    MVK_METHOD(MVK_SCM_ARM, arm),
    MVK_METHOD(MVK_SCM_RUN, run),
    MVK_METHOD(MVK_SCM_AVAILABLE, _mvk_scm_available),
    MVK_METHOD(MVK_SCM_CONSUME, _mvk_scm_consume),
    MVK_METHOD(MVK_SCM_SET_THRESHOLD, set_threshold),
    MVK_METHOD(MVK_SCM_RESET_RING, _mvk_scm_reset_ring),
    MVK_METHOD(MVK_SCM_SET_CALLBACK, set_callback),
    MVK_METHOD(MVK_SCM_REARM, rearm),
    MVK_METHOD(MVK_SCM_MASK, _mvk_scm_mask),
    MVK_METHOD(MVK_SCM_ERROR_STATUS, error_status),
    MVK_METHOD(MVK_SCM_FAILING_SEQUENCE, _mvk_scm_failing_sequence),
    MVK_METHOD(MVK_SCM_RELEASE, _mvk_scm_release),
    MVK_unimplemented,
};

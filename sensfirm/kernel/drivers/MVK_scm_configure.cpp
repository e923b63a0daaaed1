// Fits a sequence to its bus and its triggers, and keeps the sequencer powered until the sequence is released.

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/drivers/MVK_scm_parts.h"
#include "sensfirm/kernel/drivers/MVK_spi.h"

namespace {

constexpr std::uint32_t kI2CTiming = 1u << 16 | 1;

std::uint32_t trigger_count(const MVK_scm_channel& channel) { return std::max(channel.trigger_count, 1u); }

bool is_one_of(std::uint32_t value, std::initializer_list<std::uint32_t> values) {
  return std::ranges::find(values, value) != values.end();
}

bool is_valid_for_spi(const MVK_scm_channel& channel) {
  return channel.spi_mode <= 2 && (channel.spi_mode != 1 || is_one_of(channel.spi_mode_parameter, {1, 4, 8})) &&
         channel.spi_clock_source <= 1 && channel.spi_clock_divisor && channel.spi_option_a <= 1 &&
         channel.spi_option_b <= 1 && is_one_of(channel.spi_word_width, {8, 16, 32});
}

bool is_valid(const MVK_scm_device* self, const MVK_scm_channel& channel) {
  const std::uint32_t sequences = self->config.sequence_count;
  if (channel.sequence >= sequences || channel.link_sequence >= sequences) return false;
  if (channel.value > 0xffff || channel.link_count > 0xff) return false;
  if (channel.trigger_count > std::size(channel.triggers)) return false;
  for (std::uint32_t i = 0; i < trigger_count(channel); ++i)
    if (channel.triggers[i].line > sequences) return false;
  return self->config.bus_kind == MVK_SCM_I2C || is_valid_for_spi(channel);
}

MVK_scm_sequence* find_or_allocate(const MVK_scm_device* self, std::uint32_t sequence) {
  MVK_scm_sequence*& state = self->channel_state[sequence];
  if (!state) state = static_cast<MVK_scm_sequence*>(MVK_calloc(1, sizeof(MVK_scm_sequence)));
  return state;
}

MVK_status hold_power(MVK_scm_device* self, MVK_scm_sequence* state) {
  const _mvk_scm_power_lock lock(self);
  if (state->flags & MVK_SCM_POWERED) return MVK_ST_OK;
  if (self->suspended) return MVK_ST_NOT_READY;
  if (self->config.power_gated && !self->_wake_count) _mvk_scm_power_on(self);
  state->flags |= MVK_SCM_POWERED;
  ++self->_wake_count;
  return MVK_ST_OK;
}

std::uint32_t ticks(std::uint32_t microseconds, std::uint32_t hz) {
  return std::uint64_t{microseconds} * hz / 1'000'000;
}

MVK_scm_spi_descriptor describe(const MVK_scm_channel& channel, const MVK_spi_clocks& clocks) {
  constexpr std::uint32_t kModes[] = {0x40000, 0x1fa0, 0x40040};
  std::uint32_t flags = kModes[channel.spi_mode] | 0x18;
  if (channel.spi_mode == 1) flags |= channel.spi_mode_parameter << 17;
  if (channel.spi_word_width == 16) flags |= 0x8000;
  if (channel.spi_word_width == 32) flags |= 0x10000;
  if (!channel.spi_flag_c) flags |= 0x2000;
  if (channel.spi_flag_d) flags |= 0x80000;
  if (channel.spi_flag_e) flags |= 1;
  if (channel.spi_option_a) flags |= 4;
  if (channel.spi_option_b) flags |= 2;
  if (!channel.spi_clock_source) flags |= 0x4000;
  const std::uint32_t rate = channel.spi_clock_source ? clocks.clock_b_hz : clocks.clock_a_hz;
  return {.flags = flags,
          .one = 1,
          .divider = rate / channel.spi_clock_divisor,
          .zero = 0,
          .lead = ticks(channel.spi_lead_us, clocks.clock_b_hz),
          .trail = ticks(channel.spi_trail_us, clocks.clock_b_hz)};
}

void connect_triggers(const MVK_scm_device* self, const MVK_scm_channel& channel) {
  const _mvk_scm_registers registers(self, channel.sequence);
  std::uint32_t lines = 0;
  for (std::uint32_t i = 0; i < trigger_count(channel); ++i) {
    const MVK_scm_trigger& trigger = channel.triggers[i];
    const std::uint64_t line = std::uint64_t{1} << trigger.line;
    MVK_write32(self, _MVK_SCM_ROUTING, static_cast<std::uint32_t>(trigger.kind ? line : line << 16));
    lines |= line;
  }
  registers.write(_MVK_SCM_LINES, lines);
  const std::uint32_t hz = self->config.sequencer_hz;
  const MVK_scm_trigger& first = channel.triggers[0];
  registers.write(_MVK_SCM_TIMING, ticks(first.trail_us, hz) << 16 | (ticks(first.lead_us, hz) & 0xffff));
}

MVK_status configure_spi(const MVK_scm_device* self, const MVK_scm_channel& channel, MVK_scm_sequence* state) {
  state->descriptor = describe(channel, static_cast<const MVK_spi_device*>(self->config.bus_device)->clocks);
  MVK_cache_clean(&state->descriptor, sizeof state->descriptor);
  std::uint64_t descriptor;
  const MVK_status status = MVK_vm_virt_to_phys(&state->descriptor, &descriptor);
  if (status != MVK_ST_OK) return status;
  _mvk_scm_registers(self, channel.sequence).writeLong(_MVK_SCM_DESCRIPTOR, descriptor);
  state->sample_width = channel.spi_word_width;
  connect_triggers(self, channel);
  return MVK_ST_OK;
}

MVK_status configure_i2c(const MVK_scm_device* self, const MVK_scm_channel& channel, MVK_scm_sequence* state) {
  const _mvk_scm_registers registers(self, channel.sequence);
  state->sample_width = 8;
  registers.write(_MVK_SCM_LINES, 0);
  registers.write(_MVK_SCM_TIMING, kI2CTiming);
  return MVK_ST_OK;
}

void set_options(const MVK_scm_device* self, const MVK_scm_channel& channel) {
  const _mvk_scm_registers registers(self, channel.sequence);
  std::uint32_t options = channel.timestamped | _MVK_SCM_OPTION;
  if (channel.linked) options |= 1u << 31 | channel.link_sequence << 24 | (channel.link_option ? 1u << 30 : 0);
  registers.write(_MVK_SCM_OPTIONS, options);

  const bool links_itself = channel.link_sequence == channel.sequence;
  const std::uint32_t mode = channel.value | (links_itself ? channel.link_count << 16 : 0);
  if (mode) registers.write(_MVK_SCM_MODE, mode);
}

}  // namespace

MVK_status _mvk_scm_configure(MVK_scm_device* self, const MVK_scm_channel* channel) {
  if (!channel || !is_valid(self, *channel)) return MVK_ST_BAD_ARGUMENT;
  MVK_scm_sequence* state = find_or_allocate(self, channel->sequence);
  if (!state) return MVK_ST_NO_MEMORY;
  MVK_status status = hold_power(self, state);
  if (status != MVK_ST_OK) return status;

  _mvk_scm_registers(self, channel->sequence).write(_MVK_SCM_CONFIG0, _MVK_SCM_OVERRUN);
  state->listeners[MVK_SCM_ON_THRESHOLD] = {};
  state->listeners[MVK_SCM_ON_KIND_1] = {};
  const bool is_spi = self->config.bus_kind == MVK_SCM_SPI;
  status = is_spi ? configure_spi(self, *channel, state) : configure_i2c(self, *channel, state);
  if (status != MVK_ST_OK) return status;
  state->timestamped = channel->timestamped;
  set_options(self, *channel);
  state->flags &= ~MVK_SCM_STOPPED;
  state->flags |= MVK_SCM_CONFIGURED;
  return MVK_ST_OK;
}

MVK_status _mvk_scm_release(MVK_device* device, std::uint32_t sequence) {
  MVK_scm_device* self = _mvk_scm(device);
  MVK_scm_sequence* state = _mvk_scm_state(self, sequence);
  const _mvk_scm_power_lock lock(self);
  MVK_assert(self->_wake_count, "instance->_wake_count != 0", _MVK_SCM_FILE);
  MVK_assert(state->flags & MVK_SCM_POWERED, "channel_state->power_enabled", _MVK_SCM_FILE);
  --self->_wake_count;
  if (self->config.power_gated && !self->_wake_count) _mvk_scm_power_off(self);
  state->flags &= ~MVK_SCM_POWERED;
  return MVK_ST_OK;
}

// Calls back the users of sequences, and gets the sequencer going again after a bus error.

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/drivers/MVK_scm_parts.h"

namespace {

constexpr std::uint32_t kUnknown = 0xffffffff;

enum ErrorKind : std::uint32_t { kOther = 1, kMarked = 2, kUnknownBusError = 3, kBusError = 4 };

std::uint64_t error_status(MVK_device* device) {
  std::uint64_t status = 0;
  MVK_dev_call(device, MVK_SCM_ERROR_STATUS, &status);
  return status;
}

// Calls back for each pending sequence, which must be re-armed then.
void serve(MVK_scm_device* self, std::uint32_t pending_register, std::uint32_t interrupt, MVK_scm_callback_kind kind) {
  const std::uint32_t pending = MVK_read32(self, pending_register);
  for (std::uint32_t sequence = 0; sequence < self->config.sequence_count; ++sequence) {
    if (!(pending >> 2 * sequence & 1)) continue;
    const _mvk_scm_registers registers(self, sequence);
    registers.set(interrupt, false);
    if (kind == MVK_SCM_ON_THRESHOLD)
      registers.write(_MVK_SCM_OPTIONS, registers.read(_MVK_SCM_OPTIONS) | _MVK_SCM_OPTION);
    _mvk_scm_notify(self, sequence, kind);
  }
}

void on_kind_1(void* device) {
  serve(_mvk_scm(device), _MVK_SCM_KIND_1_PENDING, _MVK_SCM_KIND_1_INTERRUPT, MVK_SCM_ON_KIND_1);
}

void on_threshold(void* device) {
  serve(_mvk_scm(device), _MVK_SCM_THRESHOLD_PENDING, _MVK_SCM_THRESHOLD_INTERRUPT, MVK_SCM_ON_THRESHOLD);
}

// The one whose run takes the longest.
std::uint32_t find_failing(const MVK_scm_device* self) {
  std::uint32_t failing = kUnknown;
  std::uint64_t longest = 0;
  for (std::uint32_t sequence = 0; sequence < self->config.sequence_count; ++sequence) {
    const std::uint64_t count = _mvk_scm_registers(self, sequence).readLong(_MVK_SCM_LAST_RUN);
    if (count <= longest) continue;
    longest = count;
    failing = sequence;
  }
  return failing;
}

std::uint32_t report(MVK_scm_device* self, std::uint32_t sequence, ErrorKind kind, MVK_status status,
                     std::uint64_t detail) {
  if (!self->error_callback) return 0;
  return self->error_callback(self, sequence, self->error_context, kind, status, detail);
}

void on_error(void* device) {
  constexpr std::uint64_t kFailed = 1;
  constexpr std::uint64_t kMark = 2;
  constexpr std::uint32_t kRunEnable = 1;
  MVK_scm_device* self = _mvk_scm(device);
  MVK_write32(self, _MVK_SCM_CONTROL, MVK_read32(self, _MVK_SCM_CONTROL) & ~kRunEnable);
  MVK_interrupt_disable(self->config.irq_error);

  const std::uint64_t status = error_status(self);
  const std::uint32_t failing = find_failing(self);
  const std::uint32_t handled =
      report(self, failing, status & kMark ? kMarked : kOther, status & kFailed ? MVK_ST_FAILED : MVK_ST_TIMED_OUT,
             status & ~(kFailed | kMark));
  if (handled & 1) return;
  MVK_panic("SCMErr:0x%llx,%u", static_cast<unsigned long long>(error_status(self)), failing);
}

// Keeps what is in the ring of a sequence for its user: the registers are about to lose it.
void stop(MVK_scm_device* self, std::uint32_t sequence) {
  constexpr std::uint8_t kStates = MVK_SCM_CONFIGURED | MVK_SCM_STOPPED | MVK_SCM_HAS_RING | MVK_SCM_HAS_PROGRAM;
  const _mvk_scm_registers registers(self, sequence);
  registers.set(_MVK_SCM_TRIGGER_ENABLE, false);
  MVK_scm_sequence* state = self->channel_state[sequence];
  if (!state || state->flags & MVK_SCM_STOPPED) return;
  state->saved_write = registers.readLong(_MVK_SCM_WRITE);
  state->saved_read = registers.readLong(_MVK_SCM_READ);
  state->saved_full = registers.has(_MVK_SCM_FULL);
  state->flags = (state->flags & ~kStates) | MVK_SCM_STOPPED;
}

// Lets an interrupted run end, with an empty program and nowhere to store anything. The sequence keeps its own program
// and ring, with which its user goes on.
void flush(MVK_scm_device* self, std::uint32_t sequence) {
  constexpr std::uint32_t kReplaced[] = {_MVK_SCM_OPTIONS,     _MVK_SCM_PERIOD,        _MVK_SCM_PROGRAM,
                                         _MVK_SCM_PROGRAM + 4, _MVK_SCM_PROGRAM_WORDS, _MVK_SCM_RING,
                                         _MVK_SCM_RING + 4,    _MVK_SCM_DATA_WORDS,    _MVK_SCM_RING_WORDS};
  const _mvk_scm_registers registers(self, sequence);
  std::uint32_t kept[std::size(kReplaced)];
  std::ranges::transform(kReplaced, kept, [&](std::uint32_t offset) { return registers.read(offset); });

  registers.writeLong(_MVK_SCM_PROGRAM, self->scratch_phys);
  registers.write(_MVK_SCM_PROGRAM_WORDS, 0);
  registers.writeLong(_MVK_SCM_RING, self->scratch_phys);
  registers.writeLong(_MVK_SCM_READ, self->scratch_phys);
  registers.write(_MVK_SCM_RING_WORDS, 0);
  _mvk_scm_load_ring(registers, 0);
  registers.write(_MVK_SCM_OPTIONS, _MVK_SCM_OPTION);
  registers.write(_MVK_SCM_PERIOD, 0);
  _mvk_scm_mask(self, sequence);
  _mvk_scm_enable(self, sequence, true);
  while (registers.has(_MVK_SCM_BUSY)) {
  }
  _mvk_scm_enable(self, sequence, false);
  for (std::size_t i = 0; i < std::size(kept); ++i) registers.write(kReplaced[i], kept[i]);
}

void recover(MVK_scm_device* self, std::uint32_t sequence) {
  const _mvk_scm_registers registers(self, sequence);
  MVK_assert(!registers.has(_MVK_SCM_TRIGGER_ENABLE), "!(config0 & TRIGGER_ENABLE)", _MVK_SCM_FILE);
  if (registers.has(_MVK_SCM_BUSY)) flush(self, sequence);
  _mvk_scm_notify(self, sequence, MVK_SCM_ON_FLUSH);
}

}  // namespace

void _mvk_scm_notify(MVK_scm_device* self, std::uint32_t sequence, MVK_scm_callback_kind kind) {
  const MVK_scm_sequence* state = self->channel_state[sequence];
  if (!state) return;
  const MVK_scm_listener& listener = state->listeners[kind];
  if (listener.callback) listener.callback(self, sequence, listener.context);
}

void _mvk_scm_attach_interrupts(MVK_scm_device* self) {
  const MVK_scm_configuration& config = self->config;
  const struct {
    MVK_interrupt_id line;
    MVK_interrupt_handler handler;
  } lines[] = {{config.irq_kind1, on_kind_1}, {config.irq_threshold, on_threshold}, {config.irq_error, on_error}};
  for (const auto& [line, handler] : lines) {
    MVK_interrupt_set_handler(line, handler, static_cast<MVK_device*>(self));
    MVK_interrupt_enable(line);
  }
}

void _mvk_scm_on_bus_error(void* device, MVK_status) {
  MVK_scm_device* self = _mvk_scm(device);
  std::uint32_t failing = kUnknown;
  _mvk_scm_failing_sequence(self, &failing);
  const std::uint32_t sequences = self->config.sequence_count;
  for (std::uint32_t sequence = 0; sequence < sequences; ++sequence) stop(self, sequence);

  _mvk_scm_reset(self, true);
  _mvk_scm_set_hold(self, true);
  MVK_dev_control(self->config.bus_device, MVK_DEV_RESET);
  _mvk_scm_set_hold(self, false);

  if (failing < sequences) {
    if (self->channel_state[failing]) ++self->channel_state[failing]->error_count;
    report(self, failing, kBusError, MVK_ST_FAILED, _mvk_scm_registers(self, failing).readLong(_MVK_SCM_PROGRAM));
  } else {
    report(self, 0, kUnknownBusError, MVK_ST_FAILED, 0);
  }
  for (std::uint32_t sequence = 0; sequence < sequences; ++sequence) recover(self, sequence);
}

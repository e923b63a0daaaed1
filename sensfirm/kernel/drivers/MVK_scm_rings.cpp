// The rings of samples. A bus error moves a ring's pointers out of the registers, in interrupt context: whoever uses
// them masks interrupts.

#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/drivers/MVK_scm_parts.h"

namespace {

std::uint64_t physical(const void* address) {
  std::uint64_t found = 0;
  const MVK_status status = MVK_vm_virt_to_phys(address, &found);
  MVK_assert(status == MVK_ST_OK, "st == MVK_ST_OK", _MVK_SCM_FILE);
  return found;
}

MVK_status write_read_pointer(const _mvk_scm_registers& registers, MVK_scm_sequence* state) {
  const std::uint64_t pointer = physical(state->results + state->read_index);
  const bool overrun = registers.has(_MVK_SCM_OVERRUN);
  if (overrun) registers.set(_MVK_SCM_OVERRUN, true);
  if (state->saved_read) {
    state->saved_read = pointer;
    state->saved_full = false;
  } else {
    registers.writeLong(_MVK_SCM_READ, pointer);
  }
  return overrun ? MVK_ST_OVERRUN : MVK_ST_OK;
}

// Also ends what a bus error has left behind.
MVK_status empty(const _mvk_scm_registers& registers, MVK_scm_sequence* state) {
  const MVK_interrupt_guard masked;
  state->saved_write = 0;
  state->saved_read = 0;
  state->flags &= ~MVK_SCM_STOPPED;
  registers.write(_MVK_SCM_RING_WORDS, state->results_words);
  state->read_index = state->results_words ? state->results_words - 1 : 0;
  const MVK_status status = write_read_pointer(registers, state);
  _mvk_scm_load_ring(registers, state->data_words);
  return status;
}

}  // namespace

void _mvk_scm_load_ring(const _mvk_scm_registers& registers, std::uint32_t data_words) {
  registers.write(_MVK_SCM_DATA_WORDS, data_words | _MVK_SCM_LOAD);
  while (registers.read(_MVK_SCM_DATA_WORDS) & _MVK_SCM_LOAD) {
  }
}

MVK_status _mvk_scm_set_ring(MVK_device* device, std::uint32_t sequence, void* ring, std::uint32_t words,
                             std::uint32_t data_words, std::uint32_t samples) {
  MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(device), sequence);
  const std::uint64_t sample_words = std::uint64_t{data_words} + (state->timestamped ? 2 : 0);
  if (words < samples * sample_words) return MVK_ST_TOO_SMALL;
  MVK_scm_free_results(device, sequence);
  state->results = static_cast<std::uint32_t*>(ring);
  state->results_caller_owned = true;
  state->results_words = words;
  state->data_words = data_words;
  state->sample_words = sample_words;
  state->flags |= MVK_SCM_HAS_RING;
  const _mvk_scm_registers registers(device, sequence);
  registers.writeLong(_MVK_SCM_RING, physical(ring));
  empty(registers, state);
  return MVK_ST_OK;
}

MVK_status _mvk_scm_available(MVK_device* device, std::uint32_t sequence, std::uint32_t* count) {
  const MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(device), sequence);
  const _mvk_scm_registers registers(device, sequence);
  *count = 0;
  if (!state->results_words || !state->sample_words) return MVK_ST_OK;
  const MVK_interrupt_guard masked;
  const bool is_saved = state->saved_write;
  const std::uint64_t write = is_saved ? state->saved_write : registers.readLong(_MVK_SCM_WRITE);
  const std::uint64_t read = is_saved ? state->saved_read : registers.readLong(_MVK_SCM_READ);
  const bool is_full = is_saved ? state->saved_full : registers.has(_MVK_SCM_FULL);
  const std::uint64_t size = state->results_words;
  std::uint64_t words = (write - read + 4 * size - 4) / 4 % size;
  if (!words && is_full) words = size;
  *count = words / state->sample_words;
  return MVK_ST_OK;
}

MVK_status _mvk_scm_consume(MVK_device* device, std::uint32_t sequence, std::uint32_t samples) {
  MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(device), sequence);
  if (!state->results_words) return MVK_ST_NOT_READY;
  const std::uint64_t words = std::uint64_t{samples} * state->sample_words;
  const MVK_interrupt_guard masked;
  state->read_index = (state->read_index + words) % state->results_words;
  return write_read_pointer(_mvk_scm_registers(device, sequence), state);
}

MVK_status _mvk_scm_reset_ring(MVK_device* device, std::uint32_t sequence, std::uint32_t* count) {
  MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(device), sequence);
  const _mvk_scm_pause pause(device, sequence);
  if (count) _mvk_scm_available(device, sequence, count);
  return empty(_mvk_scm_registers(device, sequence), state);
}

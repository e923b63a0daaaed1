// What the sequencer's users call in place of its methods, and the memory that the driver allocates for them.

#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/drivers/MVK_scm_parts.h"

MVK_status MVK_scm_alloc_results(MVK_device* scm, std::uint32_t sequence, std::uint32_t samples) {
  constexpr std::uint32_t kStampWords = 2;
  MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(scm), sequence);
  if (!state->program_caller_owned) MVK_scm_free_program(scm, sequence);
  if (!state->results_caller_owned) MVK_scm_free_results(scm, sequence);
  if (!samples) return MVK_ST_OK;

  const std::uint32_t words = state->timestamped ? samples * kStampWords : 0;
  const std::size_t bytes = words * sizeof(std::uint32_t);
  void* ring = MVK_memalign(MVK_cache_line(), bytes);
  if (!ring) return MVK_ST_NO_MEMORY;
  MVK_cache_clean(ring, bytes);
  const MVK_status status = MVK_dev_call(scm, MVK_SCM_SET_RING, sequence, ring, words, 0, samples);
  if (status == MVK_ST_OK)
    state->results_caller_owned = false;
  else
    MVK_free(ring);
  return status;
}

MVK_status MVK_scm_configure_channel(MVK_device* scm, std::uint32_t sequence, const MVK_scm_channel& channel) {
  MVK_scm_channel copy = channel;
  copy.sequence = sequence;
  return MVK_dev_control(scm, MVK_SCM_CONFIGURE, &copy);
}

MVK_status MVK_scm_set_period(MVK_device* scm, std::uint32_t sequence, std::uint32_t enable, std::uint32_t period) {
  return MVK_dev_call(scm, MVK_SCM_SET_PERIOD, sequence, enable, period);
}

MVK_status MVK_scm_set_enabled(MVK_device* scm, std::uint32_t sequence, std::uint32_t enable) {
  return MVK_dev_call(scm, MVK_SCM_ENABLE, sequence, enable);
}

void MVK_scm_free_program(MVK_device* scm, std::uint32_t sequence) {
  MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(scm), sequence);
  if (!state->program_caller_owned) MVK_free(state->program);
  state->program = nullptr;
}

void MVK_scm_free_results(MVK_device* scm, std::uint32_t sequence) {
  MVK_scm_sequence* state = _mvk_scm_state(_mvk_scm(scm), sequence);
  if (!state->results_caller_owned) MVK_free(state->results);
  state->results = nullptr;
}

void MVK_scm_set_error_callback(MVK_device* scm, MVK_scm_error_callback callback, void* context) {
  MVK_scm_device* self = _mvk_scm(scm);
  const bool was_enabled = MVK_interrupt_disable(self->config.irq_error);
  self->error_callback = callback;
  self->error_context = context;
  if (was_enabled) MVK_interrupt_enable(self->config.irq_error);
}

MVK_status MVK_scm_read_registers(MVK_device* scm, std::uint64_t offset, std::size_t bytes, void* out,
                                  std::size_t* room) {
  if (*room < bytes) return MVK_ST_TOO_SMALL;
  auto* words = static_cast<std::uint32_t*>(out);
  for (std::size_t i = 0; i < bytes / sizeof *words; ++i) words[i] = MVK_read32(scm, offset + i * sizeof *words);
  *room = bytes;
  return MVK_ST_OK;
}

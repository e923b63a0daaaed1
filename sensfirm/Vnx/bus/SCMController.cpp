/*
 * Runs the sequences of one sequencer, for callers that wait and for streams. transfer starts a
 * sequence once, sleeps on an Outcome that an interrupt callback signals, decodes the sample and
 * stops the sequence again. A stream stays set up: each read takes one sample from the ring that
 * the sequencer fills, and rearm readies the next callback and recovers after an error. The flags
 * enabled and errorPending in the sequence tie enable, rearm and stop together.
 */
#include "sensfirm/Vnx/bus/SCMController.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

namespace {

// How a transfer ends, from interrupt context.
class Outcome {
 public:
  Outcome() { MVK_semaphore_init(&ended_); }
  ~Outcome() { MVK_semaphore_destroy(&ended_); }
  Outcome(const Outcome&) = delete;
  Outcome& operator=(const Outcome&) = delete;

  SCMCallback success() { return {end<MVK_ST_OK>, this}; }
  SCMCallback failure() { return {end<MVK_ST_BUS_ERROR>, this}; }

  MVK_status wait() {
    constexpr std::int64_t kTimeout = 50'000;  // microseconds
    // An error of the wait itself, such as the timeout after 50 ms, goes before the status that a
    // callback left.
    const MVK_status status = MVK_semaphore_wait_timeout(&ended_, kTimeout);
    return MVK_ST_IS_ERROR(status) ? status : status_;
  }

 private:
  template <MVK_status Status>
  static void end(MVK_device*, std::uint32_t, void* context) {
    auto* outcome = static_cast<Outcome*>(context);
    // Stored before the signal, because the waiter reads it as soon as it wakes.
    outcome->status_ = Status;
    MVK_semaphore_signal(&outcome->ended_);
  }

  MVK_status status_ = MVK_ST_OK;
  _mvk_semaphore ended_;
};

}  // namespace

// Stops the system at the line and file the caller names, but lets an overrun pass.
void SCMController::require(MVK_status status, int line, const char* file) {
  if (MVK_ST_IS_ERROR(status) && status != MVK_ST_OVERRUN) Vnx_panic_assert(file, line, status);
}

void SCMController::configureChannel(const QuarnSMBSequence& sequence, const MVK_scm_channel& channel, int line,
                                     const char* file) {
  const MVK_lock_guard guard(lockOf(sequence));
  require(MVK_scm_configure_channel(sequencer_, sequence.number, channel), line, file);
  // One callback serves the whole sequencer, so it is installed with the first channel only.
  if (recordsErrors_) return;
  MVK_scm_set_error_callback(sequencer_, recordError, this);
  recordsErrors_ = true;
}

void SCMController::release(QuarnSMBSequence* sequence) { MVK_dev_call(sequencer_, MVK_SCM_RELEASE, sequence->number); }

// The driver then stops the system, since the error isn't handled.
std::uint32_t SCMController::recordError(MVK_device*, std::uint32_t sequence, void* context, std::uint32_t kind,
                                         MVK_status, std::uint64_t detail) {
  auto* controller = static_cast<SCMController*>(context);
  ++controller->errorCount_;
  // The array is used as a ring: once it is full the oldest entry is overwritten, while
  // errorCount_ goes on counting.
  controller->errors_[controller->nextError_] = {Vnx_get_current_timestamp(), kind, sequence, detail};
  controller->nextError_ = (controller->nextError_ + 1) % std::size(controller->errors_);
  return 0;
}

MVK_status SCMController::transfer(QuarnSMBSequence* sequence, QuarnSMBOperationList operations, void* result,
                                   std::uint32_t length) {
  if (!sequence || !sequence->owner) return MVK_ST_BAD_ARGUMENT;
  const MVK_lock_guard guard(lockOf(*sequence));
  Outcome outcome;
  startOnce(sequence, outcome.success(), outcome.failure(), operations);
  MVK_status status;
  {
    // Masked only while the run is started; the wait below needs interrupts, since they deliver
    // the outcome.
    const MVK_interrupt_guard masked;
    status = run(sequence);
  }
  if (!MVK_ST_IS_ERROR(status)) status = outcome.wait();
  if (MVK_ST_IS_ERROR(status)) {
    sequence->errors.record(status, sequence->programWords());
    if (result) std::memset(result, 0, length);
  } else {
    read(sequence, operations, result, length, nullptr);
  }
  // Comes after read and record, which need the results and the program that it frees, and before
  // outcome leaves the stack, since the callbacks point to it.
  stop(sequence);
  return status;
}

MVK_status SCMController::run(QuarnSMBSequence* sequence) {
  const MVK_status status = MVK_dev_call(sequencer_, MVK_SCM_RUN, sequence->number);
  require(status, 146);
  return status;
}

void SCMController::enable(QuarnSMBSequence* sequence, bool enabled) {
  sequence->enabled = enabled;
  // While an error is pending the wish is only noted, and rearm carries it out. Switching off
  // takes effect at once.
  if (enabled && sequence->errorPending) return;
  require(MVK_scm_set_enabled(sequencer_, sequence->number, enabled), 517);
}

void SCMController::armTrigger(QuarnSMBSequence* sequence, bool arm, std::uint32_t option) {
  require(MVK_dev_call(sequencer_, MVK_SCM_ARM, sequence->number, arm, option), 527);
}

void SCMController::armTriggerPin(QuarnSMBSequence* sequence, std::uint32_t option) {
  require(MVK_dev_call(sequencer_, MVK_SCM_ARM, sequence->number, true, option), 108);
  const std::uint32_t pinMode = sequence->triggerMode | MVK_GPIO_KEEP_PULL;
  require(MVK_dev_call(sequence->triggerDevice, MVK_GPIO_CONFIGURE, sequence->triggerPin, pinMode, nullptr), 112);
}

bool SCMController::read(QuarnSMBSequence* sequence, QuarnSMBOperationList operations, void* out, std::uint32_t length,
                         std::uint64_t* time) {
  constexpr std::uint32_t kHighStampBits = 0x3fffff;
  // Counts calls, also those that find no result.
  ++sequence->resultsRead;
  std::uint32_t count = 0;
  require(MVK_dev_call(sequencer_, MVK_SCM_AVAILABLE, sequence->number, &count), 550);
  const MVK_scm_sequence& ring = *sequencer_->channel_state[sequence->number];
  if (!count || !ring.results) return false;

  // read_index is the last word consumed. In a ring of 32 words with samples of 4, index 3 leads
  // to word 4 and index 31 wraps to word 0. Only the start wraps, so the ring has to hold whole
  // samples.
  const std::uint32_t first = (ring.read_index + 1) % ring.results_words;
  const std::span<const std::uint32_t> sample(ring.results + first, ring.sample_words);
  // The sequencer fills the ring in memory, so stale cache lines have to go before the first word
  // is read.
  MVK_cache_invalidate(sample.data(), sample.size_bytes());
  // The stamp has 54 bits, 22 of them from the first word: 0x400001 and 5 give 0x100000005.
  if (time) *time = std::uint64_t{sample[0] & kHighStampBits} << 32 | sample[1];
  std::copy_n(sample.begin(), std::min(sample.size(), std::size(sequence->lastSample)), sequence->lastSample);
  // Without out the target is empty whatever the length, so a caller can drain the ring and drop
  // the data.
  decode(*sequence, operations, sample.subspan(kStampWords), {static_cast<std::uint8_t*>(out), out ? length : 0});
  // Last, because the sequencer may reuse the words once they are consumed.
  require(MVK_dev_call(sequencer_, MVK_SCM_CONSUME, sequence->number, 1), 580);
  return true;
}

void SCMController::resetResults(QuarnSMBSequence* sequence, std::uint32_t* lost) {
  require(MVK_dev_call(sequencer_, MVK_SCM_RESET_RING, sequence->number, lost), 591);
}

void SCMController::rearm(QuarnSMBSequence* sequence) {
  const MVK_interrupt_guard masked;
  if (sequence->errorPending) {
    sequence->errors.startRecovery();
    // Cleared before enable is called, which would otherwise return without switching the sequence
    // on.
    sequence->errorPending = false;
    resetResults(sequence);
    if (sequence->enabled) enable(sequence, true);
    sequence->errors.endRecovery();
  }
  require(MVK_dev_call(sequencer_, MVK_SCM_REARM, sequence->number, MVK_SCM_ON_THRESHOLD), 605);
}

std::size_t SCMController::resultBytes(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                                       std::size_t samples, bool stamped) const {
  // Four samples of three words take 48 bytes without stamps; stamped ones need kStampWords more
  // each.
  return samples * (resultWords(sequence, operations) + (stamped ? kStampWords : 0)) * sizeof(std::uint32_t);
}

// The callbacks' contexts may be gone afterwards.
void SCMController::stop(QuarnSMBSequence* sequence) {
  const std::uint32_t number = sequence->number;
  sequence->enabled = false;
  require(MVK_scm_set_enabled(sequencer_, number, false), 628);
  require(MVK_dev_call(sequencer_, MVK_SCM_MASK, number), 628);
  require(MVK_scm_set_period(sequencer_, number, false, 0), 628);
  MVK_scm_free_program(sequencer_, number);
  MVK_scm_free_results(sequencer_, number);
  for (const std::uint32_t kind : {MVK_SCM_ON_THRESHOLD, MVK_SCM_ON_FLUSH})
    require(MVK_dev_call(sequencer_, MVK_SCM_SET_CALLBACK, number, kind, 0, nullptr, nullptr), 628);
  // A flag left over would keep enable from switching on the next setup.
  sequence->errorPending = false;
  // Freed last, when the sequence is off and the driver has let go of program and results.
  freeBuffers(sequence);
}

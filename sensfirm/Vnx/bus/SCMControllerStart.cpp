// Gives a sequence its program and its ring, and starts it once, on a trigger or periodically.

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "sensfirm/Vnx/bus/SCMController.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_vm.h"

namespace {

constexpr char kFile[] = "SCMController";

// Kinds without a case of their own are passed over, while one from kKinds upwards stops the
// system, as it can't come from a valid list. `registerWidth` is in bytes: 2 prints as ReadReg16.
void log(const QuarnSMBOperation& operation, std::uint32_t registerWidth) {
  constexpr char kName[] = "DumpSequence";
  constexpr std::uint32_t kBitsPerByte = 8;
  switch (operation.kind) {
    case QuarnSMBOperation::kRead:
      return Vnx_log(1, kFile, 169, "%s: Read      [%02x]", kName, operation.length);
    case QuarnSMBOperation::kWrite:
      // An empty write has no first byte to show, so 0 is printed and its data isn't touched.
      return Vnx_log(1, kFile, 181, "%s: Write     [%02x] %02x...", kName, operation.length,
                     operation.length ? *operation.data() : 0);
    case QuarnSMBOperation::kReadRegister:
      return Vnx_log(1, kFile, 163, "%s: ReadReg%02u [%02x]", kName, registerWidth * kBitsPerByte, operation.address());
    case QuarnSMBOperation::kWriteRegister:
      return Vnx_log(1, kFile, 175, "%s: WriteReg%02u[%02x]", kName, registerWidth * kBitsPerByte, operation.address());
    default:
      if (operation.kind >= QuarnSMBOperation::kKinds) Vnx_panic_assert(kFile, 187);
  }
}

// Reported by the panic, so that a failure over a program can be told from one over a ring though
// prepare serves both.
struct BufferFailures {  // lines
  int tooLarge;
  int tooSmall;
  int noMemory;
};

// The caller's buffer or a new one, filled with a pattern that no program or result has.
std::uint32_t* prepare(std::uint32_t* given, std::size_t givenBytes, std::size_t words,
                       const BufferFailures& failures) {
  constexpr std::size_t kLargest = 0xffff;
  constexpr int kUnused = 0xcc;
  const std::size_t line = std::max(MVK_cache_line(), alignof(std::uint64_t));
  // Rounded up to whole cache lines, so that cache maintenance on the buffer touches no neighbour.
  // With lines of 64 bytes, 20 words are 80 bytes and become (80 + 63) / 64 * 64 = 128. An empty
  // program still gets one line.
  const std::size_t bytes = (std::max<std::size_t>(words, 1) * sizeof(std::uint32_t) + line - 1) / line * line;
  // The limit holds for the rounded size: with lines of 64 bytes the largest buffer is 1023 lines,
  // 65472 bytes.
  if (bytes > kLargest) Vnx_panic_assert(kFile, failures.tooLarge, bytes);
  // A given size of 0 means that nothing is attached. An attached buffer has to hold the rounded
  // size, not just the words.
  if (givenBytes && givenBytes < bytes) Vnx_panic_assert(kFile, failures.tooSmall, bytes);
  auto* buffer = givenBytes ? given : static_cast<std::uint32_t*>(MVK_memalign(line, bytes));
  if (!buffer) Vnx_panic_assert(kFile, failures.noMemory, bytes);
  std::memset(buffer, kUnused, bytes);
  return buffer;
}

}  // namespace

// Doesn't disable the sequence as build does, so it belongs before a start or after a stop. A
// default-constructed span puts that buffer back to being allocated with each start.
void SCMController::attachBuffers(QuarnSMBSequence* sequence, std::span<std::uint32_t> program,
                                  std::span<std::uint32_t> results) {
  // Has to come before the new sizes are stored: freeBuffers tells its own buffers by a given size
  // of 0 and would otherwise leak the old ones.
  freeBuffers(sequence);
  sequence->program = program.data();
  sequence->givenProgramBytes = program.size_bytes();
  sequence->results = results.data();
  sequence->givenResultBytes = results.size_bytes();
}

// Attached buffers keep their pointers for the next start. Allocated ones are freed and their
// pointers cleared, so that a later call can't free them twice.
void SCMController::freeBuffers(QuarnSMBSequence* sequence) {
  sequence->programBytes = 0;
  if (!sequence->givenProgramBytes) {
    MVK_free(sequence->program);
    sequence->program = nullptr;
  }
  if (!sequence->givenResultBytes) {
    MVK_free(sequence->results);
    sequence->results = nullptr;
  }
}

// The sequencer must not run while its buffers change.
void SCMController::build(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations,
                          std::uint32_t threshold, std::uint32_t samples) {
  const QuarnSMBDevice* owner = sequence->owner;
  if (owner && owner->config().debug & QuarnSMBDevice::kLogOperations)
    for (const QuarnSMBOperation& operation : operations) log(operation, owner->config().registerWidth);

  // Comes before freeBuffers, or the sequencer could still fetch from a program or write to a ring
  // that is back on the heap.
  require(MVK_scm_set_enabled(sequencer_, sequence->number, false), 517);
  freeBuffers(sequence);
  // Left set by an earlier run, it would make the enable at the end of a start wait for a re-arm.
  sequence->errorPending = false;
  loadProgram(sequence, operations);
  loadRing(sequence, operations, samples);
  // Registered while the sequence is still disabled; the start functions enable it once build has
  // returned.
  require(MVK_dev_call(sequencer_, MVK_SCM_SET_CALLBACK, sequence->number, MVK_SCM_ON_THRESHOLD, threshold,
                       completion.function, completion.context),
          382);
}

// programWords sizes the buffer and encode fills it, so the two must agree on the length of each
// operation.
void SCMController::loadProgram(QuarnSMBSequence* sequence, QuarnSMBOperationList operations) {
  const std::size_t words = programWords(*sequence, operations);
  sequence->program = prepare(sequence->program, sequence->givenProgramBytes, words, {208, 213, 221});
  sequence->programBytes = words * sizeof(std::uint32_t);
  encode(*sequence, operations, {sequence->program, words});
  // The sequencer fetches the program from memory, where words that are still in the data cache
  // would be missing.
  MVK_cache_clean(sequence->program, sequence->programBytes);

  std::uint64_t physical = 0;
  require(MVK_vm_virt_to_phys(sequence->program, &physical), 231);
  require(MVK_dev_call(sequencer_, MVK_SCM_LOAD_PROGRAM, sequence->number, physical, words, 0, 0), 231);
}

void SCMController::loadRing(QuarnSMBSequence* sequence, QuarnSMBOperationList operations, std::uint32_t samples) {
  const std::size_t sampleWords = resultWords(*sequence, operations);
  // Each sample has its stamp in front: with 3 result words and 8 samples the ring takes (3 + 2) *
  // 8 = 40 words.
  const std::size_t words = (sampleWords + kStampWords) * samples;
  sequence->results = prepare(sequence->results, sequence->givenResultBytes, words, {250, 255, 263});
  // Writes the pattern out now, so that no dirty line is written back later over samples that have
  // arrived.
  MVK_cache_clean(sequence->results, words * sizeof(std::uint32_t));
  // `words` includes the stamps, `sampleWords` doesn't.
  require(MVK_dev_call(sequencer_, MVK_SCM_SET_RING, sequence->number, sequence->results, words, sampleWords, samples),
          271);
}

// Bus errors go to the client's own handler instead of completeWithError, so the steps taken
// there, marking the sequence and recording the error, are not done for it.
void SCMController::startOnce(QuarnSMBSequence* sequence, SCMCallback completion, SCMCallback error,
                              QuarnSMBOperationList operations) {
  setErrorCallback(sequence, error);
  build(sequence, completion, operations, 1, 1);
  enable(sequence, true);
}

void SCMController::startOnce(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations) {
  reportErrors(sequence, completion);
  build(sequence, completion, operations, 1, 1);
  enable(sequence, true);
}

void SCMController::startOnTrigger(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations,
                                   std::uint32_t threshold, std::uint32_t samples, std::uint32_t option) {
  reportErrors(sequence, completion);
  build(sequence, completion, operations, threshold, samples);
  // Armed while the sequence is disabled, so that program, ring and trigger are complete when it
  // is enabled.
  armTrigger(sequence, true, option);
  enable(sequence, true);
}

void SCMController::startPeriodic(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations,
                                  std::uint32_t samples, std::uint64_t microseconds) {
  reportErrors(sequence, completion);
  build(sequence, completion, operations, 1, samples);
  startTimer(sequence, microseconds, true, 475);
}

// Takes `samples` before `threshold`, the other way round than startOnTrigger; both have the same
// type, so the compiler won't notice a swap.
void SCMController::startPeriodic(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations,
                                  std::uint32_t samples, std::uint32_t threshold, std::uint64_t microseconds) {
  reportErrors(sequence, completion);
  build(sequence, completion, operations, threshold, samples);
  startTimer(sequence, microseconds, false, 493);
}

void SCMController::startTimer(QuarnSMBSequence* sequence, std::uint64_t microseconds, bool periodMode,
                               int failureLine) {
  constexpr std::uint64_t kLongest = 0xffffffff;  // which the sequencer refuses
  auto& flags = sequencer_->channel_state[sequence->number]->flags;
  // Cleared first, as the flag may be left from an earlier start in the other form.
  flags &= ~MVK_SCM_PERIOD_MODE;
  if (periodMode) flags |= MVK_SCM_PERIOD_MODE;
  // One less than the ticks in a period: 10'000 microseconds at 1 MHz give 9'999. A period shorter
  // than one tick, 0 included, wraps around to a huge number, is cut to kLongest and so ends in
  // require.
  const std::uint64_t ticks = microseconds * sequencer_->config.period_hz / 1'000'000 - 1;
  require(MVK_scm_set_period(sequencer_, sequence->number, true, std::min(ticks, kLongest)), failureLine);
  enable(sequence, true);
}

// Bus errors reach the completion too: the client then reads what is there and re-arms.
void SCMController::reportErrors(QuarnSMBSequence* sequence, SCMCallback completion) {
  // Stored before the error callback is installed, since completeWithError takes them from the
  // sequence, possibly at once.
  sequence->completion = completion.function;
  sequence->completionContext = completion.context;
  setErrorCallback(sequence, {completeWithError, sequence});
}

// Marks the sequence before calling the client, so that whatever the completion does already sees
// the pending error. Without a completion the error is just recorded.
void SCMController::completeWithError(MVK_device* sequencer, std::uint32_t number, void* context) {
  auto* sequence = static_cast<QuarnSMBSequence*>(context);
  sequence->errorPending = true;
  sequence->errors.record(MVK_ST_BUS_ERROR, sequence->programWords());
  if (sequence->completion) sequence->completion(sequencer, number, sequence->completionContext);
}

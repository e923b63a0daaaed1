/*
 * Counts failures by status and keeps the program and time of the latest two, and likewise the
 * times of recoveries. Each pair of slots is filled in turn.
 */
#include "sensfirm/Vnx/bus/SequenceErrors.h"

#include <algorithm>

#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

void increase(std::uint8_t* counter) {
  if (*counter < 255) ++*counter;
}

}  // namespace

// The last one is for all others.
std::size_t SequenceErrors::indexOf(MVK_status status) {
  static constexpr MVK_status kCounted[kStatuses] = {
      MVK_ST_TIMED_OUT, MVK_ST_FULL,      MVK_ST_BUS_ERROR, MVK_ST_NOT_FOUND,     MVK_ST_NOT_SUPPORTED,
      MVK_ST_FAILED,    MVK_ST_NOT_OWNER, MVK_ST_NOT_READY, MVK_ST_BAD_ALIGNMENT, MVK_ST_BAD_ARGUMENT,
  };
  // A status that isn't listed makes find return the end, index 10; MVK_ST_BUS_ERROR gives 2.
  return std::find(kCounted, kCounted + kStatuses, status) - kCounted;
}

void SequenceErrors::record(MVK_status status, std::span<const std::uint32_t> program) {
  increase(&total_);
  increase(&counts_[indexOf(status)]);
  Snapshot& snapshot = snapshots_[nextSnapshot_];
  nextSnapshot_ ^= 1;
  // Cleared first, so a program of fewer than four words leaves zeros behind it, not words of an
  // older failure.
  snapshot = {};
  std::copy_n(program.begin(), std::min(program.size(), kProgramWords), snapshot.program);
  snapshot.time = Vnx_get_current_timestamp();
}

void SequenceErrors::startRecovery() { recoveries_[recovery_].start = Vnx_get_current_timestamp(); }

void SequenceErrors::endRecovery() {
  recoveries_[recovery_].end = Vnx_get_current_timestamp();
  // Moves on at the end only, so a second start without an end overwrites the first.
  recovery_ ^= 1;
}

/*
 * Gives enum values readable names for the log, prints a focus command field by field and resets a
 * MiniMap. The names come from tables indexed by value, so a table has to follow the order of its
 * enum.
 */
#include "camfirm/filters/PDAF/Records.h"

#include <algorithm>
#include <array>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace PDAF {

const char* NameOf(RoiType type) {
  constexpr const char* kObjects[] = {"HUMAN_FACE", "HUMAN", "PET", "SALIENCY"};
  // The low nibble is the index: PET is 34, or 0x22, and takes entry 2.
  if (type >= HUMAN_FACE && type <= SALIENCY) return kObjects[CategoryOf(type)];
  return type == NOTSET ? "NOTSET" : type == DEFAULT ? "DEFAULT" : "TAP";
}

const char* NameOf(Status status) {
  constexpr const char* kNames[] = {"N/A", "NO_DATA", "TRACKING", "PENDING", "LOCKED"};
  // The bound keeps a value past the last status from reading beyond the table.
  return status <= Status::kLocked ? kNames[static_cast<int>(status)] : "UNKNOWN";
}

const char* NameOf(FocusMethod method) {
  constexpr const char* kNames[] = {"NONE", "PDAF", "CBAF_ONESHOT", "CBAF_PEAKTRACKING"};
  return method <= CBAF_PEAKTRACKING ? kNames[method] : "UNKNOWN";
}

void PDAFCommandFocusNow::print() const {
  CLogger::Print("PDAFCommandFocusNow:\n");
  CLogger::Print("  commandTag = %d\n", commandTag);
  CLogger::Print("  focusingBehavior =\n");
  if (focusingMode == CONTINUOUS) CLogger::Print("    focusingMode            = CONTINUOUS\n");
  if (focusingMode == LOCK_WHEN_DONE) CLogger::Print("    focusingMode            = LOCK_WHEN_DONE\n");
  CLogger::Print("    focusMethods =\n");
  // A slot with an unknown method is left out, while an unused one still prints as NONE.
  for (std::size_t i = 0; i < std::size(focusMethods); ++i)
    if (focusMethods[i] <= CBAF_PEAKTRACKING) CLogger::Print("      [%zu] = %s\n", i, NameOf(focusMethods[i]));
  CLogger::Print("    lensMotionSpeedHint     = %u\n", lensMotionSpeedHint);
  if (focusingMode == LOCK_WHEN_DONE) {
    CLogger::Print("    lockWhenDoneMode =\n");
    CLogger::Print("      timeLimit                     = %u\n", timeLimit);
    CLogger::Print("      minScanCoverage               = %u\n", minScanCoverage);
  } else if (focusingMode == CONTINUOUS) {
    CLogger::Print("    continuousMode =\n");
  } else {
    // The duration below belongs to both known modes, so an unknown mode has to leave before it.
    return;
  }
  CLogger::Print("      minOnTargetDurationToBeStable = %u\n", minOnTargetDurationToBeStable);
}

void MiniMap::clear(bool full) {
  header = {};
  // Without `full` the old samples stay in place behind a header of zero width and height.
  if (full) std::ranges::fill(map, 0);
}

}  // namespace PDAF

#include "camfirm/filters/DCN/FaceFrameLog.h"

#include <algorithm>
#include <span>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

void FaceFrameLog::Entry::Describe(const sMetaData& meta) {
  sensorTime = meta.timestamp;
  illumination = static_cast<std::uint16_t>(meta.ae.strobe.type);
  bracketMode = meta.ae.bktMode;
  projectorMode = static_cast<std::uint8_t>(meta.projectorMode);
  sequenceIndex = static_cast<std::uint8_t>(meta.ae.strobe.value2);
  bracketIndex = meta.ae.bktIndex;
  bracket = bracketMode == kBracketVukProbePairs || bracketMode == kBracketVukSecret;
}

void FaceFrameLog::Clear() {
  std::ranges::fill(entries_, Entry{});
  index_ = kEmpty;
}

FaceFrameLog::Entry& FaceFrameLog::Next() {
  index_ = std::min<std::uint16_t>(index_ + 1, kEntries - 1);
  return entries_[index_] = {};
}

void FaceFrameLog::Show(bool withPauses) const {
  constexpr double kTicksPerMs = 6000;
  CLogger::Print("FD frameLogs %d\n", index_);
  if (index_ >= kEntries) {
    CLogger::Print("FD invalid frameLog count");
    return;
  }
  for (const Entry& e : std::span(entries_, index_)) {
    CLogger::Print("Fr %d %s BK [%3d %3d:%3d] %s Face %d InvalInput %d noCxt %d Q %d %.1fms,%.1fms\n", e.frameNumber,
                   e.postProcDone ? "Done" : "Skip", e.bracketMode, e.sequenceIndex, e.bracketIndex, e.ir ? "I" : "D",
                   e.faces, e.invalidInput, e.noContext, e.outstanding, e.sensorTime / kTicksPerMs,
                   e.arrivalTime / kTicksPerMs);
    if (withPauses) KS_delay(0, 1);
  }

  bool seen[kEntries] = {};
  for (std::uint16_t i = 1; i < index_; ++i) {
    const std::uint16_t number = entries_[i].frameNumber;
    if (number >= kEntries) continue;
    if (seen[number]) CLogger::Print("Duplicate frame %d\n", number);
    seen[number] = true;
  }
  for (int number = 0; number < index_; ++number)
    if (!seen[number]) CLogger::Print("Missing frame %d\n", number);
}

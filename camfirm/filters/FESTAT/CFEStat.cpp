/*
 * Holds the construction and the index check that the front-end statistics filters share.
 */
#include "camfirm/filters/FESTAT/CFEStat.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

constexpr char kLogSource[] = "filters/FESTAT/CFEStat";

CFEStat::CFEStat(const char* name, CObject* parent, int priority, std::uint64_t queueDepth, std::uint64_t channel,
                 std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools)
    : CFilter(name, parent, priority, inputs, outputs, pools), channel_(channel), queueDepth_(queueDepth) {
  ShowCmdSendWarnMsg(false);  // the controller and the algorithms all configure it
}

// The result does not depend on logging: an index equal to count or above gives false even when
// errors are not logged.
bool CFEStat::InRange(const char* what, std::uint64_t index, std::uint64_t count) const {
  if (index >= count && LogsErrors()) FFW_ERROR("%s: %s %d is out of range\n", Name(), what, static_cast<int>(index));
  return index < count;
}

/*
 * Adds each span from begin() to finish() to a total, a count and a maximum.
 */
#include "sensfirm/Vnx/util/TimingRecord.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_timebase.h"

void TimingRecord::begin() { start = MVK_now(); }

void TimingRecord::finish() {
  end = MVK_now();
  total += end - start;
  ++count;
  maximum = std::max(maximum, static_cast<std::uint32_t>(end - start));
}

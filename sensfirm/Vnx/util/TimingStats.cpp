/*
 * Measures one span at a time: a second begin() before stop() overwrites the first start.
 */
#include "sensfirm/Vnx/util/TimingStats.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_timebase.h"

void TimingStats::begin() { start = MVK_now(); }

void TimingStats::stop() {
  end = MVK_now();
  total += end - start;
  ++count;
  maximum = std::max(maximum, static_cast<std::uint32_t>(end - start));
}

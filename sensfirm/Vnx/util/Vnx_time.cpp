#include "sensfirm/Vnx/util/Vnx_time.h"

#include "sensfirm/kernel/MVK_timebase.h"

std::uint64_t Vnx_get_current_timestamp() { return MVK_timebase_get_us(MVK_timebase); }

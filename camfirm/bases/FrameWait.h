#pragma once

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// How long a sender waits for a command that is done with one of the next frames. None may come: the host lends no
// buffers, or the sensor is dead. All other commands of the host would wait behind that one.
inline constexpr Ticks kFrameWaitTicks = 3000;

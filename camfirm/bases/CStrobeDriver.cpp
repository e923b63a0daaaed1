#include "camfirm/bases/CStrobeDriver.h"

constinit std::uint32_t CStrobeDriver::strobe_hi_period_frames = 0;

#include "camfirm/ffw64_rtxc/board/Backtrace.h"

std::uint32_t backtrace(std::uint32_t* addresses, std::uint32_t maximum) {
  constexpr std::uint32_t kReporters = 3;
  const auto* own = static_cast<const sFrameRecord*>(__builtin_frame_address(0));
  const std::uint32_t count = WalkFrames(own, kReporters, addresses, maximum);
  asm volatile("");  // or the call would be a jump, which gives this function's record away
  return count;
}

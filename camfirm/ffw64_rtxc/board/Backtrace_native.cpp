#include "camfirm/ffw64_rtxc/board/Backtrace.h"

// Functions leave no records here.
std::uint32_t backtrace(std::uint32_t*, std::uint32_t) { return 0; }

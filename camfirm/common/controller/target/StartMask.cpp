#include "camfirm/common/controller/target/StartMask.h"

#include "camfirm/common/misc/Boards.h"

std::uint32_t DefaultStartMask(std::uint32_t platform, std::uint32_t previous) {
  const std::uint32_t mask = BoardOf(platform).startMask;
  return mask != 0 ? mask : previous;
}

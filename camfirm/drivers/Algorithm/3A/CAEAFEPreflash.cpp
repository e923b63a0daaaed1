#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"

void CAEAFE::GetBrightnessDiff(std::uint32_t, std::uint16_t, bool, std::uint32_t) {
  // UNBUILT: the estimate of the main flash.
}

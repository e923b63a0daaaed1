#include "camfirm/common/misc/SensorConfigMode.h"

std::uint32_t GetSensorConfigMode(std::uint16_t horizontalBinning, std::uint16_t verticalBinning,
                                  std::uint8_t binningMode, bool hdr, bool nonQuadra, bool) {
  if (hdr) return SENSOR_MODE_HDR;
  if (nonQuadra) return SENSOR_MODE_NON_QUADRA;
  if (horizontalBinning == 0 && verticalBinning == 0) return SENSOR_MODE_FULL;
  if (horizontalBinning > 1 || verticalBinning > 1) return SENSOR_MODE_OTHER;
  const std::uint32_t direction = !horizontalBinning ? 2 : !verticalBinning ? 1 : 0;
  switch (binningMode) {
    case 1:
      return SENSOR_MODE_BINNING1 + direction;
    case 2:
      return SENSOR_MODE_BINNING2 + direction;
    case 4:
      return SENSOR_MODE_BINNING4 + direction;
  }
  return SENSOR_MODE_OTHER;
}

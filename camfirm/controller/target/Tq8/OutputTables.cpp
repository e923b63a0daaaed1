#include "camfirm/controller/target/Tq8/OutputTables.h"

#include <iterator>

namespace dsc {

const ColorConversion* ColorConversionOf(eCIspVOutputColorRangeModes mode) {
  static constexpr ColorConversion kConversions[] = {
      {{1224, 2404, 466, -691, -1356, 2048, 2048, -1715, -333}, {0, 32768, 32768}},     // BT601_FULL_RANGE
      {{1052, 2065, 401, -607, -1192, 1799, 1799, -1506, -293}, {4096, 32768, 32768}},  // BT601_VIDEO_RANGE
      {{748, 2516, 254, -412, -1387, 1799, 1799, -1634, -165}, {4096, 32768, 32768}},   // BT709_VIDEO_RANGE
  };
  return mode < std::size(kConversions) ? &kConversions[mode] : nullptr;
}

ScalerFormat ScalerFormatOf(std::uint32_t hostFormat) {
  struct Row {
    std::uint32_t hostFormat;
    ScalerFormat scaler;
  };
  static constexpr Row kFormats[] = {{0x00, {4, 1}}, {0x12, {5, 1}}, {0x13, {5, 0}}, {0x19, {2, 1}},
                                     {0x1a, {2, 0}}, {0x1b, {1, 1}}, {0x1c, {6, 1}}};
  for (const Row& row : kFormats)
    if (row.hostFormat == hostFormat) return row.scaler;
  return {0, 1};
}

}  // namespace dsc

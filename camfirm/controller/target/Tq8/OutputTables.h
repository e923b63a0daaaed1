#pragma once

#include <cstdint>

#include "camfirm/bases/BackEndOutputs.h"

namespace dsc {

// From RGB to YCbCr.
struct ColorConversion {
  std::int16_t matrix[9];   // 4.12; the rows give Y, Cb and Cr
  std::uint32_t offset[3];  // of the output, 8.8
};
const ColorConversion* ColorConversionOf(eCIspVOutputColorRangeModes mode);  // null for an unknown mode

// How the back-end scaler writes one of the host's pixel formats.
struct ScalerFormat {
  std::uint32_t format;
  std::uint32_t packType;
};
ScalerFormat ScalerFormatOf(std::uint32_t hostFormat);

}  // namespace dsc

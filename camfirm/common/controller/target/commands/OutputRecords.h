#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/controller/target/uCIspCmd.h"

// Sets or reports the configuration of a back-end output.
struct sCIspCmdChOutputConfigSet {
  static constexpr std::uint16_t kShortLength = 52;  // of earlier hosts, whose buffers are as wide as the image

  sCIspControllerCmdHdrCh header;
  std::uint32_t width;
  std::uint32_t height;
  std::uint32_t pixelFormat;
  std::uint32_t colorRange;
  std::uint32_t stride[3];  // by plane
  std::uint32_t paddingRows;
  std::uint32_t bufferHeight;
  std::uint8_t compressed;
  std::uint32_t bufferWidth;
};
static_assert(offsetof(sCIspCmdChOutputConfigSet, stride) == 28 &&
              offsetof(sCIspCmdChOutputConfigSet, compressed) == 48 &&
              offsetof(sCIspCmdChOutputConfigSet, bufferWidth) == sCIspCmdChOutputConfigSet::kShortLength);

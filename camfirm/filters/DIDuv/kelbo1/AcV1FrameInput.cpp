#include "camfirm/filters/DIDuv/kelbo1/AcV1FrameInput.h"

#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

int AcV1FrameInput::Initialize(const CBuffer& luma, const CBuffer& chroma, sRectSize size) {
  if (size.width == 0 || size.height == 0) return kFailed;
  FrameSizeSet(size);
  pyramid.format = pyramid.k8Bit;
  pyramid.levels = kLevels;
  for (std::uint32_t i = 0; i < kLevels; ++i) {
    const std::uint32_t plane = i + 1;  // The chroma pyramid's first plane is of the full size.
    if (!luma.address[i] || !chroma.address[plane]) return kFailed;
    pyramid.width[i] = size.width = (size.width + 1) / 2;
    pyramid.height[i] = size.height = (size.height + 1) / 2;
    pyramid.stride[i] = {luma.stride[i], chroma.stride[plane]};
    levels[i] = {{luma.address[i], luma.size[i]}, {chroma.address[plane], chroma.size[plane]}};
  }
  return 0;
}

void AcV1FrameInput::FrameSizeSet(sRectSize size) {
  frame = size;
  content = IsWide() ? sRectSize{kAcInputWidth, size.height * kAcInputWidth / size.width}
                     : sRectSize{size.width * kAcInputHeight / size.height, kAcInputHeight};
}

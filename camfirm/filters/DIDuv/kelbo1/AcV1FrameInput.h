#pragma once

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/filters/DIDuv/cvsrc/AcV1Result.h"

class CBuffer;

enum eDIDuvBuffer : std::uint32_t {
  DIDUV_BUF_META,
  DIDUV_BUF_HOST_META,
  DIDUV_BUF_PYRY,
  DIDUV_BUF_PYRUV,
  DIDUV_BUFFERS
};

// A frame's image pyramid. Its first level has half the frame's width and height.
struct AcV1FrameInput {
  static constexpr std::uint32_t kLevels = 3;
  struct Level {
    AcV1Memory luma, chroma;
  };

  // Returns kFailed if the frame has no size or a plane is missing.
  int Initialize(const CBuffer& luma, const CBuffer& chroma, sRectSize size);
  void FrameSizeSet(sRectSize size);
  // Tells whether the frame is at least as wide, for its height, as the detector's input.
  bool IsWide() const { return static_cast<float>(frame.width) / frame.height >= 1.3325893f; }

  AcV1InputPyramidInfo pyramid = {};
  sRectSize frame;
  sRectSize content;  // What the frame fills of the detector's input.
  Level levels[kLevels];
};

#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "interproc/HostMetaData.h"

// The faces of one frame, as the host and the control algorithms receive them: a header, followed by the faces.

struct sCIspFDProcDescr {
  static constexpr std::int32_t kNoFace = -1;

  std::uint32_t version;
  std::uint32_t frameNumber;
  sHostU64 timestamp;
  std::uint32_t width;  // Of the image to which the rectangles refer.
  std::uint32_t height;
  std::uint32_t faceCount;
  std::uint32_t detectorWord;
  std::int32_t mainFace;  // An index, or kNoFace.
  std::uint32_t hasSmile;
  std::uint32_t hasEyeClosures;
  std::uint32_t hasEyeRects;
  union {
    std::uint32_t debugOffset;
    std::uint32_t irDistance;  // In its place the IR camera's exposure filter keeps the distance of the face.
  };
};
static_assert(sizeof(sCIspFDProcDescr) == 52 && offsetof(sCIspFDProcDescr, faceCount) == 24);

struct sCIspFDProcFaceDescr {
  sBTRect rect;
  sBTRect eyes[2];
  sCIspRectNormalized rawRect;  // In thousandths of the sensor frame.
  sCIspRectNormalized rawEyes[2];
  std::uint16_t kind;
  std::uint16_t smile;
  std::int32_t meanEyeClosure;
  std::int32_t eyeClosure[2];
  std::int32_t roll;
  std::int32_t yaw;
  std::uint32_t score;
  std::uint32_t id;
};
static_assert(sizeof(sCIspFDProcFaceDescr) == 104 && offsetof(sCIspFDProcFaceDescr, kind) == 72);

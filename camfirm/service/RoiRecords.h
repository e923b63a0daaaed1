#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// The lists of regions of interest.
enum _eROIIndex : std::uint32_t { ROI_BODIES = 0, ROI_FACES = 1, ROI_IR_FACES = 2, ROI_LISTS = 3 };

// The lists of rectangles that can be drawn into the preview.
enum eDisplayID : std::uint32_t {
  DISPLAY_FOCUS_WINDOWS = 0,
  DISPLAY_PHASE_DETECTION = 1,
  DISPLAY_CONTRAST_FOCUS = 2,
  DISPLAY_KEYPOINTS = 3,
  DISPLAY_CONTROLLER = 4,
  DISPLAY_IDS = 5,
};

// One detected object. Colours are indices into the overlay's palette.
struct sROIInfo {
  static constexpr std::uint8_t kEmpty = 0;
  static constexpr std::uint8_t kFace = 2;

  std::uint32_t id = 0;       // the overlay's label shows it
  sFloatRect rect = {};       // in the detector's output window
  sFloatRect rawRect = {};    // in the full sensor frame; this is the one that the algorithms use
  sFloatRect labelRect = {};  // the overlay's label starts at its origin
  std::uint8_t kind = kEmpty;
  bool valid = false;
  bool drawSecondRect = false;
  bool flag = false;  // the face detector's flag
  float score = 0;
  std::int32_t pose[2] = {};
  std::int32_t angle = 0;
  std::int32_t distance = 0;
  bool attentionKnown = false;
  bool attentive = false;
  std::int32_t colour = 0;
  std::int32_t secondColour = 0;
};

// Both rectangles are fractions of the depth pipe's output size.
struct sROIBody {
  enum eOrientation : std::uint32_t { kBelowHead, kRightOfHead, kAboveHead, kLeftOfHead };

  bool valid = false;
  eOrientation orientation = kBelowHead;
  sFloatRect body = {};
  sFloatRect head = {};
};

// The objects that one detector found in one frame. At 1.7 KB it is too large for most stacks.
struct _sROIInfoNode {
  static constexpr std::uint32_t kRegionsMax = 16;
  static constexpr std::uint32_t kNoPrimary = ~0u;

  bool valid = false;               // also selects the overlay's second rectangle: `labelRect` if set, else `rawRect`
  std::uint32_t sourceChannel = 0;  // whose image was searched
  std::uint64_t timeCode = 0;
  std::uint32_t frameNumber = 0;
  std::uint32_t count = 0;
  std::uint32_t primary = 0;  // the index of the main region, or kNoPrimary
  std::uint32_t domain = 0;   // the eProcWindowDomain of the regions' `rect`
  std::uint32_t channel = 0;  // whose list receives the node
  float scale[4] = {};
  sROIInfo regions[kRegionsMax] = {};
  sROIBody body = {};  // of the list ROI_BODIES
};
using sROIInfoNode = _sROIInfoNode;

struct sROIDisplayNode {
  static constexpr std::uint32_t kEntriesMax = 32;

  struct Entry {
    sFloatRect rect;
    std::int32_t colour = 0;
  };

  std::uint64_t timeCode = 0;  // 0: the node is empty
  std::uint32_t frameNumber = 0;
  std::uint64_t count = 0;
  Entry entries[kEntriesMax];
};

// A coarse map of what attracts the eye, with boxes round its peaks.
struct sROISaliencyNode {
  static constexpr std::uint32_t kBoxesMax = 2;
  static constexpr std::uint32_t kSamplesMax = 5120;

  std::uint64_t timeCode = 0;
  std::uint32_t boxCount = 0;
  sFloatRect boxes[kBoxesMax] = {};
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  std::uint16_t stride = 0;  // in samples
  bool valid = false;
  std::uint8_t samples[kSamplesMax] = {};
};

// Which overlays are drawn. Debug properties write it.
struct sROIDisplayControl {
  static constexpr std::uint32_t kFirstDisplayBit = 8;
  enum eCorner : std::uint8_t { kTopLeft, kTopRight, kBottomRight, kBottomLeft };

  std::uint32_t enable = 0;  // bit n: the regions of list n; bit kFirstDisplayBit + n: display n
  bool secondRect = false;
  bool saliency = false;
  std::uint8_t saliencyHalfScale = 0;  // half the map's magnification; 0 means 3
  std::uint16_t saliencyMargin = 0;    // pixels
  eCorner saliencyCorner = kTopLeft;
  // In ninths. The map is shown on images up to this aspect ratio if it is positive, and from its magnitude if
  // negative.
  std::int8_t saliencyAspect = 0;
  std::uint32_t filter = 0;  // a caller's filter must be 0 or equal to this
  std::int32_t key = 0;      // a caller's key must be equal to this
};

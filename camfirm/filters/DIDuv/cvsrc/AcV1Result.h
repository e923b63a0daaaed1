#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>

#include "camfirm/filters/DIDuv/cvsrc/BmMath.h"

// What the three DIDuv nodes (detection, tracking and attributes) share. A node is a handle that free functions drive;
// its phase is in a state record of the caller's. The nodes take no locks, and log every failure that has a text.

enum eAcV1Status : std::int32_t {
  kAcOk = 0,
  kAcFailed = -1,
  kAcUnsupportedType = -3,
  kAcInvalid = -4,
  kAcWrongState = -7,
  kAcMisuse = -8,
};

inline constexpr std::uint32_t kAcStateVersion = 1;
inline constexpr std::uint32_t kAcObjectsMax = 10;
inline constexpr std::uint32_t kAcInputWidth = 597;  // Boxes are in the pixels of a frame that is scaled to fit this.
inline constexpr std::uint32_t kAcInputHeight = 448;

struct AcV1Box {
  float Area() const { return width * height; }
  float CenterX() const { return x + width / 2; }
  float CenterY() const { return y + height / 2; }
  AcV1Box Intersection(const AcV1Box& other) const {
    const float left = std::max(x, other.x), top = std::max(y, other.y);
    return {left, top, std::max(0.0f, std::min(x + width, other.x + other.width) - left),
            std::max(0.0f, std::min(y + height, other.y + other.height) - top)};
  }
  float IoU(const AcV1Box& other) const {
    const float common = Intersection(other).Area();
    const float either = Area() + other.Area() - common;
    return either < std::numeric_limits<float>::epsilon() ? 0 : common / either;
  }

  float x, y, width, height;
};

struct AcV1Object {
  static constexpr std::uint32_t kFace = 0;
  static constexpr std::uint32_t kScoreMax = 1000;
  enum eAttribute { kSmile, kEyeClosures, kEyeRects, kAttributes };

  std::uint32_t id;
  std::uint32_t objectClass;
  AcV1Box box;
  std::uint32_t score;
  std::int32_t yaw;  // This and the next are degrees from 0 to 359.
  std::int32_t roll;
  std::int32_t smile;  // This and the next are 1 to 100, -1 below the threshold, or 0 if not judged.
  std::int32_t eyeClosure[2];
  AcV1Box eyes[2];
  std::uint8_t detected;
  std::uint8_t judged[kAttributes];
  std::uint32_t associated;
};
static_assert(sizeof(AcV1Object) == 88);

// How every node's configuration begins.
struct AcV1ConfigHead {
  char version[16];
  std::uint8_t reserved[4];
};

struct AcV1ModelInfo {
  static constexpr std::uint32_t kModelsMax = 4;

  // Records that a node has run.
  eAcV1Status Append(const char* name, const AcV1ConfigHead& head);

  std::uint8_t numModels;
  char commit[20];
  char names[kModelsMax][20];
  AcV1ConfigHead heads[kModelsMax];
  std::uint8_t reserved[32];
};
static_assert(sizeof(AcV1ModelInfo) == 213);

struct AcV1Result {
  std::span<AcV1Object> Objects() { return {objects, std::min(objectCount, kAcObjectsMax)}; }
  std::span<const AcV1Object> Objects() const { return {objects, std::min(objectCount, kAcObjectsMax)}; }

  AcV1ModelInfo modelInfo;
  std::uint32_t frameIndex;
  std::uint32_t objectCount;
  AcV1Object objects[kAcObjectsMax];
};
static_assert(sizeof(AcV1Result) == 1104);

struct AcV1InputPyramidInfo {
  static constexpr std::uint32_t kLevelsMax = 4;
  enum eFormat : std::uint32_t { k8Bit, k10Bit };
  struct Strides {
    std::uint32_t luma, chroma;
  };

  eFormat format;
  std::uint32_t levels;
  std::uint32_t width[kLevelsMax];
  std::uint32_t height[kLevelsMax];
  Strides stride[kLevelsMax];
};
static_assert(sizeof(AcV1InputPyramidInfo) == 72);

// An order to crop and scale a window of one pyramid level. Pairs are for luma and chroma.
struct AcV1CropResizeCfg {
  static constexpr std::uint32_t kPhasesPerPixel = 8;
  static constexpr std::uint32_t kUnitStep = 16384;

  std::uint8_t valid;
  std::uint8_t level;
  std::uint32_t windowWidth, windowHeight;
  std::uint32_t lumaOffset, chromaOffset;
  std::uint16_t outputWidth, outputHeight;
  std::uint16_t xPhase[2], yPhase[2];
  std::uint16_t xStep[2], yStep[2];
};
static_assert(sizeof(AcV1CropResizeCfg) == 40);

struct AcV1Memory {
  std::uint64_t address = 0;
  std::uint64_t size = 0;
};

struct AcV1TensorShape {
  // The networks' inputs have interleaved channels.
  std::uint32_t InputBytes() const { return bmRowBytes(width * channels, kBmU8) * height; }
  BmBuffer InputView(const AcV1Memory& batch, std::uint32_t index) const {
    return BmBuffer::OfTensor(batch.address + index * InputBytes(), height, width * channels, kBmU8);
  }
  // Their outputs have a plane for each channel.
  BmBuffer OutputView(std::uint64_t address, eBmElementType type) const {
    return BmBuffer::OfTensor(address, channels * height, width, type);
  }

  std::uint32_t width, height, channels;
};

using AcV1Name = char[32];

// Orders a box of the image to be scaled to the output size, from the largest level that needs at most a twofold
// reduction. Returns false for a box that starts outside the image, or needs more than a fourfold enlargement. In
// window mode only the part of the level around the box is read; without it the order is left invalid.
bool acCropResizeGenerateConfig(std::uint32_t imageWidth, std::uint32_t imageHeight,
                                const AcV1InputPyramidInfo& pyramid, std::uint32_t outputWidth,
                                std::uint32_t outputHeight, const AcV1Box& box, bool windowMode,
                                AcV1CropResizeCfg& order);

const char* AcV1CommitHash();

namespace acv1 {

inline constexpr char kLogSource[] = "filters/DIDuv/cvsrc/modules/diduv/acallcpp";

bool IsStateVersion(const char* node, std::uint32_t version);

// Maps a probability from the threshold to 1 onto 1 to `most`.
std::int32_t ScoreAbove(float probability, float threshold, std::int32_t most);

// Removes every element that an earlier one suppresses, and returns those that stay, in their order.
template <typename Element, typename Rule>
std::span<Element> Suppress(std::span<Element> elements, Rule suppresses) {
  for (std::size_t i = 0; i < elements.size(); ++i) {
    const auto end = std::remove_if(elements.begin() + i + 1, elements.end(),
                                    [&](const Element& later) { return suppresses(elements[i], later); });
    elements = elements.first(end - elements.begin());
  }
  return elements;
}

}  // namespace acv1

#define AC_REFUSE(status, ...) (FFW_ERROR(__VA_ARGS__), status)

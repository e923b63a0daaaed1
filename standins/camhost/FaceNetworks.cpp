#include "standins/camhost/FaceNetworks.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "interproc/DIDuvNetworks.h"
#include "interproc/FaceNetworkFeatures.h"

namespace camhost {
namespace {

using namespace DIDuvNetworks;
constexpr std::int8_t kSure = 100;  // as a logit: above 12

struct Box {
  float x, y, width, height;
};

// The bounding box of the samples for which `matches` is true.
template <typename Matches>
std::optional<Box> boundsOf(std::uint32_t width, std::uint32_t height, std::uint32_t pitch, Matches matches) {
  std::uint32_t left = width, top = height, right = 0, bottom = 0;
  for (std::uint32_t y = 0; y < height; y += pitch) {
    for (std::uint32_t x = 0; x < width; x += pitch) {
      if (!matches(x, y)) continue;
      left = std::min(left, x);
      top = std::min(top, y);
      right = std::max(right, x + pitch);
      bottom = std::max(bottom, y + pitch);
    }
  }
  if (left >= right) return std::nullopt;
  return Box{1.0f * left, 1.0f * top, 1.0f * right - left, 1.0f * bottom - top};
}

bool isSkin(const std::uint8_t* argb) {
  const int red = argb[1], green = argb[2], blue = argb[3];
  return green > 16 && 100 * red > 112 * green && 100 * green > 105 * blue && 100 * red < 180 * green;
}

// The boxes of the connected areas of skin. Blurred edges between other colours may pass for skin, but only in narrow
// lines, which are no faces.
std::vector<Box> skinIn(const std::uint8_t* image, std::uint32_t width, std::uint32_t height, std::uint32_t pitch) {
  const std::uint32_t stride = RowBytes(width * kInputPixelBytes), margin = 2 * pitch;
  const std::uint32_t columns = width / pitch, rows = height / pitch;
  std::vector<bool> skin(columns * rows);
  for (std::uint32_t i = 0; i < skin.size(); ++i) {
    const std::uint32_t x = i % columns * pitch, y = i / columns * pitch;
    const std::uint8_t* pixel = image + y * stride + x * kInputPixelBytes;
    const auto spans = [&](std::uint32_t at, std::uint32_t size, std::uint32_t step) {
      return isSkin(at + margin < size ? pixel + margin * step : pixel - margin * step);
    };
    skin[i] = isSkin(pixel) && spans(x, width, kInputPixelBytes) && spans(y, height, stride);
  }

  std::vector<Box> boxes;
  std::vector<std::uint32_t> open;
  const auto take = [&](std::uint32_t i) {
    if (skin[i]) open.push_back(i);
    skin[i] = false;
  };
  for (std::uint32_t first = 0; first < skin.size(); ++first) {
    std::uint32_t left = columns, top = rows, right = 0, bottom = 0;
    for (take(first); !open.empty();) {
      const std::uint32_t i = open.back(), x = i % columns, y = i / columns;
      open.pop_back();
      left = std::min(left, x), right = std::max(right, x + 1);
      top = std::min(top, y), bottom = std::max(bottom, y + 1);
      if (x > 0) take(i - 1);
      if (x + 1 < columns) take(i + 1);
      if (y > 0) take(i - columns);
      if (y + 1 < rows) take(i + columns);
    }
    constexpr std::uint32_t kLeastCells = 3, kLongest = 4;  // times as long as wide
    const std::uint32_t across = std::max(right, left) - left, down = std::max(bottom, top) - top;
    if (std::min(across, down) >= kLeastCells && std::max(across, down) <= kLongest * std::min(across, down))
      boxes.push_back(
          {1.0f * left * pitch, 1.0f * top * pitch, 1.0f * (right - left) * pitch, 1.0f * (bottom - top) * pitch});
  }
  return boxes;
}

float fromCentre(const Box& face, std::uint32_t size) {
  return std::hypot(face.x + (face.width - size) / 2, face.y + (face.height - size) / 2);
}

std::size_t batchOf(const sOzulMessage& request, std::span<const std::uint8_t> kernels) {
  return std::min<std::size_t>(request.procedure + 1, kernels.size() / Tracker::kKernelBytes);
}

// Those in one of a batch of square crops.
std::vector<Box> facesIn(std::span<const std::uint8_t> crops, std::size_t index, std::uint32_t size) {
  const std::size_t bytes = RowBytes(size * kInputPixelBytes) * size;
  return (index + 1) * bytes <= crops.size() ? skinIn(&crops[index * bytes], size, size, 1) : std::vector<Box>();
}

// The tensor of an output has a plane for each channel, and a padded row for each row of the map.
struct Plane {
  void fill(std::uint32_t channel, std::int8_t value) const {
    std::fill_n(reinterpret_cast<std::int8_t*>(first) + channel * map.height * RowBytes(map.width),
                map.height * RowBytes(map.width), value);
  }
  void set(std::uint32_t channel, float value) const {
    first[(channel * map.height + row) * RowBytes(map.width) + column] =
        static_cast<std::uint8_t>(std::lround(std::clamp(value, -127.0f, 127.0f)));
  }

  const Detector::Map& map;
  std::uint8_t* first;
  std::uint32_t column = 0, row = 0;
};

void encode(const Box& face, std::uint8_t* output) {
  using namespace Detector;
  constexpr std::uint32_t kRollBins = 12, kUprightRoll = 6, kYawBins = 5, kFrontalYaw = 2;
  const float size = std::sqrt(face.width * face.height);
  std::uint32_t map = 0, anchor = 0;
  for (std::uint32_t i = 0; i < kMapCount; ++i)
    for (std::uint32_t k = 0; k < kMaps[i].anchors; ++k)
      if (std::abs(std::log(size / kMaps[i].anchorSize[k])) < std::abs(std::log(size / kMaps[map].anchorSize[anchor])))
        map = i, anchor = k;

  const Map& chosen = kMaps[map];
  const float x = face.x + face.width / 2, y = face.y + face.height / 2, side = chosen.anchorSize[anchor];
  const auto cell = [&](float position, float first, std::uint32_t cells) {
    return static_cast<std::uint32_t>(std::clamp<long>(std::lround((position - first) / chosen.stride), 0, cells - 1));
  };
  const std::uint32_t column = cell(x, chosen.x, chosen.width), row = cell(y, chosen.y, chosen.height);
  const auto plane = [&](std::uint32_t tensor) { return Plane{chosen, output + kTensors[tensor].offset, column, row}; };
  const std::uint32_t classes = ClassOutput(map);
  if (map < kSplitMaps) {
    plane(classes).set(anchor, kSure);
    for (std::uint32_t i = 0; i < kNegativeChannels; ++i) plane(classes + 1).set(anchor * kNegativeChannels + i, 0);
  } else {
    plane(classes).set(2 * anchor, 0);
    plane(classes).set(2 * anchor + 1, kSure);
  }
  const float location[] = {(x - chosen.x - column * chosen.stride) / side, (y - chosen.y - row * chosen.stride) / side,
                            std::log(face.width / side), std::log(face.height / side)};
  for (std::uint32_t i = 0; i < std::size(location); ++i)
    plane(kLocations + map).set(anchor * std::size(location) + i, location[i] / kLocationStep);
  plane(kRolls + map).set(anchor * kRollBins + kUprightRoll, kSure);
  plane(kYaws + map).set(anchor * kYawBins + kFrontalYaw, kSure);
}

// Of a number from 0 to 1.
std::uint16_t halfPrecision(float value) {
  if (value < 0x1p-14f) return 0;
  int exponent;
  const float mantissa = 2 * std::frexp(value, &exponent) - 1;
  return static_cast<std::uint16_t>((exponent + 14) * 1024 + mantissa * 1023);
}

// Along one axis, where a face in the search crop lies if it is the one of the exemplar, and how unlike they are.
struct Match {
  float centre, unlikeness;
};

// The edges that the exemplar shows line up with those in the search crop. At a crop's border a face has no edge: it
// was cut off there, or drawn out by the repeated pixels beyond the picture.
Match matchOf(float first, float last, const std::uint8_t* learnt) {
  using namespace Tracker;
  constexpr float kBorder = 2, kDoubt = 0.15f;
  const float atFirst = first + kExemplarSize / 2 - learnt[0], atLast = last + kExemplarSize / 2 - learnt[1];
  const bool learntFirst = learnt[0] > kBorder, learntLast = learnt[1] < kExemplarSize - kBorder;
  const bool hasFirst = learntFirst && first > kBorder, hasLast = learntLast && last < kCropSize - kBorder;
  if (hasFirst && hasLast)
    return {(atFirst + atLast) / 2, std::abs(std::log((last - first) / (learnt[1] - learnt[0])))};
  const float unlikeness = learntFirst != hasFirst || learntLast != hasLast ? kDoubt : 0;
  if (hasFirst || hasLast) return {hasFirst ? atFirst : atLast, unlikeness};
  return {std::clamp<float>(kCropSize / 2, std::min(atFirst, atLast), std::max(atFirst, atLast)), unlikeness};
}

}  // namespace

// The illuminator lights a face much more than what is behind it, whatever the exposure.
void findIRFace(const NeuralEngine::Buffers& buffers, const sOzulMessage&) {
  using namespace FaceNetwork;
  constexpr std::uint8_t kFaint = 16;  // Noise may reach this.
  const auto pixel = [&](std::uint32_t x, std::uint32_t y) { return buffers[0][y * kInputStride + x]; };
  std::uint8_t brightest = 0;
  for (std::uint32_t y = 0; y < kInputHeight; ++y)
    for (std::uint32_t x = 0; x < kInputWidth; ++x) brightest = std::max(brightest, pixel(x, y));
  const int bright = std::max<int>(kFaint, brightest / 2);
  const auto face =
      boundsOf(kInputWidth, kInputHeight, 1, [&](std::uint32_t x, std::uint32_t y) { return pixel(x, y) >= bright; });
  std::ranges::fill(buffers[1], 0);
  constexpr float kMillimetrePixels = 19'200;  // A face of 64 pixels is 300 mm away.
  // What fills the picture is its background.
  if (face && face->width < kInputWidth) {
    Encode({.x = face->x,
            .y = face->y,
            .width = face->width,
            .height = face->height,
            .distance = kMillimetrePixels / face->width},
           buffers[1].data());
  }
}

void findFace(const NeuralEngine::Buffers& buffers, const sOzulMessage&) {
  using namespace Detector;
  std::uint8_t* output = buffers[1].data();
  std::ranges::fill(buffers[1], 0);
  for (std::uint32_t i = 0; i < kMapCount; ++i) {
    const bool split = i < kSplitMaps;
    const Plane negative{kMaps[i], output + kTensors[ClassOutput(i) + split].offset};
    for (std::uint32_t channel = 0; channel < kMaps[i].anchors * (split ? kNegativeChannels : 2);
         channel += split ? 1 : 2)
      negative.fill(channel, kSure);
  }
  for (const Box& face : skinIn(buffers[0].data(), kInputWidth, kInputHeight, 3)) encode(face, output);
}

// The kernel of a face is its box in the exemplar, whose scale is that of the search crop.
void learnFaces(const NeuralEngine::Buffers& buffers, const sOzulMessage& request) {
  using namespace Tracker;
  for (std::size_t i = 0; i < batchOf(request, buffers[1]); ++i) {
    const std::span kernel = buffers[1].subspan(i * kKernelBytes, kKernelBytes);
    std::ranges::fill(kernel, 0);
    const std::vector<Box> faces = facesIn(buffers[0], i, kExemplarSize);
    const auto distance = [](const Box& face) { return fromCentre(face, kExemplarSize); };
    const auto face = std::ranges::min_element(faces, {}, distance);
    if (face == faces.end()) continue;
    const float edges[] = {face->x, face->x + face->width, face->y, face->y + face->height};
    std::ranges::copy(edges, kernel.begin());
  }
}

// A face scores where it is, by how much its size is like the kernel's. The firmware chooses between several.
void followFaces(const NeuralEngine::Buffers& buffers, const sOzulMessage& request) {
  using namespace Tracker;
  constexpr std::uint32_t kRowBytes = RowBytes(kMapSize * sizeof(std::uint16_t));
  constexpr float kReach = 3;  // cells from the peak at which the score has fallen to 0
  constexpr float kLargestUnlikeness = 0.6f;
  std::ranges::fill(buffers[2], 0);
  for (std::size_t i = 0; i < batchOf(request, buffers[1]); ++i) {
    const std::uint8_t* kernel = &buffers[1][i * kKernelBytes];
    float best[kMapSize][kMapSize] = {};
    for (const Box& face : facesIn(buffers[0], i, kCropSize)) {
      if (kernel[1] == 0) break;  // none was learnt
      const Match across = matchOf(face.x, face.x + face.width, kernel);
      const Match down = matchOf(face.y, face.y + face.height, kernel + 2);
      const float unlikeness = std::max(across.unlikeness, down.unlikeness);
      if (!(unlikeness <= kLargestUnlikeness)) continue;
      const auto cellOf = [](float position) { return (position - kCropSize / 2) / kCellPixels + kMapSize / 2; };
      const float x = cellOf(across.centre), y = cellOf(down.centre);
      for (std::uint32_t row = 0; row < kMapSize; ++row)
        for (std::uint32_t column = 0; column < kMapSize; ++column)
          best[row][column] = std::max(
              best[row][column],
              (1 - unlikeness) * (1 - (std::pow(column - x, 2.0f) + std::pow(row - y, 2.0f)) / (kReach * kReach)));
    }
    for (std::uint32_t row = 0; row < kMapSize; ++row)
      std::transform(best[row], best[row] + kMapSize,
                     reinterpret_cast<std::uint16_t*>(&buffers[2][(i * kMapSize + row) * kRowBytes]), halfPrecision);
  }
}

}  // namespace camhost

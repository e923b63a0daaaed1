#include "camfirm/filters/DIDuv/cvsrc/AcDetV1.h"
#include <algorithm>

#include <cmath>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "interproc/DIDuvNetworks.h"

using acv1::kLogSource;
using acv1::Suppress;

constinit const AcDetV1NodeConfig kAcDetV1NodeConfigDefaultRawData = [] {
  using namespace DIDuvNetworks::Detector;
  constexpr const char* kBlocks[] = {"block4", "block7", "block8", "block9", "block10", "block11"};
  AcDetV1NodeConfig config = {.head = {"7.0.2", {}},
                              .netWidth = kAcInputWidth,
                              .netHeight = kAcInputHeight,
                              .classes = 2,
                              .maxResults = kAcObjectsMax,
                              .candidateProbability = 0.1f,
                              .finalThreshold = 0.55f,
                              .mergeThreshold = 0.6f,
                              .mergeDistanceWeight = 1,
                              .nmsThreshold = 0.45f,
                              .smallOverlap = 0.55f,
                              .smallAreaRatio = 0.8f,
                              .lowMergeOverlap = 0.3f,
                              .mergeCountGap = 5,
                              .mergeCountFloor = 10,
                              .candidateLimit = 500,
                              .saturationScore = 0.4f,
                              .scales = kMapCount,
                              .mapWidth = {},
                              .mapHeight = {},
                              .offsetX = {},
                              .offsetY = {},
                              .stride = {},
                              .anchors = {},
                              .anchorWidth = {},
                              .anchorHeight = {},
                              .rollBins = 12,
                              .yawBins = 5,
                              .splitScales = kSplitMaps,
                              .negativeChannels = kNegativeChannels,
                              .outputScale = {},
                              .outputName = {}};
  std::uint32_t output = 0;
  const auto add = [&](std::uint32_t scale, const char* layer, float quantum) {
    char* out = config.outputName[output];
    for (const char* part : {kBlocks[scale], "_box/conv_", layer})
      while (*part) *out++ = *part++;
    config.outputScale[output++] = quantum;
  };
  for (std::uint32_t scale = 0; scale < config.scales; ++scale) {
    const Map& map = kMaps[scale];
    config.mapWidth[scale] = map.width;
    config.mapHeight[scale] = map.height;
    config.offsetX[scale] = map.x;
    config.offsetY[scale] = map.y;
    config.stride[scale] = map.stride;
    config.anchors[scale] = map.anchors;
    std::ranges::copy(map.anchorSize, config.anchorWidth[scale]);
    std::ranges::copy(map.anchorSize, config.anchorHeight[scale]);
    add(scale, scale < config.splitScales ? "cls_pos" : "cls/Conv2D/q", kLogitStep);
    if (scale < config.splitScales) add(scale, "cls_neg", kLogitStep);
  }
  for (std::uint32_t scale = 0; scale < config.scales; ++scale) add(scale, "loc/Conv2D/q", kLocationStep);
  for (const char* layer : {"roll/Conv2D/q", "yaw/Conv2D/q"})
    for (std::uint32_t scale = 0; scale < config.scales; ++scale) add(scale, layer, kLogitStep);
  return config;
}();

namespace {

using Config = AcDetV1NodeConfig;
constexpr std::uint32_t kTagCreated = 56956, kTagInitialized = 56945;
constexpr std::uint32_t kFirstFrameIndex = 3559;
constexpr std::uint32_t kCellsMax[Config::kScalesMax] = {4015, 910, 234, 63, 35, 15};
constexpr std::uint32_t kLocationChannels = 4;
constexpr std::uint32_t kNegativeChannelsMax = 4;

struct AcDetV1Rect : ffwAllocated {
  AcV1Box box;  // In fractions of the network's input.
  float score;
  float rank;  // Low for a sure box close to its anchor.
  float roll, yaw;
  std::uint32_t mergeCount;
};
using Rects = std::span<AcDetV1Rect>;

// Which outputs belong to a scale.
struct ScaleOutputs {
  ScaleOutputs(const Config& config, std::uint32_t scale)
      : split(scale < config.splitScales),
        positive(scale + std::min(scale, config.splitScales)),
        negative(positive + split),
        location(config.scales + config.splitScales + scale),
        roll(location + config.scales),
        yaw(roll + config.scales) {}

  bool split;
  std::uint32_t positive, negative, location, roll, yaw;
};

eAcV1Status Check(const Config& config) {
  if (config.netWidth == 0 || config.netHeight == 0 || config.classes < 2 || config.maxResults - 1 >= kAcObjectsMax ||
      config.scales - 1 >= Config::kScalesMax || config.rollBins == 0 || config.yawBins == 0 ||
      config.splitScales > config.scales || config.negativeChannels > kNegativeChannelsMax ||
      ScaleOutputs(config, config.scales - 1).yaw >= kAcDetOutputs)
    return kAcInvalid;
  for (std::uint32_t i = 0; i < kAcDetOutputs; ++i)
    if (config.outputName[i][sizeof(AcV1Name) - 1])
      return AC_REFUSE(kAcInvalid, "Net output name %d is not null-terminated\n", i);
  for (std::uint32_t scale = 0; scale < config.scales; ++scale) {
    if (config.mapWidth[scale] * config.mapHeight[scale] > kCellsMax[scale])
      return AC_REFUSE(kAcInvalid, "Number of cells for scale %d exceeds AC_DET_MAX_FM%d_CELL_COUNT\n", scale, scale);
    if (config.anchors[scale] > Config::kAnchorsMax) return kAcInvalid;
  }
  return kAcOk;
}

eAcV1Status Check(const AcDetV1NodeState& state) {
  if (!acv1::IsStateVersion("det", state.version)) return kAcWrongState;
  return state.tag == kTagInitialized ? kAcOk : kAcInvalid;
}

// One anchor of one cell, as the output tensors describe it.
struct Anchor {
  float Value(std::uint32_t output, std::uint32_t channel) const {
    return config.outputScale[output] *
           tensors[output].Row<std::int8_t>(channel * config.mapHeight[scale] + row)[column];
  }
  // Returns the index of the largest of this anchor's channels in an output.
  std::uint32_t Largest(std::uint32_t output, std::uint32_t channels) const {
    std::uint32_t best = 0;
    for (std::uint32_t i = 1; i < channels; ++i)
      if (Value(output, index * channels + i) > Value(output, index * channels + best)) best = i;
    return best;
  }
  float LogOdds(const ScaleOutputs& outputs) const {
    if (!outputs.split) return Value(outputs.positive, 2 * index + 1) - Value(outputs.negative, 2 * index);
    const std::uint32_t negatives = config.negativeChannels;
    return Value(outputs.positive, index) -
           Value(outputs.negative, index * negatives + Largest(outputs.negative, negatives));
  }
  AcDetV1Rect Decode(const ScaleOutputs& outputs, float logOdds) const {
    const auto location = [&](std::uint32_t i) { return Value(outputs.location, index * kLocationChannels + i); };
    const auto positive = [](float degrees) { return degrees < 0 ? degrees + 360 : degrees; };
    const float anchorWidth = config.anchorWidth[scale][index] / config.netWidth;
    const float anchorHeight = config.anchorHeight[scale][index] / config.netHeight;
    const float dx = location(0), dy = location(1);
    const float centerX = (config.offsetX[scale] + config.stride[scale] * column) / config.netWidth + anchorWidth * dx;
    const float centerY = (config.offsetY[scale] + config.stride[scale] * row) / config.netHeight + anchorHeight * dy;
    const float width = anchorWidth * std::exp(location(2)), height = anchorHeight * std::exp(location(3));
    const float score = 1 / (1 + std::exp(-logOdds));
    return {{},
            {centerX - width / 2, centerY - height / 2, width, height},
            score,
            1 - score + std::hypot(dx, dy),
            positive(180 - 360.0f / config.rollBins * Largest(outputs.roll, config.rollBins)),
            positive(225.0f / config.yawBins * Largest(outputs.yaw, config.yawBins) - 90),
            1};
  }

  const Config& config;
  const BmBuffer* tensors;
  std::uint32_t scale, index, row, column;
};

Rects acDetV1BboxCoderDecodeAll(const Config& config, const BmBuffer* tensors, AcDetV1Rect* candidates) {
  const float threshold = std::log(config.candidateProbability / (1 - config.candidateProbability));
  std::size_t count = 0;
  for (std::uint32_t scale = 0; scale < config.scales; ++scale) {
    const ScaleOutputs outputs(config, scale);
    for (std::uint32_t index = 0; index < config.anchors[scale]; ++index) {
      for (std::uint32_t row = 0; row < config.mapHeight[scale]; ++row) {
        for (std::uint32_t column = 0; column < config.mapWidth[scale]; ++column) {
          const Anchor anchor{config, tensors, scale, index, row, column};
          if (const float logOdds = anchor.LogOdds(outputs); logOdds > threshold)
            candidates[count++] = anchor.Decode(outputs, logOdds);
        }
      }
    }
  }
  return {candidates, count};
}

// Each box absorbs the later ones that are close to it, and becomes their mean, weighted by score.
Rects acDetV1RectWeightedMerge(Rects rects, float threshold, float distanceWeight) {
  for (std::size_t i = 0; i < rects.size(); ++i) {
    const AcV1Box own = rects[i].box;
    AcV1Box sum{};
    float weight = 0;
    const auto add = [&](const AcDetV1Rect& rect) {
      const auto [x, y, width, height] = rect.box;
      sum = {sum.x + rect.score * x, sum.y + rect.score * y, sum.width + rect.score * width,
             sum.height + rect.score * height};
      weight += rect.score;
    };
    add(rects[i]);
    const auto end = std::remove_if(rects.begin() + i + 1, rects.end(), [&](const AcDetV1Rect& other) {
      const float apart = std::hypot(own.CenterX() - other.box.CenterX(), own.CenterY() - other.box.CenterY());
      const float distance =
          apart * distanceWeight / std::min(own.width, own.height) + 1 - std::sqrt(own.IoU(other.box));
      const AcV1Box common = own.Intersection(other.box);
      constexpr float kRounding = 1e-6f;
      const float needed = 1 - distance - kRounding;
      if (!(distance < threshold && common.width >= own.width * needed && common.height >= own.height * needed))
        return false;
      add(other);
      return true;
    });
    rects[i].box = {sum.x / weight, sum.y / weight, sum.width / weight, sum.height / weight};
    rects[i].mergeCount = 1 + (rects.end() - end);
    rects = rects.first(end - rects.begin());
  }
  return rects;
}

Rects acNonMaxSuppression(Rects rects, float threshold) {
  bmSort(rects, [](const auto& a, const auto& b) { return a.score < b.score; });
  return Suppress(rects, [=](const auto& better, const auto& other) { return better.box.IoU(other.box) > threshold; });
}

Rects acDetV1RectSmallRectSuppression(Rects rects, float overlap, float areaRatio) {
  return Suppress(rects, [=](const auto& better, const auto& other) {
    const float area = other.box.Area();
    return area <= areaRatio * better.box.Area() && better.box.Intersection(other.box).Area() / area > overlap;
  });
}

Rects acDetV1RectLowMergeCountSuppression(Rects rects, float overlap, std::uint32_t gap, std::uint32_t floor) {
  bmSort(rects, [](const auto& a, const auto& b) { return a.mergeCount < b.mergeCount; });
  return Suppress(rects, [=](const auto& better, const auto& other) {
    const float area = better.box.Area();
    return better.mergeCount > floor && better.mergeCount > other.mergeCount + gap &&
           area >= std::numeric_limits<float>::epsilon() && better.box.Intersection(other.box).Area() / area > overlap;
  });
}

// A frame with too many good candidates is taken for noise, and has no faces.
Rects Select(const Config& config, Rects rects) {
  bmSort(rects, [](const auto& a, const auto& b) { return a.rank > b.rank; });
  if (rects.size() > config.candidateLimit && rects[config.candidateLimit].score >= config.saturationScore) return {};
  rects = acDetV1RectWeightedMerge(rects, config.mergeThreshold, config.mergeDistanceWeight);
  rects = acNonMaxSuppression(rects, config.nmsThreshold);
  rects = acDetV1RectSmallRectSuppression(rects, config.smallOverlap, config.smallAreaRatio);
  return acDetV1RectLowMergeCountSuppression(rects, config.lowMergeOverlap, config.mergeCountGap,
                                             config.mergeCountFloor);
}

}  // namespace

struct AcDetV1Node : ffwAllocated {
  Config config;
  AcDetV1Params params;
  AcDetV1Rect* candidates;  // Room for every anchor.
};

eAcV1Status AcDetV1Create(AcDetV1Node*& node, const AcDetV1NodeConfig* given, AcDetV1NodeState& state) {
  state = {kAcStateVersion, kTagCreated, 0};
  const Config& config = given ? *given : kAcDetV1NodeConfigDefaultRawData;
  if (const eAcV1Status status = Check(config)) return status;
  auto* created = new AcDetV1Node{};
  if (!created) return kAcFailed;
  created->config = config;
  AcDetV1Params& params = created->params;
  params.netWidth = config.netWidth;
  params.netHeight = config.netHeight;
  params.outputScale = created->config.outputScale;
  params.outputName = created->config.outputName;

  std::uint32_t anchors = 0;
  for (std::uint32_t scale = 0; scale < config.scales; ++scale) {
    const ScaleOutputs outputs(config, scale);
    const auto shape = [&](std::uint32_t perAnchor) {
      return AcV1TensorShape{config.mapWidth[scale], config.mapHeight[scale], perAnchor * config.anchors[scale]};
    };
    params.shape[outputs.negative] = shape(config.negativeChannels);
    params.shape[outputs.positive] = shape(outputs.split ? 1 : 2);
    params.shape[outputs.location] = shape(kLocationChannels);
    params.shape[outputs.roll] = shape(config.rollBins);
    params.shape[outputs.yaw] = shape(config.yawBins);
    anchors += config.mapWidth[scale] * config.mapHeight[scale] * config.anchors[scale];
  }
  created->candidates = new AcDetV1Rect[anchors];
  if (!created->candidates) {
    delete created;
    return kAcFailed;
  }
  node = created;
  state = {kAcStateVersion, kTagInitialized, kFirstFrameIndex};
  return kAcOk;
}

eAcV1Status AcDetV1Destroy(AcDetV1Node* node) {
  if (!node) return kAcInvalid;
  delete[] node->candidates;
  delete node;
  return kAcOk;
}

eAcV1Status AcDetV1GetParams(const AcDetV1Node* node, const AcDetV1NodeState& state, AcDetV1Params& params) {
  const eAcV1Status status = node ? Check(state) : kAcInvalid;
  if (status == kAcOk) params = node->params;
  return status;
}

eAcV1Status AcDetV1PostProcess(AcDetV1Node* node, const AcDetV1Control& image, const AcV1Memory& output,
                               std::span<const std::uint32_t> offsets, AcDetV1NodeState& state, AcV1Result& result) {
  result.objectCount = 0;
  if (!node || !output.address || offsets.size() != kAcDetOutputs) return kAcInvalid;
  BmBuffer tensors[kAcDetOutputs];
  for (std::uint32_t i = 0; i < kAcDetOutputs; ++i) {
    tensors[i] = node->params.shape[i].OutputView(output.address + offsets[i], kBmS8);
    if (const std::uint64_t end = std::uint64_t{offsets[i]} + tensors[i].Bytes(); end > output.size)
      return AC_REFUSE(kAcInvalid, "Incorrect netOutput length (%d, needs at least %d)!\n",
                       static_cast<int>(output.size), static_cast<int>(end));
  }
  if (image.width == 0 || image.height == 0)
    return AC_REFUSE(kAcInvalid, "Invalid original image size (%d x %d)!\n", image.width, image.height);
  result.modelInfo = {};
  if (const eAcV1Status status = Check(state)) return status;
  result.frameIndex = state.frameCounter++;

  const Config& config = node->config;
  const float scale =
      std::min(static_cast<float>(config.netWidth) / image.width, static_cast<float>(config.netHeight) / image.height);
  const float width = config.netWidth / scale, height = config.netHeight / scale;
  for (const AcDetV1Rect& rect : Select(config, acDetV1BboxCoderDecodeAll(config, tensors, node->candidates))) {
    if (rect.score <= config.finalThreshold || result.objectCount == config.maxResults) continue;
    AcV1Object& object = result.objects[result.objectCount++] = {};
    object.id = result.objectCount;
    object.box = {rect.box.x * width, rect.box.y * height, rect.box.width * width, rect.box.height * height};
    object.score = acv1::ScoreAbove(rect.score, config.finalThreshold, AcV1Object::kScoreMax);
    object.yaw = std::lround(rect.yaw);
    object.roll = std::lround(rect.roll);
    object.detected = 1;
  }
  return result.modelInfo.Append("det", config.head);
}

#pragma once

#include "camfirm/filters/DIDuv/cvsrc/AcV1Result.h"

// The detection node. The detector network is a single-shot multi-box detector: on each of six feature maps it scores
// one or two anchor boxes for each cell. The node decodes the anchors that may be faces, merges those that agree, and
// suppresses the rest by overlap, size and support.

inline constexpr std::uint32_t kAcDetOutputs = 26;

struct AcDetV1NodeConfig {
  static constexpr std::uint32_t kScalesMax = 6;
  static constexpr std::uint32_t kAnchorsMax = 2;

  AcV1ConfigHead head;
  std::uint32_t netWidth, netHeight;
  std::uint32_t classes;
  std::uint32_t maxResults;
  float candidateProbability;
  float finalThreshold;
  float mergeThreshold;
  float mergeDistanceWeight;
  float nmsThreshold;
  float smallOverlap;
  float smallAreaRatio;
  float lowMergeOverlap;
  std::uint32_t mergeCountGap;
  std::uint32_t mergeCountFloor;
  std::uint32_t candidateLimit;
  float saturationScore;
  std::uint32_t scales;
  std::uint32_t mapWidth[kScalesMax];
  std::uint32_t mapHeight[kScalesMax];
  float offsetX[kScalesMax];  // The centre of the first cell, in pixels of the input.
  float offsetY[kScalesMax];
  float stride[kScalesMax];
  std::uint32_t anchors[kScalesMax];
  float anchorWidth[kScalesMax][kAnchorsMax];
  float anchorHeight[kScalesMax][kAnchorsMax];
  std::uint32_t rollBins, yawBins;
  std::uint32_t splitScales;  // The first scales have separate outputs for the positive and the negative class.
  std::uint32_t negativeChannels;
  float outputScale[kAcDetOutputs];
  AcV1Name outputName[kAcDetOutputs];
};
static_assert(sizeof(AcDetV1NodeConfig) == 1280);

extern const AcDetV1NodeConfig kAcDetV1NodeConfigDefaultRawData;

struct AcDetV1NodeState {
  std::uint32_t version;
  std::uint32_t tag;
  std::uint32_t frameCounter;
};

struct AcDetV1Params {
  std::uint32_t netWidth, netHeight;
  AcV1TensorShape shape[kAcDetOutputs];  // All are of signed bytes.
  const float* outputScale;
  const AcV1Name* outputName;
};

struct AcDetV1Control {
  std::uint32_t width, height;  // Of the image within the network's input.
  std::uint32_t orientation;
};

struct AcDetV1Node;

// A null configuration selects the default.
eAcV1Status AcDetV1Create(AcDetV1Node*& node, const AcDetV1NodeConfig* config, AcDetV1NodeState& state);
eAcV1Status AcDetV1Destroy(AcDetV1Node* node);
inline eAcV1Status AcDetV1Start(AcDetV1Node* node, const AcDetV1NodeState&) { return node ? kAcOk : kAcInvalid; }
inline eAcV1Status AcDetV1Stop(AcDetV1Node* node, const AcDetV1NodeState&) { return node ? kAcOk : kAcInvalid; }
eAcV1Status AcDetV1GetParams(const AcDetV1Node* node, const AcDetV1NodeState& state, AcDetV1Params& params);
// Fills the result from the network's output, whose tensors lie at the offsets. A failure leaves it without objects.
eAcV1Status AcDetV1PostProcess(AcDetV1Node* node, const AcDetV1Control& image, const AcV1Memory& output,
                               std::span<const std::uint32_t> offsets, AcDetV1NodeState& state, AcV1Result& result);

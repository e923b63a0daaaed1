#pragma once

#include <array>

#include "camfirm/filters/DIDuv/cvsrc/AcV1Result.h"

// The tracking node, which follows faces between the detector's runs. A detection refreshes a track's exemplar, a crop
// of the face that one network turns into a correlation kernel. On the other frames a second network correlates the
// kernel with an instance, a crop of twice the size around the track, and the peak of the score map moves the track.
// A track owns a slot, which is its index in the networks' batches.

struct AcTrkV1ObjectAssocParams {
  float minIoU;
  float contextFactor;
  float minSizeRatio;
  float sizeBlend;
  std::uint32_t missedLimit;
  bool takeDetection;
};

struct AcTrkV1PositionUpdateParams {
  static constexpr std::uint32_t kScalesMax = 3;

  std::uint32_t stride;  // Pixels of the instance input for each cell of the score map.
  std::uint32_t upsampling;
  std::uint32_t scales;
  float scaleFactors[kScalesMax];
  float scalePenalty;
  float learningRate;
};

struct AcTrkV1NodeConfig {
  static constexpr std::uint32_t kMapSizeMax = 23;

  AcV1ConfigHead head;
  AcTrkV1PositionUpdateParams position;
  float windowInfluence;
  float window[kMapSizeMax * kMapSizeMax];  // It favours small displacements, and sums to 1.
  AcTrkV1ObjectAssocParams assoc;
  std::uint32_t maxResults, maxTracks;
  AcV1TensorShape instance, exemplar, kernel;
  std::uint32_t mapSize, upsampledSize;
  std::uint32_t detectionInterval;
  float newDetectionIoU;
  float oldOverlap;
  AcV1Name instanceName, kernelName;
  AcV1Name exemplarProcedure[kAcObjectsMax + 1];  // By the size of the batch.
  AcV1Name correlationProcedure[kAcObjectsMax + 1];
};

extern const AcTrkV1NodeConfig kAcTrkV1NodeConfigDefaultRawData;

struct AcTrkV1Object {
  static constexpr std::int32_t kNoSlot = -1;
  enum eState : std::uint32_t { kRefreshed, kCarried, kRemoved };

  AcV1Object object;
  std::uint32_t missed;
  std::uint32_t age;
  AcV1Box exemplar;
  float contextRatio;
  AcV1Box instance;
  float overhangX, overhangY;  // How far the instance was moved to start within the frame.
  eState state;
  std::int32_t slot;
  float killThreshold;
};
static_assert(sizeof(AcTrkV1Object) == 152);

struct AcTrkV1NodeState {
  enum eTag : std::uint32_t { kCreated = 467404, kReady = 467393, kPreProcessed = 467401 };

  std::span<AcTrkV1Object> Tracks() { return {tracks, trackCount}; }
  // Tells whether a state from outside can be used without a look at its counts and indices.
  bool IsSound() const;

  std::uint32_t version;
  eTag tag;
  AcTrkV1Object tracks[kAcObjectsMax];
  std::uint32_t trackCount;
  std::uint32_t initialized;
  std::uint32_t frameCounter;             // The detector runs when it is 0.
  std::uint8_t cropValid[kAcObjectsMax];  // By slot: the instance is searched.
  std::uint32_t flags;
  std::uint8_t skip;  // There are too many tracks for the networks.
};
static_assert(sizeof(AcTrkV1NodeState) == 1560);

enum eAcTrkV1Flag : std::uint32_t {
  kAcTrkV1NodePreProcessFlag_InitWithDetResults = 1,
  kAcTrkV1NodePreProcessFlag_SearchAll = 2
};

struct AcTrkV1Control {
  std::uint32_t width, height;
  AcV1InputPyramidInfo pyramid;
  std::uint32_t orientation;
  bool restart;
  bool initWithDetResults;
  bool searchAll;
  bool withoutNetworks;  // There are no score maps; post-processing reports the tracks as they are.
};

struct AcTrkV1NetBuffers {
  AcV1Memory instance, exemplar, kernels, scores;
};

struct AcTrkV1Params {
  const AcTrkV1NodeConfig* config;
  AcTrkV1NetBuffers buffers;  // Only their sizes.
};

struct AcTrkV1NetInputCropControls {
  struct Batch {
    std::uint32_t count;  // The highest slot that has an order, plus one.
    AcV1CropResizeCfg orders[kAcObjectsMax];
    BmBuffer inputs[kAcObjectsMax];
  };

  Batch exemplars, instances;
};

struct AcTrkV1DetScheduleInfo {
  bool runDetector;
};

// The memory that makes up a tracker; its state record comes first.
using AcTrkV1ExtState = std::array<AcV1Memory, 3>;

struct AcTrkV1Node;

eAcV1Status AcTrkV1Create(AcTrkV1Node*& node, bool associationOnly, AcTrkV1NodeState& state);
eAcV1Status AcTrkV1Destroy(AcTrkV1Node* node);
eAcV1Status AcTrkV1Start(AcTrkV1Node* node, AcTrkV1NodeState& state);
inline eAcV1Status AcTrkV1Stop(AcTrkV1Node* node, const AcTrkV1NodeState&) { return node ? kAcOk : kAcInvalid; }
eAcV1Status AcTrkV1GetParams(const AcTrkV1Node* node, const AcTrkV1NodeState& state, AcTrkV1Params& params);
eAcV1Status AcTrkV1GetDetScheduleInfo(const AcTrkV1Node* node, const AcTrkV1NodeState& state,
                                      AcTrkV1DetScheduleInfo& info);
eAcV1Status AcTrkV1GetExtState(const AcTrkV1Node* node, AcTrkV1NodeState& state, const AcTrkV1NetBuffers& buffers,
                               AcTrkV1ExtState& regions);
// Associates the result's detections with the tracks, and orders the crops. The networks run before post-processing,
// which replaces the result's objects by the tracks.
eAcV1Status AcTrkV1PreProcess(AcTrkV1Node* node, const AcTrkV1Control& control, const AcV1Result& result,
                              AcTrkV1NodeState& state, const AcTrkV1NetBuffers& buffers,
                              AcTrkV1NetInputCropControls& crops);
eAcV1Status AcTrkV1PostProcess(AcTrkV1Node* node, const AcTrkV1Control& control, const AcTrkV1NetBuffers& buffers,
                               AcTrkV1NodeState& state, AcV1Result& result);

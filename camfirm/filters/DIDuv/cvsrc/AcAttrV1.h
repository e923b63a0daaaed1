#pragma once

#include "camfirm/filters/DIDuv/cvsrc/AcV1Result.h"

// The attribute node. It orders a crop of each face, and from the attribute network's outputs it judges the smile and
// the eyes, unless the head is turned too far for that.

enum eAcAttrOutput : std::uint32_t {
  kAttrSmile,
  kAttrEye1,
  kAttrEye2,
  kAttrPitch,
  kAttrYaw,
  kAttrRoll,
  kAttrEyePositions,
  kAcAttrOutputs
};

struct AcAttrV1NodeConfig {
  struct Range {
    float max, min;
  };

  AcV1ConfigHead head;
  std::uint32_t smileThreshold, closureThreshold, unsureThreshold;  // Percent.
  Range yaw, roll, pitch;                                           // What the bins span, in degrees.
  float yawGate, pitchGate;
  float cropScale;
  AcV1TensorShape input;
  std::uint32_t outputWidth[kAcAttrOutputs];
  std::uint32_t outputHeight[kAcAttrOutputs];
  std::uint32_t outputChannels[kAcAttrOutputs];
  eBmElementType outputType[kAcAttrOutputs];
  float outputScale[kAcAttrOutputs];
  AcV1Name outputName[kAcAttrOutputs];
  AcV1Name procedureName[kAcObjectsMax + 1];  // By the size of the batch.
};
static_assert(sizeof(AcAttrV1NodeConfig) == 796);

extern const AcAttrV1NodeConfig kAcAttrV1NodeConfigDefaultRawData;

struct AcAttrV1NodeState {
  std::uint32_t version;
  std::uint32_t cropCount;
  std::uint8_t cropValid[kAcObjectsMax];
};

struct AcAttrV1Params {
  const AcAttrV1NodeConfig* config;
  std::uint32_t inputBatchBytes;
  std::uint32_t outputBatchesBytes;
};

struct AcAttrV1Control {
  std::uint32_t width, height;
  AcV1InputPyramidInfo pyramid;
  std::uint32_t orientation;
};

struct AcAttrV1NetBuffers {
  AcV1Memory input, output;
  std::uint32_t offsets[kAcAttrOutputs] = {};  // Within the output.
};

struct AcAttrV1NetInputCropControls {
  std::uint32_t count;
  AcV1Box boxes[kAcObjectsMax];
  AcV1CropResizeCfg orders[kAcObjectsMax];
  BmBuffer inputs[kAcObjectsMax];
};

struct AcAttrV1Node;

eAcV1Status AcAttrV1Create(AcAttrV1Node*& node, AcAttrV1NodeState& state);
eAcV1Status AcAttrV1Destroy(AcAttrV1Node* node);
eAcV1Status AcAttrV1GetParams(const AcAttrV1Node* node, const AcAttrV1NodeState& state, AcAttrV1Params& params);
eAcV1Status AcAttrV1PreProcess(AcAttrV1Node* node, const AcAttrV1Control& control, const AcV1Result& result,
                               AcAttrV1NodeState& state, const AcAttrV1NetBuffers& buffers,
                               AcAttrV1NetInputCropControls& crops);
eAcV1Status AcAttrV1PostProcess(AcAttrV1Node* node, const AcAttrV1NetBuffers& buffers, const AcAttrV1NodeState& state,
                                AcV1Result& result);

// The logits are of an open eye, a closed one, and one that cannot be told.
std::int32_t acAttrV1ReduceBlink(const float* logits, std::uint32_t closureThreshold, std::uint32_t unsureThreshold,
                                 bool& unsure);
// Returns the expectation of an angle from logits over at most ten bins.
std::int32_t acAttrV1ReduceYaw(const float* logits, const float* centers, std::uint32_t bins);

#include "camfirm/filters/DIDuv/cvsrc/AcAttrV1.h"
#include <algorithm>
#include <utility>

#include <cmath>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

using acv1::kLogSource;

// The quantisation scales are stand-ins, like the network.
constinit const AcAttrV1NodeConfig kAcAttrV1NodeConfigDefaultRawData = {
    .head = {"1.7.3", {}},
    .smileThreshold = 70,
    .closureThreshold = 60,
    .unsureThreshold = 10,
    .yaw = {90, -90},
    .roll = {180, -180},
    .pitch = {45, -45},
    .yawGate = 28,
    .pitchGate = 20,
    .cropScale = 1.1f,
    .input = {128, 128, 4},
    .outputWidth = {1, 1, 1, 1, 1, 1, 1},
    .outputHeight = {1, 1, 1, 1, 1, 1, 1},
    .outputChannels = {2, 3, 3, 4, 10, 10, 4},
    .outputType = {kBmS8, kBmS8, kBmS8, kBmS8, kBmS8, kBmS8, kBmU8},
    .outputScale = {0.125f, 0.125f, 0.125f, 0.125f, 0.125f, 0.125f, 1 / 255.0f},
    .outputName = {"conv2d_sm/convolution/q", "conv2d_lb/convolution/q", "conv2d_rb/convolution/q",
                   "conv2d_pitch/convolution/q", "conv2d_yaw/convolution/q", "conv2d_roll/convolution/q",
                   "conv2d_eye/convolution/q"},
    .procedureName = {"", "procedure_1", "procedure_2", "procedure_3", "procedure_4", "procedure_5", "procedure_6",
                      "procedure_7", "procedure_8", "procedure_9", "procedure_10"}};

namespace {

constexpr std::uint32_t kChannelsMax = 10;
constexpr std::int32_t kPercent = 100;

std::int32_t Percent(float probability, std::uint32_t threshold) {
  const float least = static_cast<float>(threshold) / kPercent;
  return probability < least ? -1 : acv1::ScoreAbove(probability, least, kPercent);
}

AcV1Box EyeRect(const AcV1Box& crop, const float* position) {
  constexpr float kHalfSize = 0.1f;
  const AcV1Box eye{crop.x + (std::clamp(position[0], 0.0f, 1.0f) - kHalfSize) * crop.width,
                    crop.y + (std::clamp(position[1], 0.0f, 1.0f) - kHalfSize) * crop.height,
                    2 * kHalfSize * crop.width, 2 * kHalfSize * crop.height};
  return eye.Intersection(crop);
}

}  // namespace

struct AcAttrV1Node : ffwAllocated {
  BmBuffer outputView(const AcAttrV1NetBuffers& buffers, std::uint32_t output, std::uint32_t face) const;
  eAcV1Status setUpNetBuffers(std::uint32_t count, const AcAttrV1NetBuffers& buffers) const;
  eAcV1Status dequantize(const AcAttrV1NetBuffers& buffers, std::uint32_t face);
  void judge(AcV1Object& object) const;
  AcV1Box cropOf(const AcV1Box& box) const {
    const float width = box.width * config.cropScale, height = box.height * config.cropScale;
    return {box.CenterX() - width / 2, box.CenterY() - height / 2, width, height};
  }

  AcAttrV1NodeConfig config;
  AcAttrV1Params params;
  float centers[kAcAttrOutputs][kChannelsMax];  // Of the angles' bins.
  float values[kAcAttrOutputs][kChannelsMax];
};

std::int32_t acAttrV1ReduceBlink(const float* logits, std::uint32_t closureThreshold, std::uint32_t unsureThreshold,
                                 bool& unsure) {
  float probabilities[3];
  bmSoftmax({logits, 3}, probabilities);
  unsure = probabilities[2] > static_cast<float>(unsureThreshold) / kPercent;
  return unsure ? 0 : Percent(probabilities[1], closureThreshold);
}

std::int32_t acAttrV1ReduceYaw(const float* logits, const float* centers, std::uint32_t bins) {
  float probabilities[kChannelsMax];
  bins = std::min(bins, kChannelsMax);
  bmSoftmax({logits, bins}, probabilities);
  float angle = 0;
  for (std::uint32_t i = 0; i < bins; ++i) angle += probabilities[i] * centers[i];
  return std::lround(angle);
}

BmBuffer AcAttrV1Node::outputView(const AcAttrV1NetBuffers& buffers, std::uint32_t output, std::uint32_t face) const {
  const AcV1TensorShape shape{config.outputWidth[output], config.outputHeight[output], config.outputChannels[output]};
  BmBuffer view = shape.OutputView(buffers.output.address + buffers.offsets[output], config.outputType[output]);
  view.address += face * view.Bytes();
  return view;
}

eAcV1Status AcAttrV1Node::setUpNetBuffers(std::uint32_t count, const AcAttrV1NetBuffers& buffers) const {
  if (count > kAcObjectsMax) return AC_REFUSE(kAcInvalid, "Too many objects (%d)!\n", count);
  if (!buffers.input.address || !buffers.output.address || buffers.output.size < params.outputBatchesBytes)
    return kAcInvalid;
  if (buffers.input.size < params.inputBatchBytes) return AC_REFUSE(kAcInvalid, "Input batch buffer too small!\n");
  for (std::uint32_t output = 0; output < kAcAttrOutputs; ++output) {
    if (outputView(buffers, output, count).address > buffers.output.address + buffers.output.size)
      return AC_REFUSE(kAcInvalid, "Incorrect output offsets, or output batches buffer (%d) too small!\n",
                       static_cast<int>(buffers.output.size));
  }
  return kAcOk;
}

eAcV1Status AcAttrV1Node::dequantize(const AcAttrV1NetBuffers& buffers, std::uint32_t face) {
  for (std::uint32_t output = 0; output < kAcAttrOutputs; ++output) {
    const BmBuffer view = outputView(buffers, output, face);
    for (std::uint32_t i = 0; i < view.rows; ++i) {
      switch (view.type) {
        case kBmU8:
          values[output][i] = config.outputScale[output] * *view.Row<std::uint8_t>(i);
          break;
        case kBmS8:
          values[output][i] = config.outputScale[output] * *view.Row<std::int8_t>(i);
          break;
        case kBmFloat:
          values[output][i] = *view.Row(i);
          break;
        default:
          return AC_REFUSE(kAcUnsupportedType, "Unsupported network output data type\n");
      }
    }
  }
  return kAcOk;
}

void AcAttrV1Node::judge(AcV1Object& object) const {
  const auto angle = [&](eAcAttrOutput output) {
    return std::abs(acAttrV1ReduceYaw(values[output], centers[output], config.outputChannels[output]));
  };
  std::ranges::fill(object.judged, 1);
  object.smile = object.eyeClosure[0] = object.eyeClosure[1] = 0;
  object.eyes[0] = object.eyes[1] = {};
  if (angle(kAttrPitch) >= config.pitchGate || angle(kAttrYaw) >= config.yawGate) return;

  float smile[2];
  bmSoftmax({values[kAttrSmile], 2}, smile);
  object.smile = Percent(smile[1], config.smileThreshold);
  bool unsure[2];
  std::int32_t closure[2];
  for (const int eye : {0, 1})
    closure[eye] =
        acAttrV1ReduceBlink(values[kAttrEye1 + eye], config.closureThreshold, config.unsureThreshold, unsure[eye]);
  if (unsure[0] || unsure[1]) return;
  std::ranges::copy(closure, object.eyeClosure);
  object.eyes[0] = EyeRect(cropOf(object.box), values[kAttrEyePositions] + 2);
  object.eyes[1] = EyeRect(cropOf(object.box), values[kAttrEyePositions]);
}

eAcV1Status AcAttrV1Create(AcAttrV1Node*& node, AcAttrV1NodeState& state) {
  state = {kAcStateVersion, 0, {}};
  node = new AcAttrV1Node{};
  if (!node) return kAcFailed;
  const AcAttrV1NodeConfig& config = node->config = kAcAttrV1NodeConfigDefaultRawData;
  for (const auto& [output, range] :
       {std::pair{kAttrPitch, config.pitch}, {kAttrYaw, config.yaw}, {kAttrRoll, config.roll}}) {
    const std::uint32_t bins = config.outputChannels[output];
    for (std::uint32_t i = 0; i < bins; ++i)
      node->centers[output][i] = range.min + (i + 0.5f) * (range.max - range.min) / bins;
  }
  node->params = {&config, kAcObjectsMax * config.input.InputBytes(), 0};
  for (std::uint32_t output = 0; output < kAcAttrOutputs; ++output)
    node->params.outputBatchesBytes += kAcObjectsMax * node->outputView({}, output, 0).Bytes();
  return kAcOk;
}

eAcV1Status AcAttrV1Destroy(AcAttrV1Node* node) {
  if (!node) return kAcInvalid;
  delete node;
  return kAcOk;
}

eAcV1Status AcAttrV1GetParams(const AcAttrV1Node* node, const AcAttrV1NodeState& state, AcAttrV1Params& params) {
  if (!node) return kAcInvalid;
  if (!acv1::IsStateVersion("attr", state.version)) return kAcWrongState;
  params = node->params;
  return kAcOk;
}

eAcV1Status AcAttrV1PreProcess(AcAttrV1Node* node, const AcAttrV1Control& control, const AcV1Result& result,
                               AcAttrV1NodeState& state, const AcAttrV1NetBuffers& buffers,
                               AcAttrV1NetInputCropControls& crops) {
  crops.count = state.cropCount = 0;
  if (!node) return kAcInvalid;
  if (!acv1::IsStateVersion("attr", state.version)) return kAcWrongState;
  if (const eAcV1Status status = node->setUpNetBuffers(result.objectCount, buffers)) return status;
  const AcV1TensorShape& input = node->config.input;
  for (std::uint32_t i = 0; i < result.objectCount; ++i) {
    crops.boxes[i] = node->cropOf(result.objects[i].box);
    crops.inputs[i] = input.InputView(buffers.input, i);
    state.cropValid[i] = acCropResizeGenerateConfig(control.width, control.height, control.pyramid, input.width,
                                                    input.height, crops.boxes[i], true, crops.orders[i]);
  }
  crops.count = state.cropCount = result.objectCount;
  return kAcOk;
}

eAcV1Status AcAttrV1PostProcess(AcAttrV1Node* node, const AcAttrV1NetBuffers& buffers, const AcAttrV1NodeState& state,
                                AcV1Result& result) {
  if (!node) return kAcInvalid;
  if (!acv1::IsStateVersion("attr", state.version)) return kAcWrongState;
  if (const eAcV1Status status = node->setUpNetBuffers(result.objectCount, buffers))
    return AC_REFUSE(status, "AcAttrV1Node::setUpNetBuffers failed!\n");
  for (std::uint32_t i = 0; i < result.objectCount; ++i) {
    if (i >= state.cropCount || !state.cropValid[i]) {
      std::ranges::fill(result.objects[i].judged, 0);
      continue;
    }
    if (const eAcV1Status status = node->dequantize(buffers, i))
      return AC_REFUSE(status, "AcAttrV1Node::postProcess() failed!\n");
    node->judge(result.objects[i]);
  }
  return result.modelInfo.Append("attr", node->config.head);
}

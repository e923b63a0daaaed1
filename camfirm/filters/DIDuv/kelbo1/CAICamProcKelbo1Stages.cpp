// The stages of a frame. Detection, tracking and attributes each crop their input from the image pyramid, run their
// networks, and read the results.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamProcKelbo1State.h"
#include "camfirm/service/CMotionService.h"
#include "camfirm/service/CServices.h"

using namespace DIDuv;

namespace {

// The longest that NetRun waits for one network call.
constexpr Ticks kNetworkTicks = 1000;
constexpr std::uint32_t kErrorNetworkTimeout = 10;

// Switches an address to its cached view while this processor reads a network's output there.
class CachedRead {
 public:
  // Takes the address by reference and rewrites it in place, so code that reads through the same
  // table or memory record sees the cached view without being told. Invalidating first drops stale
  // lines, so that reads fetch what the network wrote.
  CachedRead(std::uint64_t& address, std::uint64_t size) : address_(address), uncached_(address), size_(size) {
    address = BSP_SHARED_CACHED_VIRTUAL_VP(address);
    InvalidateDataCacheRange(reinterpret_cast<void*>(address), size);
  }
  ~CachedRead() {
    // The exchange restores the uncached address and hands back the cached one, which is the one
    // the cache call needs.
    WriteBackInvalidateDataCacheRange(reinterpret_cast<void*>(std::exchange(address_, uncached_)), size_);
  }

 private:
  // Being a reference, it ties this object to the owner of the address, which must outlive it.
  std::uint64_t& address_;
  std::uint64_t uncached_;
  std::uint64_t size_;
};

// Returns the quarter turns of the image, from gravity.
std::uint32_t OrientationOf(std::uint32_t channel) {
  _sVector3d gravity;
  // Without a motion service, or when it has no reading, the image counts as upright.
  if (!CMotionService::instance || CMotionService::instance->GetGravityByTs(0, &gravity, false) != 0) return 0;
  // The stronger axis decides, and a tie goes to y. Gravity (2, -9) gives 1, and (2, 9) gives 3.
  if (std::abs(gravity.x) <= std::abs(gravity.y)) return gravity.y < 0 ? 1 : 3;
  // Along x the answer depends on how the camera is mounted: for gravity (9, 2), a camera
  // orientation of 1 gives 0 turns, and any other gives 2.
  return CServices::GetCameraOrientationByChannelId(channel) == (gravity.x >= 0 ? 1u : 0u) ? 0 : 2;
}

// From full-range YCbCr to RGB, in 4096ths.
void ConversionSet(CIspOperationCvPipeTq11::Config& config) {
  // Minus 128 wrapped to unsigned. It is the offset that centres both chroma values on zero before
  // the matrix applies. With luma 100 and Cr 228, red is 100 + 100 * 5743 / 4096, about 240.
  constexpr std::uint32_t kCentre = static_cast<std::uint32_t>(-128);
  config.conversion = {
      1, {}, {0, kCentre, kCentre}, {0, 255, 0, 255, 0, 255}, {}, {4096, 0, 5743, 4096, -1409, -2925, 4096, 7258, 0},
      {}};
}

void CornerFacesAppend(AcV1Result& result) {
  constexpr float kSide = 50;
  constexpr float kOrigins[][2] = {{0, 0}, {547, 0}, {0, 398}, {547, 398}, {273, 199}};
  // Makes room for the five added boxes, at the cost of the last detected objects when the list is
  // nearly full.
  result.objectCount = std::min<std::uint32_t>(result.objectCount, kAcObjectsMax - std::size(kOrigins));
  for (const auto& [x, y] : kOrigins) {
    AcV1Object& object = result.objects[result.objectCount] = {};
    // The id equals the index in the list: after three detected objects, the added ones get 3 to 7
    // and the count ends at 8.
    object.id = result.objectCount++;
    object.box = {x, y, kSide, kSide};
    object.score = AcV1Object::kScoreMax;
  }
}

}  // namespace

void CAICamProcKelbo1::AcV1SetFrameInfo(FrameContext& frame) {
  Channel& channel = *frame.channel;
  // The bit-perfect test works with the network's full input size instead of the part that the
  // image fills.
  const auto [width, height] =
      channel.control.testBitPerfect ? sRectSize{kAcInputWidth, kAcInputHeight} : frame.input.content;
  // The remainder keeps the channel number within range, whatever the metadata holds.
  const std::uint32_t orientation = OrientationOf(frame.meta.sourceChannel % kChannelsMax);
  channel.detControl = {width, height, 0};
  // The three controls are rebuilt for each frame, so nothing set during the last one carries
  // over. TrkPostProcessor later sets withoutNetworks in this frame's copy.
  channel.trkControl = {.width = width,
                        .height = height,
                        .pyramid = frame.input.pyramid,
                        .orientation = orientation,
                        .restart = channel.control.restart,
                        .initWithDetResults = false,
                        .searchAll = false,
                        .withoutNetworks = false};
  channel.attrControl = {width, height, frame.input.pyramid, orientation};
}

bool CAICamProcKelbo1::AcV1CropFromYuvPyramid(const AcV1CropResizeCfg& order, const FrameContext& frame,
                                              std::uint64_t destination, const char* title) {
  // An order marked invalid is skipped and counts as success, so one empty entry does not stop its
  // batch.
  if (!order.valid) return true;
  // After a timeout the network may still be reading its input, so nothing may be cropped over it
  // while its answer is awaited.
  if (linkDown_ || resource_->awaited) return false;
  Resource::Crop& crop = *resource_->crop;
  const AcV1InputPyramidInfo& pyramid = frame.input.pyramid;
  const std::uint16_t format = pyramid.format == pyramid.k10Bit ? DMA_YCC42010_2PLANE : DMA_YCC4208_2PLANE;
  auto& config = crop.config;
  // The configuration is shared by all crops, so it is reset first to keep settings of the
  // previous one from leaking in.
  CIspOperationCvPipeTq11::resetConfig(config);
  config.inputFormat = static_cast<std::uint8_t>(format);
  // Rounds down to an even width, as two luma columns share one chroma sample: 321 becomes 320.
  config.inputWidth = static_cast<std::uint16_t>(order.windowWidth / 2 * 2);
  config.inputHeight = static_cast<std::uint16_t>(order.windowHeight);
  config.outWidth = order.outputWidth;
  config.outHeight = order.outputHeight;
  // In the order's phases and steps, index 0 is luma and index 1 is chroma.
  config.xInitY = order.xPhase[0];
  config.xInitC = order.xPhase[1];
  config.yInitY = order.yPhase[0];
  config.yInitC = order.yPhase[1];
  config.xStepY = order.xStep[0];
  config.xStepC = order.xStep[1];
  config.yStepY = order.yStep[0];
  config.yStepC = order.yStep[1];
  ConversionSet(config);

  // The pipe's three channels read the luma, read the chroma, and write the result.
  const auto& [luma, chroma] = frame.input.levels[order.level];
  const auto& strides = pyramid.stride[order.level];
  // A detector image can be narrower than the detector's input, so its rows must be spaced by the
  // full input width. Other crops fill their buffers, and their rows follow their own width.
  const std::uint32_t rowWidth = destination == resource_->detInput ? kDetectorInput.width : order.outputWidth;
  const std::uint32_t stride = bmRowBytes(rowWidth * kDetectorInput.channels, kBmU8);
  // The chroma plane has half the rows, rounded up so that an odd last luma row keeps its chroma:
  // 241 rows need 121.
  const CIspOperationCvPipeTq11::Buffers buffers = {
      sCIspBuffer{luma.address + order.lumaOffset, 1, config.inputWidth, config.inputHeight, strides.luma, format},
      sCIspBuffer{chroma.address + order.chromaOffset, 1, config.inputWidth, (config.inputHeight + 1u) / 2,
                  strides.chroma, format},
      sCIspBuffer{destination, 1, order.outputWidth, order.outputHeight, stride, DMA_ARGB8888}};
  {
    const Timed timed(resource_->profile, kCrop, title);
    if (crop.operation->setConfig(config) != 0 || crop.operation->Operate(crop.runTime, buffers) != 0) return false;
  }
  // The detector's input is left out here because PreProcessor saves it under its own budget.
  if (frame.channel->control.saveIntermediateOutput && destination != resource_->detInput) {
    CDebugUtility::saveDebugFile(reinterpret_cast<void*>(destination), stride * order.outputHeight,
                                 "kelbo/crop-%d-%d/%06d.raw", order.outputWidth, order.outputHeight,
                                 resource_->crops++);
  }
  return true;
}

template <typename Batch>
bool CAICamProcKelbo1::CropBatch(const Batch& batch, const FrameContext& frame) {
  // Order i writes to input i. The first failure abandons the batch, so the caller must not run
  // the network on it.
  for (std::uint32_t i = 0; i < batch.count; ++i)
    if (!AcV1CropFromYuvPyramid(batch.orders[i], frame, batch.inputs[i].address, "CVPipe Raw")) return false;
  return true;
}

// Calls a network and waits for it. `buffers` are its inputs and its output, in the order of its description; its
// shared buffer is the auxiliary one.
bool CAICamProcKelbo1::NetRun(eNetwork network, const FrameContext& frame, std::initializer_list<std::uint64_t> buffers,
                              std::uint32_t procedure) {
  // Indexed by eNetwork, so the two must keep the same order.
  static constexpr const char* kTimeouts[kNetworks] = {"detNet timeout", "trkNet timeout Ex", "trkNet timeout xcorr",
                                                       "attrNet timeout Ex"};
  Resource& resource = *resource_;
  // There is one call record and one completion semaphore, so a second call must not start while
  // the first is unanswered.
  if (resource.awaited) return false;
  const COzulModelInfo& model = resource.models[network];
  CDcnProcTq11::NetCallPrepare(resource.call, model, resource.memory.handle, {.shared = resource.auxiliary},
                               {0, frame.meta.frameNumber});
  // Procedures are numbered from zero by batch size; callers pass the batch minus one.
  resource.call.message.procedure = procedure;
  // Entry 0 is skipped, and entries that the preparation already filled are kept. If entry 2 holds
  // the auxiliary buffer, two given buffers land in entries 1 and 3.
  const std::uint64_t* next = buffers.begin();
  for (std::uint32_t i = 1; i < resource.call.count && next != buffers.end(); ++i)
    if (!resource.call.address[i]) resource.call.address[i] = *next++;

  // The semaphore must be reset before the call. A signal left over from an earlier call would end
  // the wait at once, and a reset after the call could erase the new one.
  KS_pend(resource.done);
  resource.callTime = IspTimeCodeGet();
  // Set before the call, because the answer may arrive before NetCall returns; setting it
  // afterwards could mark a finished call as still awaited.
  resource.awaited = true;
  // A call that could not be sent gets no answer, so the flag is taken back and later calls stay
  // possible.
  if (CDcnProcTq11::NetCall(resource.call) != 0) return resource.awaited = false;
  if (const KSRC result = KS_waitt(resource.done, kNetworkTicks); result != RC_GOOD) {
    if (DbgLevel() >= kDbgVerbose) FFW_ERROR("%s %d", kTimeouts[network], result);
    if (frame.channel->control.notifyTimeout && CRPCClient::instance)
      CRPCClient::instance->ErrorNotification(kErrorNetworkTimeout, 0, 0);
  }
  // The flag decides, not the result of the wait. After a timeout it stays set, so this call
  // fails, and so do later crops and calls until the flag is cleared.
  return !resource.awaited && !linkDown_;
}

// The detector sees a whole level, scaled into the top left of its input. The rest stays black: beyond its source the
// pipe would repeat the last column or row, and draw out a face that touches it.
bool CAICamProcKelbo1::PreProcessor(FrameContext& frame) {
  // The search below takes the first level no wider than this, or the last level if none fits.
  // With levels four, two and one times the input width, it takes the second.
  constexpr std::uint32_t kLevelWidthMax = 2 * kAcInputWidth;
  const Timed timed(resource_->profile, kDetPre, "DetPre");
  ControlBlock& control = frame.channel->control;
  const AcV1InputPyramidInfo& pyramid = frame.input.pyramid;
  std::uint8_t level = 0;
  while (level + 1u < pyramid.levels && pyramid.width[level] > kLevelWidthMax) ++level;
  const std::uint32_t width = pyramid.width[level], height = pyramid.height[level];
  constexpr std::uint32_t kUnit = AcV1CropResizeCfg::kUnitStep;
  // The step is the source distance for each output pixel, in fixed point. The tighter side sets
  // it and both axes use it, which keeps the proportions. A wide level of twice the input width
  // gives two units.
  const auto step = static_cast<std::uint16_t>(frame.input.IsWide() ? width * kUnit / kAcInputWidth
                                                                    : height * kUnit / kAcInputHeight);
  // Chroma has half the resolution, so it advances half as far for each output pixel.
  const auto half = static_cast<std::uint16_t>(step / 2);
  const sRectSize content = frame.input.content;
  const AcV1CropResizeCfg order{.valid = 1,
                                .level = level,
                                .windowWidth = width,
                                .windowHeight = height,
                                .lumaOffset = 0,
                                .chromaOffset = 0,
                                .outputWidth = static_cast<std::uint16_t>(content.width),
                                .outputHeight = static_cast<std::uint16_t>(content.height),
                                .xPhase = {},
                                .yPhase = {},
                                .xStep = {step, half},
                                .yStep = {step, half}};
  void* input = reinterpret_cast<void*>(resource_->detInput);
  // A crop of the same size covers the old one completely, so clearing is needed only when the
  // size changes.
  if (resource_->detContent != content) std::memset(input, 0, kDetectorInput.InputBytes());
  // A file loaded below may fill the whole input. Recording an empty size forces the next frame to
  // clear it.
  resource_->detContent = control.loadExternalArgb ? sRectSize{} : content;
  if (!AcV1CropFromYuvPyramid(order, frame, resource_->detInput, "CVPipeOp")) return false;

  // This must follow the crop, which would otherwise overwrite the file's data.
  if (control.loadExternalArgb && CDebugUtility::instance)
    CDebugUtility::instance->fileRead(input, kDetectorInput.InputBytes(), "Replay/ac-net-input-%d.argb",
                                      frame.replayIndex);
  if (control.saveInputCount == 0) return true;
  --control.saveInputCount;
  const Timed writing(resource_->profile, kFileWrite, "RPC filewrite");
  // Offline, files carry the replay index, so they can be matched with the replayed frames.
  const std::uint32_t number = control.offlineEvalMode ? frame.replayIndex : control.counters.processed;
  CDebugUtility::saveDebugFile(input, kDetectorInput.InputBytes(), "kelbo/fr%06d-det-input.argb", number);
  if (control.offlineEvalMode) PyramidSave(frame, number);
  return true;
}

void CAICamProcKelbo1::DetPostProcessor(FrameContext& frame) {
  Channel& channel = *frame.channel;
  sCIspSymbolBuffer& table = channel.detSymbols;
  resource_->profile.updateNode(kDetNet, "SSD Net Full", resource_->doneTime - resource_->callTime);
  // Symbol offsets count from this base, so it must be set before the results are read.
  table.base = resource_->detOutput;
  {
    // Declared before the timer and so destroyed after it, which keeps the cache work out of the
    // measured time.
    const CachedRead cached(table.base, table.size);
    const Timed timed(resource_->profile, kDetPost, "Det Post");
    if (channel.nodes->PostProcess(channel.detControl, frame.result, table) != kAcOk) return;
  }
  if (channel.control.appendCornerFaces) CornerFacesAppend(frame.result);
  // The cached view ended with the block above, so the base is the uncached address again when the
  // outputs are saved.
  for (std::uint32_t i = 0; channel.control.saveIntermediateOutput && i < table.count; ++i) {
    AcV1Name name;
    // A slash in an output's name would read as a directory in the file path, so "a/b" is saved as
    // "a_b".
    std::ranges::replace_copy(channel.nodes->detParams.outputName[i], name, '/', '_');
    CDebugUtility::saveDebugFile(reinterpret_cast<void*>(table.base + table.symbols[i].offset), table.symbols[i].size,
                                 "kelbo/fr%06d-%s.output", frame.replayIndex, name);
  }
}

bool CAICamProcKelbo1::TrkPreProcessor(FrameContext& frame) {
  Channel& channel = *frame.channel;
  AcV1AlgorithmContainer& nodes = *channel.nodes;
  const auto& [exemplars, instances] = nodes.trkCrops;
  {
    const Timed timed(resource_->profile, kTrkPre, "TrkPre");
    if (!linkDown_) nodes.TrkSaveExtState(frame.meta.TrackerSection());
    // The preparation runs even for association only, since it comes first in the condition.
    // Returning false then means that there are no scores, not that the frame failed.
    if (nodes.TrkPreProcess(channel.trkControl, frame.result, nodes.trkCrops) != kAcOk || channel.control.enableDaOnly)
      return false;
  }
  {
    const Timed timed(resource_->profile, kTrkCrop, "TrkCrop");
    // Both batches are cropped before either network runs, so a failed crop costs no network time.
    if (!CropBatch(exemplars, frame) || !CropBatch(instances, frame)) return false;
  }
  const Timed timed(resource_->profile, kTrkNet, "TrkNet");
  const AcTrkV1NetBuffers& buffers = nodes.trkBuffers;
  // Turns a number of crops into a procedure: a batch of 4 is procedure 3.
  const auto procedure = [&](std::uint32_t count) {
    return BatchFor(count, kTrackerBatchMax, channel.control.trkBatchMask) - 1;
  };
  // The exemplar network writes the kernels that the correlation network reads, so it must finish
  // first. Without exemplars it is skipped, and the kernels buffer is used as it stands.
  if (exemplars.count != 0 &&
      !NetRun(kExemplar, frame, {buffers.exemplar.address, buffers.kernels.address}, procedure(exemplars.count)))
    return false;
  // No instances also gives false: the network did not run, so the scores buffer holds nothing for
  // this frame.
  return instances.count != 0 &&
         NetRun(kCorrelation, frame, {buffers.instance.address, buffers.kernels.address, buffers.scores.address},
                procedure(instances.count));
}

void CAICamProcKelbo1::TrkPostProcessor(FrameContext& frame, bool hasScores) {
  Channel& channel = *frame.channel;
  const Timed timed(resource_->profile, kTrkPost, "TrkPost");
  AcV1Memory& scores = channel.nodes->trkBuffers.scores;
  // Without scores the size is zero, as there is no network output to fetch.
  const CachedRead cached(scores.address, hasScores ? scores.size : 0);
  // Must be set before the call below, which still runs without scores and learns only from this
  // flag that it has none.
  channel.trkControl.withoutNetworks = !hasScores;
  channel.nodes->TrkPostProcess(channel.trkControl, frame.result);
}

// Returns the procedure for the batch.
std::uint32_t CAICamProcKelbo1::Resource::AttrSetNetOutputSym(Channel& channel, std::uint32_t objects) const {
  // Size and offset of each output for a single face. A larger batch scales the sizes but not the
  // offsets: for a batch of 4, the first output takes 512 bytes at 0x14000.
  static constexpr sCIspSymbolBuffer::Symbol kOfOneFace[kAcAttrOutputs] = {
      {128, 0x14000}, {192, 0x4000}, {192, 0xc000}, {256, 0x8000}, {640, 0x18000}, {640, 0x10000}, {256, 0}};
  const std::uint32_t batch = BatchFor(objects, kAcObjectsMax, channel.control.attrBatchMask);
  sCIspSymbolBuffer table = {0, static_cast<std::uint32_t>(models[kAttributes].outputSize), kAcAttrOutputs, {}};
  for (std::uint32_t i = 0; i < kAcAttrOutputs; ++i)
    table.symbols[i] = {batch * kOfOneFace[i].size, kOfOneFace[i].offset};
  channel.nodes->AttrSetOffset(table);
  return batch - 1;
}

bool CAICamProcKelbo1::AttrPreProcessor(FrameContext& frame) {
  Channel& channel = *frame.channel;
  AcV1AlgorithmContainer& nodes = *channel.nodes;
  // The output layout and the procedure come from the same batch size and must stay in step, or
  // the results would be read with the wrong sizes. The batch follows the object count, taken
  // before any crop is prepared.
  const std::uint32_t procedure = resource_->AttrSetNetOutputSym(channel, frame.result.objectCount);
  {
    const Timed timed(resource_->profile, kAttrPre, "AttrPre");
    if (nodes.AttrPreProcess(channel.attrControl, frame.result, nodes.attrCrops) != kAcOk) return false;
  }
  {
    const Timed timed(resource_->profile, kAttrCrop, "AttrCrop");
    if (!CropBatch(nodes.attrCrops, frame)) return false;
  }
  const Timed timed(resource_->profile, kAttrNet, "AttrNet");
  // Unlike in the tracker, having no crops counts as success, and the network is not called.
  return nodes.attrCrops.count == 0 ||
         NetRun(kAttributes, frame, {nodes.attrBuffers.input.address, nodes.attrBuffers.output.address}, procedure);
}

void CAICamProcKelbo1::AttrPostProcessor(FrameContext& frame) {
  Channel& channel = *frame.channel;
  const Timed timed(resource_->profile, kAttrPost, "AttrPost");
  AcV1Memory& output = channel.nodes->attrBuffers.output;
  // Declared after the timer and so destroyed before it: the cache work counts in this stage's
  // time, unlike in DetPostProcessor.
  const CachedRead cached(output.address, output.size);
  // A failure is at most logged. The frame goes on with its result as the call left it.
  if (channel.nodes->AttrPostProcess(channel.attrControl, frame.result) != kAcOk && DbgLevel() >= kDbgVerbose)
    FFW_ERROR("AttrPost failed");
}

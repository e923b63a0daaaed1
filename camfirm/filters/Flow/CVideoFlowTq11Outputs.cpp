// What the flow sends when a job is done. Nothing here waits for room in a pipe.

#include "camfirm/bases/CarriedBuffers.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/filters/Flow/CVideoFlowTq11.h"
#include "camfirm/filters/Flow/FlowOutputs.h"
#include "camfirm/filters/Flow/VideoFlowRecords.h"
#include "camfirm/service/CROIService.h"

using Job = sIspPipelineInfoTq11;

namespace {

constexpr char kLogSource[] = "filters/Flow/CVideoFlowTq11";

// The consumers of the pyramid, as indices of `decimationReady`.
enum eConsumer { kOdometry, kObjectDetection, kBlurMeasure };

struct Image {
  CBuffer* buffer;
  const sFlowBaseOutStrmConfig& stream;

  CBuffer* ForSink() const { return stream.toSink ? buffer : nullptr; }
};

Image FrameOf(const Job& job) { return {job.frameBuf, job.outStrm[FLOWBASE_OUT_STRM_BES][0]}; }
Image PreviewOf(const Job& job) { return {job.previewBuf, job.outStrm[FLOWBASE_OUT_STRM_BES][1]}; }
Image ClrProcOf(const Job& job) { return {job.clrBuf, job.outStrm[FLOWBASE_OUT_STRM_CLRPROC][0]}; }

sFrameExtraInfo InfoOf(const Job& job, std::uint16_t width, std::uint16_t height) {
  return {.frameNumber = job.info.frameNumber, .width = width, .height = height};
}

void RegionsDraw(const CROIService& regions, const Job& job, const Image& image) {
  const sFlowBaseOutStrmConfig& stream = image.stream;
  const auto draw = [&](_eROIIndex list) {
    regions.DrawLatestRect(list, image.buffer, stream.width, stream.height, job.channel, job.pplMode, stream.x,
                           stream.y, 0);
  };
  draw(ROI_BODIES);
  if (CROIService::dumpDrawBufferY && CDebugUtility::instance) {
    --CROIService::dumpDrawBufferY;
    CDebugUtility::instance->fileWrite(reinterpret_cast<void*>(image.buffer->address[0]), image.buffer->size[0],
                                       "kelbo/preview%d-%d-%zu.raw", stream.width, stream.height,
                                       std::size_t{image.buffer->stride[0]});
  }
  draw(ROI_FACES);
  regions.DisplayAll(job.channel, image.buffer, stream.width, stream.height, job.pplMode, stream.x, stream.y, 0);
}

void OverlayDraw(const Job& job) {
  if (!CROIService::instance || job.pplMode == FLOWBASE_PPL_RAW2YUV_ALTERNATE) return;
  for (const Image& image : {PreviewOf(job), FrameOf(job), ClrProcOf(job)})
    if (image.buffer && !image.stream.compressed) return RegionsDraw(*CROIService::instance, job, image);
}

// At full scale odometry gets the smallest of the output images, and otherwise the pyramid.
CBuffer* OdometryImageOf(const Job& job, std::uint16_t vioScale) {
  if (vioScale >> 10 != 1) return job.pyrBuf;
  if (job.Writes(FLOWBASE_OUT_STRM_BES)) return job.numBesStrm > 1 ? job.previewBuf : job.frameBuf;
  return job.Writes(FLOWBASE_OUT_STRM_CLRPROC) ? job.clrBuf.Get() : nullptr;
}

void BundleFill(const Job& job, sFlowAlgDataBundle& bundle) {
  const flow::IntermediateBuffers& from = job.intermediate;
  bundle = {{from.hith, job.algTables.fpcToHost ? nullptr : from.fpc[0].Get(), from.defects[0], from.afe[0],
             from.fpc[1], from.defects[1], from.afe[1], from.stats[0], from.stats[1], from.faceDetection,
             from.rawResize, from.responseMap, nullptr, from.keyPoints, from.hueMap}};
  for (CBuffer* buffer : bundle.buffers)
    if (buffer) buffer->Retain();
}

}  // namespace

void CVideoFlowTq11::OutputFrame(sChannelInfoTq11& channel, const Job& job) {
  const sMetaData* meta = job.Meta();
  OverlayDraw(job);

  // The second exposure's image is not the host's; it gets the frame's main image instead.
  const bool isSecondExposure =
      meta && meta->sifrFrameType == sMetaData::kSifrFrame && job.input[FlowSlot::kStillMainImage];
  CBuffer* source = job.input[isSecondExposure ? FlowSlot::kStillMainImage : FlowSlot::kImage];
  CBufferRef extra = std::move(channel.heldPassBuf);
  if (!meta || !meta->rawOutputOnFirstPass) extra.Reset();
  if (job.algTables.fpcToHost) extra = job.intermediate.fpc[0];

  const Image frame = FrameOf(job);
  BuffersPost(OutputIndexGet(job.channel, 0, FLOWBASE_OUTPUT_FRAME),
              {frame.ForSink(), job.input[FlowSlot::kHostMetaData], PreviewOf(job).ForSink(), ClrProcOf(job).ForSink(),
               job.KeepsSourceFromSink() ? nullptr : source, job.intermediate.bayerSide,
               job.rsclBuf ? job.rsclBuf : job.sel3Buf, extra},
              InfoOf(job, frame.stream.width, frame.stream.height));
  if (!meta) return;
  PyramidOutput(channel, job, *meta);
  RescaleOutput(channel, job, *meta);
}

void CVideoFlowTq11::PyramidOutput(const sChannelInfoTq11& channel, const Job& job, const sMetaData& meta) {
  const auto output = [&](eVFlowTq11Output pin) { return OutputIndexGet(job.channel, 0, pin); };
  const sFrameExtraInfo info = InfoOf(job, job.pyramidConfig.pyrWidth, job.pyramidConfig.pyrHeight);
  CBuffer* metaData = job.input[FlowSlot::kMetaData];

  if (job.pyrBuf && meta.decimationReady[kObjectDetection] &&
      BuffersPost(output(VFLOWTq11_OUTPUT_PYR), {metaData, nullptr, job.pyrBuf, job.pyrBuf2}, info) != 0 &&
      LogsWarnings())
    FFW_WARNING("DIDuv can not keep up, drop pyramid output ch=%ld,frame=%d", long{job.channel}, info.frameNumber);

  CBuffer* image = OdometryImageOf(job, channel.vioScale);
  const sFlowOdometryInfo odometry = {info.frameNumber, job.vio.size.width, job.vio.size.height, job.vio.level};
  if (image && meta.decimationReady[kOdometry] &&
      BuffersPost(output(VFLOWTq11_OUTPUT_VIO), {image, job.input[FlowSlot::kHostMetaData]}, odometry) != 0 &&
      LogsWarnings())
    FFW_WARNING("VIO can not keep up, drop pyramid output ch=%ld,frame=%d", long{job.channel}, info.frameNumber);

  if (job.pyrBuf && meta.decimationReady[kBlurMeasure] && meta.af.blurMAssistReport)
    BuffersPost(output(VFLOWTq11_OUTPUT_BLURM), {job.pyrBuf, metaData}, info);
}

// The infrared camera's frames, for depth. A frame without the projector's light is left out, and so is one outside a
// repeat sequence unless the channel's second property flag asks for it; a stored frame is always processed again. A
// frame that is paired with the colour camera's goes with it.
void CVideoFlowTq11::RescaleOutput(const sChannelInfoTq11& channel, const Job& job, const sMetaData& meta) {
  constexpr std::uint32_t kOutsideSequence = ~0u;
  if (!meta.IsFromIRCamera() || job.syncRec) return;
  const sAEStrobe& strobe = meta.ae.strobe;
  const bool unwanted = strobe.value2 == kOutsideSequence && !channel.propertyFlags[1];
  if (!meta.reprocessed && (unwanted || strobe.type == 0)) return;
  BuffersPost(OutputIndexGet(job.channel, 0, FLOWBASE_OUTPUT_RSCL_PRESCALE),
              {job.sel3Buf ? job.sel3Buf : job.input[FlowSlot::kImage], job.input[FlowSlot::kMetaData],
               job.input[FlowSlot::kHostMetaData], job.input[FlowSlot::kReprocessOutput],
               job.frameBuf ? job.frameBuf : job.clrBuf},
              job.info);
}

void CVideoFlowTq11::OutputAlgData(Job& job) {
  for (const CBufferRef& statistics : job.intermediate.stats)
    if (statistics) statistics->Invalidate();
  AlgDataPost(job, false);
  SyncRecordFinish(job, job.syncRec && job.syncRec->state == sFlowSyncRecord::kFilling);
}

// Algorithm control needs the message to give the job's engine request back, so it is sent even without a bundle.
void CVideoFlowTq11::AlgDataPost(const Job& job, bool dropped) {
  if (!ChannelOutput(job.channel, FLOWBASE_OUTPUT_ALG_DATA)) return;
  CBufferRef record = BufferTake(job.channel, VFLOWTq11_BUFFER_POOL_ALG_DATA);
  if (auto* bundle = BufferRecord<sFlowAlgDataBundle>(record)) {
    *bundle = {};
    if (!dropped) BundleFill(job, *bundle);
    record->releaseCallback = CarriedBuffersRelease<sFlowAlgDataBundle>;
  } else {
    record.Reset();
  }
  const sFlowAlgDataInfo info = {.channel = job.channel,
                                 .frameNumber = job.info.frameNumber,
                                 .engineCtx = job.engineCtx,
                                 .dropped = dropped || !record,
                                 .mpMode = job.mpMode,
                                 .msMode = job.msMode,
                                 .pass = job.info.pass,
                                 .step = job.info.step,
                                 .hithThumbnailOffset = job.algTables.hithThumbnail.offset,
                                 .hithLocalHistOffset = job.algTables.hithLocalHist.offset};
  BuffersPost(OutputIndexGet(job.channel, 0, FLOWBASE_OUTPUT_ALG_DATA), {record}, info);
}

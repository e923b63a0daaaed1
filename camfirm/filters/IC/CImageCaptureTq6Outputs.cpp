// What a frame sends down the pipeline.

#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/service/CPipelineDecimationService.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6";

constexpr Ticks kStatisticsTimeout = 10;
constexpr Ticks kFocusEngineTimeout = 3;

bool IsShadingDue(const sMetaData& record) {
  CPipelineDecimationService* decimation = CPipelineDecimationService::instance;
  float ratio = 0;
  int index = -1;
  int group = -1;
  return !decimation ||
         decimation->IsSlotReadyToRun(CPipelineDecimationService::kLensShading, record.chIndex, record.frameNumber,
                                      ratio, index, record.decimationStep, group, record.chIndex);
}

}  // namespace

void CImageCaptureTq6::CaptureDataSend(CBuffer* metadata) {
  frame_.sent = true;
  sMetaData* record = BufferRecord<sMetaData>(metadata);
  if (!record) return;

  const bool hasLens = devices_.focus || devices_.ois;
  if (hasLens && stream_.streaming && !IsReplaying() && Output(CIC_OUTPUT_LC) && buffers_.hostMetadata) {
    CBuffer* list[LensControllerSlot::kCount] = {};
    list[LensControllerSlot::kMetaData] = metadata;
    list[LensControllerSlot::kHostMetaData] = buffers_.hostMetadata;
    if (FramePost(CIC_OUTPUT_LC, list) != 0 && LogsWarnings()) FFW_WARNING("%s: LensController falls behind\n", Name());
  }
  if (record->syncTagOverride) record->syncTag = pair_.alternateSyncTag;
  if (HasProjector() && record->projectorFault) return;

  if (Output(CIC_OUTPUT_LTM) && buffers_.ltm) {
    CBuffer* list[] = {buffers_.ltm};
    FramePost(CIC_OUTPUT_LTM, list);
    buffers_.ltm.Reset();
  }
  ShadingSend(metadata, *record);
  // In the high-frame-rate context, every other frame serves only the focus statistics.
  const bool withheld = record->ae.csTransition == CONTEXT_HIGH_FPS && frame_.newFrameCount % 2 == 0;
  if (!withheld && Output(CIC_OUTPUT_FRAME)) FrameSend(metadata, *record);
}

void CImageCaptureTq6::ShadingSend(CBuffer* metadata, const sMetaData& record) {
  if (auto* shading = BufferRecord<sLensShadingMeta>(buffers_.lsc))
    std::ranges::copy(record.awb.rawWhitePoint, shading->sceneCoordinates);
  if (!IsShadingDue(record) || !frame_.lscPending || record.lscOutput != 1) return;
  frame_.lscPending = false;
  buffers_.previousLsc = buffers_.lsc;
  CBuffer* list[ICLSCSlot::kCount] = {metadata, buffers_.lsc};
  if (Output(CIC_OUTPUT_LSC)) FramePost(CIC_OUTPUT_LSC, list);
}

void CImageCaptureTq6::FrameSend(CBuffer* metadata, const sMetaData& record) {
  if (stream_.bankOpMode == BANK_OP_ALTERNATE) frame_.descriptor.bank = ~frame_.count & 1;
  if (auto* input = HostMetaDataOf(buffers_.hostMetadata).Get<sCIspMetaDataSharedInput>())
    input->previewMaster = record.prevMS;

  // A shading record for a new crop applies at once; any other waits until it has been passed on.
  const auto* shading = BufferRecord<sLensShadingMeta>(buffers_.lsc);
  const bool useCurrent = !buffers_.previousLsc || (shading && shading->cropChanged);
  constexpr std::uint32_t kHasPacket = IcSideDataState::kStream3 | IcSideDataState::kPacketSeen;

  CBuffer* list[ICOutSlot::kCount] = {};
  list[ICOutSlot::kImage] = buffers_.raw;
  list[ICOutSlot::kMetaData] = metadata;
  list[ICOutSlot::kHostMetaData] = buffers_.hostMetadata;
  list[ICOutSlot::kShading] = useCurrent ? buffers_.lsc : buffers_.previousLsc;
  list[ICOutSlot::kStillImage] = buffers_.rawReference;
  list[ICOutSlot::kStatistics] = buffers_.auxiliaryA;
  list[ICOutSlot::kSecondRaw] = record.secondRaw ? buffers_.secondRaw : buffers_.auxiliaryB;
  if (buffers_.splitPd)
    list[ICOutSlot::kSideData] = buffers_.splitPd;
  else if (record.sideData && (sideData_.path & kHasPacket) == kHasPacket)
    list[ICOutSlot::kSideData] = buffers_.sideData;
  else if (record.hrActive && !IsSifrFrameDisableInDMA())
    list[ICOutSlot::kSideData] = buffers_.raw;
  if (Mode() == STREAMING_SIF_DMA) list[ICOutSlot::kSifDmaShading] = buffers_.lsc;

  if (debug_.Traces(IcDebugState::kSplitPd))
    CLogger::Print("%s spd Frame[%d] sifr %d spd mode %x %d %s ptr %p delt %lld. Rvsync@%lld Fvsync@%lld\n", Name(),
                   frame_.count, record.hrActive, sideData_.path, sideData_.splitPd,
                   record.splitPd.enabled ? "ON" : "OFF", list[ICOutSlot::kSideData], IcNowUs() - times_.frameStartUs,
                   IcMicroseconds(times_.frameStart), IcMicroseconds(times_.frameEnd));
  if (FramePost(CIC_OUTPUT_FRAME, list) == 0) return;
  ++frame_.dropped;
  if (LogsWarnings())
    FFW_WARNING("%s: Processing not able to catch up, dropping frame #%d\n", Name(), record.frameNumber);
}

void CImageCaptureTq6::CaptureDataSend2Stat(CBuffer* metadata, CBuffer* extra) {
  if (devices_.sensor->IsSimulated()) return;  // Its frames don't pass the statistics unit.
  const bool due = static_cast<std::uint32_t>(frame_.count) % stream_.statisticsInterval == 0;
  if (!Output(CIC_OUTPUT_STAT0) || !due || record_->frameType == kFrameTypeNone || HasReplayFailed()) return;
  StatisticsSend(CIC_OUTPUT_STAT0, metadata, extra, buffers_.auxiliaryA);
  if (Output(CIC_OUTPUT_STAT1)) StatisticsSend(CIC_OUTPUT_STAT1, metadata, extra, buffers_.auxiliaryB);
}

// The statistics filter must program its unit before the frame is armed. An empty list tells it that it came too late.
void CImageCaptureTq6::StatisticsSend(eCICOutput output, CBuffer* metadata, CBuffer* image, CBuffer* memory) {
  CBuffer* list[ICStatSlot::kCount] = {};
  list[ICStatSlot::kImage] = image;
  list[ICStatSlot::kMetaData] = metadata;
  list[ICStatSlot::kHostMetaData] = buffers_.hostMetadata;
  list[ICStatSlot::kHrLtmSetting] = buffers_.hrLtmSetting;
  list[ICStatSlot::kShading] = buffers_.lsc;
  list[ICStatSlot::kStatistics] = memory;
  if (FramePostAndWait(output, list, kStatisticsTimeout, "CaptureDataSend2Stat")) return;
  std::ranges::fill(list, nullptr);
  FramePost(output, list);
}

// The stream has broken off in the middle of a frame, whose statistics the filters would await for ever.
void CImageCaptureTq6::StatisticsAbandon() {
  for (const eCICOutput output : {CIC_OUTPUT_STAT0, CIC_OUTPUT_STAT1})
    DataPost(output, &frame_.count, sizeof frame_.count, sizeof frame_.count);
}

void CImageCaptureTq6::CaptureDataSend2AFEProc(CBuffer* metadata) {
  CBuffer* list[] = {metadata};
  if (Output(CIC_OUTPUT_AFE) && !HasReplayFailed())
    FramePostAndWait(CIC_OUTPUT_AFE, list, kFocusEngineTimeout, "CaptureDataSend2AFEProc");
}

int CImageCaptureTq6::FramePost(eCICOutput output, std::span<CBuffer* const> buffers) {
  return BuffersPost(output, buffers, &frame_.descriptor, sizeof frame_.descriptor, 0);
}

// An answer that came too late for an earlier message must not pass for this one's.
bool CImageCaptureTq6::FramePostAndWait(eCICOutput output, std::span<CBuffer* const> buffers, Ticks timeout,
                                        const char* caller) {
  const SemaphoreId answers[] = {Trigger(IC_TRIGGER_ACK_READY), Trigger(IC_TRIGGER_ACK_READY2), 0};
  KS_pendm(answers);
  if (FramePost(output, buffers) != 0) return false;
  const std::uint64_t start = IspMicrosecondsGet();
  if (KS_waitmt(answers, timeout)) return true;
  if (LogsErrors())
    FFW_ERROR("%s %s ffwSemaWait timeout! %llu\n", Name(), caller, IcPrintable(IspMicrosecondsGet() - start));
  return false;
}

// The statistics that a flow returns for a job are completed here, and passed on to the algorithms and the host.

#include <cstring>

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CISPAHFDDrv.h"
#include "camfirm/IspEngine/driver/CISPVisionDetKeyDrv.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/KeypointRecords.h"
#include "camfirm/bases/StatMessages.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/stats/FinishedJob.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"
#include "camfirm/filters/Flow/FlowOutputs.h"

using namespace algoctl;

namespace {

using Bundle = sFlowAlgDataBundle;

// Offsets in a job's register image.
constexpr std::uint32_t kRegDefectCount = 0x308F8;
constexpr std::uint32_t kRegCompressedSizes[3][2] = {{0x7C7A4, 0x7C7FC}, {0x7CA2C, 0x7CA84}, {0x7C914, 0x7C96C}};
constexpr std::uint32_t kCompressedSizeMask = 0x0FFFFFFF;

Bundle* BundleOf(std::span<CBuffer*> buffers) { return buffers.empty() ? nullptr : BufferRecord<Bundle>(buffers[0]); }

// The receiver must read the first `bytes` from memory, where the engine has put them.
void EngineDataMark(CBuffer& buffer, std::uint32_t bytes) {
  buffer.PayloadSet(bytes);
  if (!buffer.cached) return;
  buffer.writeBackPending = false;
  buffer.invalidatePending = true;
}

// Returns how far the readers of a statistics buffer go.
std::uint32_t BytesInUse(const _FE_3A_Stats_Tq11& header) {
  const std::uint32_t slotsEnd = FEStatsMiscOffsets(header).afWindows + kFEStatsAFWindows * sizeof(_AF_Stat_Elem_Tq10);
  const std::uint32_t tileBytes = std::uint32_t{header.afTileCols} * header.afTileRows * kFEStatsDenseTileBytes;
  return std::max<std::uint32_t>(
      {sizeof header, slotsEnd, header.endOffset, tileBytes ? header.denseAfOffset + tileBytes : 0});
}

// The engine packs the records of the enabled windows without gaps. The algorithms want each in its own slot.
void WindowsExpand(const _FE_3A_Stats_Tq11& header, const sFEStatsSections& sections) {
  const std::uint8_t* packed = sections.packedWindows;
  const auto take = [&](auto& part, std::uint32_t packedBytes) {
    std::memcpy(&part, packed, std::min<std::size_t>(sizeof part, packedBytes));
    packed += packedBytes;
  };
  for (std::uint32_t n = 0; n < kFEStatsAEAWBWindows; ++n)
    if (header.aeWindowOn[n] || header.awbWindowOn[n])
      take(sections.aeawbWindows[n], FEStatsPackedAEAWBSize(header, n));
  for (std::uint32_t n = 0; n < kFEStatsAFWindows; ++n) {
    if (!header.afWindowOn[n]) continue;
    _AF_Stat_Elem_Tq10& slot = sections.afWindows[n];
    take(slot.base, sizeof slot.base);
    if (header.afExtAMask >> n & 1) take(slot.extA, sizeof slot.extA);
    if (header.afExtBMask >> n & 1) take(slot.extB, sizeof slot.extB);
    if (header.afExtCMask >> n & 1) take(slot.extC, slot.kPackedExtCBytes);
  }
}

// Returns null if a buffer is missing, or too small for what the header describes. The cache is brought in line only
// where the processor works here: most of the buffer is never read, and each reader fetches what it needs.
const _FE_3A_Stats_Tq11* StatisticsComplete(CBuffer* statistics, const CBuffer* headerBuffer) {
  const auto* source = BufferRecord<_FE_3A_Stats_Tq11>(headerBuffer);
  if (!statistics || !source || statistics->size[0] < BytesInUse(*source)) return nullptr;
  statistics->PayloadSet(statistics->size[0]);
  auto* header = BufferRecord<_FE_3A_Stats_Tq11>(statistics);
  const sFEStatsMiscOffsets misc = FEStatsMiscOffsets(*source);
  const auto* windows = reinterpret_cast<const std::uint8_t*>(header) + misc.packedWindows;
  const std::uint32_t windowBytes =
      misc.afWindows - misc.packedWindows + kFEStatsAFWindows * sizeof(_AF_Stat_Elem_Tq10);
  if (statistics->cached) InvalidateDataCacheRange(windows, windowBytes);
  *header = *source;
  WindowsExpand(*header, FEStatsSections(header));
  if (statistics->cached) {
    WriteBackDataCacheRange(header, sizeof *header);
    WriteBackDataCacheRange(windows, windowBytes);
  }
  return header;
}

// The statistics of a rear pair also serve the detection of a finger over a lens.
bool IsSharedWithPair(const sAlgoControlChDescr& ch, const sMetaData& meta) {
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  return ch.channel <= kTeleChannel && system && system->MasterSlaveMaskGet() >> ch.channel & 1 &&
         meta.ChannelsInSync() == 2;
}

// The host can write to the section, so each descriptor is read once and checked.
void FocusPixelsCopy(std::uint8_t* section, const volatile sHostAFStatisticsHead::Area& area, const CBuffer& buffer) {
  constexpr std::uint32_t kRoom = kHostMetaSectionSizes[kHostMetaAFStatistics] - sizeof(sHostAFStatisticsHead);
  const std::uint32_t offset = area.offset, size = area.size;
  if (!size || size > buffer.size[0] || offset > kRoom || size > kRoom - offset) return;
  CachedViewForget(reinterpret_cast<const void*>(buffer.address[0]), size);
  const auto* data = reinterpret_cast<const void*>(BSP_SHARED_CACHED_VIRTUAL_VP(buffer.address[0]));
  std::memcpy(section + sizeof(sHostAFStatisticsHead) + offset, data, size);
}

sDPCRequest DefectRequestOf(const sAlgoControlChDescr& ch, const FinishedJob& job) {
  const sMetaData& meta = job.meta;
  return {.rawWidth = ch.sizes.rawInWidth,
          .rawHeight = ch.sizes.rawInHeight,
          .lux = meta.ae.luxMean,
          .luxCompanion = meta.ae.luxP25,
          .exposure = meta.ae.exposure,
          .exposureTime = meta.ae.exposureTime,
          .frameSize = meta.ae.vFrameSize,
          .analogGain = meta.ae.analogGain,
          .sensorDigitalGain = meta.ae.sensorDigitalGain,
          .ispGain = meta.ae.ispGain,
          .rangeGain = meta.ae.rangeGain,
          .frameNumber = meta.frameNumber,
          .defectCount = std::min(job.request.Register(kRegDefectCount), ch.defects.dpcReportLimit),
          .wbGains = {meta.wbGains[0], meta.wbGains[1], meta.wbGains[2], meta.wbGains[3]},
          .exposureGainA = meta.exposureGainA,
          .slinEnable = meta.slinEnable != 0,
          .binned = meta.binningH || meta.binningV,
          .noiseModelFlag = false,
          .gainCapMode = meta.configIndex,
          .sensorId = meta.sensorId,
          .firstPixel = static_cast<eFEFirstPixelType>(meta.rawPixelInfo.firstPixel)};
}

}  // namespace

void CAlgoControlTq11::ChannelStatProcess(Channel& ch, Buffers buffers, sEntry& record, const sFlowAlgDataInfo& info) {
  const Bundle* bundle = BundleOf(buffers);
  if (!bundle) return;
  const auto& stats = bundle->buffers;
  const bool hasHueMapStep = info.msMode == MULTI_STEP_HUE_MAP || info.msMode == MULTI_STEP_HUE_MAP_PYRAMID;
  if (hasHueMapStep && info.step == 0) {
    if (stats[Bundle::kHueMap]) ch.raw.stepStatBuffer = CBufferRef::Share(stats[Bundle::kHueMap]);
    return;
  }
  const bool madeImage = hasHueMapStep ? info.step == STEP_IMAGE : info.msMode == eMultiStepMode{};

  const FinishedJob job(ch, record);
  // The host's frames don't pass all blocks. What looks like the others' statistics then must not steer the preview.
  const bool isHosts = job.processed.kind == sFrameExtraInfo::kKindHostSettings;
  if (stats[Bundle::kHith] && !isHosts) HITHStatProcess(job, *stats[Bundle::kHith], info);
  if (madeImage) RGBHistProcess(job);
  if (!isHosts) {
    AFEStatProcess(job, {stats[Bundle::kFpc0], stats[Bundle::kFpc1]}, {stats[Bundle::kAfe0], stats[Bundle::kAfe1]});
    DPCStatProcess(job, {stats[Bundle::kDefects0], stats[Bundle::kDefects1]});
  }
  if (madeImage) TFDoneProcess(job);
  FEStatProcess(job, {stats[Bundle::kStats0], stats[Bundle::kStats1]});
  if (stats[Bundle::kFaceDetection]) FDProcess(job, *stats[Bundle::kFaceDetection]);
  if (stats[Bundle::kRawResize]) VisionResizeProcess(job, *stats[Bundle::kRawResize]);
  if (stats[Bundle::kKeyPoints]) KeyPointsProcess(job, *stats[Bundle::kKeyPoints]);
  if (madeImage) BHistProcess(job);
}

void CAlgoControlTq11::ChannelStatStillProcess(Channel& ch, Buffers buffers, sEntry& record,
                                               const sFlowAlgDataInfo& info) {
  const FinishedJob job(ch, record);
  const Bundle* bundle = BundleOf(buffers);
  const bool measuresTone =
      info.pass == kPassLocalTone &&
      (info.mpMode == MULTI_PASS_FLASH || (info.mpMode > MULTI_PASS_FLASH && IsLastStep(info.msMode, info.step)));
  if (measuresTone && bundle && bundle->buffers[Bundle::kHith])
    HITHStatProcess(job, *bundle->buffers[Bundle::kHith], info);
  if (info.mpMode == MULTI_PASS_FLASH && info.pass == kPassToneCurve) RGBHistProcess(job);
  BHistProcess(job);
  if (!bundle) return;
  if (bundle->buffers[Bundle::kRawResize]) VisionResizeProcess(job, *bundle->buffers[Bundle::kRawResize]);
  if (bundle->buffers[Bundle::kKeyPoints]) KeyPointsProcess(job, *bundle->buffers[Bundle::kKeyPoints]);
}

void CAlgoControlTq11::StatsBuffFree(Buffers buffers) {
  if (Bundle* bundle = BundleOf(buffers)) BuffersRelease(bundle->buffers);
}

void CAlgoControlTq11::FEStatProcess(const FinishedJob& job, BufferPair statistics) {
  Channel& ch = job.ch;
  for (CISPFEStatsDrv* drv : ch.drv.feStatsDrv)
    if (drv) drv->SetReadRegConfig(&job.request);
  for (std::uint8_t instance = 0; instance < kStatInstances; ++instance) {
    StatInstance& stat = ch.stat[instance];
    if (!stat.statEnable) continue;
    const _FE_3A_Stats_Tq11* header = StatisticsComplete(statistics[instance], job.buffers[kStatHeaderSlot + instance]);
    if (!header) continue;
    if (header->colourHistOn && std::exchange(stat.colorHistCaptureRequest, false)) {
      const void* histogram = FEStatsSections(header).colourHist;
      std::memcpy(stat.colorHistCaptureDest, InvalidateDataCacheRange(histogram, kFEStatsColourHistBytes),
                  kFEStatsColourHistBytes);
      if (std::ranges::none_of(ch.stat, &StatInstance::colorHistCaptureRequest))
        ReplyRelease(eAlgoControlCmd::StatColorHistCapture, ch);
    }
    FEStatDistribute(job, stat, statistics[instance]);
  }
}

void CAlgoControlTq11::FEStatDistribute(const FinishedJob& job, const StatInstance& stat, CBuffer* statistics) {
  Channel& ch = job.ch;
  CBuffer* meta = job.buffers[QuorlithOutSlot::kMetaData];
  CBuffer* host = job.buffers[QuorlithOutSlot::kHostMetaData];
  CBuffer* shading = job.buffers[QuorlithOutSlot::kShading];
  const sFrameExtraInfo extra = job.ExtraInfo(job.meta.frameNumber);
  const Bytes context = BytesOf(extra);
  const StatsRun& run = job.processed.statsRun;

  if (run.statsRunSlot5) ListPost(ch, CALGOCONTROL_OUTPUT_AE, {statistics, meta, host, shading}, context);
  if (run.statsRunSlot7 && OutputOf(ch, CALGOCONTROL_OUTPUT_AWB)) {
    if (std::exchange(ch.pair.msRoleChangedLatch, false)) job.meta.roleChangeMark = 1;
    const bool withHost = stat.statsOutConfig.enable[sCFEStatsOutConfig::kHostMetaDataToAWB];
    ListPost(ch, CALGOCONTROL_OUTPUT_AWB, {statistics, meta, withHost ? host : nullptr, shading}, context);
  }
  if (run.statsRunSlot6) ListPost(ch, CALGOCONTROL_OUTPUT_AF_STAT0, {statistics, meta, host, shading}, context);
  if (run.statsRunSlot20) ListPost(ch, CALGOCONTROL_OUTPUT_LSC, {statistics, meta, nullptr}, context);
  if (IsSharedWithPair(ch, job.meta)) ListPost(ch, CALGOCONTROL_OUTPUT_FOD, {statistics, meta}, context);
}

void CAlgoControlTq11::AFEStatProcess(const FinishedJob& job, BufferPair fpc, BufferPair afe) {
  if (!fpc[0] && !fpc[1] && !afe[0] && !afe[1]) return;
  std::uint8_t* section = job.host.Bytes(kHostMetaAFStatistics);
  for (std::size_t unit = 0; unit < fpc.size(); ++unit) {
    const BufferPair kinds = {fpc[unit], afe[unit]};
    for (std::size_t kind = 0; kind < kinds.size(); ++kind) {
      CBuffer* buffer = kinds[kind];
      if (!buffer) continue;
      EngineDataMark(*buffer, buffer->size[0]);
      if (!section) continue;
      buffer->Invalidate();
      FocusPixelsCopy(section, reinterpret_cast<sHostAFStatisticsHead*>(section)->units[unit].areas[kind], *buffer);
    }
  }
  ListPost(job.ch, CALGOCONTROL_OUTPUT_FPCAFE,
           {job.buffers[QuorlithOutSlot::kMetaData], fpc[0], afe[0], fpc[1], afe[1]});
}

void CAlgoControlTq11::DPCStatProcess(const FinishedJob& job, BufferPair defects) {
  if (!defects[0] && !defects[1]) return;
  for (CBuffer* buffer : defects) {
    auto* record = BufferRecord<sDPCStatBuffer>(buffer);
    if (!record) continue;
    record->request = DefectRequestOf(job.ch, job);
    EngineDataMark(*buffer, sizeof record->engineData);
  }
  ListPost(job.ch, CALGOCONTROL_OUTPUT_DPC_STAT, {defects[0], defects[1]});
}

void CAlgoControlTq11::TFDoneProcess(const FinishedJob& job) {
  auto& noise = job.ch.noise;
  if (noise.tfFlags.bypass || !noise.tnrAverageEnable) return;
  MakeAverageMotiontable(noise.ctfMotionTable.data(), noise.ctfMotionTable.size(), noise.tnrAverageCounter++);
  noise.ctfMotionLoaded = true;
  auto* output = job.host.Get<sCIspMetaDataSharedOutput>();
  if (output && !output->tnrAverageComplete)
    output->tnrAverageComplete = noise.tnrAverageCounter == noise.tnrAverageFrameCount;
}

void CAlgoControlTq11::FDProcess(const FinishedJob& job, CBuffer& maps) {
  CISPAHFDDrv* drv = job.ch.drv.fdDrv;
  auto* header = BufferRecord<sFaceMapHeader>(&maps);
  if (!drv || !header) return;
  drv->SetReadRegConfig(CIspEngineClientTq11::ppFDReqList[job.processed.requestIndex]);
  maps.PayloadSet(
      std::min<std::uint64_t>(sizeof *header + job.ch.faces.fdPreMapSize + drv->GetTMEMapSize(), maps.size[0]));

  const sMetaData& meta = job.meta;
  *header = {};
  header->channel = job.ch.channel;
  header->frameNumber = meta.frameNumber;
  header->timestamp = meta.timestamp;
  std::ranges::copy(meta.fdInputSize, header->inputSize);
  header->configId = meta.fdConfigId;
  header->fvar = drv->GetFVAR();
  std::ranges::copy(meta.fdOutputSize, header->outputSize);
  std::ranges::copy(meta.fdMapDims, header->mapDims);
  header->exposureTime = meta.ae.exposureTime;
  header->analogGain = meta.ae.analogGain;
  header->sensorDigitalGain = meta.ae.sensorDigitalGain;
  for (std::size_t map = 0; map < std::size(header->preMaps); ++map)
    header->preMaps[map] = maps.address[0] + meta.fdMapInfo[map];
  header->tmeMap = header->preMaps[0] + meta.fdPreMapSize;

  const sFrameExtraInfo extra = {.frameNumber = meta.frameNumber};
  if (job.ch.pair.msSyncMaster) ListPost(job.ch, CALGOCONTROL_OUTPUT_TME, {&maps}, BytesOf(extra));
}

void CAlgoControlTq11::KeyPointsProcess(const FinishedJob& job, CBuffer& keyPoints) {
  const CISPVisionDetKeyDrv* drv = job.ch.drv.keyDetectionDrv;
  auto* output = BufferRecord<sVisionKeypointOutput>(&keyPoints);
  if (!drv || !output) return;
  EngineDataFetch(keyPoints);
  *output = {};
  drv->OutputGet(job.request, *output);
  output->sequence = job.processed.keyPointSequence;
  output->keyOutOffset = output->ListStart(keyPoints.address[0]) - sizeof *output;
  const sFrameExtraInfo extra = job.ExtraInfo(job.meta.frameNumber);
  ListPost(job.ch, CALGOCONTROL_OUTPUT_KEY,
           {nullptr, job.buffers[QuorlithOutSlot::kMetaData], job.buffers[QuorlithOutSlot::kHostMetaData], &keyPoints},
           BytesOf(extra));
}

// The camera's own frames reach the face network through the frame history, and then nobody reads this output. Frames
// with dots are for depth.
void CAlgoControlTq11::VisionResizeProcess(const FinishedJob& job, CBuffer& resized) {
  const bool isReprocessed = job.meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess;
  if (!isReprocessed || !job.meta.IsFromIRCamera() || job.meta.HasDots()) return;
  EngineDataMark(resized, resized.size[0]);
  const sFrameExtraInfo extra = job.ExtraInfo(job.meta.frameNumber);
  ListPost(job.ch, CALGOCONTROL_OUTPUT_VISION_RESIZE,
           {job.buffers[QuorlithOutSlot::kImage], job.buffers[QuorlithOutSlot::kMetaData],
            job.buffers[QuorlithOutSlot::kHostMetaData], &resized},
           BytesOf(extra));
}

void CAlgoControlTq11::CompressedSizeProcess(Channel& ch, sEntry& record) {
  const FinishedJob job(ch, record);
  auto* output = job.host.Get<sCIspMetaDataSharedOutput>();
  if (!output) return;
  const bool compressed[] = {ch.out.besOutTileFlag[0], ch.out.besOutTileFlag[1], ch.out.clrOutputCompressed};
  std::uint32_t* size = output->compressedSizes;
  for (std::size_t image = 0; image < std::size(compressed); ++image)
    for (const std::uint32_t plane : kRegCompressedSizes[image])
      *size++ = compressed[image] ? job.request.Register(plane) & kCompressedSizeMask : 0;
}

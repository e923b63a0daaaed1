// The thumbnails and histograms of colour processing, for local tone mapping, the tone curve and the host.

#include <cstring>

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/bases/StatMessages.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/hostmeta/HdrScore.h"
#include "camfirm/filters/AlgoControl/stats/FinishedJob.h"
#include "camfirm/filters/Flow/FlowOutputs.h"

using namespace algoctl;

namespace {

using Hith = sHITHStatBuffer;

// The engine's result tables.
constexpr std::uint32_t kTableGlobalHistogram = 102;
constexpr std::uint32_t kTableRgbHistogram = 106;
constexpr std::uint32_t kTableBrightnessHistogram = 117;
constexpr std::uint32_t kRgbHistogramWords = 1024;
constexpr std::uint32_t kRgbHistogramBytes = kRgbHistogramWords * sizeof(std::uint32_t);

void TableRead(const FinishedJob& job, std::uint32_t table, void* to, std::uint32_t words) {
  constexpr bool kWrite = false;
  job.request.AccessTable(table, static_cast<std::uint32_t*>(to), words, 0, 0, kWrite);
}

void* DataOf(const sHITHStatHeader::Area& area) { return reinterpret_cast<void*>(area.address); }

sHITHStatHeader HithHeaderOf(const sAlgoControlProcessedFrame& job, const CBuffer& buffer,
                             const sFlowAlgDataInfo& info) {
  const auto sizeOf = [](Size16 size) { return sFEStatsSize::Of(size.width, size.height); };
  const auto area = [&](std::uint32_t offset, std::uint32_t size) {
    return sHITHStatHeader::Area{buffer.address[0] + offset, offset, size};
  };
  sHITHStatHeader header = {};
  header.thumbnailSize = sizeOf(job.thumbnailWindow);
  for (std::uint32_t n = 0; n < kFEStatsThumbnails; ++n)
    header.thumbnailCount += header.thumbnailOn[n] = job.thumbnailsOn >> n & 1;
  header.thumbnailDownsampleX = job.thumbnailDownsample[0];
  header.thumbnailDownsampleY = job.thumbnailDownsample[1];
  header.localHistWindow = sizeOf(job.localHistWindow);
  header.localHistOn = job.localHistOn;
  header.localHistBins = Hith::kLocalHistBins;
  std::ranges::copy(job.localHistConfig, header.localHistConfig);
  header.localHistCols = Hith::kLocalHistCols;
  header.localHistRows = Hith::kLocalHistRows;
  header.localHistShift = job.localHistShift;
  header.globalHistOn = job.globalHistOn;
  header.rgbSize = sizeOf(job.rgbSize);

  const std::uint32_t pixels = Quotient<std::uint32_t>(job.thumbnailWindow.width, header.thumbnailDownsampleX) *
                               Quotient<std::uint32_t>(job.thumbnailWindow.height, header.thumbnailDownsampleY);
  header.thumbnail = area(info.hithThumbnailOffset, pixels * header.thumbnailCount * sizeof(std::uint16_t));
  header.localHist = area(info.hithLocalHistOffset, sizeof Hith::localHist);
  header.globalHist = area(RoundUp(header.localHist.offset + header.localHist.size, kFEStatsAlignment),
                           job.globalHistOn ? sizeof Hith::globalHist : 0);
  return header;
}

bool Fits(const sHITHStatHeader& header, const CBuffer& buffer) {
  return buffer.size[0] >= sizeof(Hith) && header.thumbnail.offset + sizeof Hith::thumbnail <= buffer.size[0] &&
         header.globalHist.offset + sizeof Hith::globalHist <= buffer.size[0];
}

void HithReport(const HostMetaData& host, const sHITHStatHeader& header) {
  if (auto* local = header.localHistOn ? host.Get<sCIspMetaDataSharedLocalHistogram>() : nullptr) {
    local->enabled = header.localHistOn;
    local->bins = header.localHistBins;
    local->blockWidth = header.localHistConfig[0];
    local->blockHeight = header.localHistConfig[1];
    local->columns = header.localHistCols;
    local->rows = header.localHistRows;
    std::memcpy(local->counts, DataOf(header.localHist), sizeof local->counts);
  }
  if (auto* thumbnail = header.thumbnailCount ? host.Get<sCIspMetaDataSharedThumbnail>() : nullptr) {
    thumbnail->width = header.thumbnailSize.width;
    thumbnail->height = header.thumbnailSize.height;
    std::ranges::copy(header.thumbnailOn, thumbnail->enabled);
    thumbnail->downsampleX = header.thumbnailDownsampleX;
    thumbnail->downsampleY = header.thumbnailDownsampleY;
    std::memcpy(thumbnail->samples, DataOf(header.thumbnail),
                std::min<std::size_t>(header.thumbnail.size, sizeof thumbnail->samples));
  }
}

bool OldestDrop(CPipe* pipe) {
  ffwMsg message;
  if (!pipe || pipe->Pend(&message, 0) != 0) return false;
  BuffersRelease({message.list.buffers, message.Buffers().size()});
  return true;
}

void RgbHistogramReport(const FinishedJob& job) {
  constexpr std::uint8_t kValidAndFormat[] = {1, 1, 0, 1};
  auto* output = job.host.Get<sCIspMetaDataSharedOutput>();
  if (!output) return;
  std::ranges::copy(kValidAndFormat, output->histogram);
  TableRead(job, kTableRgbHistogram, output->histogram + sizeof kValidAndFormat, kRgbHistogramWords);
  const auto& bins = *reinterpret_cast<const RgbHistogram*>(output->histogram + sizeof kValidAndFormat);
  output->hdrScore = CalculateHDRScore(job.ch.channel, job.ch.hdrScoreParams, bins);
}

sRGBHistContext RgbHistContextOf(const FinishedJob& job) {
  const sMetaData& meta = job.meta;
  const bool ofFlashStill = job.processed.passMode == MULTI_PASS_FLASH;
  // The picture's own camera always gets a new curve, but the preview none from the light of a flash.
  return {.force = {ofFlashStill || meta.prevMS, meta.statMS != 0},
          .suspendReport = meta.ae.bktValid || meta.ae.bktStartsNext,
          .histogramOnly = meta.flash.aePhase == PHASE_PREFLASH1 || (!ofFlashStill && IsNearFlash(job.ch, meta)),
          .reinitialise = static_cast<std::uint8_t>(meta.flash.frameCount),
          .captureMode = meta.rawPixelInfo.frameOrigin,
          .toneCurveId = job.ch.colour.toneCurveId,
          .lux = meta.ae.luxMean,
          .sensorGain = meta.ae.analogGain,
          .exposureRatio = job.ch.ltm.ltmReportA,
          .still = job.processed.IsStill()};
}

}  // namespace

void CAlgoControlTq11::HITHStatProcess(const FinishedJob& job, CBuffer& buffer, const sFlowAlgDataInfo& info) {
  const sHITHStatHeader header = HithHeaderOf(job.processed, buffer, info);
  if (!Fits(header, buffer)) return;
  EngineDataFetch(buffer);
  *BufferRecord<sHITHStatHeader>(&buffer) = header;
  TableRead(job, kTableGlobalHistogram, DataOf(header.globalHist), sizeof Hith::globalHist / sizeof(std::uint32_t));
  buffer.WriteBack();

  // A full pipe gives up its oldest statistics, unless the newest belong to a still that waits for their result.
  const sFrameExtraInfo extra = job.ExtraInfo(job.processed.frameNumber);
  const auto post = [&] {
    return ListPost(job.ch, CALGOCONTROL_OUTPUT_LTM,
                    {&buffer, job.buffers[QuorlithOutSlot::kMetaData], nullptr, job.buffers[QuorlithOutSlot::kShading]},
                    BytesOf(extra));
  };
  bool& lastWasStill = job.ch.hith.hithLastPostStill;
  if (post() || (!lastWasStill && OldestDrop(OutputOf(job.ch, CALGOCONTROL_OUTPUT_LTM)) && post()))
    lastWasStill = job.processed.IsStill();
  HithReport(job.host, header);
}

void CAlgoControlTq11::RGBHistProcess(const FinishedJob& job) {
  const sAlgoControlProcessedFrame& processed = job.processed;
  if (job.ch.ltm.ltmRgbToneCurveEnable) return RgbHistogramReport(job);
  if (!processed.statsRun.statsRunSlot11 || !OutputOf(job.ch, CALGOCONTROL_OUTPUT_RGBHIST)) return;
  const bool isTonePass = processed.passMode == MULTI_PASS_FLASH && processed.pass == kPassToneCurve;
  if (processed.kind == sFrameExtraInfo::kKindHostSettings && !isTonePass) return;

  CBufferPool* pool = PoolOf(job.ch, CALGOCONTROL_POOL_RGBHIST);
  const CBufferRef histogram = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
  if (!histogram || histogram->size[0] < kRgbHistogramBytes) return;
  histogram->PayloadSet(kRgbHistogramBytes);
  TableRead(job, kTableRgbHistogram, reinterpret_cast<void*>(histogram->address[0]), kRgbHistogramWords);

  const bool withHost = processed.statsRun.statsRunSlot11Copy || job.meta.rawPixelInfo.FromHost();
  CBuffer* host = withHost ? job.buffers[QuorlithOutSlot::kHostMetaData] : nullptr;
  const sRGBHistContext context = RgbHistContextOf(job);
  ListPost(job.ch, CALGOCONTROL_OUTPUT_RGBHIST, {histogram, host, job.buffers[QuorlithOutSlot::kMetaData]},
           BytesOf(context));
}

void CAlgoControlTq11::BHistProcess(const FinishedJob& job) {
  auto* section = job.host.Get<sCIspMetaDataSharedHistogram>();
  if (!section) return;
  const Channel& ch = job.ch;
  const bool required = ch.frame.metaDataRequired[job.processed.IsStill()] >> kHostMetaHistogram & 1;
  const bool valid = required && ch.hith.bhistEnable && ch.drv.clrProcDrv;
  section->valid = valid;
  if (!valid) return;
  sBTRect region;
  ch.drv.clrProcDrv->BHistRegionGet(&region);
  section->bins = std::size(section->counts);
  section->x0 = region.x;
  section->y0 = region.y;
  section->x1 = region.x + region.width;
  section->y1 = region.y + region.height;
  TableRead(job, kTableBrightnessHistogram, section->counts, std::size(section->counts));
}

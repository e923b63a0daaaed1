// One frame: its statistics go to the algorithm, and the algorithm's decision into the result.

#include <algorithm>
#include <numeric>
#include <utility>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AEChannel.h"
#include "camfirm/filters/Algorithm/3A/CFlickerDetection.h"
#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorte";

constexpr std::uint32_t kFlickerRows = 32;
constexpr std::uint32_t kFlickerGroupBytes = kFlickerRows * sizeof(std::uint32_t);
constexpr std::uint64_t kLinesPerSum = 4;  // of the statistics' input, which is often scaled down
constexpr std::uint32_t kDefaultThumbnailChannels = 3;

// Returns the statistics, or none unless every area that exposure reads lies within their block.
StatisticsBlock Checked(const StatisticsBlock& block) {
  if (!block) return {};
  const _FE_3A_Stats_Tq11& stats = *block.header;
  const auto holds = [&](std::uint64_t offset, std::uint64_t size) { return offset == 0 || block.Holds(offset, size); };
  const sFEStatsMiscOffsets misc = FEStatsMiscOffsets(stats);
  const std::uint64_t tiles = stats.tileSize != 0 ? std::uint64_t{stats.tileCols} * stats.tileRows : 0;
  const bool fits = holds(stats.tileOffset, tiles * sizeof(_TILE_Stat_Elem)) && holds(misc.rowSums, stats.rowSumSize) &&
                    holds(misc.hist0, kFEStatsHist0Bytes) && holds(stats.thumbnailOffset, stats.thumbnailSize) &&
                    holds(misc.aeawbWindows, kFEStatsAEAWBWindows * sizeof(_AEAWB_Stat_Elem));
  return fits ? block : StatisticsBlock{};
}

void StatisticsHandOver(const sCAERec& rec, const StatisticsBlock& block) {
  if (!block) return rec.algorithm->SetStats(rec.frame.meta, nullptr, {}, nullptr, kDefaultThumbnailChannels);
  const _FE_3A_Stats_Tq11& stats = *block.header;
  const sFEStatsSections sections = block.Sections();
  const bool hasLuma = stats.thumbnailSize >= Thumbnail::Bytes(stats.thumbnailChannels);
  rec.algorithm->SetStats(rec.frame.meta, &stats, sections, hasLuma ? sections.thumbnail : nullptr,
                          stats.thumbnailChannels);
}

// The detector gets the means of 32 equal groups of the statistics' sums.
void FlickerDetect(sCAERec& rec, const StatisticsBlock& block) {
  const _FE_3A_Stats_Tq11& stats = *block.header;
  const std::uint32_t* sums = block.Sections().rowSums;
  if (!sums) return;
  TracePoint(KTRACE_EVENT_B_LRS);
  const std::uint32_t group = stats.rowSumSize / kFlickerGroupBytes;
  std::uint32_t rows[kFlickerRows];
  for (std::uint32_t& row : rows) {
    row = Quotient(std::accumulate(sums, sums + group, std::uint64_t{0}), group);
    sums += group;
  }
  TracePoint(KTRACE_EVENT_E_LRS);

  if (rec.flickerOverride != 0) return;
  const std::uint32_t reportedHz = std::exchange(rec.flickerReported, 0) >> 16;
  const std::uint32_t scale = ShiftRight(stats.scaleY, stats.decimationShiftY);  // 16.16
  const auto lines = Saturate<std::uint32_t>(Quotient(group * kFlickerRows * kLinesPerSum << 16, scale));
  rec.flickerResult = rec.flickerDetection->Process(rows, kFlickerRows, lines, &rec.frame.meta->ae, reportedHz) << 16;
}

void FlickerChoose(sCAERec& rec, const StatisticsBlock& stats) {
  if (stats) FlickerDetect(rec, stats);
  if (rec.flickerOverride != 0) rec.flickerResult = rec.flickerOverride;
  const auto* input = rec.frame.host.Get<sCIspMetaDataSharedInput>();
  if (input && input->inputMode == sCIspMetaDataSharedInput::kInputReplay)
    rec.flickerResult = rec.frame.meta->ae.flickerFreq;
}

// A list of ordinary frames takes one number for each of them.
void SequenceNumberAssign(sCAERec& rec) {
  sAEMetaDataExt& out = *rec.frame.out;
  rec.lastRequest = out.updateFlags;
  out.sequenceNumber = rec.sequenceNumber;
  if (out.updateFlags == 0) return;
  out.sequenceNumber = rec.UpdatesCount(out.aeSequenceMode == kAESequenceList ? out.bktCount : 1);
  if (out.updateFlags & kAEUpdateExposure) rec.splitPd = out.splitPd;
}

}  // namespace

void CAEVorte::EstimateSceneBrightness(sCAERec& rec) {
  rec.NumberFollow();
  rec.algorithm->SetCurrentEITUpdateParam(&rec.frame.meta->ae);
  StatisticsHandOver(rec, Checked(StatisticsBlock::In(rec.frame.statsBuffer)));
  rec.algorithm->EstimateCurrentBrightness();
}

bool CAEVorte::Process(sCAERec& rec, Run run) {
  sAEMetaDataExt& out = *rec.frame.out;
  StatisticsBlock stats = Checked(StatisticsBlock::In(rec.frame.host, rec.hostStatistics));
  if (!stats) stats = Checked(StatisticsBlock::In(rec.frame.statsBuffer));
  StatisticsHandOver(rec, stats);
  AppliedUpdateTake(rec);

  const bool runs = RunProcess(rec, run);
  if (runs) {
    rec.skipCountdown = StreamState::kSkipCountdown;
    rec.framesSkipped = 0;
    FlickerChoose(rec, stats);
    TracePoint(KTRACE_EVENT_B_AE);
    PostExposureControlProcess(rec, false);
    const bool isOrdinary = run == Run::kNormally;
    if (isOrdinary) HoldFollow(rec, true);
    if (!isOrdinary || !HeldExposureSend(rec)) AlgorithmRun(rec, run);
    rec.firstFrame = false;
    TracePoint(KTRACE_EVENT_E_AE);
    // Capture would never echo the number of an update that focus holds back.
    if (run == Run::kNormally && rec.last.isFastFocus) {
      out.updateFlags = 0;
    } else if (!rec.held && std::exchange(rec.forceFullUpdate, false)) {
      out.updateFlags |= kAEUpdateRegular;
    }
    SequenceNumberAssign(rec);
  } else {
    FrameSkip(rec);
  }
  if (sCIspMetaDataSharedAE* host = rec.frame.hostAE) {
    host->suspended = rec.held || (rec.locked && !rec.frame.IsActive());
    // An exposure by hand has none of the host's compensation.
    if (rec.held && rec.frame.meta->ae.exposureBias == kUnityGain) host->exposureBias = kUnityGain;
  }

  FocalLengthFollow(rec);
  ProcessMatchingSlave(rec);
  const std::uint8_t listed = out.aeSequenceMode == kAESequenceList ? out.bktCount : 0;
  out.BracketsClear();
  out.bktCount = listed;
  return runs;
}

void CAEVorte::AppliedUpdateTake(sCAERec& rec) {
  const sMetaData& meta = *rec.frame.meta;
  CAEAFE& algorithm = *rec.algorithm;
  rec.request = meta.ae.updateFlags;
  rec.status = meta.ae.status;
  rec.incomingCounter = meta.ae.sequenceNumber;

  // A frame that the host has handed back continues from the state that its own metadata reports.
  const sCIspMetaDataSharedAE* recorded = rec.frame.hostAE;
  if (recorded && meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess) {
    algorithm.eitUpdate.eit = algorithm.eitUpdate.prevEit = recorded->prevEIT;
    algorithm.SetPreSceneBrightness(recorded->prevSceneBrightnessEstimate);
  } else {
    algorithm.SetCurrentEITUpdateParam(&meta.ae);
  }

  LeadTake(rec);
  rec.NumberFollow();
  algorithm.updates.updateFrameCounter = rec.sequenceNumber;
}

// The first frames of a camera that takes the lead still show the other one's updates, and its own go on from there.
void CAEVorte::LeadTake(sCAERec& rec) {
  const std::uint16_t shown = rec.frame.meta->ae.sequenceNumber;
  // While this camera paused, another one may have led. Its updates have numbers that are still to come here.
  const bool hasForeignUpdate = UpdatesLater(shown, rec.sequenceNumber) > 0;
  const bool hasLed = std::exchange(rec.previousFrameActive, rec.frame.IsActive());
  if (!rec.frame.IsActive() || (hasLed && !hasForeignUpdate)) return;
  rec.firstFrame = rec.algorithm->convergence.forceUpdate = true;
  rec.settling = false;  // The other camera's exposure has met the scene.
  rec.sent = {};
  rec.algorithm->updates.pendingUpdateValid = false;
  rec.algorithm->eitUpdate.vFrameSize = rec.frame.meta->ae.vFrameSize;  // A flash saves it, and restores it afterwards.
  rec.sequenceNumber = shown;
}

bool CAEVorte::RunProcess(sCAERec& rec, Run run) {
  const sMetaData& meta = *rec.frame.meta;
  if (!meta.startingUp) AutoResumeRelease(meta.channelsPresent | 1 << rec.channel, true);
  const bool runs = IsReady(rec) && run != Run::kNever && rec.frame.captureKind != sFrameExtraInfo::kKindStill &&
                    Remainder(meta.frameNumber, processFrequency_) == 0 && rec.frame.IsActive();
  SequencesWatch(rec);
  return runs;
}

// A sequence waits for the echo of its last update, unless capture seems to have lost it. Of cameras in sync, none goes
// back behind the newest frame seen.
bool CAEVorte::IsReady(const sCAERec& rec) {
  const sCAEDesc& desc = rec.desc;
  const bool isInSequence = desc.HasSeries() || desc.restorePending || AwaitsHold(rec);
  const bool isReady = rec.firstFrame || !isInSequence || rec.IsEchoed() || rec.framesSkipped >= kSkippedFramesMax;
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  if (!system || !(system->MasterSlaveMaskGet() >> rec.channel & 1)) return isReady;
  // Between the times that they run in step the tags are absent, and afterwards they begin again.
  const sMetaData& meta = *rec.frame.meta;
  const bool isInStep = meta.syncTag & sMetaData::kSyncTagValid;
  latestSyncTag_ = isInStep ? std::max(latestSyncTag_, meta.SyncTag()) : 0;
  return isReady && (!isInStep || latestSyncTag_ == meta.SyncTag());
}

void CAEVorte::SequencesWatch(sCAERec& rec) {
  sCAEDesc& desc = rec.desc;
  if (rec.IsEchoed() || rec.framesSkipped >= kSkippedFramesMax) desc.restorePending = false;
  if (!desc.HasSeries()) return;
  if (rec.frame.meta->ae.bktLast) desc.seriesInCapture = sCAEDesc::kNoSeries;
  if (desc.framesToWait != 0) {
    --desc.framesToWait;
  } else if (desc.HasSeries()) {
    desc.seriesInCapture = sCAEDesc::kNoSeries;
    if (LogsWarnings()) FFW_WARNING("Waited and never saw bracketingCaptureLast!");
  }
}

void CAEVorte::ReportWithoutUpdate(sCAERec& rec) {
  FrameInWork& frame = rec.frame;
  rec.algorithm->GetMetaData(frame.meta, frame.out, frame.hostAE, &frame.meta->flash, nullptr);
  frame.out->updateFlags = 0;
  frame.out->preflashDone = kAEPreflashRunning;
  frame.out->csTransition = kAENoContextTransition;
  frame.out->sequenceNumber = rec.sequenceNumber;
}

void CAEVorte::FrameSkip(sCAERec& rec) {
  const sMetaData& meta = *rec.frame.meta;
  if (rec.framesSkipped >= kSkippedFramesMax) HoldFollow(rec, true);
  PostExposureControlProcess(rec, true);
  rec.algorithm->EstimateCurrentBrightness();
  if (meta.flashActive == 1) rec.algorithm->CalculateFlashLTMAdjustment();
  rec.frame.out->flickerFreq = rec.flickerResult;
  ReportWithoutUpdate(rec);

  // A camera that follows another is as stable as that one.
  const sCAERec* leader = nullptr;
  ForEachPartner(rec, [&](const sCAERec& other) {
    if (!leader && other.previousFrameActive && other.last.hasOutput) leader = &other;
  });
  if (!rec.frame.IsActive() && leader) rec.frame.out->isStable = leader->last.isStable;
  ++rec.framesSkipped;
  if (rec.skipCountdown > 0) --rec.skipCountdown;
}

void CAEVorte::AlgorithmRun(sCAERec& rec, Run run) {
  FrameInWork& frame = rec.frame;
  CAEAFE& algorithm = *rec.algorithm;
  const bool keepsExposure = rec.held && run == Run::kNormally;
  algorithm.Process(rec.flickerResult, frame.meta, algorithm.frame.thumbnail, algorithm.frame.thumbnailChannels,
                    keepsExposure, run == Run::kInThisContext);
  algorithm.GetMetaData(frame.meta, frame.out, frame.hostAE, &frame.meta->flash, nullptr);
  if (rec.sendsIntermediateGain && !rec.firstFrame) algorithm.GetIntermediateGain(frame.meta, frame.out);
  PreExposureControlProcess(rec);
  if (keepsExposure) frame.out->updateFlags = 0;
}

// Hands the newest faces to the algorithm, in pixels of the cropped frame from which the statistics are taken.
void CAEVorte::ProcessFDInput(sCAERec& rec) {
  const sMetaData& meta = *rec.frame.meta;
  const CProcWindowService* windows = CProcWindowService::instance;
  if (!windows || !CROIService::instance || CROIService::instance->GetLatest(ROI_FACES, &faceNode_, meta.chIndex) != 0)
    return;
  const sRectSize size = *windows->ProcWindowOutputSizeGet(meta.chIndex, PROC_SIZE_SENSOR, meta.frameNumber);
  const sBTRect first = *windows->ProcWindowAbsoluteCropGet(meta.chIndex, PROC_CROP_SENSOR, meta.frameNumber);
  const sBTRect second = meta.frontEndStatistics
                             ? sBTRect{}
                             : *windows->ProcWindowAbsoluteCropGet(meta.chIndex, PROC_CROP_FES_ALIGN, meta.frameNumber);

  sCIspFDProcDescr& header = rec.faceHeader = {};
  header.frameNumber = faceNode_.frameNumber;
  header.timestamp = faceNode_.timeCode;
  header.width = size.width;
  header.height = size.height;
  header.faceCount = std::min(faceNode_.count, kFacesMax);
  header.mainFace = static_cast<std::int32_t>(faceNode_.primary);

  const auto origin = [](float fraction, std::uint32_t whole, std::uint32_t cropped) {
    return Saturate<std::uint32_t>(fraction * whole - static_cast<std::int32_t>(cropped));
  };
  for (std::uint32_t i = 0; i < header.faceCount; ++i) {
    const sROIInfo& found = faceNode_.regions[i];
    sCIspFDProcFaceDescr& face = rec.faces[i];
    face.rect = {origin(found.rawRect.x, size.width, first.x + second.x),
                 origin(found.rawRect.y, size.height, first.y + second.y),
                 Saturate<std::uint32_t>(found.rawRect.width * size.width),
                 Saturate<std::uint32_t>(found.rawRect.height * size.height)};
    face.kind = found.kind;
    face.roll = found.pose[0];
    face.yaw = found.pose[1];
  }
  rec.algorithm->SetFaceData(&header, rec.faces, nullptr);
}

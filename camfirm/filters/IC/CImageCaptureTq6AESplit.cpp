// Cuts an exposure result into units and queues each for the sync point at which it must be applied.

#include <algorithm>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/GainSplit.h"
#include "camfirm/filters/IC/UpdatePlan.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6AE";

constexpr std::uint8_t kPairedBracketModes[] = {5, 6, 7, 16, kAEBracketModeMultiChannel};
constexpr std::uint8_t kHdrBracketModes[] = {1, 6};
constexpr std::uint8_t kTagReadoutSync = 4;  // A bit of `bktTag`.

bool Has(const sAEMetaData& ae, std::uint16_t flags) { return (ae.updateFlags & flags) != 0; }
bool Writes(const sAEMetaData& ae, std::uint16_t flags) { return Has(ae, flags) && !Has(ae, kAEUpdateMetaDataOnly); }

// Exposure control's results set more than that, as do a series, a flash and light.
bool IsByHand(const auto& update) {
  constexpr std::uint16_t kManualSettings = kAEUpdateExposure | kAEUpdateGains | kAEUpdateFrameSize;
  return !update.bktValid && (update.updateFlags & ~kManualSettings) == 0;
}

// Each update has a frame of its own, as long as no more of them wait than the host can send in one go. After that,
// those by hand are joined, or the picture would trail ever further behind a host that sends several for each frame.
// The host finds a frame by its tag, which is lost only where the queue has no room for a further update.
bool JoinsLast(const CImageCaptureMultiQ& queue, const sAEMetaData& ae) {
  const std::uint32_t size = queue.UpdateQueueSize();
  sUpdateEntry last;
  if (size <= IcCommandState::kQueueDepth || !IsByHand(ae) || !queue.UpdatePeek(last, size - 1)) return false;
  const auto* meta = last.Get<sFrameMetaUnit>();
  return meta && IsByHand(*meta) &&
         (meta->hostTag == 0 || meta->hostTag == ae.hostTag || queue.UpdateFreeEntries() == 0);
}

// Takes back the writes that would not change the settings of `frame`.
void RedundantWritesDrop(sAEMetaData& ae, const sAEMetaData& frame) {
  const bool sameExposure = ae.exposure == frame.exposure;
  if (ae.bktValid) {
    if (sameExposure && ae.bktMode == kAEBracketModeProbe && Has(ae, kAEUpdateStrobe))
      ae.updateFlags &= ~kAEUpdateExposure;
    return;
  }
  if (sameExposure && (!frame.sifrEnabled || ae.sifrExposure == frame.sifrExposure))
    ae.updateFlags &= ~kAEUpdateExposure;
  if (!Has(ae, kAEUpdateExposure) && ae.strobe.type == frame.strobe.type) ae.updateFlags &= ~kAEUpdateStrobe;
}

sFlashInfoUnit BracketInfo(const sAEMetaData& ae) {
  return {.bktMode = ae.bktMode,
          .bktKind = ae.bktKind,
          .bktValid = !ae.bktDuplicate,
          .bktFirst = ae.bktFirst,
          .bktRatio = ae.bktRatio,
          .bktNextRatio = ae.bktNextRatio,
          .bktEV = ae.bktEV,
          .bktHostByte = ae.bktHostByte};
}

// What the frame before a sequence's first one is told. With the marker flag, that frame itself counts as the first.
sFlashInfoUnit BracketAnnouncement(const sAEMetaData& ae) {
  const bool marker = Has(ae, kAEUpdateBracketMarker);
  return {.bktMode = marker ? ae.bktMode : kAEBracketModeNone,
          .bktStartsNext = ae.bktMode != kAEBracketModeProjector && ae.bktMode != kAEBracketModeSilent,
          .bktValid = marker,
          .bktFirst = marker,
          .bktRatio = ae.bktRatio,
          .bktNextRatio = ae.bktRatio,
          .bktHostByte = ae.bktHostByte,
          .bktHdr = std::ranges::count(kHdrBracketModes, ae.bktMode) != 0};
}

// Gives the frame that is still exposed the old way a gain half way to the new exposure.
void IntermediateGainPlace(const sUpdateEntry& entry, const sAEMetaData& ae, const sAEMetaData& frame,
                           ic::GainLimits limits) {
  const ic::Gains gains = ic::TotalGainSplit(ae.intermediateGain, limits);
  entry.Set(sAnalogGainUnit{gains.analog, frame.sifrAnalogGain, frame.sifrOn});
  sFrameMetaUnit& meta = entry.Set(sFrameMetaUnit::From(frame));
  meta.updateFlags = frame.status;
  meta.analogGain = gains.analog;
  meta.ispGain = gains.isp;
  meta.sensorDigitalGain = meta.sifrSensorDigitalGain = gains.sensorDigital;
  meta.currentEIT = ae.intermediateEIT;
}

// A bracket that interrupts the repeating IR pattern must finish the pattern's last frame, whose description is
// `patternMeta`, with a dark pulse. Its own last frame programs the exposure with which the pattern goes on.
void PatternInterruptionPlace(ic::UpdatePlan& plan, const ic::UpdateLatencies& latency, const sAEMetaData& ae,
                              const std::uint32_t* patternExposure, const sUpdateUnit* patternMeta) {
  const sFrameMetaUnit* meta = ae.bktFirst && patternMeta ? patternMeta->As<sFrameMetaUnit>() : nullptr;
  const sUpdateEntry* exposureEntry = plan.Entry(latency.exposure);
  if (meta && exposureEntry && Writes(ae, kAEUpdateExposure) && !exposureEntry->Get<sStrobeUnit>())
    exposureEntry->Set(sStrobeUnit{.kind = sStrobeUnit::kStrobe, .durationTicks = meta->exposure});
  if (!Writes(ae, kAEUpdateStrobe)) return;

  const sUpdateEntry* strobeEntry = plan.Entry(latency.strobe);
  if (strobeEntry && patternExposure && ae.bktLast) strobeEntry->Set(sExposureUnit{.exposure = *patternExposure});
  if (const sUpdateEntry* next = plan.Entry(latency.exposure - 1); next && meta) next->Set(*meta).strobe.type = 0;
}

}  // namespace

ic::UpdateLatencies CImageCaptureTq6::UpdateLatenciesGet(const sAEMetaData& ae) const {
  const CImageSensor& sensor = *devices_.sensor;
  ic::UpdateLatencies latency;
  latency.strobe = devices_.strobe && Has(ae, kAEUpdateProjectorMode | kAEUpdateStrobe);
  if (Has(ae, kAEUpdateExposure)) {
    latency.exposure = latency.hdrRatio = sensor.ExposureUpdateDelayGet() + 2 * latency.strobe;
    if (sensor.IsHDRConfiguration(stream_.config))
      latency.hdrRatio += sensor.HDRUpdateDelayGet(ae.hdrExposureRatio, exposure_.lastHdrRatio);
  }
  if (Has(ae, kAEUpdateAnalogGain)) latency.gain = sensor.GainUpdateDelayGet() + latency.strobe;
  return latency;
}

bool CImageCaptureTq6::NeedsReadoutSlot(const sAEMetaData& ae) const {
  if (channel_ == kFrontChannel && ae.bktFirst && (ae.bktTag & kTagReadoutSync) &&
      std::ranges::count(kPairedBracketModes, ae.bktMode) != 0)
    return true;
  // The colour camera has prepared its next frame already, and this one may still have to.
  if (ae.aeSequenceMode == kAESequenceBracketInRepeatIR && ae.bktFirst) return true;
  if (ae.aeSequenceMode == kAESequenceReadoutSync) return exposure_.mainQueue.UpdateQueueSize() == 0 || !frame_.endSeen;
  return ae.aeSequenceMode == kAESequenceReadoutFrameSize;
}

void CImageCaptureTq6::AEUpdateRefusalLog(const sAEMetaData& ae) const {
  if (LogsErrors()) FFW_ERROR("%s: AE update queue is full, dropping update #%u\n", Name(), ae.sequenceNumber);
}

void CImageCaptureTq6::AEUpdateSplitAndEnque(sAEMetaData* update, bool force, sUpdateUnit* leadMeta,
                                             std::uint32_t* flashExposure, sUpdateUnit* strobeMeta) {
  sAEMetaData& ae = *update;
  CImageCaptureMultiQ& queue = exposure_.mainQueue;
  if (Has(ae, kAEUpdateBracketDropped)) return AEUpdateSplitAndEnqueDropBKT(ae);
  if (!devices_.sensor || (!Has(ae, 0xffff & ~kAEUpdateFlashParams) && !ae.bktValid)) return;

  if (IsIrCamera() && ae.bktValid) exposure_.mainQueueFirst = true;
  if (ae.aeSequenceMode == kAESequenceReadoutFrameSize) ae.updateFlags &= ~kAEUpdateExposure;
  if (record_ && queue.UpdateQueueSize() == 0) RedundantWritesDrop(ae, record_->ae);

  const ic::UpdateLatencies latency = UpdateLatenciesGet(ae);
  const bool joins = !force && JoinsLast(queue, ae);  // Updates of a pair have a frame each in both cameras.
  ic::UpdatePlan plan(queue, latency, latency.strobe == 0 && NeedsReadoutSlot(ae), joins);
  if (!plan) return AEUpdateRefusalLog(ae);

  SensorUnitsPlace(plan, latency, ae);
  if (Has(ae, kAEUpdateFocusPosition)) plan.Place(0, sFocusUnit{ae.focusPosition});
  if (Writes(ae, kAEUpdateStrobe)) {
    plan.PlaceSynced(latency.strobe, sStrobeUnit{.kind = sStrobeUnit::kStrobe,
                                                 .durationTicks = ae.exposure,
                                                 .strobeType = ae.strobe.type,
                                                 .strobeType2 = ae.strobe.value});
  } else if (Writes(ae, kAEUpdateProjectorMode)) {
    plan.PlaceSynced(
        latency.strobe,
        sStrobeUnit{.kind = sStrobeUnit::kProjector, .durationTicks = ae.exposure, .projector = ae.projector});
  }
  const bool interruptsPattern = ae.aeSequenceMode == kAESequenceBracketInRepeatIR;
  if (interruptsPattern) PatternInterruptionPlace(plan, latency, ae, flashExposure, strobeMeta);

  if (joins) {
    const auto& last = *plan.Entry(0)->Get<sFrameMetaUnit>();
    ae.updateFlags |= last.updateFlags;
    if (ae.hostTag == 0) ae.hostTag = last.hostTag;  // The host may wait for it.
  }
  if (ae.updateFlags == 0 && !ae.bktValid) return;
  sFrameMetaUnit& meta = plan.Entry(0)->Set(sFrameMetaUnit::From(ae));
  if (interruptsPattern && record_) meta.sequenceNumber = record_->ae.sequenceNumber;
  if (ae.bktValid) {
    BracketUnitsPlace(plan, latency, ae, leadMeta);
  } else if (ae.aeSequenceMode == kAESequenceList) {
    plan.Place(0, sFlashInfoUnit{.bktMode = ae.bktMode});
  }
}

void CImageCaptureTq6::SensorUnitsPlace(ic::UpdatePlan& plan, const ic::UpdateLatencies& latency,
                                        const sAEMetaData& ae) {
  if (Writes(ae, kAEUpdateExposure)) {
    if (devices_.sensor->IsHDRConfiguration(stream_.config)) {
      plan.Place(latency.hdrRatio, sHdrRatioUnit{ae.hdrExposureRatio});
      exposure_.lastHdrRatio = ae.hdrExposureRatio;
    }
    plan.PlaceSynced(latency.exposure, sExposureUnit{ae.exposure, ae.sifrExposure, ae.splitPd});
  }

  const bool smooths =
      Has(ae, kAEUpdateIntermediateGain) && Has(ae, kAEUpdateExposure) && ae.intermediateGain >= kUnityGain;
  if (const sUpdateEntry* entry = plan.Entry(latency.exposure); entry && smooths && record_)
    IntermediateGainPlace(*entry, ae, record_->ae, {module_.sensorInfo.maxAnalogGain, exposure_.maxIspGain});

  if (Writes(ae, kAEUpdateAnalogGain | kAEUpdateForceGains))
    plan.PlaceSynced(latency.gain, sAnalogGainUnit{ae.analogGain, ae.sifrAnalogGain, ae.sifrOn});
  if (Writes(ae, kAEUpdateFrameSize))
    plan.Place(Has(ae, kAEUpdateExposure) ? latency.exposure : latency.gain,
               sFrameLengthUnit{ae.vFrameSize, ae.sifrBlankLines});
}

void CImageCaptureTq6::BracketUnitsPlace(ic::UpdatePlan& plan, const ic::UpdateLatencies& latency,
                                         const sAEMetaData& ae, const sUpdateUnit* leadMeta) {
  sFlashInfoUnit& info = plan.Entry(0)->Set(BracketInfo(ae));
  info.bktExtendFrame = ae.bktExtendFrame;
  if (Has(ae, kAEUpdateBracketMarker)) info.bktFirst = 0;
  if (ae.bktFirst != 1 || !Has(ae, kAEUpdateExposure)) return;

  // The plan's entries are not queued yet, so this one goes ahead of them.
  if (sUpdateEntry lead; leadMeta && exposure_.mainQueue.UpdateFetchFromPool(lead, false)) {
    *lead.units[kUpdateUnitFrameMeta] = *leadMeta;
    exposure_.mainQueue.UpdatePut(lead);
  }
  plan.Place(1 + latency.strobe, BracketAnnouncement(ae));
}

void CImageCaptureTq6::AEUpdateSplitAndEnqueDropBKT(const sAEMetaData& ae) {
  ic::UpdatePlan plan(exposure_.mainQueue, {}, false);
  if (!plan) return AEUpdateRefusalLog(ae);
  plan.Place(0, sFrameMetaUnit::From(ae));
  sFlashInfoUnit& info = plan.Entry(0)->Set(BracketInfo(ae));
  info.bktValid = info.bktStartsNext = 1;
}

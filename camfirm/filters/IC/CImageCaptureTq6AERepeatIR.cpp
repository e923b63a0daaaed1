// The IR camera's repeating pattern of illuminators.
//
// The pattern is a ring of entries in the IR queue, two for each frame, which return to the queue's tail when they have
// been applied. The first is applied at the read-out sync: it arms the illuminator for the frame, and programs the
// exposure of the next one. The second is applied at the frame sync: it sets the frame's gain and describes the frame.

#include <algorithm>

#include "camfirm/filters/IC/CImageCaptureTq6.h"

namespace {

constexpr std::uint32_t kEntriesPerFrame = 2;

// After a change of exposure, entries that run once stand before those that repeat.
bool IsRepeating(const CImageCaptureMultiQ& queue) {
  sUpdateEntry entry;
  for (std::uint32_t i = 0; queue.UpdatePeek(entry, i); ++i)
    if (entry.Repeats()) return true;
  return false;
}

// Returns the number of entries before the ring's second whole frame, or 0 if no pattern is repeating.
std::uint32_t LeadingEntryCount(const CImageCaptureMultiQ& queue) {
  sUpdateEntry oldest;
  if (queue.UpdateQueueSize() <= kEntriesPerFrame || !queue.UpdatePeek(oldest) || !IsRepeating(queue)) return 0;
  return oldest.AtReadoutSync() ? kEntriesPerFrame : kEntriesPerFrame + 1;
}

sUpdateUnit MetaUnitAt(const CImageCaptureMultiQ& queue, std::uint32_t position) {
  sUpdateEntry entry;
  return queue.UpdatePeek(entry, position) ? *entry.units[kUpdateUnitFrameMeta] : sUpdateUnit{};
}

// Appends an entry with these units. The IR queue has room for the longest pattern.
template <class... Payloads>
sUpdateEntry Append(CImageCaptureMultiQ& queue, const Payloads&... payloads) {
  sUpdateEntry entry;
  queue.UpdateFetchFromPool(entry, false);
  (entry.Set(payloads), ...);
  queue.UpdatePut(entry);
  return entry;
}

// Moves the oldest entry to the tail and returns it.
sUpdateEntry Rotate(CImageCaptureMultiQ& queue) {
  sUpdateEntry entry;
  queue.UpdateGet(entry);
  queue.UpdatePut(entry);
  return entry;
}

sFrameMetaUnit PatternFrameMeta(const sAEMetaDataExt& ae, std::uint32_t index, std::uint32_t exposure) {
  const EITUpdateParams& entry = ae.bktPrimary[index];
  sFrameMetaUnit meta = sFrameMetaUnit::From(ae);
  meta.vFrameSize = entry.vFrameSize;
  meta.exposure = exposure;
  meta.analogGain = entry.analogGain;
  meta.ispGain = entry.ispGain;
  meta.sensorDigitalGain = meta.sifrSensorDigitalGain = kUnityGain;
  meta.strobe = ae.bktStrobe[index];
  meta.strobe.type2 = meta.strobe.type;
  meta.bktValid = meta.bktFirst = meta.bktLast = 0;
  return meta;
}

}  // namespace

void CImageCaptureTq6::AeControlRepeatIREnque(const sAEMetaDataExt& ae) {
  if (ae.aeSequenceMode == kAESequenceRepeatIR) AEUpdateSplitAndEnqueRepeatingIR(ae);
  if (ae.aeSequenceMode == kAESequenceRepeatIRExposure) AEUpdateRepeatingIRexp(ae);
  if (ae.aeSequenceMode == kAESequenceRepeatIRCancel) AEUpdateCancelRepeatingIR();
  exposure_.lastUpdateCounter = ae.sequenceNumber;
}

void CImageCaptureTq6::AEUpdateSplitAndEnqueRepeatingIR(const sAEMetaDataExt& ae) {
  if (ae.updateFlags == 0) return;
  AERepeatingIRLeadingEntries(&ae);

  const std::uint32_t frames = std::clamp<std::uint32_t>(ae.bktCount, 1, kAEBracketsMax);
  const auto exposureOf = [&](std::uint32_t i) {
    return AdjustExposure(ae.bktPrimary[i].exposure, ae.bktPrimary[i].vFrameSize);
  };
  for (std::uint32_t i = 0; i < std::max(frames, 2u); ++i) {
    const std::uint32_t current = i % frames, next = (i + 1) % frames;
    const sAEStrobe& strobe = ae.bktStrobe[current];
    Append(exposure_.irQueue, sExposureUnit{.exposure = exposureOf(next)},
           sFrameLengthUnit{.totalVSize = ae.bktPrimary[next].vFrameSize},
           sStrobeUnit{.kind = sStrobeUnit::kStrobe,
                       .durationTicks = exposureOf(current),
                       .strobeType = strobe.type,
                       .strobeType2 = strobe.value},
           sSyncUnit{.atReadoutSync = true, .repeat = true, .nextStrobeType = ae.bktStrobe[next].type});
    Append(exposure_.irQueue, sAnalogGainUnit{.analogGain = ae.bktPrimary[current].analogGain},
           PatternFrameMeta(ae, current, exposureOf(current)), sSyncUnit{.repeat = true});
  }
}

void CImageCaptureTq6::AEUpdateCancelRepeatingIR() {
  if (LeadingEntryCount(exposure_.irQueue) != 0) AERepeatingIRLeadingEntries(nullptr);
}

// Replaces the queue's content by entries that run once. They describe the frames that the old pattern has already
// programmed, the last of which stays dark, and they program the first exposure of the next pattern, if there is one.
void CImageCaptureTq6::AERepeatingIRLeadingEntries(const sAEMetaDataExt* next) {
  CImageCaptureMultiQ& queue = exposure_.irQueue;
  const std::uint32_t leading = LeadingEntryCount(queue);
  const sUpdateUnit leadUnit = leading > kEntriesPerFrame ? MetaUnitAt(queue, 0) : sUpdateUnit{};
  const sUpdateUnit lastUnit = leading != 0 ? MetaUnitAt(queue, leading - 1) : sUpdateUnit{};
  queue.UpdateFlush();

  if (const auto* lead = leadUnit.As<sFrameMetaUnit>()) Append(queue, *lead);
  const sUpdateEntry readout =
      Append(queue, sSyncUnit{.atReadoutSync = true, .nextStrobeType = next ? next->bktStrobe[0].type : 0});
  const sUpdateEntry frame = Append(queue);
  if (next) {
    const EITUpdateParams& first = next->bktPrimary[0];
    readout.Set(sExposureUnit{.exposure = AdjustExposure(first.exposure, first.vFrameSize)});
    readout.Set(sFrameLengthUnit{.totalVSize = first.vFrameSize});
  }
  if (const auto* last = lastUnit.As<sFrameMetaUnit>()) {
    readout.Set(sStrobeUnit{.kind = sStrobeUnit::kStrobe, .durationTicks = last->exposure});
    frame.Set(*last).strobe = {.type = 0, .type2 = 0, .value = 0, .value2 = last->strobe.value2};
  }
}

// Changes the exposure of the pattern's frames that have the record's illuminator. The leading entries belong to frames
// that are already programmed, so they run once more, and changed copies take their place in the ring. Only the
// exposure that they program for the frame after them changes at once.
void CImageCaptureTq6::AEUpdateRepeatingIRexp(const sAEMetaData& ae) {
  CImageCaptureMultiQ& queue = exposure_.irQueue;
  const std::uint32_t leading = LeadingEntryCount(queue);
  sUpdateEntry entry;
  if (ae.updateFlags == 0 || leading == 0 || !queue.UpdatePeek(entry) || !entry.Repeats()) return;

  for (std::uint32_t i = 0; i < leading && queue.UpdatePeek(entry, i); ++i) {
    const sUpdateEntry copy = Append(queue);
    for (std::uint32_t kind = 0; kind < kUpdateUnitKinds; ++kind) *copy.units[kind] = *entry.units[kind];
    entry.Get<sSyncUnit>()->repeat = false;
  }

  const std::uint32_t exposure = AdjustExposure(ae.exposure, ae.vFrameSize);
  const std::uint32_t type = ae.strobe.type;
  for (std::uint32_t i = 0; queue.UpdatePeek(entry, i); ++i) {
    if (auto* unit = entry.Get<sExposureUnit>(); unit && entry.Get<sSyncUnit>()->nextStrobeType == type)
      unit->exposure = exposure;
    if (i < leading) continue;
    if (auto* strobe = entry.Get<sStrobeUnit>(); strobe && strobe->strobeType == type) strobe->durationTicks = exposure;
    if (auto* meta = entry.Get<sFrameMetaUnit>()) {
      if (meta->strobe.type == type) meta->exposure = exposure;
      meta->sequenceNumber = ae.sequenceNumber;
    }
  }
}

void CImageCaptureTq6::AEUpdateRepeatingIRVsize(sAEMetaData* ae) {
  const CImageCaptureMultiQ& queue = exposure_.irQueue;
  const bool running = queue.UpdateQueueSize() != 0;
  if (ae->updateFlags == 0 || (running && ae->aeSequenceMode == kAESequenceIRFrameSize)) return;
  if (!running || exposure_.mainQueueFirst) return AEUpdateSplitAndEnque(ae, true, nullptr, nullptr, nullptr);

  sUpdateEntry entry;
  for (std::uint32_t i = 0; queue.UpdatePeek(entry, i); ++i) {
    if (!entry.Repeats()) continue;
    if (auto* length = entry.Get<sFrameLengthUnit>()) length->totalVSize = ae->vFrameSize;
    if (auto* meta = entry.Get<sFrameMetaUnit>()) meta->vFrameSize = ae->vFrameSize;
  }
}

// While a pattern repeats, the main queue's updates wait until it ends, and auto-exposure would wait for their echo.
void CImageCaptureTq6::RepeatingIRNumberFollow() {
  if (exposure_.mainQueueFirst) return;
  sUpdateEntry entry;
  for (std::uint32_t i = 0; exposure_.irQueue.UpdatePeek(entry, i); ++i)
    if (auto* meta = entry.Get<sFrameMetaUnit>())
      meta->sequenceNumber = static_cast<std::uint16_t>(exposure_.lastUpdateCounter);
}

void CImageCaptureTq6::SplitAEIRLeadingBKT(sUpdateUnit* leadMeta, std::uint32_t* exposure, sUpdateUnit* meta) {
  CImageCaptureMultiQ& queue = exposure_.irQueue;
  sUpdateEntry oldest;
  if (queue.UpdateQueueSize() <= kEntriesPerFrame + 1 || !queue.UpdatePeek(oldest)) return;
  if (leadMeta && !oldest.AtReadoutSync()) *leadMeta = *Rotate(queue).units[kUpdateUnitFrameMeta];
  if (exposure) {
    if (const auto* unit = Rotate(queue).Get<sExposureUnit>()) *exposure = unit->exposure;
  }
  if (meta) *meta = *Rotate(queue).units[kUpdateUnitFrameMeta];
}

// The correction of defect pixels (DPC): the known ones from a table, and those that the hardware finds.

#include <cstring>

#include "camfirm/IspEngine/driver/CISPRawScaleDrv.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/StaticDefects.h"
#include "camfirm/filters/DPC/CDPCVorteTq8.h"

using namespace algoctl;

namespace {

// Sets up the correction of defect pixels for one frame. PDCSetup turns the four defect DMAs off,
// then loads the settings recorded with a replayed frame, computes them for a frame with its own
// settings, or lets dpcEnable decide the bypass. Unless the frame has its own settings, the newest
// filter result is applied after that and may replace what was just loaded. These steps also
// choose dpcTableInUse, a view into the channel's tables, so PrepareStaticDPCBuffer has to come
// after them: it cuts that table to a raw scaler's window and passes it on by DMA.
constexpr char kLogSource[] = "CAlgoControlTq11";
constexpr std::uint32_t kDynamicOutputBytes = 0x1000;
constexpr Dma kStaticTableDma[kRawScaleUnits] = {kDmaStaticDefects0, kDmaStaticDefects1};

// What the thresholds depend on. Gains are 8.8.
struct Exposure {
  std::uint32_t sensorId;
  std::uint16_t analogGain;
  std::uint16_t digitalGain;
  // Goes into the thresholds together with rangeGain, while the correction coefficients take
  // ispGainWithoutRange. A frame with its own settings passes the same ae.ispGain for both.
  std::uint32_t ispGain;
  std::uint32_t ispGainWithoutRange;
  std::uint16_t rangeGain;
  std::uint32_t time;  // microseconds
  std::uint16_t lux;
  std::uint16_t exposureGainA;
  sBTRGGB16 whiteBalance;
};

std::span<const std::uint32_t> EntriesOf(const StaticDpcTable& table) {
  // The table's size is in bytes: 10 bytes give 2 entries, and the 2 bytes left over are dropped.
  // A size beyond the array is cut to what the array holds.
  return {table.entries.data(), std::min<std::size_t>(table.size / sizeof(std::uint32_t), table.entries.size())};
}

void BypassSet(const sAlgoControlChDescr& ch, bool bypass) {
  ForEachRawUnit(ch, [&](int unit) { ch.drv.rawScaleDrv[unit]->PDCBypass(bypass); });
}

void SettingsLoad(const sAlgoControlChDescr& ch, const sRawProcDPCTq8Settings& settings) {
  ForEachRawUnit(ch, [&](int unit) {
    ch.drv.rawScaleDrv[unit]->DPCConfigSettings(&settings);
    ch.drv.rawScaleDrv[unit]->DPCConfig(&settings.config);
  });
}

// The defect-pixel filter has not seen a frame from the host, so its settings are computed here.
void SettingsCompute(const Frame& frame, const Exposure& exposure, std::uint32_t staticDefects) {
  const sMetaData& meta = frame.meta;
  // The index is checked before the lookup. A channel without a filter instance leaves below, and
  // the raw scalers get no new settings.
  CDPCVorteTq8* control = meta.chIndex < std::size(CDPCVorteTq8::inst) ? CDPCVorteTq8::inst[meta.chIndex] : nullptr;
  if (!control) return;
  sRawProcDPCTq8Settings& settings = frame.ch.defects.computedSettings;
  control->Gain2ThresholdsTq8(exposure.sensorId, !IsReplayed(frame), exposure.analogGain, exposure.digitalGain,
                              exposure.ispGain, exposure.rangeGain, exposure.time, exposure.lux, IsBinned(meta),
                              meta.slinEnable, false, exposure.exposureGainA, meta.configIndex, &settings);
  control->SetCorrectionCoefficientsTq8(
      exposure.sensorId, exposure.analogGain, exposure.digitalGain, exposure.ispGainWithoutRange, exposure.time,
      exposure.lux, &exposure.whiteBalance, IsBinned(meta), eFEFirstPixelType{meta.rawPixelInfo.firstPixel}, &settings);
  // The count must be in the struct before SetConfigurationTq8 works on it and before the settings
  // are loaded.
  settings.staticDefectCount = staticDefects;
  control->SetConfigurationTq8(&settings);
  SettingsLoad(frame.ch, settings);
}

// Returns false if the frame is not replayed, or lacks the record of its settings.
bool RecordedSettingsLoad(const Frame& frame) {
  const auto* input = frame.host.Get<sCIspMetaDataSharedInput>();
  const auto* ae = frame.host.Get<sCIspMetaDataSharedAE>();
  const auto* raw = frame.host.Get<sCIspMetaDataSharedRawProc>();
  if (!IsReplayed(frame) || !input || !ae || !raw) return false;
  // A record with dpcEnabled clear means bypass in any case, but dpcBypassed counts only if
  // RecordedBypassesOf agrees.
  const bool bypass = !raw->dpcEnabled || (RecordedBypassesOf(frame) && raw->dpcBypassed);
  BypassSet(frame.ch, bypass);
  // A recorded bypass is a full answer. Returning true keeps PDCSetup from falling back to another
  // source of settings.
  if (bypass) return true;

  // Three gains fill four places, with gains[1] standing for both greens.
  const auto& gains = raw->normalizedGains;
  SettingsCompute(frame,
                  {input->sensorId,
                   ae->analogGain,
                   ae->sensorDigitalGain,
                   ae->ispGainWide,
                   RecordedIspGain(*ae, frame.meta),
                   raw->blcRangeGain,
                   ae->exposureTime,
                   static_cast<std::uint16_t>(ae->luxMean),
                   input->hdrRatio,
                   {gains[0], gains[1], gains[1], gains[2]}},
                  0);
  return true;
}

// The host's parameters may name one of its static tables by that table's identifier.
void NamedTableChoose(const Frame& frame) {
  // The word at byte 8 is the offset of a record, and the identifier lies 0x24 bytes into that
  // record. With an offset of 0x100 it is read at 0x124, so the buffer must have at least 0x128
  // bytes.
  constexpr std::size_t kRecordOffsetAt = 8, kIdentifierAt = 0x24;
  const CBuffer* parameters = frame.meta.recordedDpcBuffer;
  if (!parameters || !frame.meta.recordedDpcValid) return;
  const auto read = [&](std::uint64_t offset, std::uint32_t& word) {
    if (offset + sizeof word > parameters->size[0]) return false;
    std::memcpy(&word, reinterpret_cast<const void*>(parameters->address[0] + offset), sizeof word);
    return true;
  };
  std::uint32_t record = 0, identifier = 0;
  // Leaves before dpcTableInUse is touched, so without a readable record the table chosen earlier
  // stays in use. An offset of zero counts as no record.
  if (!read(kRecordOffsetAt, record) || !record || !read(record + kIdentifierAt, identifier)) return;

  auto& defects = frame.ch.defects;
  // Cleared first, so an identifier that matches no table leaves the frame without static entries.
  // If several tables match, the last one is taken.
  defects.dpcTableInUse = {};
  for (const StaticDpcTable& table : defects.staticDpcTable)
    if (table.value == identifier) defects.dpcTableInUse = EntriesOf(table);
}

void OwnSettingsLoad(const Frame& frame) {
  const sMetaData& meta = frame.meta;
  const sAEMetaData& ae = meta.ae;
  BypassSet(frame.ch, false);
  // Has to come before SettingsCompute, whose count of static defects is the size of the table
  // chosen here.
  NamedTableChoose(frame);
  SettingsCompute(frame,
                  {meta.sensorId, ae.analogGain, ae.sensorDigitalGain, ae.ispGain, ae.ispGain, meta.blcRangeGain,
                   ae.exposureTime, ae.luxMean, meta.exposureGainA, WhiteBalanceOf(meta)},
                  frame.ch.defects.dpcTableInUse.size());
}

// Applies the newest result of the defect-pixel filter, and asks the hardware for that filter's next input.
void FilterResultApply(const Frame& frame) {
  sAlgoControlChDescr& ch = frame.ch;
  auto& defects = ch.defects;
  // Starts again from the first table, because an earlier result or a named table may have changed
  // the view. This is done even while dpcEnable is off.
  defects.dpcTableInUse = EntriesOf(defects.staticDpcTable[0]);
  if (!defects.dpcEnable) return;
  if (const auto* result = BufferRecord<sDPCTq8Output>(defects.heldPin2Buffer)) {
    SettingsLoad(ch, result->settings);
    defects.dpcReportLimit = result->settings.maxDynamicCount;
    // A result computed without the static table empties the view, so that PrepareStaticDPCBuffer
    // finds no entries to write.
    if (!(result->settings.config.flags & sRawProcDPCTq8Config::kStaticTableInUse)) defects.dpcTableInUse = {};
  }

  const bool due = IsSlotDue(Slots::kDynamicDefects, frame.meta, frame.meta.decimationStep) && !frame.IsStill();
  ch.drv.rawScaleDrv[0]->DynamicDPCOutputConfig(true, kDynamicOutputBytes);
  defects.staticDpcParams.dynamicOutputSize = kDynamicOutputBytes;
  ch.frame.dmaEnableCurrent[kDmaDynamicDefects0] = due;
  ch.frame.dmaEnableCurrent[kDmaDynamicDefects1] = due && ch.raw.dualRsclSecond;
}

// Returns the part of the static table's picture that a raw scaler works on. A preview shows a part of the read-out, a
// still has all of it, and the table of a frame with its own settings is for that frame.
sBTRect StaticWindowOf(const Frame& frame, std::size_t unit) {
  const sMetaData& meta = frame.meta;
  sBTRect window = frame.ch.raw.rsclWindow[unit];
  if (HasOwnSettings(frame)) return window;
  window.x += meta.activeRect.x;
  window.y += meta.activeRect.y;
  if (frame.IsStill()) return window;
  // With a scaler window at x = 0, activeRect.x = 16, inputRect.x = 100 and zoomCrop.x = 40, a
  // still's window starts at 16 and a preview's at 156.
  window.x += meta.inputRect.x + meta.zoomCrop.x;
  window.y += meta.inputRect.y + meta.zoomCrop.y;
  return window;
}

// Returns the number of entries.
std::uint32_t StaticTableWrite(const Frame& frame, const sBTRect& window, CBuffer& buffer) {
  const auto& defects = frame.ch.defects;
  // Cut to the buffer's capacity, since both the plain copy and the crop take their input from
  // this view.
  const auto table =
      defects.dpcTableInUse.first(std::min(defects.dpcTableInUse.size(), buffer.size[0] / sizeof(std::uint32_t)));
  auto* entries = reinterpret_cast<std::uint32_t*>(buffer.address[0]);
  std::uint32_t count = table.size();
  // A single unit whose window starts at the origin takes the table as it is. Otherwise the
  // entries go through the crop, which may leave fewer of them.
  if (!window.x && !window.y && !frame.ch.raw.dualRsclSecond)
    std::ranges::copy(table, entries);
  else
    count = StaticDefectsCrop(table, window, entries);
  // The CPU wrote the entries through its data cache. They must reach memory before the DMA reads
  // them.
  WriteBackDataCacheRange(entries, count * sizeof *entries);
  return count;
}

}  // namespace

void CAlgoControlTq11::PDCSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  if (!ch.drv.rawProcDrv) return;
  // Off is the starting state, so a step that is skipped below, as when dpcEnable is off, leaves
  // no DMA running from the frame before.
  for (const Dma dma : {kDmaStaticDefects0, kDmaStaticDefects1, kDmaDynamicDefects0, kDmaDynamicDefects1})
    ch.frame.dmaEnableCurrent[dma] = false;

  if (!RecordedSettingsLoad(frame))
    HasOwnSettings(frame) ? OwnSettingsLoad(frame) : BypassSet(ch, !ch.defects.dpcEnable);
  if (!HasOwnSettings(frame)) FilterResultApply(frame);
  if (ch.defects.dpcEnable) PrepareStaticDPCBuffer(frame);
  FocusPixelSetup(frame);
}

// The channel remembers one window only, so with two units both tables are made anew for every frame.
void CAlgoControlTq11::PrepareStaticDPCBuffer(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& defects = ch.defects;
  CBufferPool* pool = PoolOf(ch, CALGOCONTROL_POOL_STATIC_DPC);
  for (std::size_t unit = 0; unit < kRawScaleUnits; ++unit) {
    CBufferRef& buffer = defects.staticDpcBuffers[unit];
    std::uint32_t& count = defects.staticDpcParams.staticEntries[unit];
    const sBTRect window = StaticWindowOf(frame, unit);
    if ((unit == 1 && !ch.raw.dualRsclSecond) || (buffer && window == defects.staticDpcWindow)) {
      ch.frame.dmaEnableCurrent[kStaticTableDma[unit]] = buffer && count;
      return;
    }

    // Remembered even if no buffer can be had. The test above also asks for a buffer, so such a
    // failure does not pass for a finished table.
    defects.staticDpcWindow = window;
    // Dropping the old buffer first means that an empty table or a failed request leaves none,
    // rather than entries cut for another window.
    buffer.Reset();
    if (!defects.dpcTableInUse.empty()) {
      if (pool) buffer = CBufferRef::Adopt(pool->Get(0));
      if (!buffer) ALGO_ERROR("Static DPC buffer unavailable\n");
    }
    count = buffer ? StaticTableWrite(frame, window, *buffer.Get()) : 0;
    // Depends on the count and not on the buffer, because the crop can leave a buffer with no
    // entries.
    ch.frame.dmaEnableCurrent[kStaticTableDma[unit]] = count != 0;
    ch.drv.rawScaleDrv[unit]->DPCInputStaticTableConfig(count * sizeof(std::uint32_t));
  }
}

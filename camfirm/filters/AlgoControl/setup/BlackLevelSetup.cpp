// The raw scalers' windows, the black level and the linearisation.

#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

using namespace algoctl;

namespace {

// This is the most that GainSet is given, just under 16 in 4.12. LinearisationLoad covers what
// goes beyond it.
constexpr std::uint32_t kGainMax = 0xFFFF;
constexpr eColorChannel kAllColours{4};

// The gain in 4.12 that maps the range above a black level onto 0 to kRawWhite. A level above white gives a huge gain.
std::uint32_t StretchGain(std::int32_t black) {
  // Black 4096 leaves a range of 61439, so the gain is about 57087 * 4096 / 61439, near 3806 or
  // 0.93. Even black 0 stays below one, because white lands on kRawWhite and not on 0xFFFF.
  return Quotient<std::int64_t>(kRawWhite << 12, std::int64_t{0xFFFF} - black);
}

std::int16_t BlackAdjustmentOf(const Frame& frame) {
  // A replayed frame takes the adjustment recorded with it, whatever the tuning says now. Without
  // a record or a tuning the adjustment is zero.
  if (IsReplayed(frame)) {
    const auto* recorded = frame.host.Get<sCIspMetaDataSharedRawProc>();
    return recorded ? recorded->blcState : 0;
  }
  CSensorTuningParam* tuning = SensorTuningOf(frame.meta);
  return tuning ? tuning->BLCOffsetAdjustmentGet(&frame.meta) : 0;
}

void LinearisationLoad(sAlgoControlChDescr& ch, std::uint32_t gain) {
  WideCurve& table = ch.raw.slinTable;
  // The slope is relative to a gain of 16, which the clamped GainSet already supplies. A gain of
  // 0x10000 makes entry i about i * 256, and 0x20000 makes it twice that.
  for (std::uint64_t i = 0; i < table.size(); ++i) table[i] = i * (gain << 8) / 0xFFFF;
  ForEachRawUnit(ch, [&](int unit) {
    ch.drv.rawScaleDrv[unit]->SLinMemAccess(kAllColours, table.data(), 0, table.size(), true);
    ch.drv.rawScaleDrv[unit]->SLINBypass(false);
  });
}

// `levels` add to the measured black levels. The last colour's black level and gain stand for all four in the input
// offset and in the linearisation table.
void BlackLevelsSet(const Frame& frame, bool enable, const auto& levels, auto& outputOffsets) {
  sAlgoControlChDescr& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  const auto* recorded = frame.host.Get<sCIspMetaDataSharedRawProc>();
  const bool pedestalOnly = recorded && recorded->blcOverride;

  std::uint32_t black = 0, gain = 0;
  bool linearise = false;
  for (std::uint32_t colour = 0; colour < kBayerChannels; ++colour) {
    black = static_cast<std::uint32_t>(meta.blackLevelPerChannel.average[colour]) + levels[colour] + ch.raw.blcState;
    gain = StretchGain(black);
    if (meta.slinEnable) {
      // Here 0x100 in slin.gain is one. With slin.gain 0x1100 and gain 4096 the product is
      // 17825792, so the new gain is 69632 and bit 24 is set: `linearise` tells that the gain no
      // longer fits GainSet's 16 bits.
      const std::uint64_t product = std::uint64_t{static_cast<std::uint16_t>(meta.slin.gain)} * gain;
      gain = product >> 8;
      linearise = (product >> 24 & 0xFFFF) != 0;
    }
    // `outputOffsets` is a reference, so the zero is written into the blcLevel2 of the frame or
    // the channel itself.
    if (pedestalOnly) {
      gain = StretchGain(meta.blackLevel);
      outputOffsets[colour] = 0;
    }
    ForEachRawUnit(ch,
                   [&](int unit) { ch.drv.blcDrv[unit]->GainSet(eColorChannel{colour}, std::min(gain, kGainMax)); });
  }
  ForEachRawUnit(ch, [&](int unit) { ch.drv.blcDrv[unit]->Enable(enable); });

  // Black 4096 becomes 0x1F000, which is -4096 in 17 bits.
  const std::uint32_t inputOffset = Negated17(meta.slinEnable || pedestalOnly ? meta.blackLevel : black);
  if (linearise) LinearisationLoad(ch, gain);
  for (std::uint32_t index = 0; index < kBayerChannels; ++index) {
    const eColorChannel colour{index};
    ForEachRawUnit(ch, [&](int unit) {
      // The black level must come off before the table is applied. The linearisation stage then
      // takes the input offset, and this block gets zero so that it is not subtracted twice.
      ch.drv.blcDrv[unit]->OffsetsSet(colour, linearise ? 0 : inputOffset, Negated17(outputOffsets[colour]));
      if (linearise) ch.drv.rawScaleDrv[unit]->SLinOffsetInSet(colour, inputOffset);
    });
  }
  // A table left from an earlier frame would otherwise still act on this one.
  if (!linearise) ForEachRawUnit(ch, [&](int unit) { ch.drv.rawScaleDrv[unit]->SLINBypass(true); });
}

}  // namespace

void CAlgoControlTq11::FPNRSetup(const Frame& frame) {
  if (CISPRawProcDrv* drv = frame.ch.drv.rawProcDrv) drv->FPNRBypass(true);
}

void CAlgoControlTq11::RsclCropMergeSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  CISPRawProcDrv* drv = ch.drv.rawProcDrv;
  if (!drv) return;
  const auto& sizes = ch.sizes;
  const sBTRect first = {0, 0, sizes.rawSegWidth, sizes.rawSegHeight};
  if (!ch.raw.dualRsclSecond) {
    drv->DualRsclCropConfig(false, nullptr);
    drv->DualRsclMergeConfig(false, nullptr);
    ch.raw.rsclWindow = {first, frame.meta.IsFromIRCamera() ? first : sBTRect{}};
    return;
  }

  // Each scaler halves its part's width before the two are merged.
  constexpr std::uint32_t kOverlap = kSplitOverlap / 2;
  const std::uint32_t halfPart = sizes.rawPartWidth / 2;
  // The second part starts kSplitOverlap columns left of the middle, so that the parts share
  // columns around the seam. After halving these are kOverlap columns, by which the second merge
  // range is shifted.
  const sBTRect second = {sizes.rawInWidth / 2u - kSplitOverlap, 0, first.width, first.height};
  const sDualRsclCropConfigInfo crop = {sizes.rawInWidth, sizes.rawInHeight, {first, second}};
  const sDualRsclMergeConfigInfo merge = {{{first.width / 2, first.height}, {first.width / 2, first.height}},
                                          {{0, halfPart}, {kOverlap, halfPart + kOverlap}}};
  drv->DualRsclCropConfig(true, &crop);
  drv->DualRsclMergeConfig(true, &merge);
  ch.raw.rsclWindow = {first, second};
}

void CAlgoControlTq11::BLCSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  if (!ch.drv.rawProcDrv || !ch.frame.AreSettingsDue()) return;
  // This has to be stored first, because BlackLevelsSet adds it to the level of each colour.
  ch.raw.blcState = BlackAdjustmentOf(frame);
  sRecordedSettings& own = frame.meta.recorded;
  if (HasOwnSettings(frame))
    BlackLevelsSet(frame, own.blcEnable, own.blcLevel, own.blcLevel2);
  else
    BlackLevelsSet(frame, ch.raw.blcDefaultFlag, ch.raw.blcLevel, ch.raw.blcLevel2);
}

void CAlgoControlTq11::FHSSetup(const Frame& frame) {
  const Channel& ch = frame.ch;
  CISPRawProcDrv* drv = ch.drv.rawProcDrv;
  if (!drv) return;
  if (!ch.raw.dualRsclSecond) return drv->FHSBypass(true, 0);
  // Half the width goes along because each scaler halves its part, as in RsclCropMergeSetup.
  ForEachRawUnit(ch, [&](int unit) { drv->FHSConfig(ch.sizes.rawSegWidth, ch.sizes.rawSegWidth / 2, unit); });
}

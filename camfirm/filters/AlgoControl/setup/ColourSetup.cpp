// The colour matrix, the tone curve, sharpening, the conversion to YCbCr and the sub-band merge.

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "CAlgoControlTq11";

// Entry i is the square root of i / 256, rounded.
constexpr Curve kSquareRootCurve = [] {
  Curve curve{};
  // The curve rises, so `root` carries over from entry to entry. It grows while root + 0.5 is not
  // above the exact value; the factor 64 keeps that test in whole numbers. Entry 64 is exactly
  // 32767.5 and becomes 32768.
  std::uint64_t root = 0;
  for (std::uint64_t i = 0; i < curve.size(); ++i) {
    while ((2 * root + 1) * (2 * root + 1) * 64 <= i * 0xFFFF * 0xFFFF) ++root;
    curve[i] = root;
  }
  return curve;
}();
static_assert(kSquareRootCurve[2] == 5793 && kSquareRootCurve[256] == 0xFFFF);

void GammaLoad(CISPCLRProcDrv& drv, const std::uint16_t* curve, std::uint32_t entries = kCurvePoints) {
  // A bypassed gamma stage is not written. The entry count is capped because it can come from a
  // buffer's own word count, and the table has only kCurvePoints entries.
  if (drv.IsGammaBypass()) return;
  drv.GammaMemAccess(const_cast<std::uint16_t*>(curve), 0, 0, std::min<std::uint32_t>(entries, kCurvePoints), true);
}

const std::uint16_t* CurveIn(const CBuffer* buffer) {
  const auto* record = BufferRecord<sToneCurveMetaData>(buffer);
  return record ? record->curve : nullptr;
}

bool IsCurveByHand(const sAlgoControlChDescr& ch) {
  return ch.paramManual.manualMode[ManualFields::kToneCurve] == ManualFields::kByHand;
}

bool IsToneCurveDue(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  // toneCurveFromFrame was left by the previous load and means that its curve was for that frame
  // alone, so the next frame has to load again. msControl keeps the load due on each frame, which
  // also renews the record that a follower reads.
  return !ch.colour.toneCurveLoaded || ch.colour.toneCurveUpdated || ch.colour.toneCurveFromFrame || meta.ae.bktValid ||
         meta.ae.bktStartsNext || meta.flashActive || ch.pair.msControl || ch.frame.cropReportHold || IsCurveByHand(ch);
}

// The tone-curve filter only serves a camera that leads. In a pair that shares no curve, what it has made in such a
// moment would outlast it, so a follower has the standard one.
const std::uint16_t* OwnToneCurve(const sAlgoControlChDescr& ch) {
  // The first source that applies wins: the manual curve, then the one from local tone mapping,
  // then the adapted one. The channel's gammaTable comes last, so a missing buffer still leaves a
  // curve.
  if (IsCurveByHand(ch)) return ch.paramManual.gtcManual.data();
  const auto* ltm = BufferRecord<sLTMMetaDataBuffer>(ch.ltm.ltmMetaBuffer);
  if (ch.ltm.ltmRgbToneCurveEnable && ltm) return ltm->rgbToneCurve;
  const bool isServed = ch.pair.msSyncMaster || ch.pair.msControl;
  const std::uint16_t* adapted = isServed ? CurveIn(ToneCurveOf(ch)) : nullptr;
  return adapted ? adapted : ch.colour.gammaTable.data();
}

const std::int32_t* Signed(const std::array<std::uint32_t, 3>& values) {
  // The settings keep negative numbers as unsigned words, and only the view of the bits changes
  // here. The pointer is good as long as the array is.
  return reinterpret_cast<const std::int32_t*>(values.data());
}

void Sharpen(const sAlgoControlChDescr& ch, std::uint8_t knob, std::uint32_t gain) {
  // The scale goes over in 8.8, so 1.5 becomes 384, and a value too large for 16 bits is held at
  // the limit.
  ch.drv.clrProcDrv->YSHProcess({knob, gain, Saturate<std::uint16_t>(ch.noise.lumaScale * 256), DigitalGainRatioOf(ch),
                                 ch.colour.sqrtToneCurveActive});
}

// The merge mixes in RGB, so it gets the inverse of the output's conversion, and the weights of tone mapping.
void MergeMixSet(sAlgoControlChDescr& ch, const AlgoMisc& calculator) {
  CISPCLRProcDrv& drv = *ch.drv.clrProcDrv;
  std::int32_t before[3], after[3], inverseBefore[3], inverseAfter[3];
  std::int16_t matrix[9], inverse[9];
  // The weights and the conversion are read back from the driver, so the merge follows what is set
  // at this moment. A later change of the conversion reaches it only with the next call.
  drv.WMixMemAccess(ch.colour.weightMix.data(), 0, kCurvePoints, false);
  drv.CSCOffsetGet(before, after);
  drv.CSCCoefficientsGet(matrix);
  calculator.CalcSBMwMixCSCOffset(before, after, inverseBefore, inverseAfter);
  calculator.CalcSBMwMixCSCCoeffs(matrix, inverse);
  drv.SBMWMixMemAccess(ch.colour.weightMix.data(), 0, kCurvePoints, true);
  drv.SBMwMixCSCOffsetSet(inverseBefore, inverseAfter);
  drv.SBMwMixCSCCoefficientsSet(inverse);
}

}  // namespace

// The matrix also takes the headroom out: kRawWhite becomes full scale.
void CAlgoControlTq11::CCMSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& manual = ch.paramManual;
  const std::uint32_t mode = manual.manualMode[ManualFields::kColourMatrix];
  // In a mode that is neither by hand nor automatic, appliedCcm keeps its last value, which
  // freezes the matrix.
  if (mode == ManualFields::kByHand) manual.appliedCcm = manual.ccmManual;
  if (mode == kAutomatic) std::ranges::copy(frame.meta.awb.ccm, manual.appliedCcm.begin());

  ManualFields::Ccm matrix;
  // A coefficient of 4096 becomes 4096 * 65535 / 57087 = 4702, or 2351 with ccmHalfScale 1.
  // kRawWhite is unsigned, so without the cast to a signed type the division would go wrong for
  // negative coefficients.
  for (std::size_t i = 0; i < matrix.size(); ++i)
    matrix[i] =
        Saturate<std::int16_t>(manual.appliedCcm[i] * 0xFFFF / std::int32_t{kRawWhite} >> ch.colour.ccmHalfScale);
  if (ch.drv.noiProcDrv) ch.drv.noiProcDrv->CSCCoefficientsSet(NOI_OUTPUT_CSC, matrix.data());
}

void CAlgoControlTq11::GOCSetup(const Frame& frame) {
  auto& colour = frame.ch.colour;
  CISPCLRProcDrv* drv = frame.ch.drv.clrProcDrv;
  if (!drv) return;
  // With highlight recovery, tone mapping undoes the normalisation of lens shading. Without it, this stage does.
  const bool undoShading = frame.meta.hrActive && drv->IsLTMBypass();
  // A gocGain of 256 is one: with 512 and no shading to undo, 4096 becomes 8192. The product needs
  // 64 bits, and the result is capped at 16.
  const auto scaled = [&](std::uint32_t value) {
    if (undoShading) value = frame.meta.lscGainSaved * value / sMetaData::kUnityShadingGain;
    return std::min<std::uint64_t>(std::uint64_t{colour.gocGain} * value >> 8, 0xFFFF);
  };
  const std::uint32_t gain = scaled(frame.ch.ltm.ltmLinFiltShift << 4);
  // The stored coefficient is scaled in place, so a second call without a fresh value would scale
  // it again. GainGridUpdate reads the result later as the scale of the grid.
  colour.ltmLinFiltCoeff = scaled(colour.ltmLinFiltCoeff);
  const std::uint32_t gains[] = {gain, gain, gain};
  drv->GOC1GainsSet(gains);
}

void CAlgoControlTq11::LCESetup(const Frame& frame) {
  Channel& ch = frame.ch;
  CISPCLRProcDrv* drv = ch.drv.clrProcDrv;
  if (!drv) return;
  const bool runs = ch.noise.msLceEnable && ch.frame.subBandActive;
  drv->LCEBypass(!runs);
  if (!runs) return;

  // The knob in use is written back to the channel, so without a tuned value the last one stays in
  // force.
  ch.colour.lceKnobActive = TunedKnobs(frame).Or(TunedKnobs::kLocalContrast, ch.colour.lceKnobActive);
  const auto* recorded = frame.host.Get<sCIspMetaDataSharedNoiseProc>();
  const auto* exposure = frame.host.Get<sCIspMetaDataSharedAE>();
  const sAEMetaData& ae = frame.meta.ae;
  // The recorded knob and gains are used only together. If either record is missing, the channel's
  // knob and the frame's own gains serve instead.
  if (frame.meta.rawPixelInfo.FromHost() && recorded && exposure)
    drv->LCEProcess(recorded->lceKnob, exposure->analogGain, exposure->sensorDigitalGain, exposure->ispGainWide,
                    ch.noise.lumaScale);
  else
    drv->LCEProcess(ch.colour.lceKnobActive, ae.analogGain, ae.sensorDigitalGain, ae.ispGain, ch.noise.lumaScale);
}

const std::uint16_t* CAlgoControlTq11::ToneCurveChoose(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& colour = ch.colour;
  const sMetaData& meta = frame.meta;
  if (HasOwnSettings(frame)) {
    colour.toneCurveFromFrame = meta.ae.bktValid;
    if (IsHdrBracket(meta) && colour.sqrtToneCurveEnable) return kSquareRootCurve.data();
    const std::uint16_t* given = CurveIn(meta.frameToneCurveBuffer);
    return given ? given : colour.gammaTable.data();
  }

  // These are the cases in which the curve must not outlast its frame. IsToneCurveDue sees the
  // flag on the next frame and loads again.
  colour.toneCurveFromFrame = meta.ae.bktValid || (meta.ae.bktStartsNext && colour.sqrtToneCurveActive) ||
                              ch.frame.flashPass || ToneCurveOf(ch) != colour.toneCurveBuffer;
  // For a flash pass ToneCurveSetup then loads the square root, while the curve chosen below is
  // only kept in gtcCurveInForce.
  if (ch.frame.flashPass) colour.sqrtToneCurveActive = true;
  const std::uint16_t* curve = OwnToneCurve(ch);
  std::uint16_t* shared = pairToneCurveRecord_.toneCurve.curve;
  if (frame.FollowsMaster()) {
    // The record is empty, and would make the picture black, until the master has had a frame.
    return IsCurveByHand(ch) || !shared[kCurvePoints - 1] ? curve : shared;
  }
  // The camera in control publishes its curve for the followers. A follower that is set up before
  // it still reads the curve of an earlier frame.
  if (ch.pair.msControl) {
    if (const auto* record = BufferRecord<sToneCurveOutput>(ToneCurveOf(ch)))
      pairToneCurveRecord_ = *record;
    else
      std::copy_n(curve, kCurvePoints, shared);
  }
  return curve;
}

void CAlgoControlTq11::ToneCurveSetup(const Frame& frame) {
  auto& colour = frame.ch.colour;
  CISPCLRProcDrv* drv = frame.ch.drv.clrProcDrv;
  if (!drv || !IsToneCurveDue(frame)) return;
  const auto* recorded = frame.host.Get<sCIspMetaDataSharedColorProc>();
  if (frame.meta.rawPixelInfo.FromHost() && recorded) {
    // The recorded curve goes in first and the newest on top of it. If the newest has fewer
    // entries, the rest of the table keeps the recorded values.
    GammaLoad(*drv, recorded->toneCurve);
    // The tone-curve filter may have made a new one for this very frame.
    if (const std::uint16_t* newest = CurveIn(colour.toneCurveBuffer))
      GammaLoad(*drv, newest, colour.toneCurveWords[1]);
    colour.toneCurveFromFrame = false;
  } else {
    // gtcCurveInForce takes the chosen curve even when the square root is what the hardware gets.
    // Each source must therefore hold kCurvePoints entries.
    std::copy_n(ToneCurveChoose(frame), kCurvePoints, colour.gtcCurveInForce.begin());
    GammaLoad(*drv, colour.sqrtToneCurveActive ? kSquareRootCurve.data() : colour.gtcCurveInForce.data());
  }
  colour.toneCurveUpdated = false;
  colour.toneCurveLoaded = true;
}

void CAlgoControlTq11::YSHSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  if (!ch.drv.clrProcDrv) return;
  const bool bypass = meta.IsFromIRCamera();
  ch.drv.clrProcDrv->YSHBypass(bypass);
  if (bypass) return;
  const auto* recorded = frame.host.Get<sCIspMetaDataSharedNoiseProc>();
  if (meta.rawPixelInfo.FromHost() && recorded)
    return Sharpen(ch, recorded->shKnob, GainProduct(recorded->gains[0], recorded->gains[1], recorded->gains[2]));
  // Between refreshes the block keeps its coefficients. A first frame, a still, the frame after a
  // still and a held crop report do not wait for their slot.
  if (!IsFirstOfItsKind(frame) && !ch.frame.cropReportHold && !IsRefreshDue(Slots::kSharpening, meta)) return;

  // `knob` refers to the channel's field, so the choice lasts for later frames. The lines after
  // GenerateLuxAdaptiveParams read the field as that call leaves it.
  std::uint8_t& knob = ch.noise.shKnobActive;
  knob = HasOwnSettings(frame) ? meta.recorded.shKnob : TunedKnobs(frame).Or(TunedKnobs::kSharpening, knob);
  if (!HasOwnSettings(frame)) GenerateLuxAdaptiveParams(ch, meta);
  ch.luxController->laMode[LA_TABLE_SHARPNESS].manualLevel = knob;
  Sharpen(ch, knob, TotalGainOf(meta));
}

void CAlgoControlTq11::ColorRangeSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  CISPCLRProcDrv* drv = ch.drv.clrProcDrv;
  if (!drv || !ch.frame.AreSettingsDue()) return;
  // This is a copy, so the changes below leave the channel's two presets, for preview and still,
  // as they were.
  sCLRProcColorRangeSetting setting = ch.colour.clrCsc[frame.IsStill()];
  if (HasOwnSettings(frame)) {
    const sGeneralProcessOutput& image = frame.meta.generalProcess.outputs[sGeneralProcessBuffers::kImage0];
    MapColorRange(image.buffer ? eCIspVOutputColorRangeModes{image.colorRange} : BT601_FULL_RANGE, &setting);
  }
  ch.colour.colorRangeApplied = setting;

  // The first three coefficients make luma and stay. With the other six at zero, chroma no longer
  // depends on the picture and comes out grey. colorRangeApplied was stored before this and keeps
  // the full matrix.
  if (IsMonochrome(frame.meta)) std::fill(setting.coefficient.begin() + 3, setting.coefficient.end(), 0);
  drv->CSCCoefficientsSet(setting.coefficient.data());
  if (ch.drv.rawProcDrv) ch.drv.rawProcDrv->PostLTMCSC1CoefficientsSet(setting.coefficient.data());
  drv->CSCOffsetSet(Signed(setting.inOffset), Signed(setting.outOffset));
  drv->CSCClipSet(Signed(setting.clipMin), setting.clipMax.data());
}

// Gives the high-pass path the slopes of the tone mapping that the low-pass picture goes through. Leaves the channel
// without a grid if no buffer is free.
void CAlgoControlTq11::GainGridUpdate(const Frame& frame) {
  constexpr std::uint32_t kInputCurveTable = 92, kOutputCurveTable = 105;
  constexpr std::uint16_t kGridLines = 6, kLineBytes = 0x108, kWideLineBytes = 0x318;
  Channel& ch = frame.ch;
  auto& colour = ch.colour;
  CISPCLRProcDrv& drv = *ch.drv.clrProcDrv;
  CBufferPool* pool = PoolOf(ch, CALGOCONTROL_POOL_HPP);
  // The old grid is let go before a new one is requested, so the channel does not hold two buffers
  // of the pool at once.
  colour.sbmBuffer.Reset();
  // A buffer is requested only if algoMisc_ exists. The test below thus covers both, and algoMisc_
  // can be used without another check.
  if (pool && algoMisc_) colour.sbmBuffer = CBufferRef::Adopt(pool->Get(0));
  if (!colour.sbmBuffer) {
    ALGO_ERROR("Can't get HPP Gain grid buffer");
    return;
  }

  AlgoMisc::sCalcHPPGridLutConfig& config = colour.hppGridConfig;
  CIspHWRegConfigTq11& image = *RegConfigsOf(ch).main;
  // Both curves are read from the register image, so they match the tables set there. An override
  // flag leaves the curve that is already in the configuration.
  if (!colour.hppLutOverride[0]) image.AccessTable(kInputCurveTable, config.inputCurve, kCurvePoints, 0, 0, false);
  if (!colour.hppLutOverride[2]) image.AccessTable(kOutputCurveTable, config.outputCurve, kCurvePoints, 0, 0, false);
  config.curves = reinterpret_cast<const std::uint16_t*>(ch.ltm.ltmGridPtr);
  config.groupStrideBytes = ch.ltm.ltmGridPitch;
  config.wideInput = ch.ltm.ltmCcmOn;
  config.scale = colour.ltmLinFiltCoeff;
  // The slopes of local tone mapping count only if the stage is on, a grid exists and the
  // square-root curve is not latched.
  const bool useLtc = drv.IsLTCEnable() && config.curves && !colour.sqrtToneCurveLatched;
  CBuffer& grid = *colour.sbmBuffer.Get();
  auto* gains = reinterpret_cast<std::uint16_t*>(grid.address[0]);
  algoMisc_->CalcHPPGridLut(&config, grid.stride[0], gains, nullptr, ch.raw.demosaicTotalGain / 256.0f, useLtc, false);
  // The payload has to be set first, since the write-back takes its length from it. Without the
  // write-back the hardware could read stale memory instead of the new gains.
  grid.PayloadSet(kGridLines * grid.stride[0]);
  WriteBackDataCacheRange(gains, grid.payload[0]);

  colour.hppGridLines = kGridLines;
  colour.hppGridOffset = 0;
  colour.hppGridFormat = colour.hppAltFormat ? kWideLineBytes : kLineBytes;
  // The region is twice the RGB size each way: 1920 by 1080 gives 3840 by 2160.
  const sBTRegion region = {0, 0, 2u * ch.sizes.rgbWidth, 2u * ch.sizes.rgbHeight};
  drv.HPPConfig(config.cellRows, config.cellGroups, &region, colour.hppAltFormat);
  MergeMixSet(ch, *algoMisc_);
}

void CAlgoControlTq11::SBMSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  CISPCLRProcDrv* drv = ch.drv.clrProcDrv;
  if (!drv) return;
  const bool split = ch.frame.sbsActive, filtered = ch.frame.subBandActive;
  // The exchange stands first, so a pending request is used up even on a frame that is not split.
  if (std::exchange(ch.colour.sbmConfigPending, false) && split) {
    drv->SBMBypass(false);
    drv->SBMConfig();
    GainGridUpdate(frame);
  }

  DmaSwitches& dma = ch.frame.dmaEnableCurrent;
  dma[kDmaSubBandMerge] = filtered;
  dma[kDmaNoiseInput] = dma[kDmaColourOutput] = false;
  // A grid from an earlier frame stays in use until the next configuration. If GainGridUpdate
  // found no buffer, the transfer is off and the line below bypasses the high-pass stage, so it
  // does not run without gains.
  dma[kDmaHppGrid] = split && ch.colour.sbmBuffer;
  drv->HPPBypass(!dma[kDmaHppGrid]);
  // At most one of the two arguments is true, and without a split both are false.
  drv->BEConfig(split && filtered, split && !filtered);
}

// Tells the host how a frame was processed.

#include <bit>
#include <cstring>

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/hostmeta/GeometryReport.h"
#include "camfirm/filters/AlgoControl/hostmeta/LtmReport.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"

using namespace algoctl;

namespace {

using InputSection = sCIspMetaDataSharedInput;
using RawSection = sCIspMetaDataSharedRawProc;
using ColourSection = sCIspMetaDataSharedColorProc;

// Calls `report(frame, section)` if the host's metadata has the section.
template <typename Section>
void Report(const Frame& frame, void (*report)(const Frame&, Section&)) {
  // The section's type is deduced from the report function, so passing the function is enough to
  // choose the section. A host that did not ask for a section costs no work.
  if (Section* section = frame.host.Get<Section>()) report(frame, *section);
}

// Takes red, green and blue out of red, green, green and blue.
void RgbCopy(const std::uint16_t* gains, std::uint16_t (&rgb)[3]) {
  rgb[0] = gains[0];
  rgb[1] = gains[1];
  rgb[2] = gains[3];
}

void MbnrReport(std::uint32_t mode, std::uint8_t chroma, const MbnrStrengths& strengths, sHostMbnr& report) {
  report.mode = mode;
  report.channelEnable = chroma;
  std::ranges::copy(strengths, report.strength);
}

// The lens controller may have written these already.
void StabiliserReport(const Frame& frame, InputSection& input) {
  const sOisReport& ois = frame.meta.ois;
  // A mode other than zero marks the fields as filled. Checking it before any write keeps the
  // readings from being a mixture of two sources.
  if (input.oisMode || !ois.mode) return;
  input.oisMode = ois.mode;
  input.oisStatusA = ois.statusA;
  input.oisStatusB = ois.statusB;
  input.oisBoost = ois.boost;
  input.oisMeanCoilCurrent = ois.meanCoilCurrent;
  std::ranges::copy(ois.meanJitter, input.oisMeanJitter);
  std::ranges::copy(ois.gravityOffset, input.oisGravityOffset);
  std::ranges::copy(ois.meanPosition, input.oisMeanPosition);
}

// Reports the gains and switches that the raw noise filter used, followed by the noise reduction
// settings of each use case.
void RawNoiseReport(const Frame& frame, RawSection& section) {
  const sAlgoControlChDescr& ch = frame.ch;
  const RnfReport& rnf = ch.raw.rnfReport;
  section.blcState = ch.raw.blcState;
  section.zeroBias = ch.raw.zeroBias;
  // The driver tells whether the block is bypassed, and the host is told whether it is on, hence
  // the negation.
  section.rnfEnabled = !ch.drv.rawProcDrv->IsRNFBypass();
  section.rnfKnob = ch.raw.rnfKnobActive;
  section.rnfBypassA = ch.raw.rnfBypassFlags[0];
  section.rnfBypassB = ch.raw.rnfBypassFlags[1];
  section.rnfWord = rnf.reserved;
  section.totalSensorGain = rnf.totalSensorGain;
  section.analogGain = rnf.analogGain;
  section.sensorDigitalGain = rnf.digitalGain;
  section.ispGain = rnf.ispGain;
  std::ranges::copy(rnf.noiseWbGain, section.noiseWbGains);
  section.exposureGainB = rnf.exposureGainB;
  section.exposureGainA = rnf.exposureGainA;
  section.toneCurve709Active = ch.colour.toneCurve709Active;
  section.toneCurveType = ch.colour.toneCurveType;

  // A frame that takes the reference counts as the alternative case even during a still, so that
  // test comes first.
  const UseCase kind = frame.meta.takesReference ? kUseAlternative : ch.frame.stillInProgress ? kUseStill : kUsePreview;
  section.kind = kind;
  for (std::size_t use = 0; use < kUseCases; ++use) {
    const sIspMBNRConfigInfo& mbnr = ch.noise.mbnr[use];
    MbnrReport(mbnr.mbnrMode, mbnr.chEn, mbnr.strengths, section.mbnr[use]);
  }
  // A bracketed frame with its own tuning replaces the entry of its kind, so this has to follow
  // the loop that fills all entries. The test of mbnrStrengthActive also guards its dereference
  // below.
  if (!IsBracketTuned(ch, frame.meta) || !ch.noise.mbnrStrengthActive) return;
  const BracketTuning& tuning = ch.bracketingTuning.entries[frame.meta.ae.bktIndex];
  MbnrReport(tuning.mbnrMode, tuning.chEn, *ch.noise.mbnrStrengthActive, section.mbnr[kind]);
}

// Several sources have names unlike the fields that they fill: the exposure time comes from
// `reserved`, the gain ratio from `exposureGainA`, and the two brightnesses from `shParamA` and
// `shParamB`. Keep these pairs together if either structure changes.
void NoiseFilterReport(const Frame& frame, sCIspMetaDataSharedNoiseProc& section) {
  const auto& noise = frame.ch.noise;
  const NfReport& used = noise.nfReport;
  section.gains[0] = used.analogGain;
  section.gains[1] = used.digitalGain;
  section.gains[2] = used.ispGain;
  section.exposureTime = used.reserved;
  section.gainRatio = used.exposureGainA;
  section.sceneBrightness = used.shParamA;
  section.targetBrightness = used.shParamB;
  section.shKnob = noise.shKnobActive;
  section.cnfKnob = noise.cnfKnob;
  section.nfKnob = noise.nfKnob;
  section.lceKnob = frame.ch.colour.lceKnobActive;
}

void LuxReport(const Frame& frame, sCIspMetaDataSharedOutput& section) {
  const sAlgoControlChDescr& ch = frame.ch;
  std::uint16_t level;
  eLuxScale scale;
  ch.luxController->GetLuxLevel(level);
  ch.luxController->GetLuxScale(&scale);
  section.luxLevel = level;
  // The host gets a flag and not the scale itself: 0 for linear, 1 for anything else.
  section.luxScale = scale != LUX_SCALE_LINEAR;
  std::ranges::copy(ch.noise.luxAdaptationSuspended, section.luxAdaptationSuspended);
  section.stillInProgress = ch.frame.stillInProgress;
}

// Reports which raw blocks are running by asking the driver, so it shows the state at the time of
// the call.
void RawBlocksReport(const Frame& frame, RawSection& section) {
  const sAlgoControlChDescr& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  CISPRawProcDrv& raw = *ch.drv.rawProcDrv;
  section.dpcEnabled = raw.IsDPCEnabled();
  section.fpcEnabled = raw.IsFPCEnabled(0) || raw.IsFPCEnabled(1);
  // The raw output in use decides which of the two blocks is asked, and the first output has
  // priority if both are on. With neither on, the field keeps its value.
  if (ch.frame.dmaEnableCurrent[kDmaPdcRawOutput])
    section.pdpEnabled = !raw.IsPDPBypass(0);
  else if (ch.frame.dmaEnableCurrent[kDmaPrescaleRawOutput])
    section.pdpEnabled = !raw.IsPDPBypass(1);
  // A neutral pass is reported as off even though the frame is marked active.
  section.hrEnabled = meta.hrActive && !IsNeutralPass(meta);
  section.ctfBypassed = 0;
  section.ctfEnabled = !ch.drv.noiProcDrv->IsCTFBypass();

  const sBlackLevels& black = meta.blackLevelPerChannel;
  std::ranges::copy(black.average, section.blackAverage);
  std::ranges::copy(black.averageSecond, section.blackAverageSecond);
  std::ranges::copy(black.current, section.blackCurrent);
  std::ranges::copy(black.currentSecond, section.blackCurrentSecond);
}

// Reports the gains and matrix in force, which can come from the automatic control, from values
// set by hand, or from those applied last.
void WhiteBalanceReport(const Frame& frame, RawSection& section) {
  const auto& manual = frame.ch.paramManual;
  const sAWBMetaData& awb = frame.meta.awb;
  // Any mode other than automatic or by hand selects the applied values. All three sources are
  // reduced to a pointer, so one copy serves each case.
  const auto choose = [&](ManualFields::Control control, auto* automatic, const auto& byHand, const auto& applied) {
    const std::uint32_t mode = manual.manualMode[control];
    return mode == kAutomatic ? automatic : mode == ManualFields::kByHand ? byHand.data() : applied.data();
  };
  const bool flash = frame.ch.frame.flashPass;
  // A flash pass has its own mode and its own manual gains, but shares the applied gains with the
  // ordinary case.
  RgbCopy(choose(flash ? ManualFields::kFlashWhiteBalance : ManualFields::kWhiteBalance, awb.calibratedGains,
                 flash ? manual.wbGainManualFlash : manual.wbGainManual, manual.appliedWbGain),
          section.calibratedGains);
  std::copy_n(choose(ManualFields::kColourMatrix, awb.ccm, manual.ccmManual, manual.appliedCcm), std::size(section.ccm),
              section.ccm);
  RgbCopy(awb.normalizedGains, section.normalizedGains);
  RgbCopy(awb.gains, section.gains);
  section.calGainR = awb.calGainR;
  section.calGainB = awb.calGainB;
  section.cct = awb.cct;
}

// A channel without tuning reports zeros.
void MotionParamsReport(const Frame& frame, ColourSection& section) {
  const auto& noise = frame.ch.noise;
  CSensorTuningParam* sensor = TuningOf(frame.ch.channel);
  const sCTFTuning* tuning = sensor ? sensor->CTFTuningParamGet() : nullptr;
  // Starts from the override, which is kept only if ctfOverride is set. Otherwise the sensor's
  // curves replace it, or zeros if there is no tuning.
  auto params = noise.ctfMotionParams;
  if (!noise.ctfOverride) params = tuning ? std::bit_cast<decltype(params)>(tuning->curves) : decltype(params){};
  std::ranges::transform(params, section.ctfMotionParams, [](float value) { return FloatToFixed<16>(value); });
}

void ColourReport(const Frame& frame, ColourSection& section) {
  constexpr std::uint32_t kOutputNone = 1;
  const sAlgoControlChDescr& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  CISPCLRProcDrv& drv = *ch.drv.clrProcDrv;
  section.demosaicParam = ch.raw.demosaicParam;
  // Without an output the gains are worked out from the frame's own metadata, and those stored
  // with the demosaic settings are not used.
  if (meta.outputMode == kOutputNone) {
    section.totalGain = TotalGainOf(meta);
    // The shift by 4 brings the gain to the scale of kUnityQ8, the value for a frame without it. A
    // gain of 4096 is reported as 256.
    section.digitalGainRatio = meta.hrActive ? meta.hrGain >> 4 : kUnityQ8;
  } else {
    section.totalGain = ch.raw.demosaicTotalGain;
    section.digitalGainRatio = ch.raw.digitalGainRatio;
  }
  MotionParamsReport(frame, section);
  const sCLRProcColorRangeSetting& range = ch.colour.colorRangeApplied;
  // The sizes are those of the destination, so the driver's arrays must be at least as large.
  std::memcpy(section.colorRange, range.coefficient.data(), sizeof section.colorRange);
  std::memcpy(section.colorOffsets, range.outOffset.data(), sizeof section.colorOffsets);

  // The first frame of a replay keeps the value that is already in the section.
  if (!IsReplayed(frame) || meta.frameNumber > 1) section.ltcEnabled = !drv.IsLTMBypass() && drv.IsLTCEnable();
  section.clutEnabled = !drv.IsCLUTBypass();
  // A channel that follows a master leaves this field alone. For others, a held tone-mapping
  // buffer counts as locked just like the filter's own flag.
  if (!frame.FollowsMaster()) section.temporalFilterLocked = ch.noise.tfFlags.locked || ch.ltm.ltmBufHeld;
  section.ltmReportF = 0;
  section.ltmCcmOn = ch.ltm.ltmCcmOn;
  section.ltmMode = meta.ltmProcModeOut;
}

// Without a valid grid nothing is written, so the section keeps its earlier contents.
void GridPlacementReport(const Frame& frame, sCIspMetaDataSharedLtmGrid& section) {
  if (!frame.ch.ltm.ltmGridValid) return;
  const auto& [region, grid] = frame.ch.ltm.ltmGridActive;
  section.x0 = region.x0;
  section.x1 = region.x1;
  section.y0 = region.y0;
  section.y1 = region.y1;
  section.cellWidth = grid.cellWidth;
  section.cellHeight = grid.cellHeight;
  section.offsetX = grid.offsetX;
  section.offsetY = grid.offsetY;
}

void StillCellReport(const Frame& frame, sCIspMetaDataSharedLtm& section) {
  const sAlgoControlChDescr& ch = frame.ch;
  // Gives the size of a grid cell in the still's input pixels, and 0 outside a still. A cell of 64
  // is doubled to 128 when sbsEnable is 1; with a crop of 4000 and an output of 2000 that makes
  // 256. The mask is applied after the shift and before the product, so the cell wraps at 16 bits
  // and the product does not.
  const auto scaled = [&](std::uint16_t cell, std::uint32_t crop, std::uint32_t output) {
    return ch.frame.stillInProgress ? Quotient((cell << ch.raw.sbsEnable & 0xFFFF) * crop, output) : 0;
  };
  const LtmGrid& grid = ch.ltm.ltmGridActive.grid;
  const sBTRect& crop = ch.out.besCropActive[kOutStill];
  // UpdateHostMetaData runs this before ToneMappingReport, so the clearing cannot undo what
  // LtmGridReport then writes to the same section. A replayed frame keeps its own value.
  if (!IsReplayed(frame)) section.gridEnable = 0;
  section.stillCellWidth = scaled(grid.cellWidth, crop.width, ch.out.besOutWidth[kOutStill]);
  section.stillCellHeight = scaled(grid.cellHeight, crop.height, ch.out.besOutHeight[kOutStill]);
}

// The grid is large, and copied only for a host that may hand the frame back or has set the grid itself.
bool IsGridWanted(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  const auto& modes = ch.paramManual.manualMode;
  // The mask of required sections is kept separately for preview and still, and the boolean serves
  // as its index.
  return ch.frame.metaDataRequired[frame.IsStill()] >> kHostMetaLtm & 1 || ch.frame.cropReportHold ||
         modes[ManualFields::kLtmGrid] == ManualFields::kByHand ||
         modes[ManualFields::kLtmToneCurve] == ManualFields::kByHand;
}

// A still with its own tone mapping reports that later, when the result has come.
void ToneMappingReport(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  const auto* buffer = BufferRecord<sLTMMetaDataBuffer>(ch.ltm.ltmMetaBuffer);
  const bool later =
      ch.frame.multiPassActive && (ch.mpInfo.mode == MULTI_PASS_HELD_OUTPUT || ch.mpInfo.mode == MULTI_PASS_BRACKET);
  auto* colour = frame.host.Get<ColourSection>();
  // Only the curve parameters are cleared, so that an earlier frame's curve is not taken for this
  // one's. The other sections stay as they are.
  if (!buffer || later) {
    if (colour) std::ranges::fill(colour->ltmCurveParams, 0);
    return;
  }
  const sLTMMetaData& result = buffer->meta;
  // The grid is copied only if it is wanted, and the section is then still checked, since the host
  // may not have it. The remaining reports are small and do not depend on this.
  if (auto* section = IsGridWanted(frame) ? frame.host.Get<sCIspMetaDataSharedLtm>() : nullptr)
    LtmGridReport(*section, LtmGridInForce(ch.paramManual, result), result, ch.ltm.ltmMetaDataEnable);
  if (colour && result.gridEnable) LtmCurveReport(*colour, result);
  if (auto* awb = frame.host.Get<sCIspMetaDataSharedAWB>()) awb->ltmReport = result.gamutBoundaryRatio;
  // Uses the same condition as GridPlacementReport, so that the strength is not reported beside a
  // placement that was not written.
  if (auto* placement = ch.ltm.ltmGridValid ? frame.host.Get<sCIspMetaDataSharedLtmGrid>() : nullptr)
    placement->report = result.temporalStrength;
}

// Reports the gamma curve from one of three sources: the buffer's record when the frame keeps the
// host's settings, the curve in force when gamma is running, or zeros.
void GammaReport(const Frame& frame, ColourSection& section) {
  const auto& colour = frame.ch.colour;
  if (frame.ch.frame.cropReportHold) {
    // If there is no record, the curve already in the section survives. It is not zeroed as in the
    // last case.
    if (const auto* record = BufferRecord<sToneCurveMetaData>(colour.toneCurveBuffer))
      std::ranges::copy(record->curve, section.toneCurve);
  } else if (colour.toneCurveLoaded && !frame.ch.drv.clrProcDrv->IsGammaBypass()) {
    std::ranges::copy(colour.gtcCurveInForce, section.toneCurve);
    section.sqrtToneCurveActive = colour.sqrtToneCurveActive;
  } else {
    std::ranges::fill(section.toneCurve, 0);
  }
}

void ToneCurveStateReport(const Frame& frame, const sToneCurveOutput* record) {
  auto* state = frame.host.Get<sCIspMetaDataSharedToneCurve>();
  // When local tone mapping makes the curve, the state is reset and only the suspension is
  // reported. The early return also leaves out the histogram and the tone report, whether or not
  // there is a record.
  if (state && frame.ch.ltm.ltmRgbToneCurveEnable) {
    *state = {};
    state->updateSuspended = frame.ch.noise.tfFlags.locked;
    return;
  }
  if (!record) return;
  // The state and the histogram each have their own validity flag, whereas the tone report is
  // copied from any record.
  if (state && record->toneCurveMetaValid) *state = record->toneCurveMeta;
  if (auto* output = record->histogram.valid ? frame.host.Get<sCIspMetaDataSharedOutput>() : nullptr)
    std::memcpy(output->histogram, &record->histogram, sizeof output->histogram);
  if (auto* colour = frame.host.Get<ColourSection>()) colour->toneReport = record->toneReport;
}

void LensReport(const Frame& frame, sCIspMetaDataSharedLensCalibration& section) {
  // The host gets integers, so fractions are scaled: 0.25 becomes 250000. Values beyond the
  // integer's range saturate and do not wrap.
  const auto millionths = [](float value) { return Saturate<std::int32_t>(value * 1e6f); };
  const sLensCalibrationReport& lens = frame.meta.lensCal;
  std::ranges::transform(lens.opticalCentre, section.opticalCentre, millionths);
  std::ranges::transform(lens.distortionCentre, section.distortionCentre, millionths);
  std::ranges::transform(lens.movedDistortionCentre, section.movedDistortionCentre, millionths);
  std::ranges::transform(lens.postureShift, section.postureShift, millionths);
  std::ranges::transform(lens.principalOffset, section.principalOffset, millionths);
  std::ranges::transform(lens.gravity, section.gravity, millionths);
  section.focalScale = millionths(lens.focalScale);
  // The focal length is scaled by a thousand only, so 2.5 is reported as 2500.
  section.focalLength = Saturate<std::int32_t>(lens.focalLength * 1000.0f);
  section.correctionId = lens.correctionId;
}

}  // namespace

// Fills the sections of the host's metadata one after another from the state of the channel and
// its drivers. Some sections are written by several steps, so the order matters where a later step
// refines or completes what an earlier one has written.
void CAlgoControl::UpdateHostMetaData(const Frame& frame) {
  Channel& ch = frame.ch;
  const HostMetaData& host = frame.host;
  // The reports below use the drivers without checking them, so a channel without a raw driver has
  // to stop here.
  if (!host || !ch.drv.rawProcDrv) return;
  const bool fromHost = ch.frame.cropReportHold;  // the frame keeps the settings that it has brought
  Report(frame, StabiliserReport);
  // These reports would overwrite values that came in with the frame, so they are left out for a
  // frame that keeps the host's settings.
  if (!fromHost) {
    Report(frame, RawNoiseReport);
    Report(frame, NoiseFilterReport);
    Report(frame, LuxReport);
    Report(frame, KeyPointsReport);
  }
  if (auto* input = host.Get<InputSection>()) InputReport(frame, *input);
  Report(frame, RawBlocksReport);
  Report(frame, WhiteBalanceReport);
  if (auto* awb = host.Get<sCIspMetaDataSharedAWB>())
    std::ranges::copy(frame.meta.awb.rawWhitePoint, awb->sceneCoordinates);
  // The host's bytes are asked for only while a buffer is held, which also makes the dereference
  // in the next step valid.
  if (std::uint8_t* sideBand = ch.vision.heldPin9Buffer ? host.Bytes(kHostMetaSideBand) : nullptr)
    CopySidebandToHostMetadata(*ch.vision.heldPin9Buffer.Get(), sideBand);
  Report(frame, ColourReport);
  // Kept apart from ColourReport because the count needs the group and the master's channel, which
  // only the class can reach. It is not updated if the host lacks the section.
  if (auto* colour = host.Get<ColourSection>()) colour->ltmFrameCount = LtmFrameCountUpdate(frame);
  if (auto* sifr = host.Get<sCIspMetaDataSharedSifr>()) sifr->hrActive = frame.meta.hrActive;
  Report(frame, DepthInputReport);

  Report(frame, GridPlacementReport);
  Report(frame, StillCellReport);
  ToneMappingReport(frame);
  Report(frame, GammaReport);
  // A follower reports the record kept for the pair, since its curve is not its own. Others use
  // the record in their tone curve buffer, which may be absent.
  if (!fromHost)
    ToneCurveStateReport(
        frame, frame.FollowsMaster() ? &pairToneCurveRecord_ : BufferRecord<sToneCurveOutput>(ToneCurveOf(ch)));

  Report(frame, InputCropsReport);
  Report(frame, LensReport);
  Report(frame, ValidRectsReport);
  if (std::uint8_t* lens = host.Bytes(kHostMetaLensReport)) std::ranges::copy(ch.gdc.lensReport, lens);
}

// A result of finger-occlusion detection is reported once by each camera of the group.
void CAlgoControl::InputReport(const Frame& frame, sCIspMetaDataSharedInput& input) const {
  Channel& ch = frame.ch;
  // The order of the operands matters: the pending flag is cleared only when the frame is in sync.
  // Otherwise the result stays pending for a later frame.
  const bool occlusionDue = IsInSync(frame.meta) && std::exchange(ch.pair.fodResultPending, false);
  // A frame with nothing due reports a default result, so the previous one is not seen twice.
  const FingerOcclusion occlusion = occlusionDue ? fod_ : FingerOcclusion{};
  input.fodScore = occlusion.fodScore;
  input.fodProbability = FloatToFixed<16>(occlusion.fodProbability);
  input.fodFlag = occlusion.fodFlag;
  input.sbsActive = ch.frame.sbsActive;
  // Only ever set here; without this output the field keeps its value.
  if (ch.frame.dmaEnableCurrent[kDmaPrescaleRawOutput]) input.hostRawSettings = 1;
}

// Returns the age of the tone-mapping grid in frames.
std::int32_t CAlgoControl::LtmFrameCountUpdate(const Frame& frame) const {
  // A follower returns the master's stored count and leaves its own unchanged.
  if (frame.FollowsMaster()) return channels_[group_.syncMasterChannel].ltm.ltmFrameCount;
  // Stores the age as well as returning it, so that followers can read it. Frame 120 with a
  // reference of 117 gives 3.
  return frame.ch.ltm.ltmFrameCount = frame.meta.frameNumber - frame.ch.ltm.ltmFrameRef;
}

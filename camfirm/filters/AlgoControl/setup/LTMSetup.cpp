// Local tone mapping. The tone-mapping filter computes a grid of curves from the statistics of an earlier frame. This
// set-up chooses the grid for a frame, compensates for the change of exposure since, and switches the statistics on.

#include <cstring>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/CLTMDrvLTM51.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/hostmeta/LtmReport.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/LtmCompensation.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"

using namespace algoctl;

namespace {

constexpr std::uint32_t kGlobalCurveTable = 98;
constexpr std::uint32_t kGridColumns = 11, kGridRows = 9;  // with the padding
constexpr std::uint32_t kGridKindWithOffsets = 3;          // its colours pass the look-up table, lifted above zero

// A still of a capture sequence can bring the result of the sequence's reference frame.
CBuffer* ReferenceResultOf(const Frame& frame) {
  // A null return means that the still brings no such result. A non-null one makes MustReconfigure
  // load the block again, and ResultChoose puts it before the channel's own and the master's
  // results.
  return frame.extra.flags & sFrameExtraInfo::kReplaceLtm ? frame.buffers[QuorlithOutSlot::kSideData] : nullptr;
}

const sLTMMetaData* ResultIn(const CBuffer* buffer) {
  const auto* record = BufferRecord<sLTMMetaDataBuffer>(buffer);
  return record ? &record->meta : nullptr;
}

bool IsByHand(const sAlgoControlChDescr& ch, ManualFields::Control control) {
  return ch.paramManual.manualMode[control] == ManualFields::kByHand;
}

bool IsAlgorithmDue(const Frame& frame) {
  // The order of the decisions matters. The schedule or a held crop report asks for a run, and a
  // frame that isn't live or belongs to a bracket cancels it. For a preview that follows a master,
  // the master's decision then replaces all of this, so that both run on the same frames. The
  // nearness of a flash is tested last and overrules even the master.
  const sAlgoControlChDescr& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  bool run = ch.frame.cropReportHold || IsSlotDue(Slots::kLocalToneMapping, meta, meta.decimationStep);
  if (!IsLive(frame) || meta.ae.bktValid || meta.ae.bktStartsNext) run = false;
  if (frame.FollowsMaster() && !frame.IsStill()) run = ch.pair.ltmRunFromMaster;
  return run && !IsNearFlash(ch, meta);
}

// The pass of a still in which its own statistics are gathered.
bool IsStatisticsPass(const sAlgoControlChDescr& ch) {
  // The mode is compared by order, so the modes that follow MULTI_PASS_FLASH count too. The
  // constructor narrows this to the flash mode alone for fromFirstPass_.
  return ch.frame.multiPassActive && IsLastStep(ch.msInfo.mode, ch.msInfo.step) && ch.mpInfo.mode >= MULTI_PASS_FLASH &&
         ch.mpInfo.passId == kPassLocalTone;
}

// Programs the block for one frame.
class ToneMapping {
 public:
  // Dereferences the driver pointer, so the caller has to check it first. The members are
  // initialised in the order of their declaration: fromFirstPass_ reads ch_, and exposureBias_
  // reads frame_, so both must stay declared after those.
  ToneMapping(const Frame& frame, const sAlgoControlChDescr& master, bool hasMaster, CIspHWRegConfigTq11& image,
              CBufferPool& gridPool)
      : frame_(frame),
        ch_(frame.ch),
        ltm_(frame.ch.ltm),
        drv_(*frame.ch.drv.clrProcDrv),
        master_(master),
        hasMaster_(hasMaster),
        image_(image),
        gridPool_(gridPool),
        fromFirstPass_(IsStatisticsPass(ch_) && ch_.mpInfo.mode == MULTI_PASS_FLASH) {}

  void Setup();

 private:
  bool IsPreview() const { return !ch_.frame.stillInProgress; }
  // Returns a reference, so an assignment to the call switches the grid's fetch for the current
  // frame.
  bool& GridDma() const { return ch_.frame.dmaEnableCurrent[kDmaLtmGrid]; }

  void ResultsForget();
  bool StatisticsSet();
  bool MustReconfigure() const;
  void ExposureTake();
  void Compensate(bool withStatistics);
  void ReferenceKeep(const LtmExposure& reference);
  void WeightsSet(float gain);
  void LocalHistogramScaleSet(float scale);
  void GlobalHistogramScalesSet();
  void LinearFilterSet(float gain, float referenceRatio);
  void GainAroundCurvesSet(float gain);
  void HoldUpdate();
  bool PrefersPrevious();
  CBuffer* ResultChoose(bool previous) const;
  void ResultCompensate(const sLTMMetaData& result);
  void ResultApply(CBuffer& buffer, const sLTMMetaData& result);
  bool RecordedGridApply();
  CBuffer* GridCopy(const void* grid, std::uint32_t bytes);
  void GridSet(CBuffer* buffer, const void* cells, const LtmGridView& grid, const LtmGrid& origin);
  void GlobalCurveLoad(const std::uint16_t* curve);
  void CurvesOff();
  void ColourStagesSet();

  const Frame& frame_;
  sAlgoControlChDescr& ch_;
  Topic<LtmFields>& ltm_;
  CISPCLRProcDrv& drv_;
  // Its values are read only while hasMaster_ is true.
  const sAlgoControlChDescr& master_;
  const bool hasMaster_;
  CIspHWRegConfigTq11& image_;
  CBufferPool& gridPool_;
  const bool fromFirstPass_;  // of a flash still, which is measured without tone mapping

  // Filled by ExposureTake. Compensate and ResultCompensate compare it with a reference, so
  // neither may run earlier.
  LtmExposure exposure_;
  const float exposureBias_ = CLTMDrvLTM51::ExposureBias(frame_.meta);
  // In eight fractional bits, so 512 is 2.0 and 256 is 1.0. With a static look-up table Compensate
  // leaves these values alone, but ResultCompensate still replaces the luma's. The exposure bias
  // is not divided out here.
  std::uint16_t histogramScales_[4] = {512, 512, 512, 256};  // red, green, blue, luma
  // In twelve fractional bits. It stays at one unless ResultApply gets as far as taking the
  // strength of a result.
  std::uint32_t strength_ = kUnityQ12;
  bool withOffsets_ = false;
};

// Runs in two parts. The first is needed for each frame: statistics, exposure and the compensation
// for the grid that is already in the block. The second runs only if MustReconfigure asks for it:
// it chooses a result, loads its curves and compensates again, now against the reference of that
// result. Otherwise the block keeps its curves.
void ToneMapping::Setup() {
  // Must come before MustReconfigure, which reads the flag that forgetting the results sets.
  if (ch_.toneMapper && ch_.toneMapper->IsStopped()) ResultsForget();
  drv_.LTMHorzFiltEnable(true);
  drv_.LTMwMixLUTEnable(true);
  const bool withStatistics = StatisticsSet();
  // Asked before HoldUpdate, which may empty ltmBufHeld. So the frame on which the held grid
  // returns still sees the hold here, is reconfigured, and loads the grid that HoldUpdate has just
  // put back.
  const bool reconfigure = MustReconfigure();
  // The fetch is switched for each frame, so a grid that stays in use has to be switched on again,
  // from the pointer that an earlier frame left.
  if (!reconfigure) GridDma() = ltm_.ltmGridPtr != 0;
  ExposureTake();
  Compensate(withStatistics);
  HoldUpdate();
  // The default for the frame. RecordedGridApply takes it back when the host's metadata places the
  // grid.
  ltm_.ltmGridValid = true;
  // Called even if the block is not reconfigured, because it also records the exposure with which
  // the next preview frame is compared.
  const bool previous = PrefersPrevious();
  if (!reconfigure) return;

  drv_.LTMBypass(false);
  ltm_.ltmMetaBuffer = CBufferRef::Share(ResultChoose(previous));
  // Cleared before a grid is chosen. The paths that end without curves set none of these fields,
  // and would otherwise leave the fetch pointing at the grid of an earlier frame.
  ltm_.ltmGridBuffer = nullptr;
  ltm_.ltmGridPtr = ltm_.ltmGridBytes = ltm_.ltmGridPitch = 0;
  ltm_.ltmUsedGrid2 = GridDma() = false;
  ch_.colour.gocGain = kUnityQ8;
  if (const sLTMMetaData* result = ResultIn(ltm_.ltmMetaBuffer)) {
    ResultApply(*ltm_.ltmMetaBuffer.Get(), *result);
  } else {
    if (!RecordedGridApply()) CurvesOff();
    ltm_.ltmReportA = frame_.meta.ae.hdrExposureRatio;
  }
  // Has to be last, since ResultApply decides the strength and the offsets that it writes.
  ColourStagesSet();
  // After a frame with a result of its own, the next one has to go back to the channel's.
  ltm_.ltmBufferNew = ReferenceResultOf(frame_) || HasOwnSettings(frame_);
  ltm_.ltmConfigured = true;
}

// The last curves of an algorithm that has been stopped would map all later scenes, unless the host has locked them.
void ToneMapping::ResultsForget() {
  // Once the current result is gone this returns at once, so a stopped algorithm forces only one
  // reconfiguration and not one for each frame.
  if (!ltm_.ltmBufCurrent || ch_.noise.tfFlags.locked) return;
  ltm_.ltmBufCurrent.Reset();
  ltm_.ltmBufPrevious.Reset();
  ltm_.ltmBufferNew = true;
}

// Returns whether the statistics are gathered.
bool ToneMapping::StatisticsSet() {
  constexpr eCLRProcHITHLocalHistInputSel kLocalHistogramInput{2};
  constexpr std::uint32_t kLocalHistogramEntries = 3072;
  const bool due = IsAlgorithmDue(frame_);
  // In a multi-pass still the pass alone decides, and the schedule has no say.
  const bool on = ch_.frame.multiPassActive ? IsStatisticsPass(ch_) : due;
  auto& hith = ch_.hith;
  const bool localHistograms = on && hith.hithParamA, globalHistogram = on && hith.hithParamB;
  const std::uint32_t thumbnails = on ? hith.hithEnableCount : 0;
  // The switches are written when the statistics are off as well, so that nothing enabled for an
  // earlier frame goes on running. Only the detailed configuration below is left out then.
  for (std::size_t i = 0; i < HithFields::kThumbnails; ++i) drv_.ThumbnailEnable(i, on && hith.hithEnable[i]);
  drv_.LocalHistogramEnable(localHistograms);
  drv_.GlobalHistogramEnable(globalHistogram);
  ch_.frame.dmaEnableCurrent[kDmaThumbnail] = thumbnails != 0;
  ch_.frame.dmaEnableCurrent[kDmaLocalHistogram] = localHistograms;
  // The thumbnails share one buffer: two of 64 by 48 need 2 * 64 * 48 = 6144.
  hith.thumbnailBufferSize = thumbnails * hith.thumbnailSize.width * hith.thumbnailSize.height;
  hith.thumbnailBufferStride = on ? kLocalHistogramEntries : 0;
  if (!on) return false;

  const auto [width, height, strideX, strideY] = hith.localHistConfig;
  drv_.ThumbnailDownsampleFactorSet(hith.thumbnailDownsample[0], hith.thumbnailDownsample[1]);
  drv_.LocalHistogramConfig(kLocalHistogramInput);
  drv_.LocalHistogramBlockSizeSet(width, height, strideX, strideY);
  drv_.LocalHistogramShiftSet(hith.localHistShift);
  frame_.meta.ltmStill = ch_.frame.stillInProgress;
  return true;
}

bool ToneMapping::MustReconfigure() const {
  const sMetaData& meta = frame_.meta;
  // Holds if something may have changed which curves belong in the block. Several terms look back
  // at the last configuration: after the second grid or a buffer marked as new, this frame has to
  // load its curves again even if nothing else has changed.
  return !ltm_.ltmConfigured || meta.ae.bktValid || meta.ltmReset || ltm_.ltmBufferNew || ltm_.ltmUsedGrid2 ||
         ltm_.ltmBufHeld || ch_.pair.msControl || ch_.frame.cropReportHold || frame_.IsStill() ||
         ReferenceResultOf(frame_) || HasOwnSettings(frame_) || IsByHand(ch_, ManualFields::kLtmGrid) ||
         IsByHand(ch_, ManualFields::kLtmToneCurve);
}

// A slave uses its master's grid, so its exposure is brought to the master's scale. While there is no master, it uses
// its own grid and exposure.
void ToneMapping::ExposureTake() {
  const sMetaData& meta = frame_.meta;
  const sAEMetaData& ae = meta.ae;
  // The cast comes first, so that the whole product is computed in floating point.
  const float sensorExposure = static_cast<float>(ae.sensorDigitalGain) * ae.exposure * ae.analogGain;
  // The highlight gain has twelve fractional bits: 8192 is 2.0 and halves the exposure product.
  const float highlightGain = meta.hrActive ? FixedToFloat<12>(meta.hrGain) : 1.0f;
  exposure_ = {Saturate<std::uint64_t>(Quotient(sensorExposure, highlightGain)), FixedToFloat<8>(ae.ispGain),
               CLTMDrvLTM51::computeExposureRatio(&meta)};
  // Zero means that there is no reference yet. The first frame becomes its own, so its ratio to
  // the reference is one.
  if (!ltm_.ltmExposureRef) ltm_.ltmExposureRef = exposure_.product;
  if (!ch_.pair.msControl) return;

  // Only the ratio of two cameras' totals is used, so the fixed-point units of the gains cancel
  // out.
  const float total = sensorExposure * ae.ispGain * ae.rangeGain;
  if (ch_.pair.msSyncMaster) {
    ltm_.ltmMasterExposureProduct = total;
    return;
  }
  if (!hasMaster_) return;
  const float masters = master_.ltm.ltmMasterExposureProduct;
  // With a master's total of 200 and an own total of 100, a product of 1000 becomes 2000. If the
  // master has stored no total, ltmScale stands in for the ratio.
  exposure_.product = Saturate<std::uint64_t>((masters ? Quotient(masters, total) : ltm_.ltmScale) * exposure_.product);
}

// Compensates against the reference of the grid that is already in the block.
void ToneMapping::Compensate(bool withStatistics) {
  constexpr std::uint8_t kLumaShift = 11, kLumaShiftWithClut = 10;
  sMetaData& meta = frame_.meta;
  // A local copy. The cases below may replace it for this frame, while ReferenceKeep decides
  // whether the channel's own reference changes too.
  LtmExposure reference = {ltm_.ltmExposureRef, ltm_.ltmDigitalGainRef, ltm_.ltmExposureRatioRef};
  LtmCompensation compensation = {.referenceGain = exposure_.digitalGain};
  if (!drv_.IsLTCEnable()) {
    // No curves are in force, so there is nothing to compensate. The present exposure becomes the
    // reference, and the compensation keeps its initial values.
    ReferenceKeep(reference = {exposure_.product, 1.0f, 1.0f});
  } else if (ch_.colour.sqrtToneCurveLatched || fromFirstPass_) {
    ReferenceKeep(reference = exposure_);
  } else {
    compensation = LtmCompensationOf(reference, exposure_, meta.ae.evMinusGain == kUnityQ8);
  }
  // Only the synchronising master reports a compensation here. The other cameras report their own
  // digital gain and a ratio of one.
  meta.ltmReferenceGain = ch_.pair.msSyncMaster ? compensation.referenceGain : exposure_.digitalGain;
  meta.ltmGainRatio = ch_.pair.msSyncMaster ? compensation.gainRatio : 1.0f;

  drv_.ThumbnailConfig(0, eCLRProcHITHThumbnailGenSel{1}, eCLRProcHITHThumbnailInputSel{2});
  drv_.LTMSelMixSet({});
  WeightsSet(compensation.gain);
  drv_.LTMGridSizeSet(kGridColumns, kGridRows);
  drv_.LTMBorderReplicationEnable(ltm_.ltmBorderReplication);
  drv_.LTMLumaShiftSet(ch_.colour.staticClutEnable ? kLumaShiftWithClut : kLumaShift);
  if (withStatistics) {
    LocalHistogramScaleSet(compensation.HistogramScale());
    if (!ch_.colour.staticClutEnable) {
      // With an exposure ratio of 4 and a compensation gain of 2, the three colours get 4 * 256 =
      // 1024 and the luma gets 2 * 256 = 512.
      std::fill_n(histogramScales_, 3, FloatToFixed<8, std::uint16_t>(exposure_.ratio));
      histogramScales_[3] = FloatToFixed<8, std::uint16_t>(Quotient(exposure_.ratio, compensation.gain));
    }
    GlobalHistogramScalesSet();
  }
  LinearFilterSet(compensation.gain, reference.ratio);
}

void ToneMapping::ReferenceKeep(const LtmExposure& reference) {
  // A still has its own exposure. Storing it would make the next preview frame compensate against
  // the wrong reference.
  if (!IsPreview()) return;
  ltm_.ltmExposureRef = reference.product;
  ltm_.ltmDigitalGainRef = reference.digitalGain;
  ltm_.ltmExposureRatioRef = reference.ratio;
}

// The grid is indexed by a mix of the pixel's BT.709 luma and its largest component, at the reference's exposure.
void ToneMapping::WeightsSet(float gain) {
  constexpr double kLuma[] = {0.213, 0.715, 0.072};
  // Eleven fractional bits: a gain of 1 gives 2048, and the luma weights 436, 1464 and 147.
  const auto scale = FloatToFixed<11, std::uint16_t>(gain);
  const std::uint16_t maximum[] = {scale, scale, scale};
  std::int16_t average[3];
  for (std::size_t i = 0; i < std::size(average); ++i) average[i] = Saturate<std::int16_t>(scale * kLuma[i]);
  drv_.LTMCoeffAvgYSet(average);
  drv_.LTMCoeffMaxYSet(maximum);
  if (!ch_.frame.sbsActive) return;
  // In side-by-side operation the raw stage has weights of its own, which must match these. The
  // cast keeps the values, since no weight is negative.
  ch_.drv.rawProcDrv->LTMCompCoeffAvgYSet(reinterpret_cast<const std::uint16_t*>(average));
  ch_.drv.rawProcDrv->LTMCompCoeffMaxYSet(maximum);
}

// The statistics show the scene without the host's exposure compensation.
void ToneMapping::LocalHistogramScaleSet(float scale) {
  // A scale of 1.5 with a bias of 2 gives 0.75, written as 1536. The metadata keeps the value
  // before it is rounded to fixed point.
  scale /= exposureBias_;
  frame_.meta.ltmHistogramScale = scale;
  drv_.LocalHistogramOffsetScaleSet(0, FloatToFixed<11, std::uint16_t>(scale));
}

void ToneMapping::GlobalHistogramScalesSet() {
  constexpr std::uint16_t kNoOffsets[4] = {};
  // The bias is divided out in a copy. This can run twice for one frame, from Compensate and from
  // ResultCompensate, and dividing the member itself would apply the bias twice.
  std::uint16_t scales[4];
  std::ranges::transform(histogramScales_, scales,
                         [&](std::uint16_t scale) { return Saturate<std::uint16_t>(scale / exposureBias_); });
  drv_.GlobalHistogramOffsetScaleSet(kNoOffsets, scales);
}

// A still, and a locked grid, keep the brightness that their exposure gives them.
void ToneMapping::LinearFilterSet(float gain, float referenceRatio) {
  // The compensation gain is dropped here, and only the change of the exposure ratio remains: a
  // ratio of 4 against a reference of 2 gives 2.
  if (!IsPreview() || ch_.noise.tfFlags.locked) gain = Quotient(exposure_.ratio, referenceRatio);
  GainAroundCurvesSet(gain);
}

void ToneMapping::GainAroundCurvesSet(float gain) {
  // The gain is split into a coefficient for the filter and a shift, which is stored for use after
  // it. Both must come from the same gain, so every change of the gain goes through this method.
  const LinearFilterGain split(gain);
  ch_.colour.ltmLinFiltCoeff = FloatToFixed<12>(gain);
  ltm_.ltmLinFiltShift = split.afterwards;
  const std::int16_t coefficients[] = {split.coefficient, 0, 0};
  drv_.LTMLinFiltCoeffSet(coefficients);
}

// The preview returns to the grid that it had before the preflash.
void ToneMapping::HoldUpdate() {
  constexpr std::uint32_t kPhaseNormal = 1, kPhaseFirstPreflash = 2;
  const sFlashMetaData& flash = frame_.meta.flash;
  // The buffer is held once, at the first preflash, so results that arrive during the flash can't
  // replace it. Giving it back also empties the hold, which would otherwise make MustReconfigure
  // ask for a reload on each later frame.
  if (!ltm_.ltmBufCurrent) return;
  if (!ltm_.ltmBufHeld && flash.preflashActive && flash.aePhase == kPhaseFirstPreflash && frame_.meta.prevMS)
    ltm_.ltmBufHeld = ltm_.ltmBufCurrent;
  else if (ltm_.ltmBufHeld && !flash.preflashActive && flash.aePhase == kPhaseNormal)
    ltm_.ltmBufCurrent = std::exchange(ltm_.ltmBufHeld, {});
}

// At a steady exposure the results are used in turn, so that two that arrive close together skip none.
bool ToneMapping::PrefersPrevious() {
  // Returns before the exposure is recorded, so a still in between doesn't disturb the comparison
  // of one preview frame with the next.
  if (!IsPreview() || ch_.noise.tfFlags.locked || ltm_.ltmStatsSuppress) return false;
  const sMetaData& meta = frame_.meta;
  const ExposureSetting now = {meta.ae.exposure,
                               {meta.ae.analogGain, meta.ae.sensorDigitalGain, meta.ae.ispGain, meta.ae.rangeGain}};
  // The exchange stands first in the condition, so that the exposure is recorded even while a
  // flash or a bracket makes the answer false.
  const bool steady = std::exchange(ltm_.ltmLastExposure, now) == now && !meta.flashActive && !meta.ae.bktValid;
  const sLTMMetaData* previous = ResultIn(ltm_.ltmBufPrevious);
  // The previous result may be used only if it is not older than the one applied last. If 10 was
  // applied and 11 and 12 have arrived, 11 is taken, and 12 follows when a newer result makes it
  // the previous one. If 12 was applied already, 11 would be a step back, so the current one is
  // used. A last sequence of zero means that none has been applied.
  return steady && ch_.pair.msSyncMaster && previous && ltm_.ltmLastSequence &&
         ltm_.ltmLastSequence <= previous->sequence;
}

CBuffer* ToneMapping::ResultChoose(bool previous) const {
  // The order is the priority: the host's own settings, the result of a flash still's earlier
  // pass, the reference frame's, and then the channel's own or, for a slave, the master's. A null
  // return isn't an error. Setup then tries the grid in the host's metadata, and switches the
  // curves off if there is none.
  if (HasOwnSettings(frame_)) return frame_.meta.ltmBuffer;
  if (ch_.frame.multiPassActive && ch_.mpInfo.mode == MULTI_PASS_FLASH && ch_.mpInfo.passId >= kPassToneCurve)
    return ch_.mpInfo.ltmBufMultiPass;
  if (CBuffer* reference = ReferenceResultOf(frame_)) return reference;
  if (!hasMaster_ || !frame_.FollowsMaster()) return previous ? ltm_.ltmBufPrevious : ltm_.ltmBufCurrent;

  const auto& masters = master_.ltm;
  // The master's grid fits only if its place in the slave's image has been found, which the two
  // share flags report. Without that the slave gets no curves, rather than ones for other parts of
  // the scene.
  if (!frame_.IsStill()) return ltm_.ltmSharePreview ? masters.ltmBufCurrent.Get() : nullptr;
  if (!ltm_.ltmShareStill) return nullptr;
  if (master_.mpInfo.mode == MULTI_PASS_FLASH) return master_.mpInfo.ltmBufMultiPass;
  // A still prefers the result made for the master's still, and falls back on that of the master's
  // preview.
  return masters.ltmBufStill ? masters.ltmBufStill : masters.ltmBufCurrent;
}

void ToneMapping::ResultCompensate(const sLTMMetaData& result) {
  sMetaData& meta = frame_.meta;
  // Repeats the compensation, because Compensate worked with the reference of the grid that is now
  // being replaced. With the square-root curve latched, the exposure is its own reference.
  LtmExposure reference = exposure_;
  if (!ch_.colour.sqrtToneCurveLatched) {
    ReferenceKeep(reference = {result.exposureRef, result.digitalGainRef, result.exposureRatioRef});
    // Only the preview alternates between results, so only the preview records which one it
    // applied. PrefersPrevious reads this.
    if (IsPreview()) ltm_.ltmLastSequence = result.sequence;
  }
  const LtmCompensation compensation = LtmCompensationOf(reference, exposure_, meta.ae.evMinusGain == kUnityQ8);
  meta.ltmReferenceGain = compensation.referenceGain;
  meta.ltmGainRatio = compensation.gainRatio;
  WeightsSet(compensation.gain);
  LocalHistogramScaleSet(compensation.HistogramScale());
  // The scales of the three colours don't depend on the reference, so only the luma's is computed
  // again.
  histogramScales_[3] = FloatToFixed<8, std::uint16_t>(Quotient(exposure_.ratio, compensation.gain));
  GlobalHistogramScalesSet();
  LinearFilterSet(compensation.gain, reference.ratio);
}

void ToneMapping::ResultApply(CBuffer& buffer, const sLTMMetaData& result) {
  // The flash still's first pass is measured without curves. Compensate has already used the
  // frame's own exposure as the reference, so nothing of the result is needed.
  if (fromFirstPass_) {
    drv_.LTCEnable(false);
    drv_.LTMCCMEnable(false);
    return;
  }
  ResultCompensate(result);
  ltm_.ltmReportA = result.firstRatioFactor;
  ltm_.ltmFrameRef = result.sequence;
  // The compensation above has set a gain for the linear filter. CurvesOff must come after it to
  // set that back to one.
  if (!result.gridEnable || frame_.meta.ltmDisable) return CurvesOff();

  // A count of 1024 gives 4096, which is a gain of one. Larger counts are limited to 65535, just
  // under 16.
  strength_ = std::min<std::uint32_t>(4 * result.compGainCount, UINT16_MAX);
  drv_.CompGainMemAccess(const_cast<std::uint16_t*>(result.compGains), 0, sLTMMetaData::kCompGains, true);
  const LtmGrid& origin = ltm_.ltmGridActive.grid;
  // The second grid works without the global curve, so that stage is switched off and no curve is
  // loaded. The flag makes the next frame reconfigure the block.
  ltm_.ltmUsedGrid2 = ch_.colour.sqrtToneCurveLatched;
  drv_.LTMGTCEnable(!ltm_.ltmUsedGrid2);
  if (ltm_.ltmUsedGrid2) return GridSet(&buffer, result.gridData2, LtmGridView::Of(result), origin);

  const LtmGridView grid = LtmGridInForce(ch_.paramManual, result);
  withOffsets_ = result.gridKind == kGridKindWithOffsets;
  GlobalCurveLoad(grid.globalCurve);
  // A computed grid is fetched straight from the result's buffer. A grid set by hand must first be
  // copied into one from the pool.
  if (!IsByHand(ch_, ManualFields::kLtmGrid)) return GridSet(&buffer, grid.cells, grid, origin);

  bool& isNew = ch_.paramManual.ltmDataValid;
  if (!grid.cells) return CurvesOff();
  // The copy is made only for new data or if there is none yet. If it fails the flag stays set, so
  // the next frame tries again, and this one goes without curves.
  if (isNew || !ltm_.ltmAuxBuffer) isNew = !GridCopy(grid.cells, grid.PaddedBytes());
  if (!ltm_.ltmAuxBuffer) return CurvesOff();
  GridSet(ltm_.ltmAuxBuffer, BufferRecord<std::uint16_t>(ltm_.ltmAuxBuffer), grid, origin);
}

// A frame from the host is mapped with the grid in its metadata, if that is whole. Returns false if it is not.
bool ToneMapping::RecordedGridApply() {
  const auto* section = frame_.host.Get<sCIspMetaDataSharedLtm>();
  const auto* placement = frame_.host.Get<sCIspMetaDataSharedLtmGrid>();
  if (!section || !placement || !IsReplayed(frame_) || !section->gridEnable || !section->paddedGrid) return false;
  const auto* colour = frame_.host.Get<sCIspMetaDataSharedColorProc>();
  const LtmGridView grid = {
      true, colour && colour->ltmCcmOn, section->gridCols, section->gridRows, section->pitch, section->grid, nullptr};
  ch_.paramManual.ltmDataValid = true;  // the copy of a manual grid is about to be replaced
  CBuffer* copy = GridCopy(grid.cells, grid.PaddedBytes());
  if (!copy) return false;

  const sCIspMetaDataSharedLtmGrid at = *placement;
  const LtmGrid origin = {static_cast<std::int32_t>(at.offsetX), static_cast<std::int32_t>(at.offsetY), at.cellWidth,
                          at.cellHeight};
  GridSet(copy, BufferRecord<std::uint16_t>(copy), grid, origin);
  // The region and the grid's place are the recorded ones. Setup has marked the channel's own
  // placement as valid, so the flag has to be cleared after that.
  drv_.LTMRegionSet(at.x0, at.y0, at.x1, at.y1);
  drv_.LTMGridConfig(origin.offsetX, origin.offsetY, origin.cellWidth, origin.cellHeight);
  ltm_.ltmGridValid = false;
  GlobalCurveLoad(section->globalCurve);
  return true;
}

// Puts a grid of the host's where the hardware can fetch it. Returns null if it is too large or no buffer is free.
CBuffer* ToneMapping::GridCopy(const void* grid, std::uint32_t bytes) {
  CBufferRef& copy = ltm_.ltmAuxBuffer;
  // The old copy is released before a new buffer is requested, so that the pool can hand out the
  // same one again. It is therefore lost even if the new copy fails.
  copy.Reset();
  if (bytes <= kLtmGridBytesMax) copy = CBufferRef::Adopt(gridPool_.Get(0));
  if (!copy) return nullptr;
  std::memcpy(BufferRecord<std::uint8_t>(copy), grid, bytes);
  copy->PayloadSet(bytes);
  // The grid is written by the processor and fetched by the hardware, so the write-back has to
  // follow the copying.
  copy->WriteBack();
  return copy;
}

void ToneMapping::GridSet(CBuffer* buffer, const void* cells, const LtmGridView& grid, const LtmGrid& origin) {
  // Offsets have sixteen fractional bits: 163840 is 2.5 cells and gives 2. A grid that begins
  // inside the image has a negative offset, which counts as 0; the shift alone would round it down
  // to -1.
  const auto wholeCells = [](std::int32_t offset) { return std::max(offset, 0) >> 16; };
  drv_.LTMPinWhiteEnable(false);
  drv_.LTCEnable(true);
  drv_.LTMwMixLUTEnable(true);
  drv_.LTMCCMEnable(grid.withCcm);
  GridDma() = cells != nullptr;
  ltm_.ltmGridBuffer = buffer;
  ltm_.ltmGridPtr = reinterpret_cast<std::uintptr_t>(cells);
  ltm_.ltmGridPitch = grid.pitch;
  ltm_.ltmGridBytes = grid.PaddedBytes();
  ltm_.ltmGridWidthBytes = grid.PaddedColumns() * grid.CellEntries();
  ltm_.ltmGridRowsPadded = grid.PaddedRows();
  // The horizontal offset is counted in entries and the vertical one in rows, to match the width
  // and the row count above.
  ltm_.ltmStatOffsetX = wholeCells(origin.offsetX) * grid.CellEntries();
  ltm_.ltmStatOffsetY = wholeCells(origin.offsetY);
  ltm_.ltmCcmOn = grid.withCcm;
}

void ToneMapping::GlobalCurveLoad(const std::uint16_t* curve) {
  // Without a curve the table keeps what it holds.
  if (curve) image_.AccessTable(kGlobalCurveTable, const_cast<std::uint16_t*>(curve), kCurvePoints, 0, 0, true);
}

// Without the curves the linear filter does nothing, so no other stage may take a part of its gain.
void ToneMapping::CurvesOff() {
  GainAroundCurvesSet(1.0f);
  drv_.LTCEnable(false);
  drv_.LTMCCMEnable(false);
  drv_.LTMwMixLUTEnable(false);
}

void ToneMapping::ColourStagesSet() {
  constexpr std::int32_t kZeros[3] = {}, kLift[] = {kUnityQ12, kUnityQ12, kUnityQ12};
  const bool staticClut = ch_.colour.staticClutEnable;
  // Zeros are written too, to remove the lift that an earlier frame may have set. The lift is 4096
  // for each component.
  ch_.drv.noiProcDrv->CSCOffsetSet(NOI_OUTPUT_CSC, kZeros, withOffsets_ ? kLift : kZeros);
  // The look-up table is used for lifted colours or a static table, and a monochrome image
  // bypasses it in either case.
  drv_.CLUTBypass(IsMonochrome(frame_.meta) || !(withOffsets_ || staticClut));
  frame_.meta.ltmStaticClut = staticClut;
  const std::uint32_t gains[] = {strength_, strength_, strength_};
  drv_.GOC2GainsSet(gains);
}

}  // namespace

void CAlgoControlTq11::LTMSetup(const Frame& frame) {
  // Checked before the object is made, because its constructor dereferences this driver. The
  // object lives for one frame, so its strength, offsets and scales start from their defaults each
  // time, and what must last is kept in the channel.
  if (!frame.ch.drv.clrProcDrv) return;
  ToneMapping(frame, *ChannelAt(group_.syncMasterChannel), group_.syncMasterSeen, *RegConfigsOf(frame.ch).main,
              *ltmAuxPool_)
      .Setup();
}

/*
 * Decides exposure time, gain and flood light for an infrared camera and writes them, with a
 * report for the host, into the frame's metadata. EstimateCurrentBrightness loads `irMeta` from
 * the measured frame, metering the first face or else the scene. SetParamsToMeetTargetEIT then
 * picks the next time, gain and light level by mode and converts them to sensor ticks and lines.
 * GetMetaData runs last, as it reads that decision and uses up the doublet flags that the decision
 * raised. `irMeta` carries state from one frame to the next, so these steps have to keep their
 * order.
 */
#include "camfirm/drivers/Algorithm/3A/CAEAFEIR.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include "camfirm/bases/FloodPulses.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/drivers/Algorithm/3A/BracketRecord.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace AE;

namespace {

constexpr std::uint32_t kMaxIntegrationUs = 16'666;
constexpr std::uint32_t kManualTimeOfIlluminator = 0xca1b;  // Stands for the length of the illuminator's pulse.
constexpr std::uint8_t kBracketModeFirstCoaching = 18;
constexpr std::uint32_t kFaceCodeNear = 2, kFaceCodeFar = 4;
// Reported in place of a rectangle while the face count is zero.
constexpr sCIspFDRect kNoFace = {-1, -1, ~0u, ~0u};

// The head of the host section's `faceMetering` on the IR camera.
struct IRReport {
  // ReportIR copies these fields byte for byte into host metadata, so their order and widths are a
  // layout that the reader depends on.
  std::uint32_t vukMode;
  std::uint32_t faceStatus;
  std::uint32_t vukArgument;
  sCIspFDRect face;
  std::int32_t p90Bin;
};

}  // namespace

CAEAFEIR::CAEAFEIR(const char* name, CObject* parent) : CAEAFE(name, parent) { initIRMeta(); }

void CAEAFEIR::initIRMeta() {
  // Must come first, because the nominal frame rate that is copied next is computed there.
  IRLimitsUpdate();
  irMeta.frameRate = irMeta.nominalFrameRate;
  irMeta.next.expTimeUs = ExposureToExpTimeUS(eitUpdate.exposure);
  irMeta.curEITUs = static_cast<float>(irMeta.next.expTimeUs);
  target.inputTargetBrightness = target.normalTargetBrightness = irAEMetaData::kDefaultTarget;
}

void CAEAFEIR::Initialize() {
  CAEAFE::Initialize();
  target.inputTargetBrightness = target.normalTargetBrightness = irAEMetaData::kDefaultTarget;
  minExpTimeUsSetting_ = kDefaultMinExpTimeUs;
  vukMode_ = kNoVUKMode;
  faceStatus_ = faceCode_ = probeCount_ = 0;
  patternFourOff_ = allPatternSix_ = secondValid_ = doubletPending_ = doubletMode7_ = false;
  SetMaxIntegrationTime(&kMaxIntegrationUs);
}

// The base class goes first, so that the values derived here follow whatever it leaves in
// `limits`.
int CAEAFEIR::InitExposureModeRanges(EITModeRanges* ranges) {
  const int result = CAEAFE::InitExposureModeRanges(ranges);
  IRLimitsUpdate();
  return result;
}

void CAEAFEIR::IRLimitsUpdate() {
  // A setting of zero selects the sensor's own shortest exposure, converted to microseconds.
  minExpTimeUs_ = minExpTimeUsSetting_ != 0 ? minExpTimeUsSetting_ : ExposureToExpTimeUS(limits.minEIT);
  projectorExposure_ = NearestTicks(kProjectorExposureUs);
  irMeta.maxExpTimeUs = ExposureToExpTimeUS(limits.maxEITExtFrame);
  irMeta.minFrameRate = Saturate<std::uint16_t>(VsizeToFrameRate(limits.maxVirtFrmHeight));
  irMeta.nominalFrameRate = Saturate<std::uint16_t>(VsizeToFrameRate(limits.virtFrmHeight));
  // Converts the largest EIT from ticks to microseconds by the ratio of one exposure expressed in
  // both units.
  irMeta.maxEITUs = Quotient(static_cast<float>(limits.maxHighEIT) * static_cast<float>(irMeta.maxExpTimeUs),
                             static_cast<float>(limits.maxEITExtFrame));
}

int CAEAFEIR::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  if (id == AE_PROPERTY_MIN_EXP_TIME) {
    // Both copies are set: the working one makes a nonzero floor effective at once, and the
    // setting lets it survive the next IRLimitsUpdate.
    minExpTimeUs_ = minExpTimeUsSetting_ = value;
  } else if (id == AE_PROPERTY_PATTERN_FOUR_OFF) {
    patternFourOff_ = value != 0;
  } else {
    return CAEAFE::PropertyWrite(id, value);
  }
  return 0;
}

int CAEAFEIR::PropertyRead(std::uint32_t id, std::uint32_t* value) {
  if (id != AE_PROPERTY_PATTERN_FOUR_OFF) return CAEAFE::PropertyRead(id, value);
  *value = patternFourOff_;
  return 0;
}

void CAEAFEIR::SetMiscAEParams(const sAEIRMiscParam* param) {
  switch (param->kind) {
    case sAEIRMiscParam::kVUKMode:
      vukMode_ = param->value;
      vukArgument_ = param->extra;
      break;
    case sAEIRMiscParam::kFaceStatus:
      faceStatus_ = param->value;
      break;
    case sAEIRMiscParam::kThrottled:
      // Only the low byte decides, so a value of 0x100 counts as not throttled.
      allPatternSix_ = static_cast<std::uint8_t>(param->value) != 0;
  }
}

void CAEAFEIR::SetFaceData(const sCIspFDProcDescr* descr, const sCIspFDProcFaceDescr* faces,
                           sCIspMetaDataSharedAE* hostAE) {
  CAEAFE::SetFaceData(descr, faces, hostAE);
  // With no face the code is the near one. A face at exactly kFarFaceDistance is also still near.
  faceCode_ = face.Count() != 0 && FaceDistance() > kFarFaceDistance ? kFaceCodeFar : kFaceCodeNear;
  if (hostAE) hostAE->irWord = faceCode_;
}

std::uint32_t CAEAFEIR::FaceDistance() const { return face.fdAEBlock ? face.fdAEBlock->fdFaceDescr.irDistance : 0; }

// Rounds to the nearest microsecond and saturates at 32 bits. With a clock of 24,000,000 ticks a
// second, 48,000 ticks give 2,000.
std::uint32_t CAEAFEIR::ExposureToExpTimeUS(std::uint64_t ticks) const {
  return Saturate<std::uint32_t>(QuotientNearest(ticks * kMicrosecondsPerSecond, limits.eitClock));
}

std::uint32_t CAEAFEIR::NearestTicks(std::uint64_t microseconds) const {
  return Saturate<std::uint32_t>(QuotientNearest(microseconds * limits.eitClock, kMicrosecondsPerSecond));
}

std::uint32_t CAEAFEIR::VsizeToFrameRate(std::uint32_t lines) const {
  // The result is frames per second in 8.8: a 24,000,000 Hz clock and a frame of 400,000 ticks
  // give 15,360, which is 60 times 256. The clock is widened before the shift because such a
  // product does not fit in 32 bits. Zero lines count as one.
  return Saturate<std::uint32_t>(Quotient(std::uint64_t{limits.eitClock} << 8, limits.Lines(std::max(lines, 1u))));
}

// Judges the measured frame, not the next one. A projector pattern does not count as flood light,
// and neither does a frame without metadata.
bool CAEAFEIR::IsFloodLit() const { return frame.curMetaData && frame.curMetaData->ae.strobe.type == STROBE_FLOOD; }

std::uint32_t CAEAFEIR::IlluminatorLimitUs() const {
  const std::uint32_t limit = frame.curMetaData ? frame.curMetaData->floodExposureLimit : 0;
  // Zero means that no limit was given, so the largest value makes every `std::min` with it a
  // no-op.
  return limit != 0 ? limit : UINT32_MAX;
}

void CAEAFEIR::initVUKAEParams(std::uint32_t expTimeUs, std::uint16_t gain, eStrobeType type) {
  irMeta.curExpTimeUs = expTimeUs;
  // The digital gain falls back to unity here, since only time and analog gain are listed.
  irMeta.next = {expTimeUs, gain};
  irMeta.nextIlluminator = type == STROBE_FLOOD ? irAEMetaData::kFullLevel : 0;
  // The EIT is the time scaled by the gain, so 2,000 us at twice unity gain gives 4,000.
  irMeta.curEITUs = static_cast<float>(gain) * static_cast<float>(expTimeUs) / kUnityGain;
}

void CAEAFEIR::StoreVUKAEParams(bool flood) {
  // The face distance is stored with the exposure, as it stands at the moment of the call.
  vuk_ = {NearestTicks(irMeta.next.expTimeUs), irMeta.next.analogGain, flood ? STROBE_FLOOD : 0u, FaceDistance(), true};
}

void CAEAFEIR::EstimateCurrentBrightness() {
  // The base class has to meter in weighted mode for this one call; the configured mode is put
  // back right after it.
  const std::uint32_t meteringMode = std::exchange(metering.meteringMode, kMeteringWeighted);
  CAEAFE::EstimateCurrentBrightness();
  metering.meteringMode = meteringMode;

  const sMetaData* meta = frame.curMetaData;
  // Frames lit by a projector pattern and bracket frames are not measured. `irMeta` then keeps its
  // earlier readings, and the two lines below publish those again over what the base class has
  // just computed.
  if (meta && (meta->ae.strobe.type == 0 || IsFloodLit()) && !meta->ae.bktValid) fdIrAE(*meta);
  target.inputTargetBrightness = target.targetSceneBrightness = irMeta.targetBrightness;
  metering.weightedBrightness = irMeta.meteredBrightness;
}

void CAEAFEIR::fdIrAE(const sMetaData& meta) {
  irMeta.frameRate = Saturate<std::uint16_t>(VsizeToFrameRate(meta.ae.vFrameSize));
  // Has to be set before the faces are metered, because calculateFaceAverage places the rectangle
  // within this window.
  irMeta.statsWindow = StatsWindow();
  irMeta.curExpTimeUs = ExposureToExpTimeUS(meta.ae.exposure);
  irMeta.next.analogGain = meta.ae.analogGain;
  irMeta.next.digitalGain = meta.ae.ispGain;
  // currentEIT() is in ticks; multiplying by the same exposure's microseconds over its ticks
  // changes the unit and keeps the gain in it.
  irMeta.curEITUs = Quotient(static_cast<float>(currentEIT()) * static_cast<float>(irMeta.curExpTimeUs),
                             static_cast<float>(meta.ae.exposure));
  computeIRExposureParameters(frame.lumaHistogram, ScaleFaces());
}

void CAEAFEIR::computeIRExposureParameters(const std::uint32_t* histogram, std::span<const sCIspFDRect> faces) {
  const std::span bins(histogram, histogram ? kHistogramBins : 0);
  // Looks for the bin where the running count reaches nine tenths of all samples, 900 of 1,000 for
  // example. The 64-bit start value keeps the sum and the multiplication by 9 from overflowing. A
  // null histogram becomes an empty span with a total of zero.
  irMeta.p90Bin = BinReaching(bins, std::accumulate(bins.begin(), bins.end(), std::uint64_t{0}) * 9 / 10);

  irMeta.sceneBrightness = metering.curSceneBrightnessEstimate;
  // Only the first face steers the exposure. `faceBrightness` becomes -1 without a face, while
  // `meteredBrightness` falls back to the scene, so the control always has a reading.
  irMeta.meteredBrightness = faces.empty() ? irMeta.sceneBrightness : calculateFaceAverage(faces[0]);
  irMeta.faceBrightness = faces.empty() ? -1 : static_cast<std::int32_t>(irMeta.meteredBrightness);
  irMeta.targetBrightness = target.inputTargetBrightness;
  std::memcpy(irMeta.irTiles, metering.tileBrightness, sizeof irMeta.irTiles);
  irMeta.irFaceCount = faces.size();
  // Without a face the old rectangle stays, so `irFaceCount` has to be checked before it is used.
  if (!faces.empty()) irMeta.irFaceRect = faces[0];
}

std::uint32_t CAEAFEIR::calculateFaceAverage(const sCIspFDRect& rect) const {
  return CoverFaces(metering.tileBrightness, {&rect, 1}, irMeta.statsWindow).mean;
}

// Splits an EIT in 8.8 microseconds.
irAEMetaData::Setting CAEAFEIR::SplitUs(std::uint64_t eit, std::uint32_t capUs) const {
  // Below the cap, time alone carries the EIT and both gains stay at unity. The fraction of a
  // microsecond is dropped, and the result is raised to the minimum time.
  if (eit >> 8 < capUs) return {std::max(static_cast<std::uint32_t>(eit >> 8), minExpTimeUs_)};
  // At the cap the remainder becomes analog gain in 8.8. An EIT of 3,000 us is 768,000; with a cap
  // of 2,000 us that gives a gain of 384, or 1.5 times. What exceeds maxHighAGC is lost.
  return {capUs, Saturate<std::uint16_t>(std::min<std::uint64_t>(Quotient(eit, capUs), limits.maxHighAGC))};
}

void CAEAFEIR::calculateNextSettings() {
  irAEMetaData& ir = irMeta;
  const auto held = Saturate<std::uint64_t>(ir.curEITUs * kUnityGain);
  // Scales the EIT to the target in one step: a reading of 24 against a target of 48 doubles it. A
  // black reading counts as 1 to avoid dividing by zero.
  const std::uint64_t wanted = held * ir.targetBrightness / std::max(ir.meteredBrightness, 1u);
  const std::uint32_t darkCap = std::min(ir.maxExpTimeUs, limits.maxIntegrationTimeUs);
  const std::uint32_t litCap = std::min(darkCap, IlluminatorLimitUs());
  const bool isLit = IsFloodLit();
  // The time of the last pulse stays when the light goes out, and the gain has to fit it.
  const std::uint32_t lastPulseCap = std::min(litCap, std::max(ir.curExpTimeUs, minExpTimeUs_));
  const auto decide = [&](std::uint64_t eit, std::uint32_t capUs, std::uint16_t level) {
    ir.next = SplitUs(eit, capUs);
    ir.nextIlluminator = level;
  };

  const std::uint32_t mode = target.aeMode;
  // `second_` comes from a lit frame seen during AE_IR_HOLD, so it lapses once the mode is another
  // one.
  if (mode != AE_IR_HOLD) secondValid_ = false;
  switch (mode) {
    case AE_IR_IDLE:
      // The next frame is dark, so the reading is used only if the measured frame was dark too.
      // Otherwise the EIT is held.
      decide(isLit ? held : wanted, isLit ? lastPulseCap : darkCap, 0);
      break;
    case AE_IR_FACE:
    case AE_IR_COACHING:
    case AE_IR_COACHING_FIRST:
    case AE_IR_LOCKED:
      // The reverse of idle: the next frame is lit, so a dark reading only carries the old EIT
      // over.
      decide(isLit ? wanted : held, litCap, ir.projectorLevelA);
      if (isLit) break;
      // Reached only on the change from dark to lit, so the projector frame is requested with that
      // first flood frame and not again while the light stays on.
      doubletPending_ = mode == AE_IR_COACHING || mode == AE_IR_COACHING_FIRST;
      doubletMode7_ = mode == AE_IR_COACHING_FIRST;
      break;
    case AE_IR_HOLD:
      // The correction is worked out but set aside, while the exposure itself is held. Dark frames
      // that follow leave both it and its valid flag alone.
      if (isLit) second_ = SplitUs(wanted, litCap);
      secondValid_ |= isLit;
      decide(held, isLit ? lastPulseCap : litCap, 0);
      break;
    case AE_IR_REPEAT:
      decide(wanted, litCap, isLit ? ir.projectorLevelA : 0);
      break;
    default:
      if (isLit) {
        const bool isInRange = wanted >= std::uint64_t{minExpTimeUs_} * kUnityGain || ir.frameCount <= ir.holdFrame;
        // Light that the host has made with an exposure or a sequence of its own is not exposure's to keep.
        const bool staysLit = isInRange && ir.nextIlluminator != 0;
        // When the light goes out for lack of range, the lit reading says nothing about the dark
        // frame to come, so the EIT is held and may use the longer dark cap.
        decide(isInRange ? wanted : held, staysLit ? litCap : darkCap, staysLit ? ir.projectorLevelB : 0);
      } else if (wanted < std::uint64_t{limits.maxHighAGC} * darkCap) {
        // The longest dark exposure at the highest gain still reaches the target, so no light is
        // needed.
        decide(wanted, darkCap, 0);
      } else {
        // Gain has run out. The first lit frame starts from the full pulse at unity gain, because
        // the dark reading cannot predict the brightness under the flood light.
        ir.holdFrame = ir.frameCount;
        ir.next = {litCap};
        ir.nextIlluminator = ir.projectorLevelB;
      }
  }
  ir.prevSceneBrightness = ir.sceneBrightness;
  ir.prevFaceBrightness = ir.faceBrightness;
  ++ir.frameCount;
}

// Lengthens a frame whose pulse would begin less than `periodUs` after the one before, which lasts `lastExpTimeUs` or,
// while the settings stay, as long as its own. Exposures end a frame's length apart, so a longer one begins sooner
// after the last.
std::uint32_t CAEAFEIR::WithIlluminatorRest(std::uint32_t frameSize, std::uint32_t expTimeUs,
                                            std::uint32_t lastExpTimeUs, std::uint32_t periodUs) const {
  // For a 33,333 us frame and an exposure growing from 2,000 to 5,000 us, the gap is 33,333 +
  // 2,000 - 5,000 = 30,333 us. If the exposure shrinks or stays, the gap is the whole frame.
  const std::uint64_t gapUs = DifferenceOrZero(
      std::uint64_t{ExposureToExpTimeUS(limits.Lines(frameSize))} + std::min(lastExpTimeUs, expTimeUs), expTimeUs);
  if (gapUs >= periodUs) return frameSize;
  // The missing time is turned into lines. The division drops its remainder, so one more line
  // makes sure that the period is reached.
  return frameSize + Quotient(NearestTicks(periodUs - gapUs), limits.virtFrmWidth) + 1;
}

void CAEAFEIR::SetParamsToMeetTargetEIT(std::uint64_t, EITUpdateParams* update, std::uint32_t) {
  calculateNextSettings();
  NextSettingsWrite(update);
}

// A frozen exposure is not measured anew.
void CAEAFEIR::SplitFrozen(std::uint64_t eit) {
  // Turns an EIT in ticks into the 8.8 microseconds that SplitUs expects: at 24,000,000 ticks a
  // second, 48,000 becomes 2,000 times 256, or 512,000.
  irMeta.next = SplitUs(Quotient(eit * kMicrosecondsPerSecond * kUnityGain, limits.eitClock),
                        std::min(irMeta.maxExpTimeUs, limits.maxIntegrationTimeUs));
  NextSettingsWrite(&eitUpdate);
}

void CAEAFEIR::NextSettingsWrite(EITUpdateParams* update) {
  // A reference, so that the limit applied below also lands in `irMeta`, where StoreVUKAEParams
  // picks the time up.
  irAEMetaData::Setting& next = irMeta.next;
  const bool lights = irMeta.nextIlluminator != 0 && target.aeMode != AE_IR_IDLE;
  if (lights) next.expTimeUs = std::min(next.expTimeUs, IlluminatorLimitUs());

  // The light goes out with its last pulse's time, since a new one would take a frame more, with a pulse too many.
  const sAEMetaData* current = frame.curMetaData ? &frame.curMetaData->ae : nullptr;
  const bool goesOut = IsFloodLit() && (target.aeMode == AE_IR_IDLE || target.aeMode == AE_IR_HOLD);
  const bool isLocked = current && (goesOut || target.aeMode == AE_IR_LOCKED);
  // A locked exposure is copied in ticks instead of being converted back from microseconds, so
  // rounding cannot change it.
  update->exposure = isLocked ? current->exposure : NearestTicks(next.expTimeUs);
  // The frame is at least the nominal height and grows with a long exposure, up to the tallest
  // frame.
  update->vFrameSize = std::min(std::max(limits.virtFrmHeight, Quotient(update->exposure, limits.virtFrmWidth)),
                                limits.maxVirtFrmHeight);
  if (lights)
    update->vFrameSize =
        WithIlluminatorRest(update->vFrameSize, next.expTimeUs, irMeta.curExpTimeUs, FloodPeriodUs(target.aeMode));
  update->analogGain = next.analogGain;
  update->ispGain = next.digitalGain;
  update->sifrOn = update->sifrHeld = 0;
  update->gainRatio = kUnityGain;
  // Computed from `update` itself, so it has to follow the exposure and the gains.
  update->eit = ComputeEIT(update, evMinus.evMinusGain);

  const bool isSame = current && update->exposure == current->exposure;
  // An unchanged time is not sent again unless an update is forced. A locked time is withheld even
  // then, while the other updates in kIRUpdate still go out.
  const bool keepsTime = isLocked || (isSame && !convergence.forceUpdate);
  update->updateFlags = keepsTime ? kIRUpdate & ~kAEUpdateExposure : kIRUpdate;
}

void CAEAFEIR::GetMetaData(const sMetaData* meta, sAEMetaData* result, sCIspMetaDataSharedAE* hostAE,
                           const sFlashMetaData* flashMeta, const sCIspMetaDataSharedCTMStats* ctm) {
  CAEAFE::GetMetaData(meta, result, hostAE, flashMeta, ctm);
  // The cast is unchecked, so callers must pass an object that really is an sAEMetaDataExt.
  auto& out = static_cast<sAEMetaDataExt&>(*result);
  if (out.updateFlags & kAEUpdateProjectorMode) {
    // A projector mode takes precedence over the flood decision when both flags are set.
    out.projector = projectorMode_;
  } else if (out.updateFlags & kAEUpdateStrobe) {
    out.strobe = StrobeOf(target.aeMode != AE_IR_IDLE && irMeta.nextIlluminator != 0 ? STROBE_FLOOD : 0u);
  }
  out.irParameter = vukMode_;

  // Brackets and manual exposures keep their own way into capture.
  if (!out.bktValid && out.aeSequenceMode == kAESequenceRegular) {
    if (target.aeMode == AE_IR_REPEAT) {
      out.aeSequenceMode = kAESequenceRepeatIRExposure;
    } else if (doubletPending_ && out.updateFlags != 0) {
      DoubletWrite(out);
    }
  }
  // A doublet request lasts for one call. If a bracket or a manual exposure had the frame, the
  // request is dropped and not postponed.
  doubletPending_ = doubletMode7_ = false;
  if (LogsFrames(*meta) && out.updateFlags != 0) UpdateLog(out);
  ReportIR(out, hostAE);
}

// A projector frame, followed by the flood frame that was decided.
void CAEAFEIR::DoubletWrite(sAEMetaDataExt& out) const {
  EITUpdateParams &dots = out.bktPrimary[0], &flood = out.bktPrimary[1];
  flood = eitUpdate;
  // The full set of flags is restored, since NextSettingsWrite may have left out the exposure, and
  // the projector frame before this one has a different time.
  flood.updateFlags = kIRUpdate;
  flood.bktMode = kAEBracketModeNone;
  flood.bktIndex = flood.bktFirst = flood.bktLast = 0;
  // Copied only after the flood entry's bracket fields are cleared, so both entries start alike,
  // with the same frame length. Time, gains and EIT are then replaced.
  dots = flood;
  dots.exposure = projectorExposure_;
  dots.analogGain = dots.ispGain = kUnityGain;
  dots.eit = ComputeEIT(&dots, evMinus.evMinusGain);
  if (doubletMode7_) dots.bktMode = kBracketModeFirstCoaching;
  out.bktStrobe[0] = StrobeOf(kStrobeCoaching);
  out.bktStrobe[1] = StrobeOf(STROBE_FLOOD);
  out.aeSequenceMode = kAESequenceList;
  out.bktCount = 2;
}

bool CAEAFEIR::LogsFrames(const sMetaData& meta) const { return meta.irTrace || DbgLevel() > kDbgWarnings; }

void CAEAFEIR::UpdateLog(const sAEMetaDataExt& out) const {
  // Takes ticks and keeps the microseconds as decimals, so 2,940 us is printed as 2.940.
  const auto ms = [this](std::uint64_t ticks) { return ExposureToExpTimeUS(ticks) / 1000.0; };
  if (out.aeSequenceMode != kAESequenceList) {
    CLogger::Print("AE-IR:AE# (0x%x, %d), exp %.3f(%u), vTime %.3f, ag 0x%x, aemode %u, ir %u\n", out.updateFlags,
                   out.aeSequenceMode, ms(out.exposure), out.exposure, ms(limits.Lines(out.vFrameSize)), out.analogGain,
                   target.aeMode, out.strobe.type);
    return;
  }
  // Each entry is paired with the strobe of the same index, so both arrays must be filled up to
  // `bktCount`.
  for (std::uint32_t i = 0; i < out.bktCount; ++i) {
    const EITUpdateParams& entry = out.bktPrimary[i];
    CLogger::Print("AE-IR:AE#%u (0x%x, %d)(ec %d), exp %.3f(%u), vTime %.3f, ag 0x%x, aemode %u, ir %u\n", i,
                   entry.updateFlags, out.aeSequenceMode, out.bktCount, ms(entry.exposure), entry.exposure,
                   ms(limits.Lines(entry.vFrameSize)), entry.analogGain, target.aeMode, out.bktStrobe[i].type);
  }
}

void CAEAFEIR::ReportIR(sAEMetaData& out, sCIspMetaDataSharedAE* hostAE) const {
  // Set before the early return, so the mode is reported even when there is no host section.
  out.strobeMode = target.aeMode;
  if (!hostAE) return;
  const IRReport report = {vukMode_, faceStatus_, vukArgument_,
                           face.Count() != 0 ? face.fdAEBlock->fdFaceRectsRaw[0] : kNoFace, irMeta.p90Bin};
  std::memcpy(hostAE->faceMetering, &report, sizeof report);
  hostAE->irWord = faceCode_;
  metering.grid.Pack(metering.tileBrightness, hostAE->tileMatrix);
}

void CAEAFEIR::GetMetaDataExpManual(const sMetaData* meta, sAEMetaDataExt* out, CAEManualExposureGainSet* request,
                                    sCIspMetaDataSharedAE* hostAE, const sCIspMetaDataSharedCTMStats* ctm,
                                    const SensorConfigParams* sensor) {
  // The marker is replaced in the caller's request itself, so the base class below sees an
  // ordinary time in microseconds.
  if (request->manualTimeUs == kManualTimeOfIlluminator && meta->floodExposureLimit != 0)
    request->manualTimeUs = meta->floodExposureLimit;
  if (request->HasProjector()) {
    // The mode is kept in a member because GetMetaData writes it out when it finds the flag. Both
    // are set before the base class handles the request.
    projectorMode_ = request->projector;
    eitUpdate.updateFlags |= kAEUpdateProjectorMode;
  }
  CAEAFE::GetMetaDataExpManual(meta, out, request, hostAE, ctm, sensor);
}

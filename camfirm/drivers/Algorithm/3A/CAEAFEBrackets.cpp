// Brackets in the classic format: steps of exposure, kinds of exposure, or explicit times and gains.

#include <algorithm>
#include <utility>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/Algorithm/3A/BracketRecord.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "drivers/Algorithm/3A/CAEAFE";

// The kinds of a bracket; any other is a long exposure of the same brightness.
constexpr std::int16_t kKindShort = 0;
constexpr std::int16_t kKindMetered = 2;

constexpr std::uint32_t kMeteredGainCap = 0x7800;
constexpr std::uint32_t kFixedIRFrameLines = 348;
// The lens's travel time. AdjustBracketingVsizeForFocus turns it into lines and adds them to a
// frame after which the focus position changes.
constexpr std::uint32_t kLensMoveUs = 16'000;

// Channel 1 has the tele camera.
eCAETableType StillTable(bool isTele) { return isTele ? AE_TABLE_TELE_STILL : AE_TABLE_STILL; }
eCAETableType LongTable(bool isTele) { return isTele ? AE_TABLE_TELE_LONG : AE_TABLE_OIS_LONG; }

// The host's lists are in the order of the preview: first the camera that delivers it.
std::uint32_t OwnList(const sMetaData& meta) { return meta.prevMS ? 0 : 1; }

// The same list entry is a step of exposure in the EV modes and a kind in the modes by kind. The
// cast to a signed type lets steps be negative: a stored 0xFFFF reads as -1.
std::int16_t StepOf(const sAEBracketingParams& params, std::uint32_t list, std::uint32_t index) {
  return static_cast<std::int16_t>(params.exposures.value[list][index]);
}

}  // namespace

// Lowers the limits for the duration of a bracket; 0 for either argument leaves that limit as it
// is. The limits in force are saved over any saved earlier, so a restore has to come before the
// next call, or the lowered values would be taken for the normal ones. The EV-minus gain is saved
// in either case.
void CAEAFE::SetBracketingConstraints(std::uint32_t maxExposureMs, std::int16_t gainCap) {
  StoreAEParams(&flash.flashOffParams);
  bracket.savedEvMinusGain = evMinus.evMinusGain;
  if (maxExposureMs != 0) {
    // The product needs 64 bits: a clock of 500,000,000 ticks a second and 100 ms give
    // 50,000,000,000 before the division and 50,000,000 ticks after it.
    const std::uint64_t ticks = std::uint64_t{limits.eitClock} * maxExposureMs / 1000;
    bracket.savedMaxEITOfOneFrame = limits.maxEITOfOneFrame;
    bracket.savedMaxEITExtFrame = limits.maxEITExtFrame;
    bracket.bktTimeLimited = true;
    LimitIntegration(ticks);
  }
  if (gainCap != 0) {
    bracket.savedMaxHighAGC = limits.maxHighAGC;
    bracket.savedMaxAGC = limits.maxAGC;
    bracket.bktGainLimited = true;
    limits.maxHighAGC = limits.maxAGC = static_cast<std::uint16_t>(gainCap);
  }
  if (maxExposureMs != 0 || gainCap != 0) RebuildRanges();
}

// Puts back just the limits whose flag is set, because the other saved fields may hold values of
// an earlier bracket. The flags are cleared at the end, so a second call changes nothing.
void CAEAFE::RestoreBracketLimits() {
  if (bracket.bktTimeLimited) {
    limits.maxEITOfOneFrame = bracket.savedMaxEITOfOneFrame;
    limits.maxEITExtFrame = bracket.savedMaxEITExtFrame;
  }
  if (bracket.bktGainLimited) {
    limits.maxAGC = bracket.savedMaxAGC;
    limits.maxHighAGC = bracket.savedMaxHighAGC;
  }
  if (bracket.bktTimeLimited || bracket.bktGainLimited) RebuildRanges();
  bracket.bktTimeLimited = bracket.bktGainLimited = false;
}

// The EV-minus gain has no flag of its own and is written back each time, so
// SetBracketingConstraints must have run before.
void CAEAFE::RestoreBracketingConstraints() {
  RestoreBracketLimits();
  convergence.forceUpdate = true;
  evMinus.evMinusGain = bracket.savedEvMinusGain;
}

// The last step of each split, once exposure and gains are final. It recomputes the EIT from the
// settings really chosen, and the callers derive the bracket's ratio from that. It also replaces
// update flags that the record brought along from an earlier frame.
void CAEAFE::NoteBracketSplit(EITUpdateParams& record) {
  split.lastSplit = {record.exposure, record.analogGain, record.ispGain};
  record.updateFlags = kAEUpdateRegular;
  record.eit = ComputeEIT(&record, evMinus.evMinusGain);
}

// `scale` converts this camera's EITs to those of the camera that the record is for.
void CAEAFE::SplitBracketByStep(const BracketRequest& request, std::int16_t stops, float scale,
                                EITUpdateParams& record) {
  // The bounds are applied in this camera's own units, before the scale. The EV-minus gain is
  // taken out here because ComputeEIT is given it again in NoteBracketSplit; otherwise it would
  // count twice.
  const std::uint64_t own = WithoutGain(Usable(Scaled(request.baseEIT, StopsToFactor(stops))), evMinus.evMinusGain);
  const std::uint64_t eit = scale == 1 ? own : Scaled(own, scale);
  const std::uint32_t frameSize = request.meta.ae.requestedFrameSize;
  if (tables.byType[AE_TABLE_BRACKET_STEPS].source == kTableDefault) {
    SetParamsToMeetTargetEIT(eit, &record, frameSize);
  } else {
    SetParamsToMeetTargetEIT(eit, AE_TABLE_BRACKET_STEPS, &record, {.frameSize = frameSize});
  }
  NoteBracketSplit(record);
  // The base is scaled like the target, so that both EITs are in the units of the record's camera.
  // The record's own EIT is used rather than the requested one, so the ratio shows what limits and
  // rounding left. It is kept from becoming 0.
  record.bktRatio = std::max(RatioOf(Scaled(request.baseEIT, scale), record.eit), 1u);
  record.bktEV = stops;
  // The kind is an unsigned byte, so a step of -2 is stored as 254; bktEV above keeps the sign.
  record.bktKind = static_cast<std::uint8_t>(stops);
}

// Splits the base exposure for one camera. The kind selects the exposure table, and a metered
// bracket gets its EIT from MeteredEIT and is exempt from the EIT clamp. The frame limit is off
// for each kind, which is why BuildBracket bounds the frame size of a pair afterwards.
void CAEAFE::SplitBracketByKind(const BracketRequest& request, std::int16_t kind, bool forPartner, bool raisesGainCap,
                                EITUpdateParams& record) {
  // The comparison flips the camera for a partner's record: a request on the tele channel gives
  // tele for itself (true != false) and not tele for its partner (true != true). On another
  // channel it is the other way round.
  const bool isTele = (request.meta.chIndex == kTeleChannel) != forPartner, isMetered = kind == kKindMetered;
  const float scale = forPartner ? request.partnerScale : 1;
  const std::uint64_t own = isMetered ? MeteredEIT(request.baseEIT, !forPartner) : request.baseEIT;
  // The cap is meant for the one split that follows. It is set back to 0 right after it, so that
  // later splits do not inherit it.
  if (isMetered && raisesGainCap && request.meta.chIndex == kWideChannel) limits.blankGainCap = kMeteredGainCap;
  SetParamsToMeetTargetEIT(
      forPartner ? Scaled(own, scale) : own, kind == kKindShort ? StillTable(isTele) : LongTable(isTele), &record,
      {.noFrameLimit = true, .noEITClamp = isMetered, .frameSize = request.meta.ae.requestedFrameSize});
  limits.blankGainCap = 0;
  // A metered bracket goes without a second exposure. This is settled before NoteBracketSplit,
  // which computes the EIT from the whole record.
  if (isMetered) record.sifrOn = record.sifrHeld = 0;
  NoteBracketSplit(record);
  record.bktRatio = std::max(RatioOf(Scaled(request.baseEIT, scale), record.eit), 1u);
  record.bktEV = StopsOf(request.baseEIT, record.eit);
  record.bktKind = static_cast<std::uint8_t>(kind);
}

// Takes the host's exposure and gain as they are, without an exposure table, and leaves the ISP
// gain at unity. NoteBracketSplit has to come before RelateTo, since it fills in the EIT that is
// set against the base.
void CAEAFE::SetUpBktEitUpdateParam(std::uint32_t exposure, std::uint32_t frameSize, std::uint16_t gain,
                                    std::uint8_t index, std::uint8_t count, std::uint64_t baseEIT) {
  eitUpdate.exposure = exposure;
  eitUpdate.vFrameSize = frameSize;
  eitUpdate.analogGain = gain;
  eitUpdate.ispGain = kUnityGain;
  eitUpdate.bktKind = 0;
  NoteBracketSplit(eitUpdate);
  Stamp(eitUpdate, index, count);
  RelateTo(baseEIT, eitUpdate);
}

// Builds bracket `index` from the host's times and gains: for this camera, and for `partner` if there is one.
void CAEAFE::BuildExplicitBracket(const BracketRequest& request, const sAEBracketingParams& params, std::uint8_t index,
                                  EITUpdateParams* partner) {
  const sAEBracketingExposures& lists = params.exposures;
  // A time below the shortest exposure, 0 included, is raised to minEIT, and one that does not fit
  // in 32 bits is saturated.
  const auto ticks = [this](std::uint32_t us) { return Saturate<std::uint32_t>(std::max(limits.minEIT, TicksOf(us))); };
  struct Setting {
    std::uint32_t exposure;
    std::uint16_t gain;
  };
  Setting own = {ticks(lists.time[index]), lists.gain[index]};
  Setting other = partner ? Setting{ticks(lists.secondTime[index]), lists.secondGain[index]} : own;
  // The host's first list belongs to the camera that delivers the preview. If that is the partner,
  // this camera's setting is in the second list. Without a partner just the first list is read,
  // and it is this camera's.
  if (partner && OwnList(request.meta) != 0) std::swap(own, other);

  // The second exposure stays as the stream has it.
  const std::int32_t streamSifr = frame.sifrEnabled ? updates.pendingUpdate.sifrOn : 0;
  // A negative value means that the stream leaves the choice open, and DecideSifr makes it for
  // this exposure. 0 or a positive value is copied as it is. With the second exposure disabled the
  // value is 0, so it stays off.
  if (streamSifr < 0) DecideSifr(WithGain(own.exposure, own.gain), eitUpdate);
  if (streamSifr >= 0) eitUpdate.sifrOn = streamSifr;
  eitUpdate.sifrHeld = false;
  const bool hasSecond = eitUpdate.sifrOn != 0;
  // One frame size serves both cameras, so the longer exposure counts. With exposures of 3,000,000
  // and 1,500,000 ticks and lines of 1000 ticks it is 3000 lines; a second exposure with 8 blank
  // lines makes that 3008, and 3009 for a pair.
  const std::uint32_t lines = Quotient(std::max(own.exposure, other.exposure), limits.virtFrmWidth) +
                              (hasSecond ? sifr.sifrBlankLines + (partner != nullptr) : 0);
  const std::uint32_t frameSize = Clamp(lines, request.meta.ae.requestedFrameSize, kBracketFrameLinesMax);

  const auto build = [&](Setting setting) {
    // The second exposure is a quarter of the first, but no longer than its blank lines. With
    // lines of 1000 ticks and 50 blank lines, a first exposure of 400,000 ticks would give 100,000
    // and is held to 50,000.
    eitUpdate.sifrExposure =
        hasSecond ? std::min<std::uint64_t>(setting.exposure / 4, limits.Lines(sifr.sifrBlankLines)) : 0;
    eitUpdate.sifrAnalogGain = hasSecond ? setting.gain : 0;
    eitUpdate.sifrIspGain = hasSecond ? kUnityGain : 0;
    eitUpdate.sifrBlankLines = hasSecond ? sifr.sifrBlankLines : 0;
    SetUpBktEitUpdateParam(setting.exposure, std::max(frameSize, limits.virtFrmHeight), setting.gain, index,
                           params.settings.count, request.baseEIT);
    return eitUpdate;
  };
  // The output starts at the request's first bracket, while the host's lists start at 0. For a
  // request that begins at bracket 4, bracket 5 goes to slot 1.
  request.out.bktPrimary[index - request.first] = build(own);
  if (partner) *partner = build(other);
}

// Builds one bracket and, in the paired modes, its partner's record. eitUpdate is the working
// record: the splits change it in place, and a copy goes to the output at the end.
void CAEAFE::BuildBracket(const BracketRequest& request, const sAEBracketingParams& params, std::uint8_t index) {
  const std::uint32_t mode = params.settings.mode, list = OwnList(request.meta);
  EITUpdateParams& partner = request.out.bktSecondary[index - request.first];
  // The host's manual flag goes before the mode. Both explicit paths fill the output themselves
  // and skip the stamping below, which SetUpBktEitUpdateParam does for them.
  if (params.settings.manual) return BuildExplicitBracket(request, params, index, nullptr);
  if (mode == kBracketPairManual) return BuildExplicitBracket(request, params, index, &partner);
  if (mode == kBracketNothing || mode > kBracketPairManual) return;

  const bool isPair = mode >= kBracketPairEV;
  const std::int16_t step = StepOf(params, isPair ? list : 0, index), partnerStep = StepOf(params, 1 - list, index);
  // The partner's slot still holds what an earlier frame left there. This copy supplies the fields
  // that the splits do not set, such as the mode.
  if (isPair) partner = eitUpdate;
  switch (mode) {
    case kBracketSame:
      SplitBracketByKind(request, kKindShort, /*forPartner=*/false, /*raisesGainCap=*/false, eitUpdate);
      // The split has stored kKindShort; the host gets back the value from its own list instead.
      eitUpdate.bktKind = static_cast<std::uint8_t>(step);
      break;
    case kBracketByKind:
      SplitBracketByKind(request, step, /*forPartner=*/false, ThisBoard().raisesGainCapInBrackets, eitUpdate);
      break;
    case kBracketPairEV:
    case kBracketPairEVAlternative:
      SplitBracketByStep(request, step, 1, eitUpdate);
      SplitBracketByStep(request, partnerStep, request.partnerScale, partner);
      // Both cameras must run with the same frame length to stay in step. Steps are held to the
      // bracket's own maximum, whereas the pairs by kind below may use the sensor's longest frame.
      ShareFrameSize(eitUpdate, partner, kBracketFrameLinesMax);
      break;
    case kBracketPairSame:
    case kBracketPairByKind: {
      const bool isSame = mode == kBracketPairSame, raisesGainCap = ThisBoard().raisesGainCapInPairedBrackets;
      SplitBracketByKind(request, isSame ? kKindShort : step, /*forPartner=*/false, raisesGainCap, eitUpdate);
      SplitBracketByKind(request, isSame ? kKindShort : partnerStep, /*forPartner=*/true, raisesGainCap, partner);
      ShareFrameSize(eitUpdate, partner, limits.maxVirtFrmHeight);
      break;
    }
    default:
      SplitBracketByStep(request, step, 1, eitUpdate);
      eitUpdate.bktRatio = RatioOf(request.baseEIT, currentEIT());
  }
  Stamp(eitUpdate, index, params.settings.count);
  if (isPair) Stamp(partner, index, params.settings.count);
  request.out.bktPrimary[index - request.first] = eitUpdate;
}

// The mode and the cleared user fields go into eitUpdate first, since each record is copied from
// it. The ratios are linked after the loop, because a record's link to the next one needs both to
// exist. The header and the general metadata come last, over the finished records.
void CAEAFE::GetMetaDataBracketing(const BracketRequest& request, const sAEBracketingParams& params) {
  eitUpdate.bktMode = static_cast<std::uint8_t>(params.settings.mode);
  eitUpdate.bktTag = eitUpdate.bktExtendFrame = eitUpdate.bktUser0 = eitUpdate.bktUser1 = 0;
  for (std::uint8_t i = request.first; i < request.end; ++i) BuildBracket(request, params, i);
  LinkRatios(request.out.bktPrimary, request.Count());
  LinkRatios(request.out.bktSecondary, request.Count());
  BracketHeaderWrite(request.out, params.settings.mode, request.Count(), params.settings.multiChannel);
  GetMetaData(&request.meta, &request.out, request.hostAE, nullptr, nullptr);
}

void CAEAFE::LogWrongBracketMode(std::uint32_t mode) const {
  if (LogsErrors()) FFW_ERROR("%s: Wrong type of bracketing mode (%d) go to RGB+IR", Name(), mode);
}

// The primary records are brackets of the RGB image, and the secondary ones are frames with a
// fixed infrared exposure. A mode outside the known range is logged and gets no records, but the
// header and the metadata are still written.
void CAEAFE::GetMetaDataRGBIRBracketing(const BracketRequest& request, const sAEBracketingParams& params) {
  const std::uint32_t mode = params.settings.mode;
  const bool isKnown = mode >= kBracketPairEV && mode <= kBracketPairSame;
  sAEMetaDataExt& out = request.out;
  eitUpdate.bktMode = static_cast<std::uint8_t>(mode);
  if (!isKnown) LogWrongBracketMode(mode);
  for (std::uint32_t i = request.first, k = 0; isKnown && i < request.end; ++i, ++k) {
    if (mode == kBracketPairSame) {
      SplitBracketByKind(request, kKindShort, /*forPartner=*/false, /*raisesGainCap=*/false, eitUpdate);
    } else {
      SplitBracketByStep(request, StepOf(params, 0, i), 1, eitUpdate);
    }
    eitUpdate.vFrameSize = std::min(eitUpdate.vFrameSize, kBracketFrameLinesMax);
    eitUpdate.bktTag = eitUpdate.sifrOn = eitUpdate.sifrHeld = 0;
    Stamp(eitUpdate, i, params.settings.count);
    // The secondary record starts as a copy, so it shares the index and the stamps of its RGB
    // frame. MakeFixedIR then gives it the fixed frame length and exposure.
    out.bktPrimary[k] = out.bktSecondary[k] = eitUpdate;
    MakeFixedIR(out.bktSecondary[k], kFixedIRFrameLines, evMinus.evMinusGain);
    out.bktStrobe[k] = StrobeOf(params.projector.illumination.strobePattern[i]);
  }
  // The loop clears these as well, but it does not run for an unknown mode, and GetMetaData below
  // must not find a second exposure in either case.
  eitUpdate.sifrOn = eitUpdate.sifrHeld = 0;
  LinkRatios(out.bktPrimary, request.Count());
  BracketHeaderWrite(out, mode, request.Count(), params.settings.multiChannel);
  out.irParameter = kNoIRParameter;
  out.irFixedExposure = kFixedIRExposure;
  GetMetaData(&request.meta, &out, request.hostAE, nullptr, nullptr);
}

// A frame after which the lens moves is lengthened, so that the lens is at rest before the next exposure begins.
void CAEAFE::AdjustBracketingVsizeForFocus(const BracketRequest& request, const sAEBracketingParams& params) {
  sAEMetaDataExt& out = request.out;
  // Rounds up, so that a part of a line gets a whole one: 1001 ticks with lines of 1000 ticks take
  // 2 lines.
  const auto linesFor = [this](std::uint64_t ticks) {
    return Saturate<std::uint32_t>(QuotientUp(ticks, limits.virtFrmWidth));
  };
  const auto adjust = [&](EITUpdateParams* record, std::uint32_t list, std::uint32_t i) {
    const std::uint16_t* position = &params.focus.position[list][i];
    const bool isLast = i + 1 == request.end;
    record->bktFocusPos = static_cast<std::int16_t>(*position);
    record->updateFlags &= ~kAEUpdateFocusPosition;
    // The lens is taken to be at 0 before the host's first bracket. `i` counts in the host's list,
    // so a request that starts later compares with its true predecessor.
    if (*position != (i == 0 ? 0 : position[-1])) record->updateFlags |= kAEUpdateFocusPosition;
    // After the last bracket the lens returns to 0, so a last position other than 0 counts as a
    // move too.
    if (*position == (isLast ? 0 : position[1])) return false;
    // The frame must hold the lens's move and the whole next exposure. With 100 ticks per
    // microsecond and lines of 1000 ticks the move takes 1600 lines; a next exposure of 500,000
    // ticks adds 500, so the frame grows by 2100. The last bracket is followed by the stream's
    // exposure. The records must therefore be complete before this runs.
    record->vFrameSize +=
        linesFor(TicksOf(kLensMoveUs)) + linesFor(isLast ? request.meta.ae.exposure : record[1].exposure);
    return true;
  };
  const auto setFocusMove = [&out](std::uint32_t k, bool moves) {
    out.bktPrimary[k].bktFocusMove = out.bktSecondary[k].bktFocusMove = moves;
    out.bktFocusMoveCount += moves;
  };

  out.bktFocusMoveCount = 0;
  // Starts as false, which also keeps the first pass from looking at the record before slot 0.
  bool hasMoved = false;
  for (std::uint32_t i = request.first, k = 0; i < request.end; ++i, ++k) {
    // Only a move that is too long for any frame needs a frame of its own.
    setFocusMove(k, hasMoved && out.bktPrimary[k - 1].vFrameSize > kBracketFrameLinesMax);
    hasMoved = adjust(&out.bktPrimary[k], OwnList(request.meta), i);
    // The operator |= runs the second adjustment even if the first camera has moved. With || the
    // partner's position and flags would not be written.
    hasMoved |= adjust(&out.bktSecondary[k], 1 - OwnList(request.meta), i);
    // No cap applies here: the next pass compares this length with kBracketFrameLinesMax to decide
    // whether the move needs a frame of its own.
    ShareFrameSize(out.bktPrimary[k], out.bktSecondary[k], UINT32_MAX);
  }
  // The first slot was marked as not moving in the loop, so marking it here counts its move once.
  if (out.bktPrimary[0].bktFocusPos != 0 || out.bktSecondary[0].bktFocusPos != 0) setFocusMove(0, true);
}

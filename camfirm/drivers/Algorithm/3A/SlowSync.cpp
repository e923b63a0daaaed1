/*
 * Plans one flash shot from the tiles of two metered frames, one without flash and one with the
 * preflash. Run leads through the steps: targets, light maps and their means, faces, comparison
 * with the last plan, then times and gain, which are limited and stored. The steps pass results on
 * through members, above all the targets and the means, so their order matters. The maps, the
 * previous decision and the report live in the algorithm's state and outlast the planner. Times
 * are in ticks of the exposure clock, and a gain of 1 is unity.
 */
#include "camfirm/drivers/Algorithm/3A/SlowSync.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"

// Two targets give two equations: the whole scene is to reach one brightness, and what the flash lights a higher one.
// Their solution is the share of the exposure that the flash lights. The exposure itself comes from the table for long
// exposures. If the times do not fit the flash or the sensor's read-out, the flash lights as much of the exposure as it
// can, and failing that an ordinary flash is used. A scene that has not changed since the last flash keeps that
// decision, and the numbers move by little more than the scene did.

using namespace AE;

namespace {

constexpr float kTargetMax = 180;
constexpr float kGainPreferredMax = 16;
constexpr float kGainMax = 96;
constexpr float kShortestFlashSeconds = 0.001f;
constexpr float kLuxDivisor = 100'000;
constexpr std::uint32_t kNearClipping = 850;
constexpr std::uint64_t kMemoryTimeCodes = 72'000'000;
constexpr float kSameSceneChange = 0.15f;
// The least tolerance for following a previous value, so that even an unchanged scene lets the
// numbers move by 10 %.
constexpr float kLeastChange = 0.1f;
constexpr std::uint32_t kChangeBlock = 4;  // Tiles.

// Makes up for the flash's fall-off, from 1 in the centre to 1.6 or 1.7 in the corners.
float FlashTileGain(std::uint32_t row, std::uint32_t column) {
  // Both coordinates run from -1 to 1, so the squares add up to 2 in a corner and the board's
  // fall-off counts in full there. The middle of an edge gets half of it.
  constexpr float kCentre = (kWeightGridSize - 1) / 2.f;
  const float y = static_cast<float>(row) / kCentre - 1, x = static_cast<float>(column) / kCentre - 1;
  return 1 + ThisBoard().flashFallOff * (x * x + y * y) / 2;
}

// The brightest of a tile and its neighbours. The tiles on an edge have no neighbours across it.
std::uint32_t Dilated(TileGrid grid, const TileMatrix& tiles, std::uint32_t row, std::uint32_t column) {
  // In the first and the last row both vertical neighbours are dropped, and likewise for columns.
  // This keeps the unsigned indices from wrapping below 0 or leaving the grid.
  const std::uint32_t reachY = row != 0 && row + 1 < grid.numTilesY,
                      reachX = column != 0 && column + 1 < grid.numTilesX;
  std::uint32_t brightest = 0;
  for (std::uint32_t y = row - reachY; y <= row + reachY; ++y)
    for (std::uint32_t x = column - reachX; x <= column + reachX; ++x) brightest = std::max(brightest, tiles[y][x]);
  return brightest;
}

// The mean change of a map, in which motion within a block cancels out.
float ChangeOf(TileGrid grid, const LuxMap& before, const LuxMap& now) {
  float blocks[kTileRowsMax / kChangeBlock][kTileColumnsMax / kChangeBlock] = {};
  // Differences keep their sign within a block of 4 by 4 tiles. A light that moves from one tile
  // to the next adds and subtracts the same amount there, and counts only if it crosses into
  // another block.
  grid.ForEach([&](auto y, auto x) { blocks[y / kChangeBlock][x / kChangeBlock] += before[y][x] - now[y][x]; });
  float sum = 0;
  for (const auto& row : blocks)
    for (float block : row) sum += std::abs(block);
  return Quotient(sum, static_cast<float>(grid.numTiles()));
}

// Limits a value to a band around the previous one: with 100 before and a change of 0.1, a value
// of 130 becomes 110.
float Near(float value, float previous, float change) {
  return Clamp(value, previous * (1 - change), previous * (1 + change));
}

// Serves a single run. It holds references to the algorithm's state, so what it stores there takes
// effect at once, and both the algorithm and the request must outlive it.
class Planner {
 public:
  Planner(CAEAFE& algorithm, const SlowSyncRequest& request)
      : algorithm_(algorithm),
        request_(request),
        flash_(algorithm.flash),
        memory_(algorithm.slowSync),
        report_(algorithm.slowSync.report),
        grid_(algorithm.metering.grid),
        shortestFlash_(static_cast<float>(algorithm.limits.eitClock) * kShortestFlashSeconds) {}

  // Measure resets the report and must come before anything that writes to it. Faces are blended
  // in before Steady, so that the remembered means include them and are compared like with like.
  // The returned target and light include the changes that Solve makes to the target.
  OrdinaryFlash Run() {
    ChooseTargets();
    const bool hasFlashLight = Measure();
    if (request_.hasFaces) BlendFaces();
    report_.raw = means_;
    const bool isSameScene = Steady();
    report_.smoothed = means_;

    std::optional<Times> times = hasFlashLight ? Solve() : Fail(SlowSyncReport::kNoFlashLight);
    if (!times) times = LightWholeExposure();
    SlowSyncDecision decision = times ? Accept(*times) : SlowSyncDecision{};
    // This may swap in the previous decision, whose times were chosen under an earlier request, so
    // the limits are applied afterwards. It also reads the stored decision, which is overwritten
    // only after that.
    if (isSameScene) FollowPrevious(decision);
    if (decision.use) Fit(decision);
    flash_.slowSync = memory_.previous = decision;
    Predict(decision);
    return {targetHigh_, means_.ambientWeighted + FlashWeighted()};
  }

 private:
  struct Times {
    float exposure;
    float flash;
    float gain;
  };

  // The preflash measures what it adds to the scene, and the multiplier scales this to the main
  // flash.
  float FlashWeighted() const { return means_.deltaWeighted * request_.flashMultiplier; }
  float FlashMean() const { return means_.deltaMean * request_.flashMultiplier; }
  float Binning() const { return static_cast<float>(flash_.preflashParams.binningFactor) / kUnityGain; }

  // The EIT with which `lux` gives `brightness`. With lux times ticks in place of lux, it is the gain.
  float EITFor(float brightness, float lux) const {
    const Options& options = algorithm_.options;
    const float scale = static_cast<float>(ShiftLeft<std::uint64_t>(1, options.luxCalcShift)) * options.luxCalcScale;
    // Without light the whole divisor becomes 0.1, which gives a huge but finite result. TableTime
    // caps it before the conversion to an integer.
    return Binning() * brightness * scale * algorithm_.limits.eitClock / (lux == 0 ? 0.1f : lux * kLuxDivisor);
  }
  float BrightnessOf(float luxTicks) const {
    // The inverse of EITFor, except that it rounds and then drops the fraction in the shift.
    const float scaled = Quotient(luxTicks * kLuxDivisor, Binning() * algorithm_.limits.eitClock);
    const auto rounded = Saturate<std::uint32_t>(Quotient<float>(scaled, algorithm_.options.luxCalcScale) + 0.5f);
    return static_cast<float>(ShiftRight(rounded, algorithm_.options.luxCalcShift));
  }
  // The gain with which what the flash reaches meets its target.
  float SubjectGain(float exposure, float flashTime) const {
    // The ambient light counts for the whole exposure, but the flash only for its own time.
    return EITFor(targetHigh_, means_.ambientWeighted * exposure + FlashWeighted() * flashTime);
  }
  float TableTime(float eit) const {
    // The result can exceed the longest exposure of the request, as the limits on frame and EIT
    // are switched off. Callers or Accept must cap it.
    EITUpdateParams update = {};
    algorithm_.SetParamsToMeetTargetEIT(Saturate<std::uint64_t>(std::min(eit, 1e15f)), AE_TABLE_OIS_LONG, &update,
                                        {.noFrameLimit = true, .noEITClamp = true, .sifrMode = 0});
    return static_cast<float>(update.exposure);
  }

  // Raises both targets by the same factor, at most 1.4, to keep their ratio while the higher one
  // stays within 180. Targets of 100 and 150 become 120 and 180. From 180 on they stay as they
  // are.
  void ChooseTargets() {
    target_ = static_cast<float>(request_.target);
    targetHigh_ = static_cast<float>(request_.targetHigh);
    if (1.4f * targetHigh_ < kTargetMax) {
      target_ = std::trunc(target_ * 1.4f);
      targetHigh_ = std::trunc(targetHigh_ * 1.4f);
    } else if (targetHigh_ < kTargetMax) {
      target_ = std::trunc(target_ * kTargetMax / targetHigh_);
      targetHigh_ = kTargetMax;
    }
  }

  void NoteWeakTile(float ambient) {
    const bool isFirst = report_.ssWeakTileCount++ == 0;
    report_.ssWeakTileMaxLux = std::max(report_.ssWeakTileMaxLux, ambient);
    // The first weak tile sets the minimum outright, as the field holds no measurement before it.
    report_.ssWeakTileMinLux = isFirst ? ambient : std::min(report_.ssWeakTileMinLux, ambient);
  }

  // Returns false if the preflash has reached no tile. The weighted means are then the plain ones.
  bool Measure() {
    const EITUpdateParams &off = flash_.flashOffParams.eitUpdate, &lit = flash_.preflashParams.eitUpdate;
    // The value -1 marks figures that Solve has not reached, since several paths return before it
    // sets them.
    report_ = {.ssMixAmbient = -1,
               .ssMixFlash = -1,
               .ssGainA = -1,
               .ssReason = -1,
               .ssLowLightFactor = -1,
               .ssFlashShare = -1,
               .eits = {static_cast<float>(lit.eit), static_cast<float>(off.eit), static_cast<float>(lit.prevEit),
                        static_cast<float>(off.prevEit)}};
    CentreWeights centre;
    MakeCentreWeights(1, 1, centre);
    FlashMeans sums;
    float centreSum = 0, reachSum = 0;
    grid_.ForEach([&](auto row, auto column) {
      const float ambient = memory_.ssAmbientLuxMap[row][column] = algorithm_.EstimateLuxLevel(
          flash_.flashOffTiles[row][column], flash_.flashOffParams.binningFactor, off.prevEit);
      memory_.ssPreflashLuxMap[row][column] = algorithm_.EstimateLuxLevel(
          algorithm_.metering.tileBrightness[row][column], flash_.preflashParams.binningFactor, lit.prevEit);
      // Added reads both maps, so this tile's entries must be written first.
      const float added = Added(row, column), weight = centre[row][grid_.WeightColumn(column)];
      // A tile is weak if the preflash adds less than 8 lux or a tenth of the ambient light,
      // whichever is more. At 200 lux the limit is 20. The fall-off is made up for only in this
      // test, not in the weights.
      if (added * FlashTileGain(row, grid_.WeightColumn(column)) < std::max(8.f, 0.1f * ambient)) NoteWeakTile(ambient);

      // Beside a light source the difference is not to be trusted.
      const auto excess = DifferenceOrZero(Dilated(grid_, flash_.flashOffTiles, row, column), kNearClipping);
      // The weight favours tiles where the flash dominates: 20 lux added to 5 counts four times as
      // much as 20 added to 35. A neighbour 50 above the clipping threshold halves it. The 5 also
      // keeps the divisor above 0 in the dark.
      const float reach = weight * (added / (static_cast<float>(excess) * 0.02f + 1)) / (ambient + 5);
      flash_.flashTileWeights[row][column] = Saturate<std::uint32_t>(reach);
      sums.ambientMean += ambient * weight;
      sums.deltaMean += added * weight;
      centreSum += weight;
      sums.ambientWeighted += ambient * reach;
      sums.deltaWeighted += added * reach;
      reachSum += reach;
    });
    means_.ambientMean = Quotient(sums.ambientMean, centreSum);
    means_.deltaMean = Quotient(sums.deltaMean, centreSum);
    means_.ambientWeighted = reachSum > 0 ? sums.ambientWeighted / reachSum : means_.ambientMean;
    means_.deltaWeighted = reachSum > 0 ? sums.deltaWeighted / reachSum : means_.deltaMean;
    return reachSum > 0;
  }

  float Added(std::uint32_t row, std::uint32_t column) const {
    return std::max(memory_.ssPreflashLuxMap[row][column] - memory_.ssAmbientLuxMap[row][column], 0.f);
  }

  // With a weight of 0.6, a face at 10 lux and a scene at 30 blend to 18. The weighted ambient
  // light must also stay between 0.7 and 1.4 times the face's, which makes it 14.
  void BlendFaces() {
    const float ambient = request_.faceAmbientLux, added = std::max(request_.facePreflashLux - ambient, 0.f);
    const auto blend = [weight = request_.faceWeight](float face, float scene) {
      return face * weight + (1 - weight) * scene;
    };
    const auto near = [](float value, float face) { return Clamp(value, 0.7f * face, 1.4f * face); };
    means_.ambientMean = blend(ambient, means_.ambientMean);
    means_.deltaMean = blend(added, means_.deltaMean);
    means_.ambientWeighted = near(blend(ambient, means_.ambientWeighted), ambient);
    means_.deltaWeighted = blend(added, means_.deltaWeighted);
    // If the preflash adds nothing to the face, a band around 0 would wipe out the flash light
    // measured elsewhere.
    if (added > 0) means_.deltaWeighted = near(means_.deltaWeighted, added);
    report_.ssFaceAmbient = ambient;
    report_.ssFacePreflash = request_.facePreflashLux;
    report_.ssFaceWeight = request_.faceWeight;
  }

  // Returns true for the scene of the last flash, and keeps the means near those of then.
  bool Steady() {
    const std::uint64_t now = IspTimeCodeGet();
    const FlashMeans& before = memory_.previousMeans;
    // A shot with faces matches only a remembered scene that had them too, while one without faces
    // may follow either kind.
    bool isSame = !memory_.ssReset && now < memory_.ssLastTime + kMemoryTimeCodes &&
                  (!request_.hasFaces || memory_.ssPrevFaceMode);
    float &ofAmbient = report_.ssChangeAmbient, &ofFlash = report_.ssChangeFlash;
    if (isSame) {
      // The change is relative to the mean of then, but to no less than 1 lux, so that noise in
      // the dark does not count as a new scene. A mean change of 6 at 50 lux gives 0.12 and still
      // passes.
      ofAmbient =
          ChangeOf(grid_, memory_.ssAmbientLuxPrev, memory_.ssAmbientLuxMap) / std::max(1.f, before.ambientMean);
      ofFlash = ChangeOf(grid_, memory_.ssPreflashLuxPrev, memory_.ssPreflashLuxMap) /
                std::max(1.f, before.ambientMean + before.deltaMean);
      isSame = ofAmbient <= kSameSceneChange && ofFlash <= kSameSceneChange;
    }
    if (isSame) {
      const float ambient = std::max(ofAmbient, kLeastChange);
      // The flash's part is the difference of two maps, so its tolerance combines the changes of
      // both: 0.12 and 0.09 give 0.15.
      const float delta = std::max(std::sqrt(ofAmbient * ofAmbient + ofFlash * ofFlash), kLeastChange);
      means_ = {Near(means_.ambientMean, before.ambientMean, ambient), Near(means_.deltaMean, before.deltaMean, delta),
                Near(means_.ambientWeighted, before.ambientWeighted, ambient),
                Near(means_.deltaWeighted, before.deltaWeighted, delta)};
    } else {
      memory_.ssPrevFaceMode = request_.hasFaces;
    }
    // The limited means are remembered but the maps as measured. A lasting drift is thus followed
    // in steps, one with each flash, and the time window starts anew each time.
    memory_.previousMeans = means_;
    std::memcpy(memory_.ssAmbientLuxPrev, memory_.ssAmbientLuxMap, sizeof(LuxMap));
    std::memcpy(memory_.ssPreflashLuxPrev, memory_.ssPreflashLuxMap, sizeof(LuxMap));
    memory_.ssLastTime = now;
    memory_.ssReset = false;
    return isSame;
  }

  // From 0 at 256 lux to 1 at 1024 lux.
  float BrightFactor() const { return std::log2(Clamp(means_.ambientMean / 256, 1, 4)) / 2; }

  // Approaches 1 in a dark room that the flash lights evenly, where the ambient light has nothing to add.
  float LowLightFactor() const {
    if (means_.ambientMean >= 15 || means_.deltaMean <= 10 || request_.hasFaces) return 0;
    // Light counts as even while the weighted mean is at most twice the plain one. With means of
    // 25 and 75 lux the quotient is 12.5, which gives 0.25, and an ambient light of 12 lux scales
    // this by 0.6 to 0.15.
    const float even = means_.deltaMean / std::max(1.f, means_.deltaWeighted / means_.deltaMean - 1);
    return Clamp((even - 10) / 10, 0, 1) * std::min(1.f, (15 - means_.ambientMean) / 5);
  }

  // The reason stays in the report even if the fallback in Run then finds usable times.
  std::optional<Times> Fail(SlowSyncReport::eFailure reason) {
    report_.ssReason = reason;
    return std::nullopt;
  }

  std::optional<Times> Solve() {
    // This uses the target before the boost below, which would lengthen the exposure.
    const float longest = std::min(request_.maxExposure, TableTime(EITFor(target_, means_.ambientMean)));
    // The boost falls from 1.4 at a total of 3 lux to 1 at 9, and is 1.2 at 6.
    const float boost = 1.4f - 0.4f * (Clamp(means_.ambientWeighted + means_.deltaWeighted, 3, 9) - 3) / 6;
    targetHigh_ = std::min(kTargetMax, boost * targetHigh_);
    target_ = std::min(kTargetMax, boost * target_);
    // Even the shortest exposure that leaves room for a flash would need a gain below 1.
    // LightWholeExposure checks the flag as well.
    isTooBright_ = EITFor(targetHigh_, means_.ambientMean * (request_.flashLead + request_.minFlashTime)) < 1;

    // With the flash lighting a share s, the plain light (ambient + s * flash) and the weighted
    // light must relate as the two targets do. Solving for s gives the quotient of these two
    // terms. For targets of 60 and 90, ambient means of 10 plain and 8 weighted, and flash means
    // of 20 and 80, they are 420 and 3000, so s is 0.14.
    const float ambient = report_.ssMixAmbient = means_.ambientMean * targetHigh_ - means_.ambientWeighted * target_;
    const float flash = report_.ssMixFlash = FlashWeighted() * target_ - FlashMean() * targetHigh_;
    const float bright = BrightFactor(), lowLight = report_.ssLowLightFactor = LowLightFactor();
    if (isTooBright_ || bright == 1 || lowLight == 1 || flash <= ambient || flash < 0)
      return Fail(SlowSyncReport::kUnsuitable);

    const float leastShare = Quotient(request_.minFlashTime, longest);
    const float balance = ambient > 0 && flash > 0 ? ambient / flash : leastShare;
    // Both factors move the share towards 1. A balance of 0.14 becomes 0.57 with a bright factor
    // of 0.5, and about 0.66 with a low-light factor of 0.2 on top.
    const float share = report_.ssFlashShare = lowLight + (bright + balance * (1 - bright)) * (1 - lowLight);
    return ambient < 0 || share <= leastShare ? WithShortFlash(longest) : WithShare(std::min(share, 1.f));
  }

  std::optional<Times> WithShortFlash(float exposure) {
    const float subject = SubjectGain(exposure, request_.minFlashTime);
    const float scene = EITFor(target_, means_.ambientMean * exposure + FlashMean() * request_.minFlashTime);
    report_.ssGainA = subject * 1000;
    report_.ssReason = scene * 1000;
    // The gain leans towards the scene's by a quarter but exceeds the subject's by at most 20 %.
    // For 4 and 8 the mean would be 5, so 4.8 is used.
    Times times = {exposure, request_.minFlashTime, std::min(1.2f * subject, 0.75f * subject + 0.25f * scene)};
    if (times.gain > kGainPreferredMax) {
      // The gain stays at 16, and a longer flash supplies the brightness that the ambient light
      // leaves open.
      const float rest = targetHigh_ - BrightnessOf(means_.ambientWeighted * kGainPreferredMax * exposure);
      times = {exposure, EITFor(rest, FlashWeighted()) / kGainPreferredMax, kGainPreferredMax};
      if (times.flash > request_.maxFlashTime) return Fail(SlowSyncReport::kFlashTooLong);
    } else if (times.gain < 1) {
      // Shortening both times by the gain keeps the image's brightness: 1000 and 100 ticks at 0.5
      // become 500 and 50 at 1. If the flash gets too short for this, it is held at its minimum
      // and the exposure is worked out from the rest.
      times = {exposure * times.gain, times.flash * times.gain, 1};
      if (times.flash < shortestFlash_) {
        const float rest = targetHigh_ - BrightnessOf(FlashWeighted() * shortestFlash_);
        times = {EITFor(rest, means_.ambientWeighted), shortestFlash_, 1};
      }
    }
    if (times.exposure - times.flash < request_.flashLead) return Fail(SlowSyncReport::kShortFlashLacksLead);
    return times;
  }

  std::optional<Times> WithShare(float share) {
    const float eit = EITFor(target_, means_.ambientMean + FlashMean() * share), exposure = TableTime(eit);
    Times times = {exposure, share * exposure, Quotient(eit, exposure)};
    bool needsLongestFlash = times.flash > request_.maxFlashTime;
    if (!needsLongestFlash && times.gain >= kGainPreferredMax) {
      // The light and time needed at a gain of 16, less what the ambient light supplies. If that
      // alone suffices, the flash time turns out at 0 or below and the check for the shortest
      // flash rejects it.
      const float missing = EITFor(targetHigh_, 1) / kGainPreferredMax - means_.ambientWeighted * exposure;
      times = {exposure, Quotient(missing, FlashWeighted()), kGainPreferredMax};
      needsLongestFlash = means_.deltaWeighted == 0 || times.flash > request_.maxFlashTime;
    }
    // With the flash at its limit the gain makes up the difference, and may pass 16 here.
    if (needsLongestFlash) times = {exposure, request_.maxFlashTime, SubjectGain(exposure, request_.maxFlashTime)};
    if (times.flash < shortestFlash_) return Fail(SlowSyncReport::kFlashTooShort);
    if (exposure - times.flash < request_.flashLead) return Fail(SlowSyncReport::kLacksLead);
    return times;
  }

  std::optional<Times> LightWholeExposure() const {
    if (isTooBright_ || BrightFactor() == 1) return std::nullopt;
    const float time = TableTime(EITFor(targetHigh_, means_.ambientWeighted + FlashWeighted()));
    // A flash shorter than the exposure leaves the remainder to the ambient light, and the
    // exposure grows if the lead would not fit.
    const float flash = std::min(request_.maxFlashTime, time), exposure = std::max(time, flash + request_.flashLead);
    if (flash < shortestFlash_) return std::nullopt;
    return Times{exposure, flash, SubjectGain(exposure, flash)};
  }

  SlowSyncDecision Accept(const Times& times) const {
    return {.use = true,
            .gain = Saturate<std::int32_t>(std::min(times.gain, kGainMax) * kUnityGain + 0.5f),
            .exposure = std::max(std::min(times.exposure, request_.maxExposure), times.flash + request_.flashLead),
            .flashTime = Clamp(times.flash, shortestFlash_, request_.maxFlashTime)};
  }

  void FollowPrevious(SlowSyncDecision& decision) const {
    const SlowSyncDecision& previous = memory_.previous;
    // If the two disagree on whether to use slow sync at all, the whole previous decision is kept,
    // so a scene on the borderline does not flip between modes.
    if (decision.use != previous.use) {
      decision = previous;
      return;
    }
    const float change = std::max({report_.ssChangeAmbient, report_.ssChangeFlash, kLeastChange});
    decision.gain =
        Saturate<std::int32_t>(Near(static_cast<float>(decision.gain), static_cast<float>(previous.gain), change));
    decision.flashTime = Near(decision.flashTime, previous.flashTime, change);
    // The flash time is settled first because the exposure must still cover it and the lead.
    decision.exposure =
        std::max(Near(decision.exposure, previous.exposure, change), decision.flashTime + request_.flashLead);
  }

  void Fit(SlowSyncDecision& decision) const {
    decision.flashTime = Clamp(decision.flashTime, shortestFlash_, request_.maxFlashTime);
    decision.exposure = std::min(decision.exposure, request_.maxExposure);
    const float needed = decision.flashTime + request_.flashLead;
    if (decision.exposure >= needed) return;
    // The exposure is lengthened if the limit allows it, and otherwise the flash gives way. With a
    // limit of 1000 and a lead of 100, a flash of 950 is cut to 900.
    if (needed <= request_.maxExposure) {
      decision.exposure = needed;
    } else {
      decision.flashTime = decision.exposure - request_.flashLead;
    }
  }

  void Predict(const SlowSyncDecision& decision) {
    // An ordinary flash counts as lighting the whole exposure.
    const float share = decision.use ? Quotient(decision.flashTime, decision.exposure) : 1;
    const float light = FlashWeighted() * decision.flashTime + means_.ambientWeighted * decision.exposure;
    report_.ssExpectedBrightness =
        decision.use ? BrightnessOf(static_cast<float>(decision.gain) / kUnityGain * light) : targetHigh_;
    flash_.estimate.flashPredictedWeighted = means_.ambientMean + FlashMean() * share;
    // The map is filled without gaps in the order in which ForEach visits the tiles, so a reader
    // must walk the grid the same way.
    std::uint16_t* fraction = flash_.flashFractionMap;
    grid_.ForEach([&](auto row, auto column) {
      *fraction++ =
          FlashFraction(memory_.ssAmbientLuxMap[row][column], Added(row, column) * request_.flashMultiplier * share);
    });
    std::memcpy(flash_.preflashTiles, algorithm_.metering.tileBrightness, sizeof(TileMatrix));
  }

  CAEAFE& algorithm_;
  const SlowSyncRequest& request_;
  Flash& flash_;
  SlowSync& memory_;
  SlowSyncReport& report_;
  const TileGrid grid_;
  const float shortestFlash_;
  float target_ = 0;
  float targetHigh_ = 0;
  // The plain means weight tiles by their place in the image, and the weighted ones also by how
  // well the flash reaches them.
  FlashMeans means_;
  bool isTooBright_ = false;
};

}  // namespace

// The flash's part of the light in units of 1/1024, rounded: 10 lux of flash on 30 of ambient
// light give 256. Without flash the early 0 avoids a division by zero.
std::uint16_t AE::FlashFraction(float ambient, float flash) {
  return flash > 0 ? Saturate<std::uint16_t>(1024 / (ambient / flash + 1) + 0.5f) : 0;
}

// The plan itself is left in the algorithm's flash state. The return value carries the target and
// the light for an ordinary flash, whether or not slow sync is used.
OrdinaryFlash GetSlowSyncParameters(CAEAFE& algorithm, const SlowSyncRequest& request) {
  return Planner(algorithm, request).Run();
}

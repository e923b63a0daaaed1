/*
 * Turns one frame's tile brightnesses, histogram and face rectangles into the brightness and the
 * target that exposure control compares. computeExposureParameters drives it: it measures the
 * scene and the subject, derives and caps the subject's weight, follows that weight over time,
 * blends both pairs, and then steadies the brightness and lets a lit stage override it. The
 * block's state carries the previous frame's means, output and weight into these steps, so the new
 * values may be stored only after the steps have read the old ones. An unsmoothed set of results
 * is computed alongside from the same measurements. FaceFrame is only read; everything that lasts
 * is in the FaceBlock.
 */
#include "camfirm/drivers/Algorithm/3A/FaceMetering.h"

#include <algorithm>
#include <numeric>

#include "camfirm/common/math/Arithmetic.h"

// The scene and the faces each have a brightness and a target. The scene's brightness is a trimmed weighted mean, and
// its target follows the histogram: a high-key scene may be brighter than a low-key one. Both pairs are blended by a
// weight that grows with the faces' size. That weight rises quickly and fades slowly, and the brightness of a lost face
// is carried along with the scene's, so that the exposure does not jump when the detector misses a frame.

using namespace AE;
using State = sCAEFDExposureState;

namespace {

constexpr int kGrid = kWeightGridSize;
constexpr std::int64_t kTileUnits = 256;
constexpr std::int32_t kTrimUnit = 16;
// The bright cut is measured down from this sum, so it relies on the frame's tile weights adding
// up to it.
constexpr std::int32_t kAllTileWeights = 16384;
constexpr std::uint32_t kEmphasisFrom = 650;
constexpr std::size_t kCoreFacesMax = 5;
constexpr std::int32_t kDarkestFace = 80;
constexpr std::int32_t kBrightestFace = 240;
constexpr std::int32_t kBrightestBackground = 400;
// FollowFaces counts these frames and Steadied compares the count with this limit.
constexpr std::uint16_t kFramesUntilStable = 24;
constexpr int kStageBlock = 8;

// Sums and products stay far within 64 bits, whatever the host's parameters are.
using Wide = std::int64_t;

// The shift by 10 divides by kFullWeight and rounds down. With weight 256, 200 for the faces and
// 100 for the scene it gives (51200 + 76800) >> 10 = 125. A weight above 1024 would extrapolate
// beyond the faces' value, so callers have to limit it.
std::int32_t Blend(Wide weight, Wide ofFaces, Wide ofScene) {
  return Saturate<std::int32_t>((weight * ofFaces + (kFullWeight - weight) * ofScene) >> 10);
}

std::int32_t Truncated(float value) { return Saturate<std::int32_t>(value); }

// A face's extent along one axis, in units of which the window has 4096.
struct Extent {
  // In a window 1024 wide, a face that starts at 100 and is 100 long runs from 400 to 800. Only
  // the start is clipped here; what reaches past the window is dropped because `Within` is asked
  // about the grid's tiles alone.
  Extent(Wide start, Wide length, Wide windowStart, Wide windowLength)
      : first(Quotient(std::max<Wide>(start - windowStart, 0) * kTileUnits * kGrid, windowLength)),
        end(Quotient((start - windowStart + length) * kTileUnits * kGrid, windowLength)) {}

  // The overlap with one tile, from 0 to 256. The extent from 400 to 800 gives tile 1 an overlap
  // of 112, tile 2 the full 256 and tile 3 the remaining 32. The outer maximum turns the negative
  // length of a disjoint pair into 0.
  Wide Within(Wide tile) const {
    return std::max<Wide>(std::min(end, (tile + 1) * kTileUnits) - std::max(first, tile * kTileUnits), 0);
  }

  Wide first;
  Wide end;
};

// Sorts the tiles by brightness, and averages them without a given weight at each end.
std::int32_t TrimmedMean(const FaceFrame& frame, FaceBlock& block) {
  std::uint32_t keys[kGrid * kGrid];
  TileGrid{kGrid, kGrid}.ForEach([&](auto row, auto column) {
    const std::uint32_t brightness = Saturate<std::uint16_t>(frame.tiles[row][column]);
    float weight = static_cast<std::uint16_t>(frame.tileWeights[row][column]);
    // The factor grows from 1 at 650 to 2.5 at 1024, where the excess of 374 makes the fraction 1.
    if (frame.emphasiseBrightTiles && brightness > kEmphasisFrom)
      weight *= static_cast<float>(brightness - kEmphasisFrom) / 374 * 1.5f + 1;
    // With the brightness in the upper half, sorting the plain numbers orders the tiles by
    // brightness, and each weight travels along in the lower half. Both are saturated to 16 bits
    // so that neither spills into the other.
    keys[row * kGrid + column] = brightness << 16 | Saturate<std::uint16_t>(weight);
  });
  std::ranges::sort(keys);

  sFDAEExposureDebugParams& debug = block.debug;
  debug.darkTilesCut = debug.brightTilesCut = 0;
  Wide passed = 0, weights = 0, sum = 0;
  for (const std::uint32_t key : keys) {
    const Wide weight = key & 0xffff;
    passed += weight;
    // `passed` already includes this tile. With 256 tiles of weight 64 and a low cut of 32, the
    // limit is 512: seven tiles are cut, and the eighth, which reaches the limit, counts. A high
    // cut of 32 drops the last eight, whose sums exceed 15872. Emphasis raises the total above
    // kAllTileWeights, so the bright cut is off then.
    if (passed < block.params.lowCutWeight * kTrimUnit) {
      ++debug.darkTilesCut;
    } else if (!frame.emphasiseBrightTiles && passed > kAllTileWeights - block.params.highCutWeight * kTrimUnit) {
      ++debug.brightTilesCut;
    } else {
      weights += weight;
      sum += weight * (key >> 16);
    }
  }
  // If the cuts leave no weight, the mean is 0.
  return static_cast<std::int32_t>(Quotient(sum, weights));
}

// A backlit face's rectangle includes bright background, so a very dark core takes over.
std::int32_t WithDarkCore(const FaceFrame& frame, std::int32_t mean) {
  const sCIspFDRect& window = frame.statsWindow;
  const auto width = static_cast<float>(window.width), height = static_cast<float>(window.height);
  sFloatRect fractions[kCoreFacesMax];
  // Further faces are ignored, as `fractions` has room for only this many.
  const std::size_t count = std::min(frame.faces.size(), kCoreFacesMax);
  for (std::size_t i = 0; i < count; ++i) {
    // The subtraction is done in 64 bits, so a face that starts before the window gives a negative
    // offset, which becomes 0. Its width and height are kept in full.
    const sCIspFDRect& face = frame.faces[i];
    fractions[i] = {Quotient<float>(std::max<Wide>(Wide{face.x} - window.x, 0), width),
                    Quotient<float>(std::max<Wide>(Wide{face.y} - window.y, 0), height),
                    Quotient<float>(face.width, width), Quotient<float>(face.height, height)};
  }
  int core;
  if (!estimateCorefaceAve(frame.tiles, kGrid, kGrid, {fractions, count}, &core) || core >= 64 || frame.noSmoothing)
    return mean;
  // The core's share fades out towards 64, so the result does not jump at that limit. A core of 48
  // and a mean of 200 give half of each, 124; a core of 32 or less counts alone.
  const float share = std::max(0.f, static_cast<float>(core - 32) / 32);
  return Truncated(share * mean + (1 - share) * core);
}

// Compares the histogram's mean on a cube-root scale with the mean of its flattened form, in which a large even area
// counts little more than a small one. Above 1024, most of the picture is brighter than its range suggests.
std::int32_t ContrastRatio(std::span<const std::uint32_t> histogram, std::uint64_t total, std::uint16_t lux) {
  // The exponent falls from 1 at a lux of 0 to 1/4 from a lux of 511 on. At 1 the flattened masses
  // equal the real ones, so in darkness the ratio stays near 1024.
  const float exponent = 1 / (3 * std::min(1.f, std::log2(lux + 1.f) / 9) + 1);
  const auto least = static_cast<std::uint64_t>(total * 0.0005);
  std::uint64_t masses = 0, moments = 0, flatMasses = 0, flatMoments = 0, wholeBins = 0;
  std::size_t bin = 0;
  double below = 0;
  for (std::uint64_t i = 0; i < histogram.size(); ++i) {
    // The upper edge of cube-root bin i, measured in linear bins. Bin 127 ends at 128³ / 65536 =
    // 32 and bin 255 at 256, the end of the histogram.
    const double edge = static_cast<double>((i + 1) * (i + 1) * (i + 1)) / 65536;
    for (; bin < histogram.size() && bin + 1 <= edge; ++bin) wholeBins += histogram[bin];
    // The linear bin that the edge cuts through counts in proportion. The difference from the
    // previous edge's running total is this bin's mass, so no pixel is counted twice.
    const double upTo = wholeBins + (bin < histogram.size() ? (edge - bin) * histogram[bin] : 0);
    const auto mass = Saturate<std::uint64_t>(upTo - below);
    below = upTo;
    // Bins with less than 0.05% of the pixels are left out of both means. Flattening would
    // otherwise give such stray pixels far more influence than their number.
    if (mass < least) continue;
    const auto flat = Saturate<std::uint64_t>(std::pow(static_cast<float>(mass), exponent));
    masses += mass;
    moments += i * mass;
    flatMasses += flat;
    flatMoments += i * flat;
  }
  // At least 1, because the result is divided by it.
  const std::uint64_t flatMean = std::max<std::uint64_t>(QuotientNearest(flatMoments, flatMasses), 1);
  return static_cast<std::int32_t>(QuotientNearest(moments, masses) * kFullWeight / flatMean);
}

// Scales sceneTargetBase by the histogram's shape. The percentile ratio, smoothed over frames, can
// only lift the contrast ratio; the limits, a slope and the pull of clipped pixels follow. Also
// fills the percentile fields of the debug record.
std::int32_t SceneTarget(const FaceFrame& frame, FaceBlock& block) {
  const sCAEFDExposureParameters& params = block.params;
  sFDAEExposureDebugParams& debug = block.debug;
  const std::span<const std::uint32_t> histogram(frame.histogram, frame.histogram ? kHistogramBins : 0);
  const auto total = std::accumulate(histogram.begin(), histogram.end(), std::uint64_t{0});
  const auto percentile = [&](std::int16_t share) {
    // Shares are in 1024ths. A negative one counts as 0, which bin 0 already reaches; an empty
    // histogram gives -1.
    return BinReaching(histogram, total * std::max<int>(share, 0) >> 10);
  };
  debug.lowBin = percentile(params.histPctLow);
  debug.midBin = percentile(params.histPctMid);
  debug.highBin = percentile(params.histPctHigh);
  // This is 1024 if the middle percentile lies halfway between the other two. Bins 20, 60 and 180
  // give 122880 / 200 = 614, a mostly dark picture with a bright tail.
  const Wide skew = Quotient<Wide>(debug.midBin * 2048, debug.lowBin + debug.highBin);
  // One eighth of the new value joins seven eighths of the previous frame's, which the caller has
  // to pass in again.
  debug.percentileRatio =
      static_cast<std::int32_t>((skew + Wide{7} * static_cast<std::int32_t>(frame.previousPercentileRatio)) / 8);

  Wide ratio = ContrastRatio(histogram, total, frame.lux);
  if (ratio < debug.percentileRatio) ratio += (debug.percentileRatio - ratio) / 4;
  ratio = Clamp<Wide>(ratio, params.contrastRatioMin, params.contrastRatioMax);
  const Wide slope = ratio <= kFullWeight ? params.contrastSlopeLow : params.contrastSlopeHigh;
  // At a ratio of 1024 the factor is exactly 1 << 20, so the base comes out unchanged. A ratio of
  // 1280 with a slope of 512 and a base of 200 gives (131072 + 1048576) * 200 >> 20 = 225.
  const auto target =
      Saturate<std::int32_t>(((ratio - kFullWeight) * slope + (1 << 20)) * params.sceneTargetBase >> 20);
  // Only a raised target is pulled back. The test for an empty histogram also protects `back()`
  // and the division below.
  if (ratio <= kFullWeight || total == 0) return target;

  // More than 5% of clipped pixels pull a raised target back.
  const std::int32_t clipped = Truncated(static_cast<float>(histogram.back()) * kFullWeight / total - 51.2f);
  // With 8% clipped, `clipped` is 30 and the base gets a weight of 120 out of 1024. From about 30%
  // on, the base replaces the raised target.
  return clipped >= 1 ? Blend(std::min(4 * clipped, kFullWeight), params.sceneTargetBase, target) : target;
}

// A brightness and its target.
struct Part {
  std::int32_t mean;
  std::int32_t target;
};

// Raises the weight towards that at which the faces end between kDarkestFace and kBrightestFace.
Wide WeightWithinBounds(Wide weight, Part faces, Part scene) {
  // Exposure scales brightness by target / mean, so the faces end at faces.mean * target / mean.
  // Comparing the products with `resultAt` avoids dividing by the mean.
  const auto result = [&] { return Wide{Blend(weight, faces.target, scene.target)} * faces.mean; };
  const auto resultAt = [&](Wide level) { return Blend(weight, faces.mean, scene.mean) * level; };
  const auto towards = [&](std::int32_t level) {
    // Solves for the weight at which the faces end exactly at `level`, then goes two thirds of the
    // way there. With a scene mean and target of 200, a face mean of 40, a face target of 160 and
    // a level of 80, the excess is -200 and the needed weight 731; a weight of 100 becomes 520.
    const Wide excess = Wide{scene.target} - Truncated(Quotient<float>(level, faces.mean) * scene.mean);
    const Wide needed = Quotient(excess * kFullWeight, excess - faces.target + level);
    return (weight + 2 * Clamp<Wide>(needed, weight, kFullWeight)) / 3;
  };
  if (result() < resultAt(kDarkestFace)) {
    // The same equation solved for the background: the weight at which the scene's mean would end
    // at kBrightestBackground. It enters the limit on how far a dark face may raise the weight.
    const Wide headroom = Wide{scene.target} - kBrightestBackground;
    const Wide span = headroom + Quotient(Wide{faces.mean} * kBrightestBackground, scene.mean) - faces.target;
    weight = std::min(towards(kDarkestFace), std::max<Wide>(Quotient(headroom * kFullWeight, span), faces.mean));
  }
  return result() > resultAt(kBrightestFace) ? towards(kBrightestFace) : weight;
}

// kStable is only kept here; Steadied promotes kHeld to it. A lost face stays kLost until its
// smoothed weight has faded to 0, and a face that returns starts again at kAppeared.
State::eFaceState NextFaceState(const State& state, bool isPresent) {
  switch (state.faceState) {
    case State::kNone:
      return isPresent ? State::kAppeared : State::kNone;
    case State::kAppeared:
    case State::kHeld:
      return isPresent ? State::kHeld : State::kJustLost;
    case State::kStable:
      return isPresent ? State::kStable : State::kJustLost;
    case State::kJustLost:
      return isPresent ? State::kAppeared : State::kLost;
    default:
      return isPresent ? State::kAppeared : state.faceWeightSmoothed == 0 ? State::kNone : State::kLost;
  }
}

// Returns the faces' brightness to meter by.
std::int32_t FollowFaces(State& state, bool isPresent, std::int32_t weight, std::int32_t faceMean,
                         std::int32_t sceneMean) {
  // The state is advanced before the weight, so kNone follows one frame after the weight has
  // reached 0.
  state.faceState = NextFaceState(state, isPresent);
  state.framesWithFace = isPresent ? Saturate<std::uint16_t>(state.framesWithFace + 1) : 0;
  state.framesWithoutFace = isPresent ? 0 : Saturate<std::uint16_t>(state.framesWithoutFace + 1);
  if (isPresent) {
    // The weight covers 7/16 of the distance in each frame. On the way from 0 to 512 it passes 224
    // and then 350.
    state.faceWeightSmoothed = (7 * weight + 9 * state.faceWeightSmoothed + 7) >> 4;
    return faceMean;
  }
  // Without a subject the weight loses about a sixteenth a frame. A weight of 20 or less is
  // dropped to 0, because the rounding would otherwise hold it at 7 and the state would never
  // return to kNone.
  const std::int32_t faded = weight + 15 * state.faceWeightSmoothed + 7;
  state.faceWeightSmoothed = state.faceWeightSmoothed == 0 || faded < 320 ? 0 : faded >> 4;
  if (state.faceState == State::kNone) return 0;
  // If the scene goes from 100 to 120, a lost face last seen at 150 is carried on at 180.
  return Truncated(Quotient<float>(sceneMean, state.prevTrimmedMean) * state.prevFaceMean);
}

// A face that is brighter than the scene and near its target lowers that target by up to a ninth, and gains weight.
std::int32_t CorrectBrightFace(std::int32_t weight, Part& faces, std::int32_t sceneMean) {
  constexpr float kMost = 0.2f;
  const auto target = static_cast<float>(faces.target);
  if (weight == 0 || sceneMean * 1.2f >= faces.mean || faces.mean <= 0.9f * target) return weight;
  // With a target of 200 and a mean of 210 the excess is 0.15. The target then falls by 0.15 * 22
  // / 0.2 = 16.5 to 183, and a weight of 400 becomes about 460. `faces` is a reference, so the
  // caller blends with the lowered target.
  const float excess = std::min(kMost, Quotient(faces.mean - 0.9f * target, target));
  faces.target = Truncated(target - excess * std::trunc(target * 0.11111111111f) / kMost);
  return Truncated((1 + excess) * weight);
}

// While faces are steady or gone, the result may differ from the scene's own change by 2.5% a frame.
std::int32_t Steadied(const FaceFrame& frame, State& state, std::int32_t brightness, std::int32_t sceneMean) {
  // Restart sets both previous values to 1, so this also skips the first frame after it. Values
  // this small make the ratio below too coarse.
  if (frame.noClamp || frame.reset || state.prevBrightnessOut <= 10 || state.prevTrimmedMean <= 10) return brightness;
  if (state.faceState == State::kHeld && state.framesWithFace >= kFramesUntilStable) state.faceState = State::kStable;
  if (frame.noSmoothing || (state.faceState != State::kStable && state.faceState != State::kLost)) return brightness;
  // With a previous output of 100 and a scene that goes from 200 to 220, 110 is expected and the
  // result is held between about 107 and 112.
  const auto expected = static_cast<double>(Wide{state.prevBrightnessOut} * sceneMean / state.prevTrimmedMean);
  return std::max(std::min(brightness, Saturate<std::int32_t>(expected * 1.025)),
                  Saturate<std::int32_t>(expected * 0.975));
}

// On a lit stage the brightest block of the picture takes over, within a factor that shrinks as the light grows.
std::int32_t WithStage(const FaceFrame& frame, State& state, FaceResults& results, std::int32_t brightness,
                       std::int32_t faceMean) {
  // After detection ends, stageActive keeps this function running until the weight has faded out.
  if (!frame.stageEnabled || !(state.stageActive || frame.stageDetected)) return brightness;
  // The count gives hysteresis: the weight rises from a count of 4, fades from 2 down, and
  // otherwise holds. It rises by 32 a frame, full after 32 frames, and fades by 4, gone after 256.
  state.stageCount = Clamp(state.stageCount + (frame.stageDetected ? 1 : -1), 0, 8);
  if (frame.stageDetected && state.stageCount >= 4) {
    state.stageWeight = std::min(state.stageWeight + 32, kFullWeight);
    state.stageActive = true;
  } else if (!frame.stageDetected && state.stageCount <= 2) {
    state.stageActive = state.stageWeight >= 4;
    state.stageWeight = std::max(state.stageWeight - 4, 0);
  }
  results.fdStageCount = state.stageCount;
  results.fdStageWeight = state.stageWeight;
  results.fdStageAverage = 0;
  if (state.stageWeight == 0) return brightness;

  auto stage = Saturate<std::int32_t>(calculateStageAverage(frame.tiles));
  // The stage can only raise the metered brightness, never lower it.
  if (brightness < stage) {
    // The factor is 2 at a lux of 0, 1.5 at 255 and 1 at 65535. It applies to the brighter of the
    // faces and the blend.
    const float reach = 1 + std::max(0.f, (16 - std::log2(frame.lux + 1.f)) / 16);
    stage = std::min(stage, Truncated(reach * std::max(faceMean, brightness)));
    brightness = Blend(state.stageWeight, stage, brightness);
  }
  results.fdStageAverage = Saturate<std::int16_t>(stage);
  return brightness;
}

// Divides the target / mean ratio at twice the weight, at most 921 or 90%, by the ratio in use.
// Without a face, or if the quotient is not positive, it is 1, meaning no change; the upper limit
// is 4.
float ExposureRatio(std::int32_t weight, Part faces, Part scene, Part blended) {
  if (faces.mean <= 0 || weight <= 0) return 1;
  const std::int32_t doubled = std::min(2 * weight, 921);
  const float ratio = Quotient(static_cast<float>(Blend(doubled, faces.target, scene.target)) * blended.mean,
                               static_cast<float>(Blend(doubled, faces.mean, scene.mean)) * blended.target);
  return ratio > 0 ? std::min(ratio, 4.f) : 1;
}

// The previous means restart at 1, not 0, since later frames divide by prevTrimmedMean.
void Restart(State& state) {
  state.faceState = State::kNone;
  state.faceWeightSmoothed = state.frameCounter = state.framesWithFace = state.framesWithoutFace = 0;
  state.stageActive = state.stageWeight = state.prevFaceMean = state.motionFrame = 0;
  state.prevTrimmedMean = state.prevBrightnessOut = 1;
}

// The faces or, without any, a body in silhouette.
FaceCoverage MeasureSubject(const FaceFrame& frame, FaceBlock& block, sNonFilterParameters& raw) {
  FaceCoverage faces = CoverFaces(frame.tiles, frame.faces, frame.statsWindow, &block.state.faceTileWeights);
  // The unsmoothed results take the face's mean before the dark core can replace it, and half the
  // weight factor that computeExposureParameters uses. A body never enters them.
  raw.faceMean = faces.mean;
  raw.faceWeight = 4 * sqrti(faces.area);
  if (faces.area != 0) {
    // `front()` needs no check, because only a face can have given the area.
    block.bodyDebug = {faces.area, faces.mean, frame.faces.front()};
    faces.mean = WithDarkCore(frame, Saturate<std::int32_t>(faces.mean));
    return faces;
  }
  if (!frame.bodyDetection || !frame.body) return {};
  const BodyEstimate body = estimateBodyAve(frame.thumbnail, *frame.body, frame.thumbnailGeometry);
  // 65536 is the whole grid in CoverFaces' units, 256 tiles of 256, so a body and a face of equal
  // size get equal weight.
  const auto area = Saturate<std::uint32_t>(body.weight * 65536);
  return {area, area != 0 ? static_cast<std::uint32_t>(body.average) : 0};
}

}  // namespace

void computeExposureParameters(const FaceFrame& frame, FaceBlock& block, FaceResults& results) {
  State& state = block.state;
  const sCAEFDExposureParameters& params = block.params;
  sNonFilterParameters& raw = results.fdNonFilter;
  ++state.frameCounter;
  // The restart has to precede every step that reads the state.
  if (frame.reset) Restart(state);

  const Part scene = {TrimmedMean(frame, block), SceneTarget(frame, block)};
  const FaceCoverage subject = MeasureSubject(frame, block, raw);
  Part faces = {Saturate<std::int32_t>(subject.mean), params.faceTarget};
  // The weight grows with the subject's linear size. Sixteen whole tiles are an area of 4096, its
  // root is 64, and the weight is 512, one half.
  Wide wanted = 8 * sqrti(subject.area);
  if (frame.weightMultiplier > 0) wanted = Truncated(wanted * frame.weightMultiplier);
  wanted = std::min<Wide>(wanted, UINT16_MAX);
  if (frame.bodyDetection && wanted > 0) wanted = WeightWithinBounds(wanted, faces, scene);
  // The lower limit is applied last, so a negative maxFaceWeight results in 0.
  const auto capped = static_cast<std::int32_t>(std::max<Wide>(std::min<Wide>(wanted, params.maxFaceWeight), 0));

  raw.sceneMean = scene.mean;
  raw.sceneTarget = params.sceneTargetBase;
  raw.faceTarget = params.faceTarget;
  // The unsmoothed weight may go a seventh higher: a maximum of 700 allows 800 here, but never
  // more than kFullWeight.
  raw.faceWeight = std::min<Wide>(raw.faceWeight, Clamp(params.maxFaceWeight * 8 / 7, 0, kFullWeight));
  raw.brightness = Blend(raw.faceWeight, raw.faceMean, scene.mean);
  raw.target = Blend(raw.faceWeight, params.faceTarget, params.sceneTargetBase);

  // Has to run before CorrectBrightFace, which starts from the smoothed weight that is updated
  // here. For a lost face it also replaces the mean.
  faces.mean = FollowFaces(state, subject.area != 0, capped, faces.mean, scene.mean);
  for (int row = 0; row < kGrid; ++row) std::copy_n(frame.tiles[row], kGrid, state.lastTileLuma[row]);
  const std::int32_t weight =
      std::min<std::int32_t>(CorrectBrightFace(state.faceWeightSmoothed, faces, scene.mean), params.maxFaceWeight);
  Part blended = {Blend(weight, faces.mean, scene.mean), Blend(weight, faces.target, scene.target)};
  // Steadied comes first, so its limit does not hold back the stage's pull within the same frame.
  blended.mean = WithStage(frame, state, results, Steadied(frame, state, blended.mean, scene.mean), faces.mean);

  results.brightness = state.prevBrightnessOut = std::max(blended.mean, 0);
  results.target = std::max(blended.target, 0);
  results.fdExposureRatio = ExposureRatio(weight, faces, scene, blended);
  state.prevFaceMean = block.debug.faceMean = faces.mean;
  // Stored at the end because FollowFaces and Steadied compare this frame's scene with the old
  // value.
  state.prevTrimmedMean = scene.mean;
  block.debug.cappedFaceWeight = capped;
  block.debug.sceneTarget = scene.target;
  block.debug.faceWeight = weight;
  block.debug.brightness = blended.mean;
  block.debug.target = blended.target;
}

FaceCoverage AE::CoverFaces(const TileMatrix& tiles, std::span<const sCIspFDRect> faces, const sCIspFDRect& window,
                            CentreWeights* areas) {
  std::uint64_t total = 0, sum = 0;
  TileGrid{kGrid, kGrid}.ForEach([&](auto row, auto column) {
    // Each face adds its overlap across times its overlap down, shifted back so that a whole tile
    // is 256. Overlapping faces add up, so two that both cover a tile give 512.
    std::uint64_t area = 0;
    for (const sCIspFDRect& face : faces)
      area += Extent(face.x, face.width, window.x, window.width).Within(column) *
                  Extent(face.y, face.height, window.y, window.height).Within(row) >>
              8;
    if (areas) (*areas)[row][column] = static_cast<std::uint16_t>(area);
    total += area;
    sum += area * tiles[row][column];
  });
  return {static_cast<std::uint32_t>(total), static_cast<std::uint32_t>(Quotient(sum, total))};
}

// A count of 0 is reached at bin 0. The result is -1 if the histogram is empty or its total is
// below `count`.
std::int32_t AE::BinReaching(std::span<const std::uint32_t> histogram, std::uint64_t count) {
  std::uint64_t passed = 0;
  for (std::size_t bin = 0; bin < histogram.size(); ++bin)
    if ((passed += histogram[bin]) >= count) return static_cast<std::int32_t>(bin);
  return -1;
}

bool estimateCorefaceAve(const TileMatrix& tiles, int columns, int rows, std::span<const sFloatRect> faces,
                         int* average) {
  struct Span {
    int first;
    int last;
  };
  // Both ends are inclusive tiles, with a quarter of the span taken off each side. A start of 0.25
  // and a length of 0.5 on 16 tiles give 4 to 12, then 6 to 10. The lower limit of 1 keeps `last`
  // inside the grid; a face outside it ends up with `last` before `first`, and the loops skip it.
  const auto core = [](float start, float length, int count) {
    const int first = Clamp(Truncated(start * count), 0, count);
    const int last = count - Clamp(Truncated((1 - (start + length)) * count), 1, count + 1);
    const int margin = std::max(last - first, 0) / 4;
    return Span{first + margin, last - margin};
  };
  Wide sum = 0, count = 0;
  for (const sFloatRect& face : faces) {
    const Span across = core(face.x, face.width, columns), down = core(face.y, face.height, rows);
    for (int row = down.first; row <= down.last; ++row)
      for (int column = across.first; column <= across.last; ++column, ++count) sum += tiles[row][column];
  }
  *average = Saturate<int>(Quotient(sum, count));
  return count != 0;
}

// Chooses in two passes instead of trying all 81 blocks: first the eight neighbouring columns that
// are brightest over the full height, then the eight brightest rows within those columns.
std::uint32_t calculateStageAverage(const TileMatrix& tiles) {
  struct Window {
    int start;
    Wide sum;
  };
  const auto brightestWindow = [](const Wide(&sums)[kGrid]) {
    // Starting at -1 lets an all-black grid still choose position 0. Among equals the first window
    // wins.
    Window best = {0, -1};
    for (int start = 0; start + kStageBlock <= kGrid; ++start)
      if (const Wide sum = std::accumulate(sums + start, sums + start + kStageBlock, Wide{0}); sum > best.sum)
        best = {start, sum};
    return best;
  };
  Wide columns[kGrid] = {}, rows[kGrid] = {};
  TileGrid{kGrid, kGrid}.ForEach([&](auto row, auto column) { columns[column] += tiles[row][column]; });
  const int left = brightestWindow(columns).start;
  TileGrid{kStageBlock, kGrid}.ForEach([&](auto row, auto column) { rows[row] += tiles[row][left + column]; });
  return static_cast<std::uint32_t>(brightestWindow(rows).sum / (kStageBlock * kStageBlock));
}

// Bisects while low² <= value < high² holds. `middle` is at most 65535, whose square still fits
// into 32 bits; 65536 itself is never squared.
std::uint32_t sqrti(std::uint32_t value) {
  std::uint32_t low = 0, high = 65536;
  while (low + 1 < high) {
    const std::uint32_t middle = (low + high) / 2;
    (middle * middle > value ? high : low) = middle;
  }
  return low;
}

// Each update refills one histogram for each class of region, and mixes them by how much the objects count. The mix is
// smoothed, and blended into an accumulated histogram: slowly while it stays the same, and at once when it changes. The
// estimate is a percentile above the median, which favours the nearer of two subjects. All stored defocus is relative
// to the lens, and is shifted when that moves.

#include "camfirm/filters/PDAF/Scene.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/PDAF/Rects.h"

namespace PDAF {
namespace {

constexpr CurvePoint kObjectStability[] = {{0, 0}, {0.5, 0}, {0.75, 3}, {1, 6}};
constexpr CurvePoint kNoiseFloor[kIntents][6] = {{{2.6, 0}, {3.7, 2.5}, {4.4, 5}, {6.1, 6}, {8.9, 6}, {10, 6}},
                                                 {{2.6, 0}, {3.7, 0}, {4.4, 0}, {6.1, 0}, {8.9, 2.5}, {10, 5}}};
constexpr CurvePoint kChangeWeight[] = {{0, 32}, {0.05, 16}, {0.1, 8}, {0.2, 0}, {0.5, 0}, {1, 0}};
constexpr CurvePoint kChangeWeightNoisy[kIntents][2] = {{{0.2, 48}, {0.4, 0}}, {{0.1, 36}, {0.25, 0}}};
constexpr CurvePoint kObjectTiles[] = {{0, 0}, {2, 0}, {4, 0.5}, {6, 1}, {8, 1}};
constexpr CurvePoint kObjectConfidence[] = {{0, 0}, {10000, 0}, {20000, 0.66}, {30000, 1}, {40000, 1}};
constexpr CurvePoint kPercentileFromValid[] = {{0.5, 50}, {1, 60}};
constexpr CurvePoint kBlendFromValid[] = {{0.5, 0}, {1, 1}};
constexpr CurvePoint kLuxOffset[] = {{0, 0.5}, {5, 0.5}, {10, 0.25}, {15, 0}};
constexpr CurvePoint kBinConfidence[] = {{0, 15}, {1000, 10}, {10000, 5}, {50000, 3}};
constexpr CurvePoint kSideConfidence[] = {{0, 0}, {5, 1}, {10, 1}, {20, 1}};

constexpr int kDimLux = 15;
constexpr float kAverage = -1;  // in place of a percentile
constexpr int kNoiseSpan = 4;   // counts below this may be noise

float PercentileFor(std::uint32_t inputKind, Intent intent, int lux) {
  if (inputKind > PixelEngine::kShiftMap) return kAverage;
  return inputKind == PixelEngine::kShiftMap || lux >= kDimLux ? 70 : intent == PHOTO ? 50 : kAverage;
}

// Noise shows as low bins on both sides of zero. Returns their height.
int NoiseLevel(const Histogram& histogram) {
  const auto onBothSides = [&](int level) {
    const auto low = [=](const Histogram::Bin& bin) { return bin.count > level && bin.count < level + kNoiseSpan; };
    const auto zero = histogram.bins.begin() + Histogram::kZeroBin;
    return std::any_of(histogram.bins.begin(), zero, low) && std::any_of(zero + 1, histogram.bins.end(), low);
  };
  int level = 0;
  while (level < kNoiseSpan && onBothSides(level)) ++level;
  return std::max(level - 1, 0);
}

void Mix(const Histogram* sources, const float* weights, int noise, Histogram& mixed) {
  Histogram::WeightedSum(sources, weights, kRoiClasses, mixed);
  for (Histogram::Bin& bin : mixed.bins)
    if (bin.count < kNoiseSpan) bin.count = std::max(bin.count - noise, 0.0f);
  mixed.filter();
  mixed.refresh();
}

float RelativeChange(const Histogram& from, const Histogram& to) {
  float difference = 0, size = 0;
  for (int bin = 0; bin < Histogram::kBins; ++bin) {
    const float step = from.bins[bin].count - to.bins[bin].count;
    difference += step * step;
    size += from.bins[bin].count * from.bins[bin].count;
  }
  return size == 0 ? 1 : std::sqrt(difference / size);
}

// Bins that changed little or have low confidence keep more of their past, and so do those around the estimate when the
// lens is in focus.
float AdaptiveWeight(const Histogram::Bin& past, const Histogram::Bin& now, float least, bool nearEstimate) {
  constexpr float kNewPeakCount = 3, kLargest = 16;
  if (least == 0 && (now.confidence == 0 || (past.count == 0 && now.count > kNewPeakCount))) return 0;
  const float change = Quotient(std::abs(past.count - now.count), past.count + now.count);
  const float weight = (nearEstimate ? 2 : 1) * (1.5f - change) / 1.5f * EstimateCurve(kBinConfidence, now.confidence);
  return Clamp(weight, least, kLargest);
}

// `weight` is that of the past.
void Blend(const Histogram& now, float weight, bool adaptive, int override, Histogram& accumulated) {
  const float low = accumulated.getLocationOfPercentile(60, nullptr, Histogram::kCount);
  const float high = accumulated.getLocationOfPercentile(80, nullptr, Histogram::kCount);
  for (int i = 0; i < Histogram::kBins; ++i) {
    const float location = Histogram::LocationOf(i);
    const bool nearEstimate = low < 0 && high > 0 && low < location && location < high;
    float past = adaptive ? AdaptiveWeight(accumulated.bins[i], now.bins[i], weight, nearEstimate) : weight;
    if (override == 0 || (override > 0 && (past != 0 || !adaptive))) past = override;
    Histogram::Bin bin;
    bin.Add(accumulated.bins[i], past / (past + 1));
    bin.Add(now.bins[i], 1 / (past + 1));
    accumulated.bins[i] = bin;
  }
  accumulated.refresh();
  accumulated.tileCount = std::max(now.tileCount, accumulated.total.count);
}

bool IsPeaked(const Histogram& histogram) {
  constexpr int kWideSide = 11;
  const float peak = std::ranges::max(histogram.bins, {}, &Histogram::Bin::count).count;
  const auto visible = [=](const Histogram::Bin& bin) { return bin.count > 0.05f * peak; };
  const auto zero = histogram.bins.begin() + Histogram::kZeroBin;
  return peak >= 2 || std::count_if(histogram.bins.begin(), zero, visible) < kWideSide ||
         std::count_if(zero, histogram.bins.end(), visible) < kWideSide;
}

struct Readout {
  float percentile;
  float activePercentile;
  float blend;  // how far a nearer subject in the active windows raises the percentile
  unsigned channel;
};

float LocationRead(const SceneInfo& chain, const Readout& readout, RoiType type) {
  const auto [percentile, activePercentile, blend, channel] = readout;
  const Histogram& all = chain.accumulated;
  if (percentile < 0) return all.getLocationOfTruncatedAverage(0, Histogram::kCount);
  const float active = all.getPercentileForLocation(
      chain.accumulatedActive.getLocationOfPercentile(activePercentile, nullptr, channel), channel);
  if (ClassOf(type) != kClassObject && blend > 0 && active > percentile)
    return all.getLocationOfPercentile((1 - blend) * percentile + blend * active, nullptr, channel);

  // A percentile with few tiles on one side gives way to the median.
  float side;
  const float location = all.getLocationOfPercentile(percentile, &side, channel);
  const float trust = EstimateCurve(kSideConfidence, side);
  return trust * location + (1 - trust) * all.getLocationOfPercentile(50, nullptr, Histogram::kCount);
}

}  // namespace

struct Scene::Conditions {
  Intent intent;
  const UpdateHeader& update;
  std::uint32_t inputKind;
  bool weightedEstimate;
};

Scene::Scene() {
  for (int i = 0; i < kRegions; ++i) regions[i].init(i);
  clear();
}

void Scene::clear() {
  for (Region& region : regions) region.MeasurementsClear();
  for (SceneInfo& chain : chains) {
    for (Histogram& histogram : chain.current) histogram.reset();
    for (Histogram& histogram : chain.currentActive) histogram.reset();
    for (Histogram* histogram : {&chain.mixed, &chain.accumulated, &chain.mixedActive, &chain.accumulatedActive})
      histogram->reset();
    chain.lensPosition = SceneInfo::kUnknownPosition;
    chain.objectWeight = 0;
    chain.byCount = chain.byWeight = chain.defocus = {};
  }
  smoothObjectSize_ = {};
  objectSizeRatio_ = 0;
}

void Scene::setRegions(const Sensor& sensor, Intent, unsigned verticalMode, const Rect& clip, const ROIManager& rois,
                       Rect& cover) {
  ROIManager::Roi wanted[kRegions];
  const int count = rois.get(sensor.descr->tuning, verticalMode, clip, kRegions, wanted, cover);
  for (int i = 0; i < count; ++i)
    setRegion(i, sensor, clip, wanted[i].rect, wanted[i].type,
              regions[i].active && wanted[i].type == TAP && regions[i].type != TAP);
  for (int i = count; i < kRegions; ++i) {
    regions[i].unset();
    regions[i].setSensorClipRect(sensor, clip);
  }
}

void Scene::setRegion(int index, const Sensor& sensor, const Rect& clip, const Rect& rect, RoiType type, bool reset) {
  static constexpr int kLeastObjectSide = 320;
  const auto side = [type](int size, int tile) {
    return ClassOf(type) == kClassObject ? std::max(size, kLeastObjectSide) : Quotient(size + tile - 1, tile) * tile;
  };
  const Vector2& tile = sensor.descr->tuning.minTileSize;
  Region& region = regions[index];
  if (reset) region.unset();
  region.set(sensor, clip, Resized(rect, side(rect.w, tile.x), side(rect.h, tile.y)), type);
  if (region.active) return;
  region.active = true;
  region.updateAge = Region::kNeverUpdated;
  region.MeasurementsClear();
}

Region* Scene::getNextRegionToUpdate(const Rect& window) {
  Region* oldest = nullptr;
  for (Region& region : regions) {
    if (!region.active || IsEmpty(region.tiling.rect) || !Contains(window, region.tiling.rect)) continue;
    if (!oldest || region.updateAge > oldest->updateAge) oldest = &region;
  }
  return oldest;
}

void Scene::update(const FocusTuning&, Intent intent, const Update& update, bool weightMap, bool ignore) {
  const FrameInfo& frame = update.header.frame;
  SceneInfo& correction = chains[kCorrection];
  if (!update.context.correlation.on || frame.IsContrastRunning()) {
    correction.accumulated.reset();
    correction.accumulatedActive.reset();
  }
  if (!ignore) LensMoveCompensate(frame.focusPos);
  for (SceneInfo& chain : chains) {
    // The subject stays where it was last seen, or its old distance from the lens would drive the lens on and on.
    if (ignore && chain.lensPosition != SceneInfo::kUnknownPosition)
      chain.defocus.defocus -= frame.focusPos - chain.lensPosition;
    chain.lensPosition = frame.focusPos;
  }
  if (ignore) return;

  for (Region& region : regions)
    if (region.active && region.updateAge != Region::kNeverUpdated) ++region.updateAge;
  if (update.header.regionIndex < kRegions) regions[update.header.regionIndex].update(&update, logMask);
  ObjectSizeTrack();
  for (const int chain : {kMain, kCorrection})
    updateInfo({intent, update.header, update.context.inputKind, weightMap && update.context.weightMap.on}, chain);
  correction.defocus.peaked = IsPeaked(correction.accumulated);
  updateInFocusROI();
}

void Scene::LensMoveCompensate(int position) {
  if (chains[kMain].lensPosition == SceneInfo::kUnknownPosition) return;
  const int move = position - chains[kMain].lensPosition;
  for (Region& region : regions)
    if (region.active) region.applyDefocus(move);
  for (SceneInfo& chain : chains) {
    chain.accumulated.offset(-move);
    chain.accumulatedActive.offset(-move);
  }
}

void Scene::ObjectSizeTrack() {
  Rect largest;
  for (const Region& region : regions)
    if (region.active && ClassOf(region.type) == kClassObject && Area(region.roi) > Area(largest)) largest = region.roi;
  Vector2& smooth = smoothObjectSize_;
  smooth = IsEmpty(largest) ? Vector2{}
                            : Vector2{(smooth.x * 120 + largest.w * 8) >> 7, (smooth.y * 120 + largest.h * 8) >> 7};
  objectSizeRatio_ = Quotient(Area({0, 0, std::min(largest.w, smooth.x), std::min(largest.h, smooth.y)}) * 256,
                              Area({0, 0, std::max(largest.w, smooth.x), std::max(largest.h, smooth.y)}));
}

void Scene::HistogramsFill(int chain) {
  for (int roiClass = 0; roiClass < kRoiClasses; ++roiClass) {
    for (const bool activeOnly : {false, true}) {
      Histogram& histogram = (activeOnly ? chains[chain].currentActive : chains[chain].current)[roiClass];
      histogram.reset();
      for (const Region& region : regions) {
        if (!region.active || ClassOf(region.type) != roiClass) continue;
        for (const Region::Tile& tile : region.Tiles()) {
          if (activeOnly && !tile.enabled) continue;
          const PixelEngine::Result& result = tile.results[chain];
          ++histogram.tileCount;
          if (result.IsValid())
            histogram.Add(result.defocus, {static_cast<float>(result.confidence), 1, 1 + tile.weight / 64.0f});
        }
      }
      if (histogram.tileCount != 0) histogram.refresh();
    }
  }
}

// Beside a default region, objects count as far as they have enough tiles and confidence. Returns the mix's type.
RoiType Scene::MixChoose(SceneInfo& chain, float (&weights)[kRoiClasses]) const {
  const int roiClass = ClassOf(regions[0].type);
  const Histogram::Bin& objects = chain.current[kClassObject].total;
  float& share = chain.objectWeight;
  if (roiClass == kClassDefault && objects.count > 0)
    share = (share +
             10 * EstimateCurve(kObjectTiles, objects.count) * EstimateCurve(kObjectConfidence, objects.confidence)) /
            11;
  else
    share = roiClass == kClassObject;
  weights[kClassDefault] = roiClass == kClassDefault ? 1 - share : 0;
  weights[kClassTap] = roiClass == kClassTap;
  weights[kClassObject] = share;
  for (const Region& region : regions)
    if (share > 0.5f && region.active && ClassOf(region.type) == kClassObject) return region.type;
  return regions[0].type;
}

void Scene::updateInfo(const Conditions& conditions, int index) {
  constexpr float kSteadyWeight = 15, kNoisyGain = 10;
  const FrameInfo& frame = conditions.update.frame;
  const bool phasePixels = conditions.inputKind < PixelEngine::kShiftMap,
             shiftMap = conditions.inputKind == PixelEngine::kShiftMap;
  const bool adaptive = shiftMap || (phasePixels && index == kMain);
  SceneInfo& chain = chains[index];
  HistogramsFill(index);
  float weights[kRoiClasses];
  const RoiType type = MixChoose(chain, weights);

  const float least = std::max(EstimateCurve(kNoiseFloor[conditions.intent], frame.NoiseGain()),
                               EstimateCurve(kObjectStability, objectSizeRatio_ / 256.0f) * chain.objectWeight);
  const int noise = index == kCorrection && (phasePixels || shiftMap) ? NoiseLevel(chain.accumulated) : 0;
  const auto accumulate = [&](const Histogram* current, Histogram& mixed, Histogram& accumulated, bool noisy) {
    Mix(current, weights, noise, mixed);
    const float change = RelativeChange(accumulated, mixed);
    const float weight =
        noisy ? EstimateCurve(kChangeWeightNoisy[conditions.intent], change) : EstimateCurve(kChangeWeight, change);
    Blend(mixed, adaptive ? std::max(weight, least) : kSteadyWeight, adaptive, histoIirOverride, accumulated);
  };
  accumulate(chain.current, chain.mixed, chain.accumulated,
             frame.NoiseGain() > kNoisyGain && frame.shiftMap.HasSamples());
  accumulate(chain.currentActive, chain.mixedActive, chain.accumulatedActive, false);

  const float valid = Quotient(chain.mixedActive.total.count, chain.mixedActive.tileCount);
  const float blend = frame.lux > kDimLux ? EstimateCurve(kBlendFromValid, valid) : 0;
  const float offset = phasePixels ? EstimateCurve(kLuxOffset, frame.lux) * conditions.update.offsetScale : 0;
  // Flare makes single tiles unreliable, so under lasting flare the region's mean replaces the percentile.
  const auto estimate = [&](const Readout& readout, SceneDefocus& out) {
    const Histogram& all = chain.accumulated;
    const std::uint32_t flare = out.flareLevel * 12 + regions[0].flare * 16 * 4;
    const float defocus = (flare > 127 ? regions[0].summary.defocus : LocationRead(chain, readout, type)) - offset;
    out = {type,
           Saturate<int>(all.tileCount + 0.5f),
           Saturate<int>(all.total.count + 0.5f),
           Saturate<int>(all.total.confidence),
           all.getPercentileForLocation(defocus, Histogram::kCount),
           defocus,
           flare >> 4};
  };
  estimate({PercentileFor(conditions.inputKind, conditions.intent, frame.lux),
            std::trunc(EstimateCurve(kPercentileFromValid, valid) + 0.5f), blend, Histogram::kCount},
           chain.byCount);
  if (conditions.weightedEstimate)
    estimate({60, 50, blend, Histogram::kWeightedCount}, chain.byWeight);
  else
    chain.byWeight = chain.byCount;
  chain.defocus = chain.byWeight.percentile > chain.byCount.percentile ? chain.byWeight : chain.byCount;
}

void Scene::updateInFocusROI() {
  Region& region = regions[0];
  focusRegion = {NOTSET, -1, {}};
  if (!region.active) return;
  focusRegion.type = region.type;
  focusRegion.rects[0] = focusRegion.rects[1] = region.tiling.rect;
  if (ClassOf(region.type) == kClassObject) return;
  float score, rank;
  Rect window;
  region.findMostInFocus(&focusRegion.index, &score, &rank, &window);
  focusRegion.rects[1] = Intersection(region.getSensorRectForTiles(window), region.tiling.rect);
}

void Scene::info(std::size_t channel) const {
  for (const Region& region : regions)
    if (region.active) region.info(channel);
}

}  // namespace PDAF

#pragma once

#include <cstdint>

#include "camfirm/filters/PDAF/Histogram.h"
#include "camfirm/filters/PDAF/ROIManager.h"
#include "camfirm/filters/PDAF/Region.h"

namespace PDAF {

inline constexpr FocusRegion kDefaultFocusRegion = {NOTSET, -1, {{1024, 768, 2048, 1536}, {}, {}}};

struct SceneDefocus {
  RoiType type = NOTSET;  // of the region that it stands for
  std::int32_t tiles = 0;
  std::int32_t validTiles = 0;
  std::int32_t confidence = 0;
  float percentile = 0;  // of the histogram at `defocus`
  float defocus = 0;     // positive: the lens must move to larger positions
  std::uint32_t flareLevel = 0;
  bool peaked = false;  // of the correction estimate: its histogram has a clear peak
};

// One chain from the tiles' results to an estimate. The "active" histograms see only the regions' active windows.
struct SceneInfo {
  static constexpr std::int32_t kUnknownPosition = -1;

  std::int32_t lensPosition = kUnknownPosition;
  Histogram current[kRoiClasses];
  Histogram currentActive[kRoiClasses];
  float objectWeight = 0;  // the share of the objects in the mix
  Histogram mixed, accumulated, mixedActive, accumulatedActive;
  SceneDefocus byCount, byWeight, defocus;
};

// What a channel remembers of the scene: up to three regions, and two estimates of its defocus. The main one comes from
// the tiles' histogram results, and the correction from their correlation.
class Scene {
 public:
  static constexpr int kRegions = 3;
  enum Chain { kMain, kCorrection, kChains };

  Scene();

  void clear();  // forgets the measurements, and keeps the layout
  void setRegions(const Sensor& sensor, Intent intent, unsigned verticalMode, const Rect& clip, const ROIManager& rois,
                  Rect& cover);
  void setRegion(int index, const Sensor& sensor, const Rect& clip, const Rect& rect, RoiType type, bool reset);
  // Returns the region within `window` that has waited longest, or null.
  Region* getNextRegionToUpdate(const Rect& window);
  // With `ignore`, nothing is measured, and only the lens position is noted.
  void update(const FocusTuning& tuning, Intent intent, const Update& update, bool weightMap, bool ignore);
  void info(std::size_t channel) const;

  std::uint32_t logMask = 0;
  Region regions[kRegions];
  SceneInfo chains[kChains];
  FocusRegion focusRegion = kDefaultFocusRegion;  // the first region, and its sharpest part
  std::int32_t histoIirOverride = -1;             // the weight of the past; negative: automatic

 private:
  struct Conditions;

  void LensMoveCompensate(int position);
  void ObjectSizeTrack();
  void HistogramsFill(int chain);
  RoiType MixChoose(SceneInfo& chain, float (&weights)[kRoiClasses]) const;
  void updateInfo(const Conditions& conditions, int chain);
  void updateInFocusROI();

  Vector2 smoothObjectSize_;
  int objectSizeRatio_ = 0;  // how steady the largest object's size is, in 1/256
};

}  // namespace PDAF

#pragma once

#include <array>
#include <cstdint>

#include "camfirm/filters/PDAF/Records.h"

namespace PDAF {

// Decides where a channel's phase detection looks: at the user's tap, else at detected objects, else at a default
// rectangle. It tracks objects from frame to frame, so that a fleeting detection doesn't pull the focus.
class ROIManager {
 public:
  static constexpr int kObjectsMax = 10;
  static constexpr std::uint32_t kAllButSaliency = 0b0111;  // a `categoryMask`

  struct Roi {
    RoiType type = NOTSET;
    Rect rect;
    float weight = 0;  // 1 for a rectangle of the user's, and the detector's score for an object
    bool focusable = false;
  };
  struct Object : Roi {
    std::int32_t age = 0;  // grows while the object stays where it was
    bool confirmed = false;
    bool suppressed = false;
  };

  ROIManager() { miniMap.clear(true); }

  // Takes one frame's objects, whose types must be those of the class of objects.
  void setObjects(int count, const Roi* detected);
  // Suppresses objects that are too small for their distance from the centre, or mostly out of sight.
  void applyObjectSizeConstraint(const FocusTuning& tuning);
  // Writes the rectangles to measure, and returns how many. `out` needs room for one even if `maxRois` is 0. `cover` is
  // what the hardware should extract for them.
  int get(const FocusTuning& tuning, unsigned verticalMode, const Rect& clip, int maxRois, Roi* out, Rect& cover) const;
  Roi getDefault(const Vector2& minSize, const Vector2& maxSize, const Rect& clip) const;

  Intent intent = PHOTO;
  Roi defaultRoi = {DEFAULT, {}};
  Roi userRoi = {TAP, {}};
  std::array<Object, kObjectsMax> objects;  // by category and then size; type NOTSET ends the list
  std::uint32_t categoryMask = 1;
  Rect visibleRect;
  MiniMap miniMap;

 private:
  Object Track(const Roi& detected) const;
  int ObjectsTake(const FocusTuning& tuning, const Rect& clip, int maxRois, Roi* out) const;
};

}  // namespace PDAF

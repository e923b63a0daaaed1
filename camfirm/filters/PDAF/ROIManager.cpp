/*
 * Turns tracked objects, the user's tap and a default rectangle into a short list of rectangles to
 * measure and one window that covers them. setObjects matches a frame's detections to the previous
 * list, smooths and ages them, and sorts the result. applyObjectSizeConstraint then sets
 * suppression flags in that list, and get reads them; since setObjects starts those flags afresh,
 * the constraint has to run between the two. A tap that meets the clip bypasses both objects and
 * default.
 */
#include "camfirm/filters/PDAF/ROIManager.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/PDAF/Rects.h"

namespace PDAF {
namespace {

using Roi = ROIManager::Roi;

// The curves run over the overlap with the previous frame's rectangle, in percent.
struct Tracking {
  int minAge, maxAge;
  CurvePoint smoothing[5];
  CurvePoint ageStep[5];
};
// A new object starts at age 0 and needs five matches at full overlap, worth 10 each, to reach 50.
// From 150, matches at half overlap or less take off 5 each, so it stays confirmed for 20 of them.
// A detection without a match starts again at 0.
constexpr Tracking kTracked = {
    50, 150, {{0, 0}, {25, 0}, {50, 1}, {75, 4}, {100, 8}}, {{0, -5}, {25, -5}, {50, -5}, {75, 5}, {100, 10}}};
constexpr Tracking kImmediate = {
    0, 1, {{0, 0}, {25, 0}, {50, 0}, {75, 1}, {100, 2}}, {{0, 1}, {25, 1}, {50, 1}, {75, 1}, {100, 1}}};
constexpr Tracking kUntracked = {
    0, 1, {{0, 0}, {25, 0}, {50, 0}, {75, 0}, {100, 0}}, {{0, 1}, {25, 1}, {50, 1}, {75, 1}, {100, 1}}};

const Tracking& TrackingOf(Intent intent, RoiType type) {
  if (intent >= kIntents || CategoryOf(type) >= kObjectCategories) return kUntracked;
  return intent == PHOTO && type == HUMAN_FACE ? kImmediate : kTracked;
}

// DEFAULT (15) is below the object types (32 and up), so a default sorts ahead of the objects, and
// Combine relies on that.
bool Precedes(const Roi& a, const Roi& b) { return a.type != b.type ? a.type < b.type : Area(a.rect) > Area(b.rect); }

// A stable sort of a few entries.
template <typename T>
void Order(T* first, int count) {
  for (T* next = first; next < first + count; ++next)
    std::rotate(std::upper_bound(first, next, *next, Precedes), next, next + 1);
}

int Length(float x, float y) { return Saturate<int>(std::sqrt(x * x + y * y)); }

bool IsTooSmallOrHidden(const FocusTuning::ObjectParams& params, const Rect& visible, const Rect& rect) {
  const Rect view = Resized(visible, visible.w * params.visibleScale >> 7, visible.h * params.visibleScale >> 7);
  if (IsEmpty(view)) return false;
  const int diagonal = Length(view.w, view.h), slack = 256 - params.sizeSlack;
  const int distance = Length(rect.x + rect.w / 2 - view.x - view.w / 2, rect.y + rect.h / 2 - view.y - view.h / 2);
  // Distance is scaled so that a corner of the view is at 1000: a 4000 x 3000 view has a diagonal
  // of 5000, and 2500 * 2000 / 5000 = 1000. Sizes are in thousandths of the diagonal.
  const int leastSize = std::max(params.sizeCurve[0].y, EstimateCurve(params.sizeCurve, distance * 2000 / diagonal));
  return Length(rect.w, rect.h) * 1000 / diagonal < slack * leastSize >> 8 ||
         Area(Intersection(rect, view)) < (Area(rect) * params.minVisible >> 8) * slack >> 8;
}

int Limited(int size, int limit) { return limit ? std::min(size, limit) : size; }
Rect Limited(const Rect& rect, Vector2 limit) {
  return Resized(rect, Limited(rect.w, limit.x), Limited(rect.h, limit.y));
}

// The hardware extracts a window of limited size. This covers as many of the rectangles as fit in it with their
// margins, and moves a default rectangle to the others. Returns how many it covers.
int Combine(const FocusTuning::RoiLimit& limit, const Rect& clip, int count, Roi* rois, Rect& cover) {
  const Vector2& size = limit.maxSize;
  cover = clip;
  if (size == Vector2{}) return count;
  const Vector2 margin = {size.x ? limit.margin : 0, size.y ? limit.margin : 0};
  // An unlimited axis has size 0 and margin 0, so this stays 0, which Limited takes as no limit.
  const Vector2 reduced = {size.x - 2 * margin.x, size.y - 2 * margin.y};

  const bool withDefault = count > 1 && rois[0].type == DEFAULT;
  Roi& first = rois[withDefault];
  first.rect = Limited(first.rect, first.type == DEFAULT ? size : reduced);
  cover = Intersection(Limited(Grown(first.rect, margin), size), clip);
  int taken = withDefault + 1;
  // Stops at the first rectangle that doesn't fit, even if a later one would, because the count
  // returned can describe just the leading entries.
  for (; taken < count; ++taken) {
    const Rect wider = BoundingBox(cover, Grown(rois[taken].rect, margin));
    if (Limited(wider, size) != wider) break;
    cover = wider;
  }
  // The default had no part in choosing the window, so it is centred there now. On an axis without
  // a limit it keeps its place.
  if (withDefault) {
    Rect& rect = rois[0].rect;
    const Rect centred = Resized(cover, Limited(rect.w, reduced.x), Limited(rect.h, reduced.y));
    rect = Intersection({reduced.x ? centred.x : rect.x, reduced.y ? centred.y : rect.y, centred.w, centred.h}, clip);
    cover = BoundingBox(cover, Grown(rect, margin));
  }
  cover = Intersection(cover, clip);
  return taken;
}

}  // namespace

ROIManager::Object ROIManager::Track(const Roi& detected) const {
  const Object* match = nullptr;
  int overlap = 0;
  for (const Object& known : objects) {
    // Overlap is relative to the mean of the two areas: a 100 x 100 square that moved 50 sideways
    // shares 5000 of 10000, which is 50. At 0 there is no match, and of equal overlaps the earlier
    // object wins.
    const int percent =
        Quotient(Area(Intersection(known.rect, detected.rect)) * 100, (Area(known.rect) + Area(detected.rect)) / 2);
    if (known.type != detected.type || percent <= overlap) continue;
    overlap = percent;
    match = &known;
  }

  const Tracking& tracking = TrackingOf(intent, detected.type);
  Object object = {detected};
  if (match) {
    object.age = Clamp(match->age + static_cast<int>(EstimateCurve(tracking.ageStep, overlap)), 0, tracking.maxAge);
    // The match's rectangle is itself smoothed, so this is a recursive filter. With `past` at 4, a
    // side going from 100 to 120 becomes (120 + 4 * 100) / 5 = 104.
    const int past = EstimateCurve(tracking.smoothing, overlap);
    for (const auto side : {&Rect::x, &Rect::y, &Rect::w, &Rect::h})
      object.rect.*side = (detected.rect.*side + past * match->rect.*side) / (past + 1);
  }
  object.confirmed = !IsEmpty(object.rect) && object.age >= tracking.minAge;
  object.suppressed = !object.focusable;
  return object;
}

void ROIManager::setObjects(int count, const Roi* detected) {
  count = Clamp(count, 0, kObjectsMax);
  // Track reads `objects`, so the new list is built apart and replaces the old one at the end.
  // Entries past `count` stay NOTSET and are left out of the sort, which would put them first.
  std::array<Object, kObjectsMax> next;
  for (int i = 0; i < count; ++i) next[i] = Track(detected[i]);
  Order(next.data(), count);
  objects = next;
}

void ROIManager::applyObjectSizeConstraint(const FocusTuning& tuning) {
  for (Object& object : objects) {
    if (!object.confirmed || object.suppressed) continue;
    const FocusTuning::ObjectParams& params = tuning.objectParams[CategoryOf(object.type)][intent];
    object.suppressed = params.minArea == params.kDisabled ||
                        (params.sizeConstraint && IsTooSmallOrHidden(params, visibleRect, object.rect));
  }
}

// Takes objects of the first category that has a usable one.
int ROIManager::ObjectsTake(const FocusTuning& tuning, const Rect& clip, int maxRois, Roi* out) const {
  int count = 0;
  for (const Object& object : objects) {
    if (object.type == NOTSET || count >= maxRois || (count && object.type != out[0].type)) break;
    if (!(categoryMask >> CategoryOf(object.type) & 1) || !object.confirmed || object.suppressed) continue;
    const Rect seen = Intersection(object.rect, clip);
    // The 1 rejects an object outside the clip, and the last limit drops those much smaller than
    // the first one taken.
    const std::int64_t least =
        std::max<std::int64_t>({1, Area(object.rect) / 3, tuning.objectParams[CategoryOf(object.type)][intent].minArea,
                                count ? Area(out[0].rect) * 33 / 100 : 0});
    if (Area(seen) >= least) out[count++] = {object.type, seen, 0, object.focusable};
  }
  return count;
}

int ROIManager::get(const FocusTuning& tuning, unsigned verticalMode, const Rect& clip, int maxRois, Roi* out,
                    Rect& cover) const {
  const FocusTuning::RoiLimit& limit = tuning.RoiLimitFor(verticalMode);
  if (const Rect tapped = Intersection(userRoi.rect, clip); !IsEmpty(tapped)) {
    out[0] = {userRoi.type, tapped, userRoi.weight, userRoi.focusable};
    return Combine(limit, clip, 1, out, cover);
  }
  int count = ObjectsTake(tuning, clip, maxRois, out);
  // If the list is full, the default replaces its last object: with `maxRois` at 2 and two objects
  // taken, the second goes. With nothing taken, the default is written even for a `maxRois` of 0.
  if (count == 0 || tuning.objectParams[CategoryOf(out[0].type)][intent].addDefault) {
    if (count == 0 || count < maxRois) ++count;
    out[count - 1] = getDefault(tuning.defaultMinSize, tuning.defaultMaxSize, clip);
  }
  Order(out, count);
  return Combine(limit, clip, count, out, cover);
}

Roi ROIManager::getDefault(const Vector2& minSize, const Vector2& maxSize, const Rect& clip) const {
  constexpr Vector2 kFallback = {1024, 768};
  const auto bounded = [](int size, int least, int most) { return most && most < size ? most : std::max(size, least); };
  const Rect& given = defaultRoi.rect;
  Roi roi = defaultRoi;
  roi.rect = Intersection(
      Resized(given, bounded(given.w, minSize.x, maxSize.x), bounded(given.h, minSize.y, maxSize.y)), clip);
  if (IsEmpty(given) || IsEmpty(roi.rect)) roi.rect = Intersection(Resized(clip, kFallback.x, kFallback.y), clip);
  return roi;
}

}  // namespace PDAF

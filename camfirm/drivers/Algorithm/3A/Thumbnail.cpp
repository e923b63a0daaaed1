#include "camfirm/drivers/Algorithm/3A/Thumbnail.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/FaceMetering.h"
#include "camfirm/service/CProcWindowService.h"

using namespace AE;

namespace {

constexpr float kThumbnailScale = 64;  // Of its samples over the tiles' values.
constexpr int kRefinementsMax = 5;

// Pixels from `first` to `last`, both included.
struct Span {
  int first;
  int last;

  int Length() const { return std::max(last - first + 1, 0); }
};

struct Box {
  Span rows;
  Span columns;

  int Area() const { return rows.Length() * columns.Length(); }
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (int row = rows.first; row <= rows.last; ++row)
      for (int column = columns.first; column <= columns.last; ++column) visit(row, column);
  }
};

Box BoxOf(const sFloatRect& rect) {
  const auto span = [](float start, float length, int pixels) {
    const auto pixel = [pixels](float fraction) { return Clamp(Saturate<int>(fraction * pixels), 0, pixels - 1); };
    return Span{pixel(start), pixel(start + length)};
  };
  return {span(rect.y, rect.height, kThumbnailRows), span(rect.x, rect.width, kThumbnailColumns)};
}

struct BodyRegions {
  Box torso;      // As wide as the head, between it and the body's far end.
  Box headBand;   // As wide as the body, level with the head.
  Box upperHalf;  // As wide as the head, from the body's near end to its middle.
};

BodyRegions RegionsOf(const Box& body, const Box& head, sROIBody::eOrientation orientation) {
  const bool isUpright = orientation == sROIBody::kBelowHead || orientation == sROIBody::kAboveHead;
  const bool ascends = orientation == sROIBody::kBelowHead || orientation == sROIBody::kRightOfHead;
  const auto along = isUpright ? &Box::rows : &Box::columns, across = isUpright ? &Box::columns : &Box::rows;
  const Span whole = body.*along, top = head.*along;
  const int middle = (whole.first + whole.last) / 2;
  BodyRegions regions = {head, body, head};
  regions.headBand.*across = body.*across;
  regions.torso.*along = ascends ? Span{top.last + 1, whole.last - 1} : Span{whole.first + 1, top.first - 1};
  regions.headBand.*along = ascends ? Span{whole.first, top.last} : Span{top.first, whole.last};
  regions.upperHalf.*along = ascends ? Span{whole.first, middle} : Span{middle, whole.last};
  return regions;
}

// A thumbnail whose darkest quarter of the range counts as dark.
class Silhouette {
 public:
  explicit Silhouette(Thumbnail thumbnail) : thumbnail_(thumbnail) {
    int least = UINT16_MAX, most = 0;
    Box{{0, kThumbnailRows - 1}, {0, kThumbnailRows - 1}}.ForEach([&](int row, int column) {
      least = std::min<int>(least, thumbnail.At(row, column));
      most = std::max<int>(most, thumbnail.At(row, column));
    });
    threshold_ = (3 * least + most) / 4;
  }

  bool IsDark(int row, int column) const { return thumbnail_.At(row, column) < threshold_; }
  int DarkCount(const Box& box) const {
    int count = 0;
    box.ForEach([&](int row, int column) { count += IsDark(row, column); });
    return count;
  }
  int Mean(const Box& box) const {
    int sum = 0;
    box.ForEach([&](int row, int column) { sum += thumbnail_.At(row, column); });
    return Quotient(sum, box.Area());
  }

  // Drops the outer rows or columns that have no more than half the average number of dark pixels.
  Span Trimmed(const Box& box, Span Box::*axis) const {
    Span span = box.*axis;
    const int half = Quotient(DarkCount(box), span.Length()) / 2;
    const auto isSparse = [&](int index) {
      Box line = box;
      line.*axis = {index, index};
      return DarkCount(line) <= half;
    };
    while (span.first <= span.last && isSparse(span.first)) ++span.first;
    while (span.first <= span.last && isSparse(span.last)) --span.last;
    return span;
  }

 private:
  Thumbnail thumbnail_;
  int threshold_;
};

// Sums over the image's interior for one axis: the squared gradient, and the gradient times the difference between
// the previous image, shifted by up to a pixel each way, and the current one.
struct AxisSums {
  float energy = 0;
  float correlation[3][3] = {};

  // The step that remains after moving by `at`, from the correlations interpolated at that shift.
  float Step(Displacement at) const {
    const float a = std::abs(at.x), b = std::abs(at.y);
    const int column = at.x >= 0 ? 0 : 2, row = at.y >= 0 ? 0 : 2;
    const float sum = (1 - a) * (1 - b) * correlation[1][1] + (1 - a) * b * correlation[row][1] +
                      a * (1 - b) * correlation[1][column] + a * b * correlation[row][column];
    return Quotient(sum / 12, energy / 144);
  }
};

}  // namespace

// A person against the light has a dark torso, and a head that is darker than the band beside it. The weight grows
// with the body's size, and with the dark share of its upper half from one half to three quarters.
BodyEstimate estimateBodyAve(Thumbnail thumbnail, const _sROIInfoNode& node, const ThumbnailGeometry& geometry) {
  const sROIBody& body = node.body;
  if (!thumbnail.samples || node.count < 1 || !body.valid) return {};
  const BodyRegions regions =
      RegionsOf(BoxOf(MapBodyRectToThunmbnail(geometry, node.frameNumber, body.body)),
                BoxOf(MapBodyRectToThunmbnail(geometry, node.frameNumber, body.head)), body.orientation);
  const Silhouette image(thumbnail);
  const int upperMean = image.Mean(regions.upperHalf);
  if (image.DarkCount(regions.torso) < regions.torso.Area() * 0.9f || upperMean >= image.Mean(regions.headBand))
    return {};

  const Box core = {image.Trimmed(regions.upperHalf, &Box::rows), image.Trimmed(regions.upperHalf, &Box::columns)};
  int dark = 0, counted = 0, sum = 0;
  core.ForEach([&](int row, int column) {
    const bool isInside =
        row > core.rows.first && row < core.rows.last && column > core.columns.first && column < core.columns.last;
    if (!isInside && !image.IsDark(row, column)) return;
    dark += image.IsDark(row, column);
    ++counted;
    sum += thumbnail.At(row, column);
  });
  const int percent = std::min(Quotient(400 * dark, counted), 300) - 200;
  if (percent <= 0) return {};

  const float weight = percent * (body.body.width * body.body.height * 0.25f / 3) / 100;
  const int level = (percent * (sum / counted) + (100 - percent) * upperMean) / 100;
  const auto average = Saturate<std::int32_t>(Quotient(std::trunc(weight * level), weight * kThumbnailScale));
  return weight > 0 && average != 0 ? BodyEstimate{average, weight} : BodyEstimate{};
}

sFloatRect MapBodyRectToThunmbnail(const ThumbnailGeometry& geometry, std::uint32_t frame, const sFloatRect& rect) {
  const CProcWindowService* windows = CProcWindowService::instance;
  if (!windows) return {};
  const sRectSize size = *windows->ProcWindowOutputSizeGet(geometry.channel, PROC_SIZE_DEPTH, frame);
  sBTRect crop = *windows->ProcWindowAbsoluteCropGet(geometry.channel, PROC_CROP_SENSOR, frame);
  if (!geometry.sensorCropOnly) {
    const sBTRect inner = *windows->ProcWindowAbsoluteCropGet(geometry.channel, PROC_CROP_FES_ALIGN, frame);
    crop = {crop.x + inner.x, crop.y + inner.y, inner.width, inner.height};
  }
  const auto pixels = [](float fraction, std::uint32_t whole) { return Saturate<std::uint32_t>(fraction * whole); };
  sBTRect sensor = {pixels(rect.x, size.width), pixels(rect.y, size.height), pixels(rect.width, size.width),
                    pixels(rect.height, size.height)};
  windows->MapAbsoluteRect(geometry.channel, PROC_DOMAIN_DEPTH, PROC_DOMAIN_SENSOR, &sensor, &sensor, frame, false);

  const sCIspFDRect& window = geometry.window;
  const auto fraction = [](float pixel, float cropStart, float cropLength, float scale, float start, float length) {
    return Quotient(Clamp(Clamp(pixel - cropStart, 0, cropLength) * scale / 65536 - start, 0, length), length);
  };
  const auto across = [&](std::uint32_t x) {
    return fraction(x, static_cast<std::int32_t>(crop.x), crop.width, geometry.scaleX, window.x, window.width);
  };
  const auto down = [&](std::uint32_t y) {
    return fraction(y, static_cast<std::int32_t>(crop.y), crop.height, geometry.scaleY, window.y, window.height);
  };
  return {across(sensor.x), down(sensor.y), across(sensor.x + sensor.width) - across(sensor.x),
          down(sensor.y + sensor.height) - down(sensor.y)};
}

bool computeMotionParameters(Thumbnail thumbnail, sCAEFDExposureState& state, Displacement& motion) {
  if (!thumbnail.samples) return false;
  motion = state.frameCounter == 0 ? Displacement{} : computeLKOF(state.prevThumb, thumbnail);
  const float frames = std::max(state.frameCounter - state.motionFrame, 1u);
  motion = {motion.x / frames, motion.y / frames};
  Box{{0, kThumbnailRows - 1}, {0, kThumbnailColumns - 1}}.ForEach(
      [&](int row, int column) { state.prevThumb[row][column] = thumbnail.At(row, column); });
  state.motionFrame = state.frameCounter;
  return true;
}

// The method of Lucas and Kanade for one translation of the whole image, with the two axes taken apart. Gradients come
// from a five-point stencil. An estimate of less than a pixel is refined by interpolating the correlations between
// whole-pixel shifts, so the images are read only once.
Displacement computeLKOF(const ThumbnailImage& previous, Thumbnail current) {
  AxisSums across, down;
  Box{{2, kThumbnailRows - 3}, {2, kThumbnailColumns - 3}}.ForEach([&](int row, int column) {
    const auto at = [&](int dy, int dx) { return static_cast<float>(current.At(row + dy, column + dx)); };
    const float gradientX = at(0, -2) - 8 * at(0, -1) + 8 * at(0, 1) - at(0, 2);
    const float gradientY = at(-2, 0) - 8 * at(-1, 0) + 8 * at(1, 0) - at(2, 0);
    across.energy += gradientX * gradientX;
    down.energy += gradientY * gradientY;
    Box{{-1, 1}, {-1, 1}}.ForEach([&](int dy, int dx) {
      const float difference = previous[row + dy][column + dx] - at(0, 0);
      across.correlation[dy + 1][dx + 1] += gradientX * difference;
      down.correlation[dy + 1][dx + 1] += gradientY * difference;
    });
  });
  Displacement shift;
  for (int round = 0; round <= kRefinementsMax && std::abs(shift.x) < 1 && std::abs(shift.y) < 1; ++round)
    shift = {shift.x + across.Step(shift), shift.y + down.Step(shift)};
  return shift;
}

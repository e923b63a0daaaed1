// The window of the destination's sensor that shows what the source shows. The scene is taken to be a plane at 1 m. In
// the first pair the plane's homography maps the centre of the source's picture; in the second, the full models of both
// lenses do. The size follows from the ratio of the focal lengths.

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/Quaternion.h"
#include "camfirm/common/util/Matrix.h"
#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "camfirm/drivers/Distortion/RadialMap.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "drivers/Distortion/CDistDrv";
constexpr std::uint32_t kSceneMm = 1000;

// The destination's radii in the second pair: a line from 0 to 1 mm.
constexpr std::array<float, RadialMap::kEntries> kUnitRamp = [] {
  std::array<float, RadialMap::kEntries> ramp = {};
  ramp.back() = 1;
  return ramp;
}();

// The largest part of a sensor that has the shape of a window. Shapes are compared as width / height in 24.8.
sRectSize LargestOfShape(const sRectSize& sensor, const sRectSize& shape) {
  const auto aspect = [](const sRectSize& size) { return Quotient(size.width << 8, size.height); };
  // A shape at least as wide as the sensor keeps the full width: 1920 x 1080 (455) on 4000 x 3000
  // (341) gives 4000 x 2250. A narrower one keeps the full height.
  if (aspect(shape) >= aspect(sensor)) return {sensor.width, Quotient(shape.height * sensor.width, shape.width)};
  return {Quotient(shape.width * sensor.height, shape.height), sensor.height};
}

// A window may begin left of or above the sensor. Its negative start is kept as a 32-bit pattern,
// -10 as 0xFFFFFFF6, and must be cast back to signed before it is turned into a float.
std::uint32_t SignedPosition(float position) { return static_cast<std::uint32_t>(Saturate<std::int32_t>(position)); }

}  // namespace

void CDistDrv::DbgFixedCropWindow(std::uint32_t xy, std::uint32_t wh) {
  // For example, 0x00640032 stores 100 and 50. A width or height of 0 makes GetCropWindow
  // calculate its windows again.
  const auto store = [](std::uint32_t word, std::uint32_t& high, std::uint32_t& low) {
    if (word == ~0u) return;
    high = word >> 16;
    low = word & 0xFFFF;
  };
  store(xy, fixedCropWindow_.x, fixedCropWindow_.y);
  store(wh, fixedCropWindow_.width, fixedCropWindow_.height);
}

bool CDistDrv::GetCropWindow(sBTRect* window, sBTRect* secondWindow, int destinationFocus, int sourceFocus,
                             const sBTRect* zoomWindow, float focalOverride) {
  // The fixed window wins even before the inputs are complete. The second window, the focal
  // lengths and the damping of the top are left untouched.
  if (fixedCropWindow_.width && fixedCropWindow_.height) {
    *window = fixedCropWindow_;
    return true;
  }
  if (zoomWindow) UpdateOutputSize(Quotient(static_cast<float>(zoomWindow->width), zoomWindow->height));

  Lens& source = lenses_[DIST_LENS_SOURCE];
  Lens& destination = lenses_[DIST_LENS_DESTINATION];
  // The seven low bits are the pose (0x01), both records (0x06) and both sensor sizes (0x28 and
  // 0x50).
  if (!Has(kAllInputs)) {
    // Signed arithmetic allows a window larger than the sensor: 4200 pixels on 4000 start at -100.
    const auto centred = [](std::uint32_t sensor, std::uint32_t size) {
      return static_cast<std::uint32_t>((static_cast<std::int32_t>(sensor) - static_cast<std::int32_t>(size)) / 2);
    };
    *window = {centred(destination.sensorSize.width, destinationWindow_.width),
               centred(destination.sensorSize.height, destinationWindow_.height), destinationWindow_.width,
               destinationWindow_.height};
    return false;
  }

  // Turns a focus word into pixels. With a scale of 1 and pixels of 0.001 mm, the word 1024000 is
  // 4 mm, or 4000 pixels.
  const auto focus = [](Lens& lens, int word) {
    lens.frame.pflWord = Saturate<std::int32_t>(lens.frame.pflScale * static_cast<float>(word));
    lens.frame.pflPixels = Quotient(static_cast<float>(lens.frame.pflWord), lens.frame.pixelSizeMm) / kPerMm;
  };
  focus(source, sourceFocus);
  focus(destination, destinationFocus);

  if (pair_ == LENS_PAIR_WIDE_SUPER_WIDE) {
    if (!sourceRadiiMade_) SourceRadiiMake();
    const Point centre = {(source.sensorSize.width - 1) * 0.5f, (source.sensorSize.height - 1) * 0.5f};
    AdjustCropForZoom(secondWindow, *window, zoomWindow,
                      ApplyHomgraphyBetweenCams(kSceneMm, {0, 0, 1}, centre, focalOverride));
  } else {
    CalcDstROINew2(*window, secondWindow);
    // The offset is added after CalcDstROINew2 has stored the top, so a changed offset moves the
    // window at once and is not damped.
    window->x += destination.frame.offsetX;
    window->y += destination.frame.offsetY;
    // A zoom keeps only the middle of the window just found. AdjustCropForZoom replaces its size,
    // and the second window as well.
    if (zoomWindow) {
      const auto middle = [](std::uint32_t start, std::uint32_t size) {
        return static_cast<float>(static_cast<std::int32_t>(start)) + size * 0.5f;
      };
      AdjustCropForZoom(secondWindow, *window, zoomWindow,
                        {middle(window->x, window->width), middle(window->y, window->height)});
    }
  }
  destination.frame.crop = *window;
  if (secondWindow) source.frame.crop = *secondWindow;
  return true;
}

// The matrix that maps the source's pixels to the destination's, for points on the plane z = distance before the
// source. The source's frame is the common one.
CDistDrv::Matrix3 CDistDrv::CalcHomographyNew(std::uint32_t distance) const {
  const auto product = [](Matrix3 a, Matrix3 b) {
    Matrix3 result;
    sMatrix left{3, 3, a.data()}, right{3, 3, b.data()}, out{3, 3, result.data()};
    MatrixMult(&left, &right, &out);
    return result;
  };
  // Whole pixels, as in the scale of CalcDstROINew2, so that the window's centre and its size rest
  // on the same focal lengths.
  const auto focalLength = [](const sDistortion& frame) { return std::trunc(frame.pflScaled); };
  const sDistortion& source = lenses_[DIST_LENS_SOURCE].frame;
  const sDistortion& destination = lenses_[DIST_LENS_DESTINATION].frame;
  const float inverse = Quotient(1.0f, focalLength(source));
  const Matrix3 toRay = {inverse, 0, -source.finalX * inverse, 0, inverse, -source.finalY * inverse, 0, 0, 1};
  const float f = focalLength(destination);
  const Matrix3 toPixel = {f, 0, destination.finalX, 0, f, destination.finalY, 0, 0, 1};

  const double(&pose)[3][4] = lenses_[DIST_LENS_DESTINATION].optics.extrinsic;
  Matrix3 rotation;
  for (int i = 0; i < 9; ++i) rotation[i] = static_cast<float>(pose[i / 3][i % 3]);
  Matrix3 turned = product(rotation, toRay);
  // For a point at z = distance, R X + t equals distance times (R ray + t / distance). The ray's z
  // is 1, so the last term belongs in the third column, and the common factor cancels when the
  // caller divides by the third row. A shift of 10 mm at 1000 mm adds 0.01, or 40 pixels at f =
  // 4000.
  for (int row = 0; row < 3; ++row)
    turned[3 * row + 2] += Quotient(static_cast<float>(pose[row][3]), static_cast<float>(distance));
  return product(toPixel, turned);
}

void CDistDrv::CalcDstROINew2(sBTRect& window, sBTRect* secondWindow) {
  const Lens& source = lenses_[DIST_LENS_SOURCE];
  const Lens& destination = lenses_[DIST_LENS_DESTINATION];
  const Matrix3 h = CalcHomographyNew(kSceneMm);
  const float middleX = (source.frame.sensorWidth + 1) * 0.5f, middleY = (source.frame.sensorHeight + 1) * 0.5f;
  const auto row = [&](int i) { return h[3 * i] * middleX + h[3 * i + 1] * middleY + h[3 * i + 2]; };
  const float centreX = Quotient(row(0), row(2)), centreY = Quotient(row(1), row(2));

  const sRectSize shape = {sourceWindow_.width, sourceWindow_.height};
  const sRectSize shown = LargestOfShape(source.sensorSize, shape);
  const sRectSize fitting = LargestOfShape(destination.sensorSize, shape);
  const float scale = Quotient(std::trunc(destination.frame.pflScaled), std::trunc(source.frame.pflScaled));
  const auto cropped = [scale](std::uint32_t size, std::uint32_t destinationSize, std::uint32_t sourceSize) {
    // Sizes are counted in steps from the first pixel to the last, one less than the pixels. With
    // equal window sizes and a scale of 0.5, 4000 pixels give 1999 steps. The cast comes first so
    // that a size of 0 does not wrap.
    const auto steps = [](std::uint32_t pixels) { return static_cast<float>(pixels) - 1; };
    return std::floor(scale * std::round(Quotient(steps(size) * steps(destinationSize), steps(sourceSize))));
  };
  const float width = cropped(fitting.width, destinationWindow_.width, shape.width);
  const float height = cropped(fitting.height, destinationWindow_.height, shape.height);

  const float left = std::floor(centreX - width / 2), right = std::floor(centreX + width / 2);
  float top = std::floor(centreY - height / 2);
  // The 1 turns steps back into pixels: 1999 steps around 2000 run from 1000 to 2999, which is
  // 2000 pixels.
  window.width = Saturate<std::uint32_t>(right - left + 1);
  // Taken before the top is damped, so that damping moves the window without changing its height.
  window.height = Saturate<std::uint32_t>(std::floor(centreY + height / 2) - top + 1);
  // After a top of 100, 101.5 stays at 100, 105 becomes 103 and 95 becomes 97. A previous top of 0
  // counts as none, and the new one is then taken as it is.
  if (bCropWinDeNoise_ && prevCropTop_ != 0) {
    constexpr float kStill = 2;
    const float moved = top - prevCropTop_;
    top = prevCropTop_ + (moved < -kStill ? moved + kStill : moved > kStill ? moved - kStill : 0);
  }
  prevCropTop_ = top;
  window.x = SignedPosition(left);
  window.y = SignedPosition(top);
  if (!secondWindow) return;

  const sRectSize& sensor = source.sensorSize;
  if (shown.width > sensor.width && LogsErrors())
    FFW_ERROR("img width %d > adjustedWidth %d", sensor.width, shown.width);
  if (shown.height > sensor.height && LogsErrors())
    FFW_ERROR("img Height %d > adjustedHeight %d", sensor.height, shown.height);
  const auto centred = [](std::uint32_t whole, std::uint32_t part) { return part > whole ? 0 : (whole - part) / 2; };
  *secondWindow = {centred(sensor.width, shown.width), centred(sensor.height, shown.height), shown.width, shown.height};
}

// Where the source's distortion has moved each radius of its table.
void CDistDrv::SourceRadiiMake() {
  const Lens& source = lenses_[DIST_LENS_SOURCE];
  // A radius of 0 marks a stale table, which has to be made before its entries are read.
  if (source.staticRadius == 0) StaticTableMake(DIST_LENS_SOURCE);
  for (std::size_t i = 0; i < kTableEntries; ++i) {
    const float radius = i * sampleRadiusMax / (kTableEntries - 1);
    sourceRadii_[0][i] = radius * source.frame.pixelSizeMm;
    // Displacements are in 1/256 pixel: 512 moves a radius of 100 to 102, or 0.102 mm with pixels
    // of 0.001 mm.
    sourceRadii_[1][i] = (radius + source.staticTable[i] / 256.0f) * source.frame.pixelSizeMm;
  }
  sourceRadiiMade_ = true;
}

// Maps a pixel of the source to the destination's pixel that shows the same point of the plane normal . X = distance in
// the destination's frame. Neither lens's distortion is applied: the source's map is limited to a radius of 0, and the
// destination's changes nothing.
CDistDrv::Point CDistDrv::ApplyHomgraphyBetweenCams(float distance, const _sVector3d& normal, Point source,
                                                    float focalOverride) const {
  constexpr float kLevel[2] = {};
  const sDistortion& from = lenses_[DIST_LENS_SOURCE].frame;
  const sDistortion& to = lenses_[DIST_LENS_DESTINATION].frame;
  const float fromFocal = focalOverride > 0 ? focalOverride : from.pflScaled * from.pixelSizeMm;
  const float toFocal = to.pflScaled * to.pixelSizeMm;

  const RadialMap undistort = {sourceRadii_[1], sourceRadii_[0]};
  const auto onSource = undistort.Distort(
      {from.pixelSizeMm * (source.x - from.finalDistX), from.pixelSizeMm * (source.y - from.finalDistY)}, 0, kLevel,
      fromFocal);
  const float ray[3] = {Quotient(onSource.x, fromFocal), Quotient(onSource.y, fromFocal), 1};

  // This pair's frames are not mirrored.
  const double(&pose)[3][4] = lenses_[DIST_LENS_DESTINATION].optics.extrinsic;
  const float length = std::hypot(normal.x, normal.y, normal.z);
  const float n[3] = {Quotient(normal.x, length), Quotient(normal.y, length), Quotient(normal.z, length)};
  float turned[3], moved[3], alongRay = 0, alongMove = 0;
  for (int row = 0; row < 3; ++row) {
    // Applies the pose in frames turned by half a circle about z. Terms that link z with x or y
    // change sign and the others do not, so the first row is p0 x + p1 y - p2. An identity pose
    // leaves the ray as it is.
    const int sign = row < 2 ? -1 : 1;
    const auto at = [&](int column) { return sign * static_cast<float>(pose[row][column]); };
    turned[row] = -at(0) * ray[0] - at(1) * ray[1] + at(2) * ray[2];
    moved[row] = at(3);
    alongRay += n[row] * turned[row];
    alongMove += n[row] * moved[row];
  }
  // Solves n . (depth turned + moved) = distance. With an unturned camera, a normal along z and a
  // move of 20 mm along it, a plane at 1000 mm gives a depth of 980.
  const float depth = Quotient(distance - alongMove, alongRay);
  const auto world = [&](int axis) { return depth * turned[axis] + moved[axis]; };

  const RadialMap distort = {kUnitRamp.data(), kUnitRamp.data()};
  const auto onDestination = distort.Distort(
      {toFocal * Quotient(world(0), world(2)), toFocal * Quotient(world(1), world(2))}, 1, kLevel, toFocal);
  return {Quotient(onDestination.x, to.pixelSizeMm) + to.finalDistX,
          Quotient(onDestination.y, to.pixelSizeMm) + to.finalDistY};
}

// The window of the destination, around `centre`, that shows what the zoom window of the source does.
void CDistDrv::AdjustCropForZoom(sBTRect* secondWindow, sBTRect& window, const sBTRect* zoomWindow,
                                 Point centre) const {
  const Lens& source = lenses_[DIST_LENS_SOURCE];
  const sBTRect zoom = zoomWindow ? *zoomWindow : sBTRect{0, 0, source.sensorSize.width, source.sensorSize.height};
  if (secondWindow) *secondWindow = zoom;

  const double scaleX = Quotient(double{1} * sourceWindow_.width, zoom.width);
  const double scaleY = Quotient(double{1} * sourceWindow_.height, zoom.height);
  // The harmonic mean makes one scale of the two. It equals both when the zoom window has the
  // output's shape, and otherwise leans to the smaller: 0.4 and 0.6 give 0.48.
  const double mean = Quotient(2 * scaleX * scaleY, scaleX + scaleY);
  // Output pixels per pixel of the destination. Focal lengths of 4000 and 2000 with a mean of 0.48
  // give 0.96, so 1920 output pixels need 2000 of the destination.
  const auto ratio = static_cast<float>(
      Quotient(source.frame.pflScaled * mean, double{lenses_[DIST_LENS_DESTINATION].frame.pflScaled}));
  const auto edges = [ratio](float middle, std::uint32_t size, std::uint32_t& start, std::uint32_t& length) {
    const float half = (Quotient(static_cast<float>(size), ratio) - 1) * 0.5f;
    start = RoundAway<std::uint32_t>(middle - half);
    length = RoundAway<std::uint32_t>(middle + half) - start;
  };
  // Both directions share one ratio. The centre is a copy, so the window can be overwritten even
  // when the centre was calculated from it.
  edges(centre.x, destinationWindow_.width, window.x, window.width);
  edges(centre.y, destinationWindow_.height, window.y, window.height);
}

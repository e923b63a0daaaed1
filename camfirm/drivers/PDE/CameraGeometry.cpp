#include "camfirm/drivers/PDE/CameraGeometry.h"

#include <limits>

#include "camfirm/common/math/Arithmetic.h"

namespace MathLibs {
namespace {

// The last segment from `low` on whose first knot is not above the query.
std::size_t Bisect(Knots x, double query, std::size_t low) {
  for (std::size_t high = x.size() - 1; high - low > 1;) {
    const std::size_t middle = (low + high) / 2;
    (x[middle] <= query ? low : high) = middle;
  }
  return low;
}

double Interpolate(Knots x, Knots y, double query, std::size_t s) {
  return y[s] + (y[s + 1] - y[s]) * (query - x[s]) / (x[s + 1] - x[s]);
}

// The factor by which a point at some radius moves.
class RadialMap {
 public:
  RadialMap(const Camera& camera, Radial direction, RemapOptions options)
      : from_(camera.Distorted()), to_(camera.Undistorted()), options_(options) {
    if (direction == Radial::Distort) std::swap(from_, to_);
  }

  double Ratio(double radius) {
    const double r = std::min(radius, options_.clampRadius);
    if (r == 0) return 1;
    return (options_.hinted ? interpTableHinted(from_, to_, r, segment_)
                            : interpTable(from_, to_, r, options_.uniform)) /
           r;
  }

 private:
  Knots from_;
  Knots to_;
  RemapOptions options_;
  std::size_t segment_ = 0;
};

bool IsUnitTable(Knots table) { return table.size() == 2 && table[0] == 0 && table[1] == 1; }

}  // namespace

Matrix3 Intrinsics(const Camera& c) {
  return {{c.focal / c.pixelScale, 0, c.CentreX(), 0, c.focal / c.pixelScale, c.CentreY(), 0, 0, 1}};
}

Matrix3 InverseIntrinsics(const Camera& c) {
  return {{c.pixelScale / c.focal, 0, -c.cx / c.focal, 0, c.pixelScale / c.focal, -c.cy / c.focal, 0, 0, 1}};
}

Matrix3 RegsUpdate_calcHomographyCoefficients(const Camera& from, const Camera& to, const Vector3& normal,
                                              double distance) {
  const Matrix3 plane =
      kIdentity * (distance - Dot(normal, from.position)) + Outer(from.position - to.position, normal);
  const Matrix3 h = Intrinsics(to) * Transposed(to.rotation) * plane * from.rotation * InverseIntrinsics(from);
  return h / h[8];
}

Matrix3 RegsUpdate_calcHomographyCoefficients(const Camera& from, const Camera& to, double distance) {
  return RegsUpdate_calcHomographyCoefficients(from, to, kAxisZ, distance);
}

Matrix3 RegsUpdate_CalcFundamentalMatrix(const Camera& first, const Camera& second) {
  const Matrix3 toSecond = Transposed(second.rotation);
  const Vector3 t = toSecond * (first.position - second.position);
  const Matrix3 cross = {{0, -t[2], t[1], t[2], 0, -t[0], -t[1], t[0], 0}};
  return Transposed(InverseIntrinsics(second)) * cross * toSecond * first.rotation * InverseIntrinsics(first);
}

Point RegsUpdate_ApplyHomographyBetweenCams(double distance, const Vector3& normal, const Camera& from,
                                            const Camera& to, Point pixel) {
  Point p = {from.pixelScale * pixel.x - from.cx, from.pixelScale * pixel.y - from.cy};
  RegsUpdate_remapRadial({&p, 1}, from, Radial::Undistort);
  const Vector3 ray = from.rotation * Vector3{{p.x / from.focal, p.y / from.focal, 1}};
  const double length = (distance - Dot(normal, from.position)) / Dot(normal, ray);
  return RegsUpdate_projectToCamera(to, ray * length + from.position);
}

Point RegsUpdate_projectToCamera(const Camera& camera, const Vector3& world) {
  const Vector3 q = Transposed(camera.rotation) * (world - camera.position);
  Point p = {camera.focal * q[0] / q[2], camera.focal * q[1] / q[2]};
  RegsUpdate_remapRadial({&p, 1}, camera, Radial::Distort);
  return {(camera.cx + p.x) / camera.pixelScale, (camera.cy + p.y) / camera.pixelScale};
}

double interpTable(Knots x, Knots y, double query, bool uniform) {
  constexpr std::size_t kScanKnotsMax = 100;
  const std::size_t last = x.size() - 2;
  std::size_t s = 0;
  if (query >= x.back()) {
    s = last;
  } else if (uniform) {
    s = std::min(Saturate<std::size_t>((query - x[0]) / (x[1] - x[0])), last);
    if (s < last && x[s + 1] <= query) ++s;
  } else if (x.size() > kScanKnotsMax) {
    s = Bisect(x, query, 0);
  } else {
    while (s < last && x[s + 1] <= query) ++s;
  }
  return Interpolate(x, y, query, s);
}

double interpTableHinted(Knots x, Knots y, double query, std::size_t& segment) {
  segment = Bisect(x, query, segment);
  return Interpolate(x, y, query, segment);
}

void RegsUpdate_remapRadial(std::span<Point> points, const Camera& camera, Radial direction, RemapOptions options) {
  RadialMap map(camera, direction, options);
  for (Point& p : points) {
    const double ratio = map.Ratio(std::sqrt(p.x * p.x + p.y * p.y));
    p = {p.x * ratio, p.y * ratio};
  }
}

DynMatrix RegsUpdate_buildLUTForDUC1100(const Camera& camera, double pixelScale, const LutShape& shape,
                                        Radial direction, double& step) {
  DynMatrix table(1, shape.entries);
  step = 0;
  if (camera.tableLength == 0) return table;
  if (IsUnitTable(camera.Undistorted()) && IsUnitTable(camera.Distorted())) {
    step = 1024;
    std::ranges::fill(table.Values(), Clamp(1 + shape.offset, -shape.clamp, shape.clamp));
    return table;
  }

  const double maxRadius = (direction == Radial::Undistort ? camera.Distorted() : camera.Undistorted()).back();
  const double maxPixels = maxRadius / pixelScale, one = 1u << shape.fractionBits;
  step = std::floor((shape.limit ? shape.limit : shape.LastIndex()) / (maxPixels * maxPixels) * one);

  RadialMap map(camera, direction, {.clampRadius = maxRadius, .hinted = true});
  const std::uint32_t fineSamples = 1u << (shape.fineStep + shape.fineRegion);
  std::uint32_t sample = 0;
  for (std::uint32_t k = 0; k < table.Columns(); ++k) {
    const double radius = std::sqrt(sample / (step / one)) * pixelScale;
    const double ratio = radius <= std::numeric_limits<double>::epsilon() ? 1 : map.Ratio(radius);
    table(0, k) = Clamp(ratio + shape.offset, -shape.clamp, shape.clamp);
    sample += 1u << (k < fineSamples ? shape.baseExponent - shape.fineStep : shape.baseExponent);
  }
  return table;
}

}  // namespace MathLibs

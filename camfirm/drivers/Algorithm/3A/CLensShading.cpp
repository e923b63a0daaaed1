/*
 * Keeps private copies of the host's calibrations and turns a calibration into a gain profile for
 * a crop. GenerateLSProfile sets up an axis per direction, scales both to the image and finds the
 * nodes that cover the window, then fills the gain planes, records the smallest colour ratios and
 * normalises last. If the image differs in size from the sensor and a current resampled grid
 * exists, it reads that one, which a subclass makes beforehand for the same crop. Keeping a new
 * calibration marks the resampled grid as stale. NormalizeAdjustedProfile works in place on a
 * profile that is already filled.
 */
#include "camfirm/drivers/Algorithm/3A/CLensShading.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <span>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

using Profile = sLensShadingProfile;

constexpr std::uint32_t kUnit = Profile::kUnitGain;
constexpr unsigned kRatioBits = 29;
constexpr std::uint32_t kChannelOfPlane[Profile::kPlanes] = {0, 3, 1, 2};

// The head is checked after it has been copied, since the host can still write to its record.
template <typename Record>
const Record* Keep(const Record* record, Record& copy) {
  if (!record) return nullptr;
  sLSCalibrationHead& head = copy;
  const sLSCalibrationHead previous = head;
  head = *record;
  const std::size_t length = copy.Length();
  // Length() judges the copied head. If it returns 0, the previous head is put back, so the old
  // copy's head and data still belong together.
  if (length == 0) {
    head = previous;
    return nullptr;
  }
  std::memmove(copy.data, record->data, length - sizeof head);
  return &copy;
}

// One direction of a profile's grid.
struct Axis {
  std::uint32_t windowStart;
  std::uint32_t windowLength;
  std::uint32_t origin;
  std::uint32_t step;
  std::uint32_t nodes;
  std::uint32_t first = 0;  // The nodes from `first` to `last` cover the window.
  std::uint32_t last = 0;

  void Scale(float factor) {
    step = Saturate<std::uint16_t>(factor * step);
    windowStart = Saturate<std::uint32_t>(factor * windowStart);
  }

  // Nodes lie two steps apart. For a window of 200 from 100, an origin of 20, a step of 10 and 17
  // nodes, the pitch is 20, so `first` is 80 / 20 = 4 and `last` is 4 + 10 = 14. A window that
  // starts before the origin begins at node 0, and neither end passes the last node.
  void Cover() {
    const std::uint32_t pitch = 2 * step;
    first = std::min(windowStart > origin ? Quotient(windowStart - origin, pitch) : 0, nodes - 1);
    last = std::min(first + std::min(QuotientUp(windowLength, pitch), nodes), nodes - 1);
  }

  // Seventeen nodes become nine, and the range 4 to 14 becomes 2 to 7. The step stays, because
  // dropping every second node doubles the pitch while binning halves the columns in which it is
  // measured. Cover has to run first, since it works on the unhalved values.
  void Halve() {
    nodes = nodes / 2 + 1;
    for (std::uint32_t* value : {&windowStart, &first, &last, &origin}) *value /= 2;
  }
};

// A calibration that was taken on a smaller image is stretched over the full one.
void AxesScale(const sLSCalibrationHead& calibration, const sLSParamsCropped& crop, Axis& x, Axis& y) {
  if (crop.halfScale) {
    x.Scale(0.5f);
    y.Scale(0.5f);
    return;
  }
  if (crop.imageWindow.width > calibration.width) {
    // An image 3000 wide with a crop.x of 250 has a full width of 4000, so a calibration 2000 wide
    // is stretched by 2. A full width that is not a multiple is only logged, and its ratio is
    // still used, in steps of 1/256.
    const std::uint32_t full = crop.imageWindow.width + 4 * crop.x;
    if (Remainder<std::uint32_t>(full, calibration.width) != 0)
      CLogger::Print("CLensShading::GenerateLSProfile ERROR: fullResWidth %d lsCalibWidth %d not match!\n", full,
                     calibration.width);
    x.Scale(FixedToFloat<8>(FixedRatio<8>(full, calibration.width)));
  }
  if (crop.imageWindow.height > calibration.height) {
    const std::uint32_t full = crop.imageWindow.height + 4 * crop.y;
    if (Remainder<std::uint32_t>(full, calibration.height) != 0)
      CLogger::Print("CLensShading::GenerateLSProfile ERROR: fullResHeight %d  lsCalibHeight %d not match!\n", full,
                     calibration.height);
    y.Scale(FixedToFloat<8>(static_cast<std::uint16_t>(FixedRatio<8>(full, calibration.height))));
  }
}

// Below full strength all four gains of a node are scaled alike, which moves the green gain towards 1 and keeps the
// colour ratios.
std::uint16_t Weakened(std::uint32_t gain, std::uint32_t green, std::uint32_t strength, bool inIntegers) {
  if (green == 0) return static_cast<std::uint16_t>(gain);
  if (inIntegers) {
    // With green at 2 units and a strength of 128 the weight is 0.5 + 0.5 / 2 = 0.75, here 3072 of
    // 4096, so green becomes 1.5 units and a gain of 3 units becomes 2.25. The strength must not
    // exceed kFullStrength, or the unsigned difference wraps.
    const std::uint64_t weight =
        ((strength << 12) + std::uint64_t{(kUnit << 12) / green} * (CLensShading::kFullStrength - strength)) >> 8;
    return Saturate<std::uint16_t>(weight * gain >> 12);
  }
  const float share = FixedToFloat<8>(strength);
  return Saturate<std::uint16_t>((share + (1 - share) * kUnit / green) * gain);
}

// Fills the planes of a profile whose grid is set, and returns the largest gain.
std::uint16_t PlanesFill(const sLSCalibrationHead& calibration, const std::uint16_t* data, std::uint32_t strength,
                         bool halved, Profile& out) {
  const std::uint32_t lastSourceColumn = calibration.channels[1].columns - 1;
  // Of 17 columns, 0 to 15 are computed in floating point and the last one in integers, while a
  // halved profile uses integers throughout. The two ways can round differently, so moving this
  // border can change gains slightly.
  const std::uint32_t floatColumns = halved ? 0 : RoundDown<std::uint32_t>(out.columns, 4);
  std::uint16_t largest = 0;
  for (std::uint32_t row = 0; row < out.rows; ++row) {
    for (std::uint32_t column = 0; column < out.columns; ++column) {
      // Sixteen source columns give nine, and the ninth would read column 16, so it repeats column
      // 15.
      const std::uint32_t from = halved ? std::min(2 * column, lastSourceColumn) : column;
      const auto gainOf = [&](const sLSCalibrationChannel& channel) {
        // The stride counts bytes and the offset counts gains, so only the stride is halved.
        return data[channel.offset + row * channel.stride / 2 + from];
      };
      for (std::uint32_t plane = 0; plane < Profile::kPlanes; ++plane) {
        std::uint16_t& gain = out.gains[plane][row * out.columns + column];
        gain = Weakened(gainOf(calibration.channels[kChannelOfPlane[plane]]), gainOf(calibration.channels[0]), strength,
                        column >= floatColumns);
        largest = std::max(largest, gain);
      }
    }
  }
  return largest;
}

void RatioMinimaFind(const Axis& x, const Axis& y, Profile& out) {
  std::ranges::fill(out.ratioMinimum, UINT32_MAX);
  for (std::uint32_t row = y.first; row <= y.last; ++row) {
    for (std::uint32_t column = x.first; column <= x.last; ++column) {
      const std::uint32_t node = row * out.columns + column;
      const std::uint32_t green = (out.gains[0][node] + out.gains[1][node]) / 2;
      const std::uint32_t p2 = out.gains[2][node], p3 = out.gains[3][node];
      // Each pair is also taken the other way round, because the minimum of the inverse ratio
      // yields the maximum of the ratio. With 29 fractional bits, ratios of 8 and more saturate.
      const std::uint32_t pairs[][2] = {{p2, green}, {p2, p3}, {green, p2}, {green, p3}, {p3, p2}, {p3, green}};
      for (std::size_t i = 0; i < std::size(pairs); ++i)
        out.ratioMinimum[i] =
            std::min(out.ratioMinimum[i], Saturate<std::uint32_t>(FixedRatio<kRatioBits>(pairs[i][0], pairs[i][1])));
    }
  }
}

std::span<std::uint16_t> PlaneOf(Profile& profile, std::uint32_t plane) {
  return {profile.gains[plane], std::size_t{profile.rows} * profile.columns};
}

eLSCNormalizationType NormalizationFor(eLSNormSelect select, bool perNode, bool globallyNormalised) {
  switch (select) {
    case LS_NORM_BY_FLAGS:
      if (perNode) return globallyNormalised ? LSC_NORMALIZED_NODE_MAXIMUM : LSC_NORMALIZED_NODE_MINIMUM;
      return globallyNormalised ? LSC_NORMALIZED_GLOBAL_MAXIMUM : LSC_NORMALIZED_NONE;
    case LS_NORM_NODE_MAXIMUM:
      return LSC_NORMALIZED_NODE_MAXIMUM;
    case LS_NORM_NODE_MINIMUM:
      return LSC_NORMALIZED_NODE_MINIMUM;
    case LS_NORM_GLOBAL_MAXIMUM:
      return LSC_NORMALIZED_GLOBAL_MAXIMUM;
  }
  return LSC_NORMALIZED_NONE;
}

}  // namespace

const CLensShading::Calibration* CLensShading::CalibrationKeep(const Calibration* record) {
  const Calibration* kept = Keep(record, calibration_);
  // The resampled grid was made from the previous calibration. A rejected record leaves that
  // calibration in place, and the grid with it.
  if (kept) resampled_.current = false;
  return kept;
}

const CLensShading::FlashCalibration* CLensShading::FlashCalibrationKeep(const FlashCalibration* record) {
  return Keep(record, flashCalibration_);
}

void CLensShading::GenerateLSProfile(const Calibration* calibration, const sLSParamsCropped* crop, bool normalise,
                                     float factor, std::uint16_t strength, bool half, Profile* out) const {
  const sLSCalibrationChannel& grid = calibration->channels[1];
  const sBTRect& image = crop->imageWindow;
  Axis x = {crop->x, crop->width, grid.originX, grid.stepX, grid.columns};
  Axis y = {crop->y, crop->height, grid.originY, grid.stepY, grid.rows};
  const bool resampled = resampled_.current && (image.width != crop->sensorWidth || image.height != crop->sensorHeight);
  if (resampled) {
    // The resampled grid spans the image itself, so the window starts at 0 and takes the full
    // width.
    x = {0, image.width, grid.originX, resampled_.stepX, grid.columns};
    y = {0, image.height, grid.originY, resampled_.stepY, grid.rows};
  }
  AxesScale(*calibration, *crop, x, y);
  x.Cover();
  y.Cover();
  const bool halved = half && crop->binned;
  if (halved) x.Halve();

  out->PointersRenew();
  out->normalized = normalise;
  out->originX = x.origin;
  out->originY = y.origin;
  out->stepX = x.step;
  out->stepY = y.step;
  out->columns = x.nodes;
  out->rows = y.nodes;
  out->roiColumns = x.last - x.first + 1;
  out->roiRows = y.last - y.first + 1;
  out->startX = ShiftRight(x.windowStart, crop->shiftX);
  out->startY = ShiftRight(y.windowStart, crop->shiftY);
  out->cellWidthMinus1 = ShiftRight(x.step, crop->shiftX) - 1;
  out->cellHeightMinus1 = ShiftRight(y.step, crop->shiftY) - 1;
  out->windowWidth = x.windowLength;
  out->windowHeight = y.windowLength;
  out->windowX = x.windowStart;
  out->windowY = y.windowStart;
  out->shiftX = crop->shiftX;
  out->shiftY = crop->shiftY;

  const std::uint16_t largest = PlanesFill(*calibration, resampled ? resampled_.data : calibration->data,
                                           std::min(strength, kFullStrength), halved, *out);
  RatioMinimaFind(x, y, *out);
  out->normalization = normalise ? Saturate<std::uint32_t>(largest * factor + 0.5f) : kUnit;
  if (!normalise) return;
  // For a largest gain of 20000 and a factor of 1.1 the normalisation is 22000 and the reciprocal
  // 24403. Their product with the gain, shifted down by 16 bits, is 7447, which is 8192 / 1.1.
  const std::uint32_t reciprocal = Quotient(kFixedOne<kRatioBits>, out->normalization);
  for (std::uint32_t plane = 0; plane < Profile::kPlanes; ++plane)
    for (std::uint16_t& gain : PlaneOf(*out, plane)) gain = FixedMultiply<16, std::uint32_t>(gain, reciprocal);
}

void CLensShading::NormalizeAdjustedProfile(Profile* profile, bool perNode, eLSNormSelect select,
                                            bool globallyNormalised, std::uint16_t* normalisers,
                                            eLSCNormalizationType* type) const {
  const eLSCNormalizationType kind = NormalizationFor(select, perNode, globallyNormalised);
  if (type) *type = kind;

  // A global normalisation that only the flags report has been done by GenerateLSProfile.
  std::uint16_t common = kUnit;
  if (select == LS_NORM_GLOBAL_MAXIMUM) {
    common = 0;
    for (std::uint32_t plane = 0; plane < Profile::kPlanes; ++plane)
      for (const std::uint16_t gain : PlaneOf(*profile, plane)) common = std::max(common, gain);
  }
  auto& gains = profile->gains;
  for (std::size_t node = 0; node < PlaneOf(*profile, 0).size(); ++node) {
    const auto [least, most] = std::minmax({gains[0][node], gains[1][node], gains[2][node], gains[3][node]});
    const std::uint16_t normaliser = kind == LSC_NORMALIZED_NODE_MAXIMUM   ? most
                                     : kind == LSC_NORMALIZED_NODE_MINIMUM ? least
                                                                           : common;
    // Gains of 2, 3, 4 and 2 units become 1, 1.5, 2 and 1 with the node's minimum, and 0.5, 0.75,
    // 1 and 0.5 with its maximum. If no normalisation is due, the divisor is kUnit and the gains
    // stay as they are.
    for (auto& plane : gains) plane[node] = Saturate<std::uint16_t>(Quotient(plane[node] * kUnit, normaliser));
    if (normalisers) normalisers[node] = normaliser;
  }
}

// Bit 0 of the type swaps the cell's columns, and bit 1 its rows.
void CLensShading::GetOrderedCoeffs(eFEFirstPixelType type, const Calibration* calibration, sLSCoeffs* out) {
  if (type >= Calibration::kChannels) return;
  // Type 1 yields the channels in the order 1, 0, 3, 2. The pointers lead into the calibration, so
  // they last no longer than it does.
  for (std::uint32_t i = 0; i < Calibration::kChannels; ++i)
    out->channel[i] = calibration->data + calibration->channels[i ^ type].offset;
}

void CLensShading::ProfileCopy(const Profile* from, Profile* to) {
  *to = *from;
  // The assignment has copied the pointers of `from` as well, so the copy has to renew its own.
  to->PointersRenew();
}

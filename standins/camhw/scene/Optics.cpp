/*
 * Computes what a sensor would deliver for a shot of the scene: reflectances in the sensor's
 * primaries, multiplied row by row by the light that the row collects. expose runs the steps in a
 * fixed order, since later ones read what earlier ones leave in the frame: focus, then the blurred
 * subject, then the light level and the contrast steps, then the cells, and noise last. The
 * blurred subject is kept between frames and made again only when something it is compared with
 * has changed. Contrast is worked out apart from the grid, from the unblurred picture and the
 * focus error.
 */
#include "standins/camhw/scene/Optics.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace camhw {
namespace {

using Cell = Reflectances::Cell;
constexpr int kColumns = RawGrid::kColumns;
constexpr int kRows = RawGrid::kRows;

constexpr double kLuxSecondsPerCode = 0.604;  // what raises mid grey's 8-bit linear luma by one, at unit gain
constexpr double kCodesPerBlurCell = 40;
constexpr double kHalfContrastCodes = 60;
constexpr double kDegreesPerCell = 0.4;
constexpr double kCoolFlashKelvin = 5500, kWarmFlashKelvin = 2500;
constexpr double kFlickerDepth = 0.6;
constexpr Cell kSkin = {0.42f, 0.24f, 0.17f};
constexpr Cell kThroughFinger = {0.06f, 0.008f, 0.004f};                  // in the sensor's primaries
constexpr Cell kNear = {0.6f, 0.6f, 0.6f}, kFar = {0.05f, 0.05f, 0.05f};  // in infrared light
constexpr double kInfraredPerLux = 4;                                     // of the surroundings, which lamps light
constexpr double kProjectorLuxPerMilliamp = 0.2;                          // at one metre

// From sRGB to the sensor's primaries: the inverse of the firmware's default colour matrix at 5000 K.
constexpr float kCrosstalk[3][3] = {
    {0.6435f, 0.2610f, 0.0956f}, {0.0960f, 0.7144f, 0.1896f}, {0.0187f, 0.2226f, 0.7587f}};

constexpr WhitePoint kWhitePoints[] = {
    {2500, 0.827, 0.290}, {2800, 0.737, 0.325}, {4000, 0.538, 0.446}, {5000, 0.460, 0.521}, {6500, 0.398, 0.602}};

// The response to grey in that light, scaled to a luma of 1.
std::array<double, 3> illuminant(double kelvin) {
  // At 5000 K red is 0.460 and blue 0.521, so the luma is 0.115 + 0.625 + 0.065 = 0.805 and green
  // becomes 1 / 0.805 = 1.24.
  const auto [unused, red, blue] = whitePoint(kelvin);
  const double luma = 0.25 * red + 0.625 + 0.125 * blue;
  return {red / luma, 1 / luma, blue / luma};
}

// The mean of the light over an exposure that ends at `end`, relative to its long-term mean.
double flicker(double mainsHz, double end, double seconds) {
  // Without mains or exposure there is nothing to average, and the division below would be by
  // zero.
  if (mainsHz <= 0 || seconds <= 0) return 1;
  // Lamps brighten twice per mains period, so 50 Hz flickers at 100 Hz. An exposure of 10 ms, or a
  // multiple of it, then covers whole periods and gives exactly the mean, 1.
  const double omega = 2 * std::numbers::pi * 2 * mainsHz;
  return 1 + kFlickerDepth * (std::sin(omega * end) - std::sin(omega * (end - seconds))) / (omega * seconds);
}

// Edges are rounded and serve as exclusive ends, so regions that share an edge neither overlap nor
// leave a gap. The clamp keeps regions that stick out within the grid.
int cellOf(double fraction, int cells) { return static_cast<int>(std::lround(std::clamp(fraction, 0.0, 1.0) * cells)); }

template <typename Visit>
void forCellsOf(const Region& region, Visit visit) {
  for (int row = cellOf(region.y, kRows); row < cellOf(region.y + region.height, kRows); ++row)
    for (int column = cellOf(region.x, kColumns); column < cellOf(region.x + region.width, kColumns); ++column)
      visit(column, row);
}

// Stripes of two cells stand for its features, so that focus finds contrast there.
void paintFace(Reflectances& grid, const Region& face, const Cell& colour) {
  forCellsOf(face, [&](int column, int row) {
    // Columns 0 and 1 get the darker shade, 2 and 3 the lighter one, and so on.
    const float shade = column / 2 % 2 ? 1.03f : 0.97f;
    grid.at(column, row) = {shade * colour[0], shade * colour[1], shade * colour[2]};
  });
}

// A box filter along one line of cells. The radius may be fractional, and the line's ends repeat.
void blurLine(Cell* first, int count, int stride, double radius) {
  // The filter writes in place, so it reads from a copy. Rows are the longer lines, so kColumns
  // cells are enough for columns too.
  std::array<Cell, kColumns> line;
  for (int i = 0; i < count; ++i) line[i] = first[i * stride];
  const int whole = static_cast<int>(radius);
  // The two outermost cells count by the fraction. A radius of 1.5 takes three whole cells and two
  // halves, which makes 4 = 2 * 1.5 + 1, so the brightness is kept.
  const float edge = radius - whole, weight = 1 / (2 * radius + 1);
  const auto at = [&](int i) -> const Cell& { return line[std::clamp(i, 0, count - 1)]; };
  for (int color = 0; color < 3; ++color) {
    float sum = 0;
    for (int i = -whole; i <= whole; ++i) sum += at(i)[color];
    for (int i = 0; i < count; ++i) {
      first[i * stride][color] = (sum + edge * (at(i - whole - 1)[color] + at(i + whole + 1)[color])) * weight;
      // Slides the window of whole cells on by one, so the work per cell doesn't grow with the
      // radius.
      sum += at(i + whole + 1)[color] - at(i - whole)[color];
    }
  }
}

void blur(Reflectances& grid, double radius) {
  if (radius == 0) return;
  for (int row = 0; row < kRows; ++row) blurLine(&grid.at(0, row), kColumns, 1, radius);
  for (int column = 0; column < kColumns; ++column) blurLine(&grid.at(column, 0), kRows, kColumns, radius);
}

}  // namespace

// Interpolated in mired.
WhitePoint whitePoint(double kelvin) {
  // The search stops one entry before the last, so `cold` exists even above 6500 K.
  const WhitePoint* warm = kWhitePoints;
  while (warm + 2 != std::end(kWhitePoints) && kelvin > warm[1].kelvin) ++warm;
  const WhitePoint* cold = warm + 1;
  // 3200 K lies between 2800 and 4000: (312.5 - 357.1) / (250 - 357.1) = 0.42. Temperatures
  // outside the table get its end values.
  const double fraction = std::clamp((1 / kelvin - 1 / warm->kelvin) / (1 / cold->kelvin - 1 / warm->kelvin), 0.0, 1.0);
  return {kelvin, std::lerp(warm->red, cold->red, fraction), std::lerp(warm->blue, cold->blue, fraction)};
}

double Frame::contrast(const Region& part) const {
  // The steps cover the whole field of view while `part` is relative to what was read, so it is
  // converted first.
  const Region region = within(view, part);
  const int left = std::min(cellOf(region.x, kColumns), kColumns - 2),
            top = std::min(cellOf(region.y, kRows), kRows - 1);
  // The last column has no next cell to differ from and is left out. Even an empty region keeps
  // one cell, so the mean never divides by zero.
  const int right = std::clamp(cellOf(region.x + region.width, kColumns), left + 1, kColumns - 1);
  const int bottom = std::max(cellOf(region.y + region.height, kRows), top + 1);
  double sum = 0;
  for (int row = top; row < bottom; ++row)
    for (int column = left; column < right; ++column) sum += steps[row * kColumns + column];
  return sum / ((right - left) * (bottom - top));
}

// The outline of a block belongs to it.
void Optics::measureSteps() {
  const auto measure = [&](int left, int right, int top, int bottom, const Frame::Focus& at) {
    // An error of 60 codes halves the steps, and 120 codes leave 1 / (1 + 4), a fifth.
    const float scale = static_cast<float>(frame_.greenLevel / (1 + std::pow(at.error / kHalfContrastCodes, 2)));
    for (int row = top; row < bottom; ++row)
      for (int column = left; column < std::min(right, kColumns - 1); ++column)
        frame_.steps[row * kColumns + column] =
            scale * std::abs(unblurred_.at(column + 1, row)[kGreen] - unblurred_.at(column, row)[kGreen]);
  };
  measure(0, kColumns, 0, kRows, frame_.focus);
  // The second pass overwrites the first within the block. It begins one column early because the
  // step onto the block's left edge is stored in the cell before it.
  if (block_.width > 0)
    measure(std::max(cellOf(block_.x, kColumns) - 1, 0), cellOf(block_.x + block_.width, kColumns),
            cellOf(block_.y, kRows), cellOf(block_.y + block_.height, kRows), frame_.blockFocus);
}

Frame::Focus Optics::focusAt(double metres, const Shot& shot) const {
  // At 2 m with infinity at 300 the lens is sharp at 320. Code 340 is then an error of 20 and a
  // disparity of 0.428 - 0.051 * 20 = -0.592.
  const double error = shot.lensCode ? *shot.lensCode - sharpLensCode(metres, shot.infinityCode) : 0;
  return {error, shot.phase.inFocus - shot.phase.perCode * error};
}

void Optics::updateSubject(const Shot& shot) {
  const auto blurOf = [](const Frame::Focus& at) {
    return std::min<double>(std::abs(at.error) / kCodesPerBlurCell, kRows);
  };
  const double blurCells = blurOf(frame_.focus), blockBlurCells = blurOf(frame_.blockFocus);
  // The subject is compared by pointer, so a new picture must come as a new object to be noticed.
  if (subject_ == scene_.subject && faces_ == scene_.faces && view_ == shot.view && block_ == frame_.block &&
      blurCells_ == blurCells && blockBlurCells_ == blockBlurCells)
    return;
  subject_ = scene_.subject;
  faces_ = scene_.faces;
  view_ = shot.view;
  block_ = frame_.block;
  blurCells_ = blurCells;
  blockBlurCells_ = blockBlurCells;

  unblurred_ = *subject_;
  if (shot.isInfrared) unblurred_.cells.fill(kFar);
  for (const Region& face : faces_) paintFace(unblurred_, face, shot.isInfrared ? kNear : kSkin);
  for (Cell& cell : unblurred_.cells) {
    // The products need all three old components, so the cell is copied before it is overwritten.
    // The matrix rows add up to about 1, which keeps grey at its level.
    const Cell from = cell;
    for (int color = 0; color < 3; ++color)
      cell[color] = kCrosstalk[color][0] * from[0] + kCrosstalk[color][1] * from[1] + kCrosstalk[color][2] * from[2];
  }
  blurred_ = unblurred_;
  blur(blurred_, blurCells);
  if (scene_.block) {
    // The whole picture is blurred again with the block's own radius, and only the block's cells
    // are taken from it.
    const auto nearer = std::make_unique<Reflectances>(unblurred_);
    blur(*nearer, blockBlurCells);
    forCellsOf(block_, [&](int column, int row) { blurred_.at(column, row) = nearer->at(column, row); });
  }
  // Faces and block are placed in the whole field of view, so the crop comes last. The unblurred
  // picture stays whole, as the steps need it.
  if (view_ != Region()) blurred_ = *partOf(blurred_, view_);
}

void Optics::addNoise() {
  if (scene_.noisePercent == 0) return;
  std::normal_distribution<float> factor(1, static_cast<float>(scene_.noisePercent / 100));
  for (int cell = 0; cell < kColumns * kRows; ++cell) {
    // A wide distribution can yield a negative factor, but a step is a magnitude. measureSteps
    // rewrites the steps for each frame, so noise doesn't pile up.
    frame_.steps[cell] *= std::abs(factor(noise_));
    for (auto& level : frame_.grid.cells[cell]) level = std::clamp(level * factor(noise_), 0.0f, 65535.0f);
  }
}

// Each row integrates the ambient light and the flash over its own exposure, as with a rolling shutter.
const Frame& Optics::expose(const Shot& shot) {
  frame_.fineTexture = scene_.fineTexture;
  // updateSubject reads both focuses and the block from the frame, so they are set before it runs.
  frame_.focus = focusAt(scene_.metres, shot);
  frame_.blockFocus = scene_.block ? focusAt(scene_.block->metres, shot) : Frame::Focus{};
  frame_.block = scene_.block ? scene_.block->region : Region{0, 0, 0, 0};
  updateSubject(shot);
  frame_.view = shot.view;
  frame_.width = shot.width;
  frame_.height = shot.height;
  frame_.secondLight = shot.secondLight;

  // At 604 lux, 10 ms at unit gain collect 6.04 lux seconds, or 10 codes of 8 bits. That is 2560
  // in the grid for mid grey, and the last division turns it into the level of a reflectance of 1.
  const double levelPerLux = shot.exposureSeconds * shot.gain * shot.transmission / kLuxSecondsPerCode * 256 / kMidGrey;
  // Falls with the square of the distance: 100 mA give 20 lux at 1 m and 80 at half a metre.
  const double projectorLux = shot.projectorMilliamps * kProjectorLuxPerMilliamp / (scene_.metres * scene_.metres);
  const double sceneLux = shot.isInfrared ? kInfraredPerLux * scene_.lux + projectorLux : scene_.lux;
  const double mainsHz = shot.isInfrared ? 0 : scene_.flickerHz;
  const std::array<double, 3> ambient = shot.isInfrared ? std::array{1.0, 1.0, 1.0} : illuminant(scene_.kelvin);
  const std::array<double, 3> cool = illuminant(kCoolFlashKelvin), warm = illuminant(kWarmFlashKelvin);
  const auto flash = [&](int color) {
    return (shot.flash.cool * cool[color] + shot.flash.warm * warm[color]) / (scene_.metres * scene_.metres);
  };
  // Flicker is left out here, so contrast follows the mean light.
  frame_.greenLevel = levelPerLux * (sceneLux * ambient[kGreen] + flash(kGreen));
  measureSteps();
  // A positive turn about the device's X axis, which is up in the picture, points the rear cameras to the left.
  const double shift = (shot.stabiliserDegrees - scene_.yawDegrees(shot.readoutStart)) / kDegreesPerCell / view_.width;
  // Rounding down keeps the fraction between 0 and 1 for negative shifts too: -1.5 cells become -2
  // and 0.5. A view of half the width doubles the shift in cells.
  const int wholeShift = static_cast<int>(std::floor(shift));
  const float part = static_cast<float>(shift - wholeShift);

  for (int row = 0; row < kRows; ++row) {
    // With a readout of 30 ms, row 60 ends its exposure 15 ms after the first, so flicker shows as
    // horizontal bands.
    const double end = shot.readoutStart + shot.readoutSeconds * row / kRows;
    const double lux = sceneLux * flicker(mainsHz, end, shot.exposureSeconds);
    Cell level;
    for (int color = 0; color < 3; ++color) level[color] = levelPerLux * (lux * ambient[color] + flash(color));
    for (int column = 0; column < kColumns; ++column) {
      // Cells that the shift takes from beyond the picture repeat its edge.
      const Cell& left = blurred_.at(std::clamp(column + wholeShift, 0, kColumns - 1), row);
      const Cell& right = blurred_.at(std::clamp(column + wholeShift + 1, 0, kColumns - 1), row);
      for (int color = 0; color < 3; ++color) {
        const float seen = left[color] + part * (right[color] - left[color]);
        // A finger replaces the scene's reflectance but not the light, so ambient light and flash
        // still set the level.
        const float reflectance = shot.covered ? kThroughFinger[color] : seen;
        // Overexposed cells stop at full scale, since a larger float has no defined conversion to
        // 16 bits.
        frame_.grid.at(column, row)[color] = std::clamp(reflectance * level[color], 0.0f, 65535.0f);
      }
    }
  }
  addNoise();
  return frame_;
}

}  // namespace camhw

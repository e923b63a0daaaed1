#pragma once

#include <cstdint>
#include <optional>

// A point that the engine has matched between the two rear cameras, as it writes it.
using sCIspGMSPoint = std::uint64_t;

// Pixels.
struct sUnpackedGMSPoint {
  float x;
  float y;
  float dx;
  float dy;
};

// What the rectification of the rear pair lacks. Corrections that are too small or too uncertain are absent.
struct sGMSCorrections {
  std::optional<double> step;    // Horizontal, from shifts that crowd at an end of the search range.
  std::optional<double> scale;   // From vertical shifts that grow with the row.
  std::optional<double> offset;  // Vertical.
};

// The fit's working arrays. There is one set, for one caller at a time; without it the fit finds nothing.
void GMSLoopInit();
void GMSLoopDeInit();

// Fits a line to the vertical shift against the row: once to 300 samples, and again to the 270 nearest to that line.
// The samples must cover the image, whose centre lies at (w + 8, h + 8). Offset and step are multiplied by `ratio`.
sGMSCorrections GMSLineFittingCalcScaleOffset(std::uint32_t count, const sCIspGMSPoint* points, double ratio,
                                              std::uint32_t w, std::uint32_t h);

// Sorts the elements from `lo` up to `hi` by their keys in millionths, looking at `bit` and all below it.
void GMSRadixSort(int lo, int hi, sUnpackedGMSPoint* points, double* keys, std::uint32_t bit);

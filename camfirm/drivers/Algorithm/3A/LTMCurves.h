#pragma once

#include <array>
#include <cstdint>
#include <span>

// The curves of local tone mapping, and the steps that shape them. Unless noted, inputs and outputs run from 0 to 1.
namespace ltm {

inline constexpr int kColumnsMax = 8, kRowsMax = 6, kBlocksMax = kColumnsMax * kRowsMax;
inline constexpr int kBins = 32, kKnots = kBins + 1;
inline constexpr int kGlobalSteps = 256;

using Bins = std::array<float, kBins>;
using Curve = std::array<float, kKnots>;                  // at k / 32
using GlobalCurve = std::array<float, kGlobalSteps + 1>;  // at i / 256

// The blocks of the image, which are numbered row by row.
struct Grid {
  int columns = 1;
  int rows = 1;
  int Blocks() const { return columns * rows; }
};

template <typename Table>
constexpr Table Identity() {
  Table table = {};
  for (std::size_t i = 0; i < table.size(); ++i) table[i] = static_cast<float>(i) / (table.size() - 1);
  return table;
}
inline constexpr Curve kKnotPositions = Identity<Curve>();
inline constexpr GlobalCurve kGlobalPositions = Identity<GlobalCurve>();

// Evaluates an evenly sampled table at a fractional index. It is level beyond its ends.
float SampleAt(std::span<const float> table, float index);
// The inverse for a rising table: the fractional index at which it reaches the value.
float IndexOf(std::span<const float> table, float value);
// Evaluates the polyline through (x, y) at `xi`. The x ascend.
float interpolate(std::span<const float> x, std::span<const float> y, float xi);
// Does so for each inner knot, and pins the ends of the result to 0 and 1.
void interpLTC(std::span<const float> x, std::span<const float> y, const Curve& xi, Curve& out);
void interpLTC(const Curve& y, const Curve& xi, Curve& out);  // The x are the knots.

// One pass of the kernel [side, 1 - 2 side, side]. An end value stands in for its missing neighbour.
void Smooth(std::span<float> values, float side);

// Turns the curve of a metered exposure into that of one which is `bias` times as bright, and leaves it so in the
// output. Lights that only a darker exposure can hold continue the curve at its end.
void Compensate(Curve& curve, float bias);

// Smooths each inner knot across the blocks, along the rows and then along the columns.
void levelSmooth(std::span<Curve> curves, Grid grid, bool strong);

// Subtracts flare: pulls the curve's value at `level` down by the fraction `strength`, and keeps its top. Above that
// level the change is linear, and below it a quadratic toe joins it with the same slope.
void makeScaleGTC(GlobalCurve& curve, float level, float strength);

// The veiling glare of a scene.
struct Flare {
  float level = 0;  // in bins
  float strength = 0;
  float effectiveLevel = 0;  // in bins of the exposed image
};

// Builds the encoded curve that replaces the global tone curve: a shoulder that grows as `brightness` falls, a slight
// gamma, and the subtraction of flare at the level to which the blocks' curves have lifted it.
void generateRGBToneCurve(const Flare& flare, float brightness, std::span<const Curve> blockCurves,
                          const GlobalCurve& globalLut, GlobalCurve& out);

// The two transfer functions that the core samples once.
struct TransferTables {
  TransferTables();
  GlobalCurve bt709;
  GlobalCurve hlgRendering;  // compresses the range before hybrid log-gamma encoding
};

void modifyGlobalCurvesForHLGEncoding(const TransferTables& tables, GlobalCurve& globalLut, GlobalCurve& rgbCurve);

}  // namespace ltm

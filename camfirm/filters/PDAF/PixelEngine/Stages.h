#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/filters/PDAF/PixelEngine/Context.h"
#include "camfirm/filters/PDAF/PixelEngine/PhasePlanes.h"

// The stages of the pixel engine, in the order in which they run.
namespace PDAF::PixelEngine {

void AccumulateStats(const PhasePlanes& planes, Context& context);
void CorrelationRun(const PhasePlanes& planes, Context& context);  // writes each tile's second result
void StatisticsEvaluate(Context& context);                         // writes the first, and the flare level
void ResultsCrossCheck(Context& context);

// Their parts.
struct Peak {
  float shift = 0;
  float confidence = 0;  // 0: the peak was rejected
};
Peak FindPeak(const CorrelationTuning& tuning, const ChunkRecord& sums);
// Writes 1 + factor * (count - 1) samples. A sample next to an invalid one is invalid.
void Upsample(const std::uint16_t* in, int count, int factor, std::uint16_t* out);
HistogramResult EstimateTileDefocus(const BinSummary& summary, float mixingStrength);
float GainError(std::uint32_t pattern, const GainRecord& record);  // -1 without enough samples
void FlareEvaluate(const FlareTuning& tuning, Output::Flare& flare);

// Calls `visit` with the column and row of each tile that lies at most `reach` tiles from the given one.
void ForNeighbourhood(const Geometry& geometry, int tile, int reach, auto visit) {
  const int column = tile % geometry.tilesAcross, row = tile / geometry.tilesAcross;
  for (int y = std::max(row - reach, 0); y <= std::min(row + reach, geometry.tilesDown - 1); ++y)
    for (int x = std::max(column - reach, 0); x <= std::min(column + reach, geometry.tilesAcross - 1); ++x) visit(x, y);
}

}  // namespace PDAF::PixelEngine

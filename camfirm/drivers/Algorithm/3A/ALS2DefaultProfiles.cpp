/*
 * Fills a profile set from constants alone; the channel decides nothing but the spacing of the
 * grid. The maps all get the same two radial basis surfaces, and the candidates differ only in the
 * weights they put on them. A candidate's index is split into two levels, one for each map, and
 * the same levels give its x and y coordinates, so neighbours in effect are also neighbours in
 * position.
 */
#include "camfirm/drivers/Algorithm/3A/ALS2DefaultProfiles.h"

#include <iterator>
#include <numeric>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

using Profiles = sALS2Profiles;

constexpr std::uint32_t kLevelsOfA = 9;
constexpr std::uint16_t kUnitMean = 32768, kScale = 32768, kAmplitude = 8192;
constexpr int kWeightPerLevel[] = {6400, -1280};  // of the radius squared and of its fourth power
constexpr float kCentreBin = 16, kBinsPerLevel = 1.5f;

// Counts 0, 1, -1, 2, -2, ...
int LevelAt(std::uint32_t place) { return place % 2 ? static_cast<int>(place + 1) / 2 : -static_cast<int>(place / 2); }

// Level 0 lies at 16, level -4 at 10 and level 4 at 22.
std::uint32_t CoordinateOf(int level) {
  return FloatToFixed<Profiles::kCoordinateBits, std::uint32_t>(kCentreBin + kBinsPerLevel * level);
}

void BasisMake(Profiles::Decomposition& map) {
  constexpr int kCentreX = Profiles::kGridWidth / 2, kCentreY = Profiles::kGridHeight / 2;
  map.offset = 0;
  map.scale = kScale;
  map.amplitude = kAmplitude;
  for (std::uint32_t point = 0; point < Profiles::kGridPoints; ++point) {
    const int x = static_cast<int>(point % Profiles::kGridWidth) - kCentreX;
    const int y = static_cast<int>(point / Profiles::kGridWidth) - kCentreY;
    // Point 0, a corner, gives 65535, and no point lies farther from the centre.
    const std::uint32_t squared = UINT16_MAX * (x * x + y * y) / (kCentreX * kCentreX + kCentreY * kCentreY);
    map.basis[0][point] = static_cast<std::uint16_t>(squared);
    // 65535 squared is 4294836225, which still fits the unsigned 32 bits of `squared`.
    map.basis[1][point] = static_cast<std::uint16_t>(squared * squared / UINT16_MAX);
  }
}

}  // namespace

void ALS2DefaultProfilesMake(std::uint32_t channel, Profiles& out) {
  out.upperExposure = 10000;
  out.lowerExposure = 6000;
  out.levelThreshold = 1024;
  out.candidates = Profiles::kCandidatesMax;
  out.listA = {2, {1, 2}};
  out.listB.count = Profiles::kCandidatesMax;
  std::iota(std::begin(out.listB.index), std::end(out.listB.index), 0);

  out.gridWidth = Profiles::kGridWidth;
  out.gridHeight = Profiles::kGridHeight;
  const float pitchX = channel == kWideChannel ? 64 : 21.5f, pitchY = channel == kWideChannel ? 63 : 20.2f;
  for (std::uint32_t i = 0; i < Profiles::kGridWidth; ++i) out.breakX[i] = RoundAway<std::uint16_t>(i * pitchX);
  for (std::uint32_t i = 0; i < Profiles::kGridHeight; ++i) out.breakY[i] = RoundAway<std::uint16_t>(i * pitchY);

  for (Profiles::Decomposition& map : out.maps) BasisMake(map);
  for (std::uint32_t candidate = 0; candidate < Profiles::kCandidatesMax; ++candidate) {
    // Candidate 11 has place 2 for map A and place 1 for map B, so its levels are -1 and 1.
    const int levels[] = {LevelAt(candidate % kLevelsOfA), LevelAt(candidate / kLevelsOfA)};
    out.x[candidate] = CoordinateOf(levels[0]);
    out.y[candidate] = CoordinateOf(levels[1]);
    for (std::size_t map = 0; map < std::size(levels); ++map) {
      out.maps[map].mean[candidate] = kUnitMean;
      // No level goes beyond 4 either way, so the largest weight is 4 * 6400 = 25600, within 16
      // signed bits.
      for (std::size_t basis = 0; basis < std::size(kWeightPerLevel); ++basis)
        out.maps[map].weight[basis][candidate] = static_cast<std::int16_t>(levels[map] * kWeightPerLevel[basis]);
    }
  }
}

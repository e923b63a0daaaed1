#pragma once

#include <cstdint>

namespace PDAF {

struct SensorDescr;

// The four kinds of phase pixel: two that are shielded horizontally, and two vertically.
enum PixelKind : std::uint8_t { kH0, kH1, kV0, kV1, kPixelKinds };
enum Neighbour : std::uint8_t { kAbove, kLeft, kRight, kBelow, kNeighbours };

inline constexpr int kGainNodes = 17;      // across and down the pixel array
inline constexpr int kCrosstalkNodes = 9;  // likewise

// The phase-pixel calibration of one camera module, on grids that are the same for all sensors. Maps are indexed by row
// and then column, and those that a sensor lacks are zero.
// UNBUILT: log.
struct SensorUnit {
  // UNBUILT: the decoders of the modules' maps
  static void Decode(const SensorDescr&, const std::uint8_t*, std::uint32_t, const std::uint8_t*, std::uint32_t,
                     SensorUnit&) {}

  struct {
    std::int16_t gain[kPixelKinds][kGainNodes][kGainNodes];
    std::int16_t xtalk[kPixelKinds][kNeighbours][kCrosstalkNodes][kCrosstalkNodes];
  } nvm;
  std::int16_t scratch[kGainNodes * kGainNodes];  // for the decoders, which leave it zero
};

}  // namespace PDAF

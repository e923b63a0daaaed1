#pragma once

#include <cstdint>

#include "camfirm/bases/PDAF/FocusLayout.h"

namespace PDAF {

struct SensorDescr;

// The four kinds of phase pixel: two that are shielded horizontally, and two vertically.
enum PixelKind : std::uint8_t { kH0, kH1, kV0, kV1, kPixelKinds };
enum Neighbour : std::uint8_t { kAbove, kLeft, kRight, kBelow, kNeighbours };

inline constexpr const char* kPixelKindNames[kPixelKinds] = {"H0", "H1", "V0", "V1"};

constexpr bool IsHorizontal(int kind) { return kind == kH0 || kind == kH1; }

inline constexpr int kGainNodes = 17;      // across and down the pixel array
inline constexpr int kCrosstalkNodes = 9;  // likewise

// The phase-pixel calibration of one camera module, on grids that are the same for all sensors. Maps are indexed by row
// and then column, and those that a sensor lacks are zero.
struct SensorUnit {
  struct BlockSizes {
    std::size_t gains, crosstalk;
  };
  static BlockSizes BlockSizesOf(const SensorDescr& descr);
  // Decodes a module's two calibration blocks. The lengths are not read: the blocks must have the sizes above.
  static void Decode(const SensorDescr& descr, const std::uint8_t* gainBytes, std::uint32_t gainLength,
                     const std::uint8_t* xtalkBytes, std::uint32_t xtalkLength, SensorUnit& unit);
  // These unpack one crosstalk map and resample it: signed bytes, the same last node first, and 5-bit values. The last
  // begin with value `phase` of a group of eight, in the byte that `bytes` points to.
  static void DecodeXtalk0(Grid source, Grid target, const std::uint8_t* bytes, std::int16_t* work, std::int16_t* out);
  static void DecodeXtalk3(Grid source, Grid target, const std::uint8_t* bytes, std::int16_t* work, std::int16_t* out);
  static void DecodeXtalk1(Grid source, Grid target, int phase, const std::uint8_t* bytes, std::int16_t* work,
                           std::int16_t* out);
  void log(std::size_t channel) const;

  struct {
    std::int16_t gain[kPixelKinds][kGainNodes][kGainNodes];
    std::int16_t xtalk[kPixelKinds][kNeighbours][kCrosstalkNodes][kCrosstalkNodes];
  } nvm;
  std::int16_t scratch[kGainNodes * kGainNodes];  // for the decoders, which leave it zero
};

}  // namespace PDAF

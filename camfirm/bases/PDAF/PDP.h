#pragma once

#include <cstdint>

#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/bases/PDAF/SensorUnit.h"

namespace PDAF::ISP {

// The register image of the block that corrects the gain of phase pixels.
struct PDP {
  static constexpr int kWindows = 16;
  static constexpr int kGainSlots = 4;

  struct Input {
    std::int32_t x = 0;  // the read-out window, in full-resolution sensor pixels
    std::int32_t y = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t binX = 1;
    std::int32_t binY = 1;
    std::uint16_t weighted = 0;  // not 0: binning weighs its pixels by phase
    std::int16_t offset = 0;     // the black level
    std::int16_t oisX = 0;
    std::int16_t oisY = 0;
    std::int16_t distance = 0;  // of the object, in the unit of the descriptor's distance models
    bool enable = false;
    bool forceBinned = false;
    bool distanceComp = false;
    bool oisComp = false;
  };

  // Rewrites the fields that depend on the frame, and leaves all other bits as they are.
  void Gen(const Sensor& sensor, const Input& input);

  std::uint32_t control;
  std::uint32_t offsets[4];
  std::uint32_t gainTables[kGainSlots][kGainNodes * kGainNodes];  // two gains of 10 bits in each word
  std::uint32_t aux0;
  std::uint32_t aux1;
  // Each window is a grid of phase pixels in the binned read-out.
  std::uint32_t windowA[kWindows];  // enable, gain slot and pitch
  std::uint32_t windowB[kWindows];  // first pixel
  std::uint32_t windowC[kWindows];  // counts
  std::uint32_t nodeStepX;
  std::uint32_t nodeStepY;
  std::uint32_t nodeOrigin;
};
static_assert(sizeof(PDP) == 4 * 1214);

}  // namespace PDAF::ISP

namespace PDAF {

// Builds the block's whole image from a VD56G0 module's bytes: 384 of gains and 72 of crosstalk, whatever the lengths
// say. `scratch` needs 64 values. A mode other than 0 and 1 gives an image without tables and windows.
void GetPDPPreset_QWJ_VD56G0_1x1HV(const std::uint8_t* gainBytes, std::uint32_t gainLength,
                                   const std::uint8_t* xtalkBytes, std::uint32_t xtalkLength, std::uint32_t mode,
                                   std::int16_t* scratch, ISP::PDP* out);

}  // namespace PDAF

#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <span>

#include "camfirm/bases/WhiteBalanceTuning.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CDualLEDsWhitePointProjector.h"
#include "camfirm/drivers/Algorithm/3A/AWB/Colorimetry.h"
#include "camfirm/drivers/Algorithm/3A/AWB/Projection.h"
#include "camfirm/drivers/Algorithm/3A/AWB/TuningCurve.h"

namespace awb {

// Copies as many entries as fit, and returns their number.
template <typename Entry, std::size_t size>
std::uint32_t TableLoad(std::array<Entry, size>& table, std::span<const Entry> entries) {
  const std::size_t count = std::min(entries.size(), size);
  if (count != 0) std::memcpy(table.data(), static_cast<const void*>(entries.data()), count * sizeof(Entry));
  return count;
}

using SkinToWhiteTable = std::array<sCIspCmdVorteChAWBSkinToWhiteLUTEntry, 106>;
using MatchingModel = sCIspCmdVorteChAWBSlaveCameraColorMatchingModelSetEntry;

// What the host can tune in one channel's white balance. Positions are 8.8 bins.
struct Tuning {
  void Reset();
  CctTable Illuminants() const { return {cctTable.data(), cctCount}; }

  LuxNodes nodes;
  std::array<WeightMap, kLuxNodesMax> weightMaps;
  Polygons polygons;
  Polygons daylightPolygons;
  std::array<std::uint16_t, kLuxNodesMax> snowLeftEdge;  // Replaces the polygons' left edges in snow.
  std::array<sCIspCmdVorteChAWBPostTintParamEntry, kLuxNodesMax> tint;
  std::array<sCIspCmdVorteChAWBHistogramXToCCTLutEntry, 8> cctTable;
  std::uint32_t cctCount;

  std::array<std::uint16_t, 2> tileLumaRange;   // 32 log2 of the luma, whole or 8.8.
  std::array<std::uint16_t, 2> pixelFilterMix;  // The digital gain from which filters mix, and a level; 8.8.
  std::array<std::uint16_t, 13> trimFilterV;    // In 1/256, as the next two.
  std::array<std::uint16_t, 3> trimFilterH;
  std::array<std::uint16_t, kSide> trimScale;   // By column.
  std::array<std::uint16_t, 2> residualWindow;  // Half its width and height, in whole bins.
  std::array<std::uint16_t, 3> mixLightingX;    // See calcMixLightingScore.
  std::array<std::int16_t, 9> mixLightingCcm;   // Only kept for the host.
  sTuningCurvePoint lowLightBlending;           // How much of the old white point stays when statistics are few.
  SkinToWhiteTable skinToWhite;

  AWBMatrixBases ccmBases;
  sTuningCurvePoint ccmStrength;                 // By lux.
  std::uint16_t ccmLuxClip;                      // The light level of the calibration matrices.
  std::array<std::uint16_t, 3> ccmDesaturation;  // A digital gain, a brightness offset and an exponent; 8.8.
  float skinDesaturationStrength;

  sDualLEDsWhitePointProjectionConfig flash;

  bool temporalCoherence;
  bool faces;
  bool spatialCcm;
  bool photometer;
  bool unlockWhitePoint;
  bool skinDesaturation;
};

extern const sTuningCurvePoint defaultCCMStrengthTuningTable;
extern const sSlaveCameraColorConfig slaveCameraColorConfigDefault;
extern const MatchingModel slaveCameraColorMatchingModelDefault;

}  // namespace awb

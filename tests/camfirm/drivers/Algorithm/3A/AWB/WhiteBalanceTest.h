/*
 * Supplies the white balance tests with a fixed chroma plane, synthetic tile statistics and a
 * neutral frame description. A test gives Statistics a block of memory, in which the constructor
 * sets the dimensions and lays out the sections; paint then turns a point of the plane into the
 * raw sums that such a light would leave. Both directions use the same plane, so the algorithm
 * should find the point that was painted. The metadata from frameDefaults completes the frame with
 * unity gains.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFETq11.h"
#include "camfirm/drivers/FE/FEStatConfig.h"

namespace awbtest {

// A colour set-up with a real luma and a rotation that is not symmetric.
inline constexpr sFEStatCSCConfig kConversion = {.coefficients = {{4096, 0, 0, 930, 2759, 407, 0, 0, 4096},
                                                                  {0, 4096, 0, 2402, 915, -3318, 3318, -5720, 2402},
                                                                  {0, 117, 68}}};
inline constexpr sFEStatColorHistConfig kScales = {.horizontalPan = 16384, .verticalPan = 65536};

// The plane needs both the conversion and the scales before it can be used. It is returned by
// value, so no caller can disturb another's.
inline awb::ChromaPlane plane() {
  awb::ChromaPlane result;
  result.Configure(kConversion);
  result.Configure(kScales);
  return result;
}

// The statistics of 16 x 16 tiles over 1600 x 1600 pixels.
struct Statistics {
  static constexpr int kTiles = 256;
  static constexpr std::uint32_t kSamples = 625;
  static constexpr std::size_t kBytes = 64 * 1024;

  // The object only refers to the memory, which must be aligned, hold the whole layout and outlive
  // it. The size is not checked.
  explicit Statistics(void* memory) : header(*static_cast<_FE_3A_Stats_Tq11*>(memory)) {
    header.tileCols = header.tileRows = 16;
    header.tileRegionWidth = header.tileRegionHeight = 1600;
    header.scaleX = header.scaleY = 0x10000;
    header.awbWindowSize[0] = sFEStatsSize::Of(1600, 1600);
    // The layout comes last because it has nothing but the header to work from, so the dimensions
    // must already be there.
    FEStatsLayOut(header);
  }

  // Gives sums the colour of a point of the chroma plane. The filters but the first hold luma in place of green.
  template <typename Sums>
  static void fill(Sums& sums, awb::Point colour, float green = 90) {
    const awb::RelativeGains gains = plane().GainsAt(colour);
    // Dividing by the gains makes a tile that they turn back into grey: with a red gain of 1.5 and
    // green at 90, red is 60.
    const awb::Rgb rgb = {green / gains.red, green, green / gains.blue};
    for (std::uint32_t filter = 0; filter < kFEStatsPixelFilters; ++filter) {
      // Cutting off fractions costs half a step per sample on average, and the main filter's sums
      // are lowered by that amount.
      const float truncation = filter == awb::kMainFilter ? 0.5f : 0;
      sums.R[filter] = (rgb[0] - truncation) * kSamples;
      sums.G[filter] = ((filter == awb::kAllPixels ? green : plane().Luma(rgb)) - truncation) * kSamples;
      sums.B[filter] = (rgb[2] - truncation) * kSamples;
      sums.N[filter] = kSamples;
    }
  }
  void paint(awb::Point colour, int first = 0, int count = kTiles, float green = 90) {
    // The range is not checked, so first + count must not exceed kTiles.
    for (int i = first; i < first + count; ++i) fill(FEStatsSections(&header).tiles[i], colour, green);
  }

  _FE_3A_Stats_Tq11& header;
};

inline void frameDefaults(sMetaData& meta) {
  meta.statMS = meta.prevMS = 1;
  meta.frameRate = 30 << 8;
  meta.flash.awbPhase = 1;
  meta.shadingGain = sMetaData::kUnityShadingGain;
  meta.awb.calGainR = meta.awb.calGainB = 16384;
  meta.ae.luxMean = meta.ae.luxP25 = meta.ae.luxP75 = 500;
  meta.ae.analogGain = meta.ae.sensorDigitalGain = meta.ae.ispGain = meta.ae.rangeGain = meta.ae.evMinusGain = 256;
}

// Two illuminants of the default table.
inline constexpr awb::Point k3192K = {4808 / 256.0f, 4803 / 256.0f}, k4997K = {3364 / 256.0f, 4803 / 256.0f};

}  // namespace awbtest

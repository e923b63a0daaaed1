/*
 * Simulates a sensor around the exposure control so that tests can watch it converge. In each
 * frame Run applies the update that is due, computes the tiles from the light and the exposure in
 * force, lets the algorithm decide and queues its result. The variable meta is the sensor's
 * current state, result the latest decision and host the data for the host; all of them last from
 * one Run to the next. Measure and Split use parts of the algorithm without the loop.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <memory>
#include <vector>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "tests/camfirm/NativeHeap.h"

// The algorithm in a loop with a linear sensor, which applies an update on the third frame after it.
class ExposureTest : public testing::Test {
 protected:
  static constexpr std::uint32_t kClock = 46'700'000;
  static constexpr std::uint32_t kLine = 2348;
  // Clock ticks in 1/120 s, the time between two light pulses on 60 Hz mains, rounded up from
  // 389166.7.
  static constexpr std::uint32_t kPeriod = 389'167;
  static constexpr std::uint32_t kPixels = 10'000;

  // The header finds its sections by offsets from its own start, so all of them must lie in this
  // one block.
  struct Statistics {
    _FE_3A_Stats_Tq11 header;
    _TILE_Stat_Elem tiles[AE::kTilesMax];
    std::uint32_t histogram[256];
    std::uint8_t windows[16384];
  };

  ExposureTest() {
    _FE_3A_Stats_Tq11& header = stats->header;
    header.tileCols = header.tileRows = 16;
    header.tileOffset = offsetof(Statistics, tiles);
    header.tileSize = sizeof stats->tiles;
    header.miscOffset = offsetof(Statistics, histogram);
    header.hist0On = 1;

    meta.statMS = meta.prevMS = 1;
    meta.frameHeight = 600;
    meta.cameraControlRoi = {0, 0, 1000, 1000};
    meta.shadingGain = sMetaData::kUnityShadingGain;
    meta.awb.calGainR = meta.awb.calGainB = 1 << 14;
    meta.ae.exposure = 300'000;
    meta.ae.analogGain = meta.ae.sensorDigitalGain = meta.ae.ispGain = meta.ae.rangeGain = meta.ae.evMinusGain =
        meta.ae.binningFactor = kUnityGain;
  }

  void SetTile(std::uint32_t index, double luma) {
    _TILE_Stat_Elem& tile = stats->tiles[index];
    // Limiting the luma to 255 makes the tiles saturate as a real sensor would, so a very bright
    // scene hides how bright it is.
    tile.R[0] = tile.G[0] = tile.B[0] = static_cast<std::uint32_t>(std::min(luma, 255.0) * kPixels);
    tile.N[0] = kPixels;
  }
  void SetAllTiles(double luma) {
    for (std::uint32_t i = 0; i < AE::kTilesMax; ++i) SetTile(i, luma);
  }
  std::uint32_t Measure() {
    ae->SetStats(&meta, &stats->header, FEStatsSections(&stats->header), nullptr, 0);
    ae->EstimateCurrentBrightness();
    return ae->metering.curSceneBrightnessEstimate;
  }

  // Returns the brightness of each frame.
  std::vector<std::uint32_t> Run(double lux, int frames) {
    std::vector<std::uint32_t> levels;
    for (int i = 0; i < frames; ++i, ++meta.frameNumber) {
      // The queue holds three decisions, so the oldest takes effect three frames after it was
      // made. Entries without flags still take a place, which keeps the delay constant.
      if (inFlight.size() == 3) {
        if (inFlight.front().updateFlags != 0) Apply(inFlight.front());
        inFlight.pop_front();
      }
      const double seconds = static_cast<double>(meta.ae.exposure) / kClock;
      // The brightness is linear in light, time and both gains. At unity gains and binning, 800
      // lux for 10 ms give 800 * 0.01 / 0.604 = 13.2.
      SetAllTiles(lux * seconds * meta.ae.analogGain / 256 * meta.ae.ispGain / 256 / 0.604 * 256 /
                  meta.ae.binningFactor);

      result = {};
      ae->SetCurrentEITUpdateParam(&meta.ae);
      ae->SetStats(&meta, &stats->header, FEStatsSections(&stats->header), nullptr, 0);
      ae->Process(mains, &meta, nullptr, 0, false, false);
      ae->GetMetaData(&meta, &result, &host, nullptr, nullptr);
      ae->ReleaseStats();
      // Only real updates are numbered. Apply later copies the number into meta, which is how the
      // algorithm learns that the sensor has taken the update over.
      if (result.updateFlags != 0) result.sequenceNumber = ++ae->updates.updateFrameCounter;
      inFlight.push_back(result);
      levels.push_back(result.curSceneBrightnessEstimate);
    }
    return levels;
  }

  void Apply(const sAEMetaData& update) {
    // The time changes only if its flag is set, whereas the gains are taken from each update
    // applied.
    if (update.updateFlags & kAEUpdateExposure) meta.ae.exposure = update.exposure;
    meta.ae.analogGain = update.analogGain;
    meta.ae.ispGain = update.ispGain;
    meta.ae.evMinusGain = update.evMinusGain;
    meta.ae.currentEIT = update.currentEIT;
    meta.ae.sequenceNumber = update.sequenceNumber;
    meta.ae.sifrOn = update.sifrOn;
    meta.ae.sifrExposure = update.sifrExposure;
    meta.ae.sifrBlankLines = update.sifrBlankLines;
  }

  EITUpdateParams Split(std::uint64_t eit) {
    EITUpdateParams update = {};
    ae->SetParamsToMeetTargetEIT(eit, &update, 0);
    return update;
  }

  std::unique_ptr<CAEAFE> ae{new CAEAFE("Dev0", nullptr)};
  std::unique_ptr<Statistics> stats = std::make_unique<Statistics>();
  sMetaData meta = {};
  sAEMetaDataExt result = {};
  sCIspMetaDataSharedAE host = {};
  std::deque<sAEMetaData> inFlight;
  std::uint32_t mains = AE::Flicker::k60Hz;
};

#pragma once

#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/TileMetering.h"

class CAEAFE;

// Slow-sync flash: a long exposure for the ambient light, of which the flash lights only a part. Times are in ticks.
namespace AE {

struct SlowSyncDecision {
  bool use = false;
  std::int32_t gain = 0;  // 8.8
  float exposure = 0;
  float flashTime = 0;
};

struct SlowSyncRequest {
  float flashMultiplier;    // The main flash's light over the preflash's.
  std::int32_t target;      // For the whole scene.
  std::int32_t targetHigh;  // For what the flash reaches.
  bool hasFaces;
  float faceAmbientLux;
  float facePreflashLux;
  float faceWeight;  // 0 to 1.
  float flashLead;   // The part of the exposure that the flash cannot light.
  float maxFlashTime;
  float minFlashTime;
  float maxExposure;
};

// Lux without the flash, and what the preflash adds. The weighted means favour the tiles that the flash reaches.
struct FlashMeans {
  float ambientMean = 0;
  float deltaMean = 0;
  float ambientWeighted = 0;
  float deltaWeighted = 0;
};

// Intermediate results for the host.
struct SlowSyncReport {
  // Values of `ssReason`. Without a failure it holds a gain in thousandths, or -1.
  enum eFailure {
    kNoFlashLight = 50001,
    kUnsuitable = 100001,
    kFlashTooLong = 200001,
    kShortFlashLacksLead = 300001,
    kFlashTooShort = 500001,
    kLacksLead = 700001,
  };

  float ssFaceAmbient = -1;
  float ssFacePreflash = -1;
  float ssFaceWeight = 0;
  FlashMeans raw = {};
  FlashMeans smoothed = {};
  float ssMixAmbient = 0;
  float ssMixFlash = 0;
  float ssGainA = 0;
  float ssReason = 0;
  std::uint32_t ssWeakTileCount = 0;
  float ssWeakTileMaxLux = 0;
  float ssWeakTileMinLux = -1;
  float ssLowLightFactor = 0;
  float ssFlashShare = 0;
  float ssChangeAmbient = 0;
  float ssChangeFlash = 0;
  float eits[4] = {};  // Of the preflash and without flash; then the previous EITs of both.
  float ssExpectedBrightness = 0;
};

using LuxMap = float[kTileRowsMax][kTileColumnsMax];

// What is kept from one flash to the next, so that the same scene gets the same exposure.
struct SlowSync {
  bool ssReset = true;
  bool ssPrevFaceMode = false;
  std::uint64_t ssLastTime = 0;  // A time code.
  FlashMeans previousMeans;
  SlowSyncDecision previous;
  LuxMap ssAmbientLuxMap = {};
  LuxMap ssPreflashLuxMap = {};
  LuxMap ssAmbientLuxPrev = {};
  LuxMap ssPreflashLuxPrev = {};
  SlowSyncReport report;
};

// What to aim at, and the light to expect, if slow sync is not used.
struct OrdinaryFlash {
  float target;
  float predictedLux;
};

// The flash's share of the light, 6.10.
std::uint16_t FlashFraction(float ambient, float flash);

}  // namespace AE

// Decides on slow sync from the algorithm's two saved states and their tiles, and fills its `flash` and `slowSync`
// records.
AE::OrdinaryFlash GetSlowSyncParameters(CAEAFE& algorithm, const AE::SlowSyncRequest& request);

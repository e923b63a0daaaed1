#pragma once

#include <algorithm>

#include "camfirm/bases/FaceResult.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/drivers/Algorithm/3A/LTMColour.h"

// What the driver of local tone mapping hands to its core.

struct fdLTMMetaData {
  static constexpr std::uint32_t kFacesMax = 10;

  sCIspFDProcDescr descriptor;
  sBTRect faces[kFacesMax];
  std::uint16_t width;
  std::uint16_t height;
};

enum eRGBToneCurveState : std::uint32_t {
  RGB_TONE_CURVE_STOPPED = 0,  // The curve is the plain transfer function.
  RGB_TONE_CURVE_STARTED = 1,
  RGB_TONE_CURVE_HELD = 2,
};

// A colour matrix holds 4.12 coefficients in one's complement.
constexpr std::uint16_t ToOnesComplement(std::int16_t value) { return value < 0 ? std::max(value - 1, -32768) : value; }
constexpr std::int16_t FromOnesComplement(std::uint16_t bits) { return bits + (bits >> 15); }

struct sImageMetaData {
  using Gains = std::array<std::uint16_t, 4>;  // red, green, green, blue; 4.12

  // The light. Levels are in lux.
  std::uint16_t sceneLevel;
  std::uint16_t baseLevel;  // without the flash
  bool flashLit;

  // The product of these four is how far the scene's range exceeds the image's.
  float exposureRatio;
  float adaptationFactor;
  float brightnessScale;
  float sceneFactor;
  std::uint64_t exposureProduct;
  float exposureBias;  // the host's compensation; the statistics are those of the scene without it
  bool hdr;
  bool bracketedHdr;  // All blocks get the same curve.

  std::uint16_t temporalStrength;  // the weight of the previous curves, 8.8
  bool singleFrame;                // The frame neither uses the previous curves nor changes them.

  std::int16_t thumbnailGain;  // 8.8
  std::int16_t thumbnailLumaGain;
  bool thumbnailDoubling;

  Gains gains;
  Gains targetGains;  // for the faces
  Gains flashGains;
  std::array<std::uint16_t, 9> ccm;
  std::uint32_t ccmStrength;  // 8.8
  bool spatialCcm;
  bool slowSyncFlash;
  ltm::FlashMap flashMap;
  std::uint32_t gamutBoundaryEnable;

  bool genRGBToneCurve;
  eRGBToneCurveState rgbToneCurveState;
  bool hlg;
};

// The statistics of one frame.
struct sLTMStatistics {
  std::span<const std::uint16_t> thumbnail;
  std::uint32_t samplesPerPixel;
  const ltm::Histograms& histograms;
};

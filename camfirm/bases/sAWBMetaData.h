#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// The result of auto-white-balance, on the pipes "AWB2IC" and "AWB2Algo". Gains are 4.12 fixed point, in the order red,
// green, green, blue, or red, green, blue. Colour-calibration gains are 2.14.

// The white balance that matches another camera to this one.
struct sSlaveCameraAWBParam {
  std::uint16_t calGainR;
  std::uint16_t calGainB;
  std::uint32_t cct;  // Kelvin
  std::uint32_t gains[3];
  std::uint32_t calibratedGains[3];
  std::int32_t ccm[9];
  std::uint8_t valid;
  std::uint64_t slot;
  float whitePointX;
  float whitePointY;
  float daylightProbability;
};

// The part of a result that is applied to the image.
struct sAWBSettings {
  std::uint16_t gains[4];            // As the algorithm found them.
  std::uint16_t calibratedGains[4];  // Multiplied by the colour-calibration gains.
  std::uint16_t normalizedGains[4];  // The calibrated gains divided by `gainRatio`.
  std::uint16_t gainRatio;           // The largest calibrated gain over the smallest.
  std::uint16_t gainScale;           // 2.14
  std::int16_t ccm[9];
  std::uint32_t cct;  // Kelvin
  std::uint16_t calGainR;
  std::uint16_t calGainB;
};

struct sAWBMetaData : sAWBSettings {
  static constexpr std::uint16_t kVersion = 5;
  static constexpr std::uint32_t kSlaves = 6;

  std::uint8_t flashSequenceDone;
  std::uint8_t suspended;
  std::uint16_t version;           // 0 if the algorithm skipped the frame.
  std::uint32_t manualGainMarker;  // The host's tag of the gains that it has set.
  std::uint32_t manualCctMarker;   // That of the colour temperature.
  sSlaveCameraAWBParam slaves[kSlaves];
  std::uint32_t rgbColorSpace;
  std::uint8_t spatialCcm;
  std::uint16_t skinGains[4];
  std::uint8_t flashFrame;  // `flashMix` and `flashGains` are valid.
  float flashMix;
  std::uint16_t flashGains[4];
  std::uint8_t hostMetaDataPresent;
  std::uint16_t reportedCct;  // Kelvin
  std::uint16_t stable;
  std::uint8_t tooFewStatistics;
  std::uint16_t useTileHistogram;
  std::uint16_t rgbGains[3];
  std::uint32_t sceneLux;               // The mean.
  std::uint32_t sceneLuxCompanions[2];  // The lower and the upper quartile.
  std::uint32_t ambientLux[3];          // Before the flash: the mean and the quartiles.
  std::uint32_t rawHistogramMeans[4];
  std::uint16_t enoughStatistics;
  std::int16_t pixelFilterBlend;      // 8.8
  std::int16_t lowLightDesaturation;  // 8.8
  std::int16_t faceAssistStatus;
  std::int32_t faceAssistStrength;  // 8.8
  sBTRect mainFace;
  std::uint16_t greyWorldGains[3];  // They would make the scene's mean grey.
  std::uint16_t cctRendering[3];
  std::uint32_t frameWord;
  std::int32_t rawWhitePoint[2];    // 20.12
  std::uint32_t sourceFrameNumber;  // The frame whose statistics were used.
  std::uint32_t frameNumber;
  std::uint16_t sensorCalibration[4];  // R/G and B/G of pair A, then of pair B.
  std::uint32_t frameTag;              // The SyncTag() of frame `frameNumber`.
  std::uint8_t tagFlag;                // The tag is valid, and other cameras share it.

  std::uint32_t reflowFrameNumber;  // In a still: the frame whose result was merged into it.
  sAWBSettings reflow;              // The settings that algorithm control merges into a still.
  std::uint8_t reflowRequest;       // In a bracket: the frame's `awbReflowRequest` and `awbReflowMerge`.
  std::uint8_t reflowMerge;
};

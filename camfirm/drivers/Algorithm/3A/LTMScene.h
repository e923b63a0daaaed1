#pragma once

#include "camfirm/drivers/Algorithm/3A/LTMCurves.h"

// What local tone mapping measures in a frame. None of it depends on earlier frames.
namespace ltm {

inline constexpr int kThumbnailScale = 4;  // pixels for each block, in both directions

// The histograms of the statistics. Each one adds up to 1.
struct Histograms {
  static constexpr int kGlobalBins = 256, kLuminance = 3;

  float blocks[kBlocksMax][kBins];
  float global[4][kGlobalBins];  // the three colours and the luminance
};

struct Thumbnail {
  enum eSample { kLuma, kRed, kGreen, kBlue, kSecondLuma };

  int Width() const { return kThumbnailScale * grid.columns; }
  int Height() const { return kThumbnailScale * grid.rows; }
  int Pixels() const { return Width() * Height(); }
  // A sample that the statistics lack is 0.
  std::uint16_t At(int pixel, eSample sample) const {
    const std::size_t index = std::size_t{samplesPerPixel} * pixel + sample;
    return static_cast<std::uint32_t>(sample) < samplesPerPixel && index < samples.size() ? samples[index] : 0;
  }

  std::span<const std::uint16_t> samples;
  std::uint32_t samplesPerPixel;
  Grid grid;
  bool halfScale;  // The colours are stored at half their value.
  float gain;      // of the colours
  float lumaGain;
};

// The brightest colour of a region. Its luma may rise to `brightness` before one of its components clips.
struct Peak {
  float brightness = 0;
  float luma = 0;
};

struct Peaks {
  Peak scene;
  Peak blocks[kBlocksMax];  // each moved towards the scene's by `sceneMix`
};
void calculateThumbRGB(const Thumbnail& thumbnail, const Curve& perceptualCurve, float highlightCompression,
                       float sceneMix, Peaks& out);

struct SceneHistograms {
  Bins luma;
  Bins exposedLuma;  // of the luma times the exposure; clipped pixels hardly count
  float darkRatio;   // the share of the darkest bin that stays in it with the exposure
  Curve curve;       // from the luma to the second luma
};
void generateGlobalHistFromThumbnail(const Thumbnail& thumbnail, float exposure, float kernelSide,
                                     SceneHistograms& out);

// Maps the entropy of the luma histogram, with extra weight on the darkest bins, to the range from 0 to 1.
float ContrastWeight(const Bins& luma);

// The level below which 99 % of the pixels lie.
float HighlightLevel(const Histograms& histograms);

// Flare lifts the darkest pixels. Its level is where the colour histograms reach `fraction`, at most `cap` bins; its
// strength grows with the pixels just above that level and with the colours' agreement. `effectiveLevel` stays 0.
Flare calculateSceneFlare(const Histograms& histograms, float highlight, float fraction, int cap, bool rgbCurve);

// The slope limits of the blocks: the scene's times `gain`, plus the excess of a fitted response to highlights times
// `excessGain`.
void calculateHighlightSceneModel(float adaptation, float exposure, float gain, float excessGain,
                                  const Bins& sceneLimits, Bins& out);

}  // namespace ltm

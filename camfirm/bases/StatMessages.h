#pragma once

#include <cstddef>
#include <cstdint>

// The payload on "AlgoOutRGBHist".
struct sRGBHistStats {
  static constexpr std::uint32_t kBins = 256;

  std::uint32_t red[kBins];
  std::uint32_t green[kBins];
  std::uint32_t blue[kBins];
  std::uint32_t luminance[kBins];
};

// Where the histograms were taken. Those of colour processing have no luminance histogram.
enum eHistSelSrc : std::uint32_t { HIST_SOURCE_FRONT_END = 0, HIST_SOURCE_COLOUR_PROCESSING = 2 };

// The context of "AlgoOutRGBHist".
struct sRGBHistContext {
  bool force[2] = {};  // either one asks for a curve from this very histogram
  bool suspendReport = false;
  bool histogramOnly = false;
  std::uint8_t reinitialise = 0;
  std::uint32_t captureMode = 0;  // an eStreamingMode
  eHistSelSrc source = HIST_SOURCE_COLOUR_PROCESSING;
  std::uint16_t toneCurveId = 0;  // of the last curve that algorithm control has received
  std::uint16_t lux = 0;
  std::uint16_t sensorGain = 0;     // 8.8
  std::uint16_t exposureRatio = 0;  // 8.8
  bool still = false;
};

// The start of a buffer on "Algo2TME". The face detector's maps follow it.
struct sFaceMapHeader {
  std::uint32_t channel;
  std::uint32_t frameNumber;
  std::uint64_t timestamp;
  std::uint32_t reserved16;
  std::uint16_t inputSize[2];
  std::uint16_t configId;
  std::uint32_t fvar;
  std::uint8_t reserved32[16];
  std::uint16_t outputSize[2];
  std::uint32_t mapDims[2];
  std::uint32_t exposureTime;  // microseconds
  std::uint16_t analogGain;    // 8.8
  std::uint16_t sensorDigitalGain;
  std::uint8_t reserved68[12];
  std::uint64_t preMaps[7];  // addresses
  std::uint64_t reserved136[2];
  std::uint64_t tmeMap;
  std::uint8_t reserved160[32];
};
static_assert(sizeof(sFaceMapHeader) == 192 && offsetof(sFaceMapHeader, outputSize) == 48 &&
              offsetof(sFaceMapHeader, preMaps) == 80 && offsetof(sFaceMapHeader, tmeMap) == 152);

// The data message on "FOD2Algo": how likely a finger covers one of the rear lenses.
struct sFODResult {
  std::uint32_t score;  // 255 times the probability
  float probability;
  std::uint8_t valid;
};

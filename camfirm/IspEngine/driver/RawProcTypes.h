#pragma once

#include <cstdint>

// The demosaic's correction of green non-uniformity.
struct sRGBProcGNUMode2Settings {
  std::uint32_t value;
  std::uint16_t tables[3][17];
  std::uint32_t flags;
};

struct sRGBProcDemosaicRegSettings {
  std::uint32_t value;
  std::uint16_t tables[3][17];
};

// The raw noise filter's parameters beside its kernels and noise tables.
struct sRNFSTSParam {
  static constexpr std::uint32_t kTaps = 14;

  std::uint8_t channelScale[8] = {};
  std::uint16_t levelSet[3] = {};
  std::uint16_t weightTable[kTaps] = {};
  std::uint8_t gainCode = {};
  std::uint8_t gainCodeEnable = {};
  std::uint16_t tableA[kTaps] = {};
  std::uint8_t shiftA[kTaps] = {};
  std::uint16_t tableB[kTaps] = {};
  std::uint8_t shiftB[kTaps] = {};
  std::uint16_t tableC[kTaps] = {};
  std::uint8_t shiftC[kTaps] = {};
  std::uint8_t byteTableA[kTaps] = {};
  std::uint8_t byteTableB[kTaps] = {};
  std::uint8_t byteTableC[kTaps] = {};
  std::uint16_t wordA = {}, wordB = {}, gainWord = {}, wordC = {}, wordD = {}, wordE = {}, wordF = {};
  std::uint8_t modeByte = {};
  std::uint16_t wordG = {}, wordH = {}, gainMixHigh = {}, gainMixLow = {};
};

// Highlight recovery. The caller sets `enable`, the thresholds and the size; HRParamSet computes the rest.
struct sHRout {
  std::uint8_t enable;
  std::uint16_t gain[4];  // green, red, blue, green
  std::uint16_t weight[3];
  std::uint16_t clipLevel;
  std::uint32_t thresholdA, thresholdB;
  std::uint32_t stepX, stepY;
  std::uint16_t cellWidth, cellHeight;
  std::uint16_t unused[2];
  std::uint16_t width, height;
};

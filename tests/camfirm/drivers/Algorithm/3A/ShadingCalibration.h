#pragma once

#include <memory>

#include "camfirm/bases/LensShadingCommands.h"
#include "camfirm/bases/LensShadingParams.h"

// A module of 4096 x 3072 pixels, calibrated on 17 x 13 nodes.
namespace shading {

constexpr std::uint16_t kWidth = 4096, kHeight = 3072, kColumns = 17, kRows = 13, kStep = 128;
constexpr std::uint32_t kNodes = kColumns * kRows, kCentre = kNodes / 2;

// 1 in the centre; in the corners 2 for channel 0, and a tenth more for each further channel.
inline std::uint16_t GainAt(int channel, int column, int row) {
  const int x = column - kColumns / 2, y = row - kRows / 2;
  return 8192 + (8192 + 820 * channel) * (x * x + y * y) / 100;
}

inline std::unique_ptr<sCIspCmdVorteChLSCConfigure> Calibration() {
  auto record = std::make_unique<sCIspCmdVorteChLSCConfigure>();
  record->width = kWidth;
  record->height = kHeight;
  for (int channel = 0; channel < 4; ++channel) {
    const std::uint16_t offset = channel * kNodes;
    record->channels[channel] = {GainAt(channel, 0, 0), kStep, kStep, offset, 2 * kColumns, 0, 0, kColumns, kRows};
    for (std::uint32_t node = 0; node < kNodes; ++node)
      record->data[offset + node] = GainAt(channel, node % kColumns, node / kColumns);
  }
  return record;
}

constexpr sLSParamsCropped kWholeSensor = {.width = kWidth,
                                           .height = kHeight,
                                           .imageWidth = kWidth,
                                           .imageHeight = kHeight,
                                           .imageWindow = {0, 0, kWidth, kHeight},
                                           .sensorWindow = {0, 0, kWidth, kHeight},
                                           .sensorWidth = kWidth,
                                           .sensorHeight = kHeight};

}  // namespace shading

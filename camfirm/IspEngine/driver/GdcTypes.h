#pragma once

#include <cstdint>

// The records of geometric distortion correction (GDC) in the back-end scaler.

// The geometry of one correction. A wide picture takes two passes, for its left and its right part.
struct sGdcMetaInfo {
  struct Split {
    std::uint32_t secondInputWidth = 0;
    std::uint32_t firstInputWidth = 0;
    std::uint32_t overlapInputWidth = 0;
    std::uint32_t overlap = 0;  // output pixels
    std::uint32_t firstOutputWidth = 0;
    std::uint32_t secondOutputWidth = 0;
  };
  // The part of the input that a pass reads, and the size that it writes.
  struct Pass {
    float x = 0;
    float y = 0;
    float w = 0;
    std::uint32_t h = 0;
    std::uint32_t outW = 0;
    std::uint32_t outH = 0;
  };

  std::int32_t cropX = 0;  // the sensor's crop, in binned pixels
  std::int32_t cropY = 0;
  std::uint32_t cropW = 0;
  std::uint32_t cropH = 0;
  std::int32_t regionX = 0;  // what is corrected, in pixels of the scaler's input
  std::int32_t regionY = 0;
  std::uint32_t regionW = 0;
  std::uint32_t regionH = 0;
  std::uint32_t inW = 0;
  std::uint32_t inH = 0;
  std::uint32_t outW = 0;
  std::uint32_t outH = 0;
  std::int32_t sensorW = 0;  // binned pixels
  std::int32_t sensorH = 0;
  std::uint16_t binShiftX = 0;
  std::uint16_t binShiftY = 0;

  // The driver computes the rest.
  std::uint32_t validX = 0;  // the centred part of the output that shows picture
  std::uint32_t validY = 0;
  std::uint32_t validW = 0;
  std::uint32_t validH = 0;
  Split split;
  std::int32_t numPass = 0;
  float centreInX = 0;  // the optical centre in input pixels
  float centreInY = 0;
  Pass pass[2];

  Pass WholeRegion() const {
    return {static_cast<float>(regionX), static_cast<float>(regionY), static_cast<float>(regionW), regionH, outW, outH};
  }
};

struct GDCHeader {
  std::int32_t centreX = 0;  // sixteenths of an input pixel
  std::int32_t centreY = 0;
  std::uint8_t scaleX = 0;  // 0 stands for 8
  std::uint8_t scaleY = 0;
  std::uint8_t radiusShift = 0;
  std::uint8_t fracBits = 0;  // 0 stands for 12
  std::int32_t secondPassCentreX = 0;
};
static_assert(sizeof(GDCHeader) == 16);

// How far to move along the radius, at evenly spaced radii.
struct GDCTable {
  static constexpr std::uint32_t kEntries = 256;

  std::int16_t displacement[kEntries] = {};
};

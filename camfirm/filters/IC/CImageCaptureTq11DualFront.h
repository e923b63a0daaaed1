#pragma once

#include "camfirm/filters/IC/CImageCapturePair.h"

// The front pair: the colour and the infrared camera.
// UNBUILT: synchronisation of the pair.
class CImageCaptureTq11DualFront : public CImageCapturePair {
 public:
  using CImageCapturePair::CImageCapturePair;

 protected:
  const char* CameraName(std::uint64_t index, const sConnectivity&) const override {
    return index == 0 ? "FrontRGB" : "FrontIR";
  }
};

#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// A resizer of the vision pipeline.
class CISPVisionResDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  enum _eVisionResMode : std::uint32_t { kUpscale = 0, kDownscale = 1 };

  virtual void SetSrcSize(std::uint32_t width, std::uint16_t height) {}
  // Scales a window of the source, in pixels, to the output size.
  virtual void SetupRes(float x, float y, float width, float height, std::uint32_t outWidth,
                        std::uint32_t outHeight) = 0;
  // The same in the hardware's terms: the start in eighths of a pixel, the steps and their inverses in 16.16.
  virtual void SetupRes(std::uint32_t x8, std::uint32_t y8, std::uint32_t stepX, std::uint32_t stepY,
                        std::uint32_t inverseStepX, std::uint32_t inverseStepY, std::uint32_t outWidth,
                        std::uint32_t outHeight) = 0;
  virtual void Enable(bool on) = 0;
  virtual void SetResMode(_eVisionResMode horizontal, _eVisionResMode vertical) = 0;
};

#pragma GCC diagnostic pop

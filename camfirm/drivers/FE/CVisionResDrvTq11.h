#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"

// One resampler of a vision unit, programmed directly in the selected register bank.
class CVisionResDrvTq11 : public CDeviceDriver {
 public:
  CVisionResDrvTq11(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
      : CDeviceDriver(name, parent, bank0, bank1) {}

  int Reset() override { return 0; }
  int Standby(bool) override { return 1; }

  void Enable(bool on);
  void SetResMode(bool upscaleX, bool upscaleY);
  void SetSrcSize(std::uint32_t width, std::uint16_t height);
  // Scales a window of the source to the output size.
  void SetupRes(float x, float y, float width, float height, std::uint32_t outWidth, std::uint32_t outHeight);
  // Offsets are in eighths of a pixel; steps and their inverses are 16.16.
  void SetupRes(std::uint32_t offsetX, std::uint32_t offsetY, std::uint32_t stepX, std::uint32_t stepY,
                std::uint32_t inverseX, std::uint32_t inverseY, std::uint32_t outWidth, std::uint32_t outHeight);
};

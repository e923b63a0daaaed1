#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/drivers/FE/VisionTypes.h"

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The front end of the vision pipeline, which turns its input into a small luma picture.
class CISPVisionStatsDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  virtual void InputConfig(const sVisionDrvIOConfig* input) = 0;
  virtual void PDPEnable(bool on) = 0;
  virtual void VNFEnable(bool on) = 0;  // the noise filter
  virtual void MMSEnable(bool on) {}    // the multi-scale stage
  virtual void PreProcessingScaleFactorSet(std::uint8_t shiftX, std::uint8_t shiftY) {}
  virtual void PreProcessingConfig(eVisionDrvPreInputPixType pixelType, eVisionDrvPreDownSize downSize,
                                   bool halveWidth) = 0;
  virtual void PreProcessingOffsetSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void PreProcessingLumaCoeffSet(std::uint8_t c0, std::uint8_t c1, std::uint8_t c2) = 0;
  virtual void GlobalLutConfig(bool on) = 0;
  virtual int GlobalLutMemAccess(std::uint8_t* data, std::uint8_t start, std::uint8_t count, bool write) = 0;
  virtual void SetPipe0SrcFrame(std::uint32_t width, std::uint32_t height) = 0;
};

#pragma GCC diagnostic pop

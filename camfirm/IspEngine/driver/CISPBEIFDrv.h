#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"

// The back-end interface, through which face detection takes pixels from the pipeline.
class CISPBEIFDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  int Reset() override { return 0; }
  virtual void SrcFrameSizeSet(std::uint16_t width, std::uint16_t height) = 0;
  virtual void BEIFConfig(std::uint64_t channel, std::uint32_t chromaAlignment, bool defaultFormat) = 0;
};

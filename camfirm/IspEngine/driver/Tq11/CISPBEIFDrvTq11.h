/*
 * Implements the back-end interface driver on a register image that it does not own, with offsets
 * counted from the image's start since the base is 0.
 */
#pragma once

#include "camfirm/IspEngine/driver/CISPBEIFDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

class CISPBEIFDrvTq11 final : public CISPBEIFDrv {
 public:
  CISPBEIFDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image)
      : CISPBEIFDrv(name, parent), regs_(image) {}

  void SrcFrameSizeSet(std::uint16_t width, std::uint16_t height) override;
  void BEIFConfig(std::uint64_t, std::uint32_t chromaAlignment, bool defaultFormat) override;

 private:
  const BlockRegisters regs_;
};

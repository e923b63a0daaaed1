#pragma once

#include "camfirm/IspEngine/driver/CISPVisionResDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

class CISPVisionResDrvTq11 : public CISPVisionResDrv {
 public:
  CISPVisionResDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image, std::uint32_t base)
      : CISPVisionResDrv(name, parent), regs_(image, base) {}

  int Reset() override;
  void Enable(bool on) override;
  void SetResMode(_eVisionResMode horizontal, _eVisionResMode vertical) override;
  void SetSrcSize(std::uint32_t width, std::uint16_t height) override;
  void SetupRes(float x, float y, float width, float height, std::uint32_t outWidth, std::uint32_t outHeight) override;
  void SetupRes(std::uint32_t x8, std::uint32_t y8, std::uint32_t stepX, std::uint32_t stepY,
                std::uint32_t inverseStepX, std::uint32_t inverseStepY, std::uint32_t outWidth,
                std::uint32_t outHeight) override;

 private:
  const BlockRegisters regs_;
};

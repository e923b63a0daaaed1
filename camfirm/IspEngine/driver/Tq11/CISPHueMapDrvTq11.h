#pragma once

#include "camfirm/IspEngine/driver/CISPHueMapDrv.h"

// Its writes reach the hardware only when the section is copied by force.
class CISPHueMapDrvTq11 final : public CISPHueMapDrv {
 public:
  using CISPHueMapDrv::CISPHueMapDrv;

  int Reset() override;
  void Enable(bool on) override;
  void SetSrcSize(std::uint32_t width, std::uint32_t height) override;
  void Config(float gain, const float weights[3], int a, int b, int mode) override;
  void MCConfig(bool on) override;
};

#pragma once

#include "camfirm/drivers/FE/CGOCDrv.h"

class CGOCDrvTq11 : public CGOCDrv {
 public:
  using CGOCDrv::CGOCDrv;

  void Enable(bool on) override;
  void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void RegionGet(sBTRect* region) override;
  void GainSet(eColorChannel channel, std::uint16_t gain) override;
  void OffsetsSet(eColorChannel channel, std::uint32_t beforeGain, std::uint32_t afterGain) override;
  void ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) override;
  std::uint32_t GetLowCount(eColorChannel channel) override;
  std::uint32_t GetHighCount(eColorChannel channel) override;

 private:
  // The registers shifted so that each per-channel offset names the word of this channel.
  RegisterBlock Of(eColorChannel channel) const {
    return {Registers().base + 4 * static_cast<std::uint32_t>(channel), image_};
  }
};

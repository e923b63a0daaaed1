#pragma once

#include "camfirm/IspEngine/driver/CISPGOCDrv.h"

// A gain, offset and clip stage with four channels. Its writes reach the hardware only when the section is copied by
// force.
class CISPGOCDrvTq11 final : public CISPGOCDrv {
 public:
  using CISPGOCDrv::CISPGOCDrv;

  void Enable(bool on) override;
  void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void RegionGet(sBTRect* region) override;
  void GainSet(eColorChannel channel, std::uint16_t gain) override;
  void GainShiftSet(eColorChannel channel, std::uint16_t shift) override;
  void GainGet(std::uint16_t gains[4]) override;
  void OffsetsSet(eColorChannel channel, std::uint32_t beforeGain, std::uint32_t afterGain) override;
  void ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) override;
  std::uint32_t GetLowCount(eColorChannel channel) override;
  std::uint32_t GetHighCount(eColorChannel channel) override;
};

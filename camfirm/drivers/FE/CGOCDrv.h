#pragma once

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/drivers/FE/CBankedBlockDrv.h"

// A gain, offset and clip stage of the front end, with four colour channels.
class CGOCDrv : public CBankedBlockDrv {
 public:
  CGOCDrv(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1, FEStatsImage* image = nullptr)
      : CBankedBlockDrv(name, parent, bank0, bank1, image) {}
  using CObject::Info;
  int Info() const override;

  virtual void Enable(bool on) = 0;
  virtual void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void RegionGet(sBTRect* region) = 0;
  virtual void GainSet(eColorChannel channel, std::uint16_t gain) = 0;
  virtual void OffsetsSet(eColorChannel channel, std::uint32_t beforeGain, std::uint32_t afterGain) = 0;
  virtual void ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) = 0;
  // Pixels of the latest frame that were clipped.
  virtual std::uint32_t GetLowCount(eColorChannel channel) = 0;
  virtual std::uint32_t GetHighCount(eColorChannel channel) = 0;
};

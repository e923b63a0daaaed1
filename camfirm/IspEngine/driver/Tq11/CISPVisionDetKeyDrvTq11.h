#pragma once

#include "camfirm/IspEngine/driver/CISPVisionDetKeyDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

class CISPVisionDetKeyDrvTq11 final : public CISPVisionDetKeyDrv {
 public:
  CISPVisionDetKeyDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image, std::uint32_t base)
      : CISPVisionDetKeyDrv(name, parent), regs_(image, base) {}

  int Reset() override;
  void Enable(bool on) override;
  void BypassGlobalLut(bool bypass) override;
  void ParedGridEnable(bool on) override;
  void KeyOutShiftSet(std::uint8_t shift) override;
  void KeyOutMaxSet(std::uint32_t points) override;
  void KeyLineMaxSet(std::uint32_t points) override;
  void KeyOutDMAEnable(bool on) override;
  void KeyOutDMAConfig(void* address) override;
  int GlobalLutMemAccess(std::uint8_t* data, std::uint8_t, std::uint8_t count, bool write) override;
  void KeyDetectionConfig(eDetKeyDrvKeyMode mode, eDetKeyDrvKeyNonMaxSuppressMode suppression,
                          std::int8_t shift) override;
  void SetSubSample(eDetKeyDrvDecSubSampFactor factor) override;
  void SrcFrameSet(std::uint32_t width, std::uint32_t height) override;
  void DetectRegionSet(std::uint16_t x, std::uint16_t y, std::uint16_t cellWidth, std::uint16_t cellHeight) override;
  void DetectThresholdSet(const std::uint16_t (*thresholds)[5]) override;
  void ParedGridRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1,
                          std::uint16_t cellWidth, std::uint16_t cellHeight) override;
  void OutputGet(CIspHWRegConfigTq11& job, sVisionKeypointOutput& output) const override;

 private:
  const BlockRegisters regs_;
};

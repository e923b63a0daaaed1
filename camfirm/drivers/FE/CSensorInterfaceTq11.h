#pragma once

#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/FE/RegisterBlock.h"

class CSensorInterfaceTq11 : public CSensorInterface {
 public:
  static constexpr std::uint32_t kPorts = 4;

  // Where the registers of a port start within a bank. It depends on the chip's revision.
  static std::uint32_t BlockOffset(std::uint64_t port);

  // `bank0` and `bank1` are the addresses of one port's registers in the two banks, in either order. With any other
  // address the interface has no DMAs and no FEP block.
  CSensorInterfaceTq11(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1);

  void Enable(bool on, bool singleBank) override;
  void Config(std::uint16_t width, std::uint16_t height, eFEPixelFormat format) override;
  void ConfigFEPSrcSize(std::uint16_t width, std::uint16_t height) override;
  void Crop(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void PixelScaleOffsetConfig(std::uint16_t scale, std::uint16_t offset) override;
  void TimeCodeGet(std::uint32_t* low, std::uint32_t* high) override;
  void BinConfig(bool on, std::uint16_t binnedWidth, std::uint16_t binnedHeight) override;
  void SifDMAPacked(bool on) override;
  void InputSet(eImageSensorInterface input, std::uint64_t channel) override;
  CDMADrv* InputDMAGet() override { return inputDma_; }
  CDMADrv* OutputDMAGet() override { return outputDma_; }
  CDMADrv* ThumbOutputDMAGet() override { return thumbnailDma_; }
  const sConnectivity* GetConnectivityMapping(std::uint64_t channel) override;
  void UpdateBandwidth(std::uint32_t first, std::uint32_t second) override;
  void ThumbConfig(bool on, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1, bool flag) override;
  void ThumbDownScaleSet(std::uint16_t factorX, std::uint16_t factorY) override;
  void PreClipSet(const std::uint16_t* first, const std::uint16_t* second, std::uint16_t count,
                  std::uint32_t rows) override;
  void PDMSetParams(const PDMParams& params) override;

 private:
  RegisterBlock Registers() const { return {RegisterBaseGet()}; }
  RegisterBlock Fep() const;

  // The DMAs are children in the object tree, and go with it.
  CDMADrv* inputDma_ = nullptr;
  CDMADrv* outputDma_ = nullptr;
  CDMADrv* thumbnailDma_ = nullptr;
  std::uint64_t fep_ = 0;  // stays in the first bank, whichever is selected
  std::uint32_t port_ = 0;
};

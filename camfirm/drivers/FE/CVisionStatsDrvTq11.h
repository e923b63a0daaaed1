#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/CDMADrvTq11.h"
#include "camfirm/drivers/FE/CPDPDrvTq11.h"
#include "camfirm/drivers/FE/CVisionResDrvTq11.h"
#include "camfirm/drivers/FE/CVisionStatsDrv.h"

// What feeds a vision unit.
enum eVisionDrvConfigInSelTq11 : std::uint32_t {};

struct sVisionMmsResults {
  std::uint32_t control;
  std::uint32_t results[6];
};

class CVisionStatsDrvTq11 : public CVisionStatsDrv {
 public:
  CVisionStatsDrvTq11(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1);

  int Reset() override;
  // The phase-pixel block stays in its bank.
  void RegisterBankSelect(eRegisterBankSelection bank) override;

  CDMADrv* DMASrcGet() override { return &inputDma_; }
  CDMADrv* DMADstGet() override { return &outputDma_; }
  // The resampler of the picture, and the DMA behind it.
  CVisionResDrvTq11& Pipe0Res() { return pipe0Res_; }
  CDMADrv& Pipe0ResOut() { return pipe0Dma_; }

  using CVisionStatsDrv::InputConfig;
  // `port` is 1 for the second unit's input selection; any other value means the first's.
  void InputConfig(const sVisionDrvIOConfig* config, eVisionDrvConfigInSelTq11 select, std::uint8_t port);
  void PreProcessingConfig(eVisionDrvPreInputPixType pixelType, eVisionDrvPreDownSize downSize) override;
  // Each factor halves its axis that many times.
  void PreProcessingSubsampleFactorSet(std::uint8_t factorX, std::uint8_t factorY, bool halveWidth);
  void PreProcessingOffsetSet(std::uint16_t x, std::uint16_t y) override;
  void PreProcessingLumaCoeffSet(std::uint8_t c0, std::uint8_t c1, std::uint8_t c2) override;
  void GlobalLutConfig(bool on) override;
  void VNFEnable(bool on);  // the noise filter

  // Statistics over the pixels of a window whose values lie between `lowest` and `highest`.
  void MMSEnable(bool on);
  void MMSConfig(const sBTRect& window, std::uint16_t lowest, std::uint16_t highest, std::uint16_t lineWidth);
  sVisionMmsResults MMSReadBack() const;

  void PDPEnable(bool on) { pdp_.PDPBypass(!on); }
  void PDPSetParams(const PDAF::ISP::PDP& params, int dx, int dy) { pdp_.PDPSetParams(params, dx, dy); }
  void PDPSetBlackLevel(std::int16_t level) { pdp_.PDPSetBlackLevel(level); }

 private:
  RegisterBlock Registers() const { return {registerBase_}; }

  CDMADrvTq11Src inputDma_;
  CDMADrvTq11Dst outputDma_;
  CDMADrvTq11Dst pipe0Dma_;
  CDMADrvTq11Dst keyDma_;
  CVisionResDrvTq11 pipe0Res_;
  CVisionResDrvTq11 keyRes_;
  CPDPDrvTq11 pdp_;
};

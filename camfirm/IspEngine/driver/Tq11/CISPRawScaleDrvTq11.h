#pragma once

#include "camfirm/IspEngine/driver/CISPRawScaleDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"
#include "camfirm/IspEngine/driver/Tq11/CISPGOCDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPPDPDrvTq11.h"

// A raw scaler with its phase-pixel and black-level stages. At a base other than those of kBases it writes no tables.
class CISPRawScaleDrvTq11 final : public CISPRawScaleDrv {
 public:
  static constexpr std::uint32_t kBases[] = {0x3'0000, 0x3'4000};

  CISPRawScaleDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image, std::uint32_t base);
  ~CISPRawScaleDrvTq11() override;

  int Reset() override;
  int Standby(bool) override;
  void BlockInit() override;
  CISPGOCDrv* BLCDrvGet();

  // Geometry. This generation does not crop.
  void IOConfig(const sRawProcIOConfig* in, const sRawProcIOConfig*) override;
  void SetSrcSize(std::uint32_t width, std::uint32_t height);
  void SetCropSrcSize(std::uint32_t, std::uint32_t);
  void CropConfig(bool, const sBTRect&);
  void MergeConfig(bool on, std::uint32_t x0, std::uint32_t y0, std::uint32_t x1, std::uint32_t y1) override;

  // Linearisation.
  void SLINBypass(bool bypass) override;
  void SlinEnable(bool on) override;
  void FPNRBypass(bool bypass) override;
  void ZeroBiasSet(std::uint16_t bias) override;
  void SLinOffsetInSet(eColorChannel channel, std::int32_t offset) override;
  int SLinMemAccess(eColorChannel channel, std::uint32_t* data, std::uint32_t, std::uint32_t count,
                    bool write) override;

  // Defective pixels.
  void PDCBypass(bool bypass) override;
  bool IsPDCBypass() override;
  bool IsFPCEnabled() override;
  bool IsDPCEnabled() override;
  void DPCDisable() override;
  void DPCInputStaticTableConfig(std::uint32_t bytes) override;
  void DPCOutputConfig(std::uint32_t bytes) override;
  void DynamicDPCOutputConfig(bool on, std::uint32_t bytes) override;
  void DPCDefectivePixelCountGet(std::uint32_t* a, std::uint32_t* b, std::uint32_t* c, std::uint32_t* d) override;
  void DPCConfig(const sRawProcDPCTq8Config* config) override;
  void DPCConfigSettings(const sRawProcDPCTq8Settings* settings) override;

  // Phase-detection pixels.
  void PDCSetConfigFP(const PDAF::ISP::PDC& params) override;
  void PDCSetFP(const PDAF::ISP::PDC& params) override;
  void PDPBypass(bool bypass) override;
  bool IsPDPBypass() override;
  void PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) override;
  void PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) override;
  void PDPSetBlackLevel(std::int16_t level) override;

  // The horizontal scaler.
  void FHSBypass(bool bypass) override;
  void FHSConfig(std::uint16_t inputWidth, std::uint16_t outputWidth) override;

 private:
  // `table` is the number that the table has in scaler 0.
  template <typename T>
  int UnitTableAccess(std::uint32_t table, const T* data, std::uint32_t count, std::uint32_t segment,
                      bool write = true) const;

  const BlockRegisters regs_;
  const BlockRegisters merge_;
  const std::uint32_t unit_;
  CISPPDPDrvTq11* const pdp_;
  CISPGOCDrvTq11* const blackLevel_;
};

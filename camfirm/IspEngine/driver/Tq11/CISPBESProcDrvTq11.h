/*
 * Combines three jobs in one driver: register access for two scalers, the geometry and tables of
 * the lens correction, and the command streams of the warp co-processor. For a corrected picture
 * GetM3GDCParamters comes first, because it fills the geometry, header and table that
 * SetGDCCpuBuffer then turns into a stream for one pass at a time. Streams go into the caller's
 * buffer, and their length in 32-bit words comes back through `words`. The co-processors are
 * shared by all instances, while the record of loaded filters and the warp override mode belong to
 * one instance.
 */
#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

class CISPLogicalDMAManagerTq11;

// The back-end scaler of generation 11. Its two co-processors start with the first instance and stop with the last, so
// construction and destruction may wait. The operations on memory ports need a DMA manager.
class CISPBESProcDrvTq11 final : public CISPBESProcDrv {
 public:
  CISPBESProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image,
                     CISPLogicalDMAManagerTq11* dmaManager);
  ~CISPBESProcDrvTq11() override;

  // The co-processors lose their programs with their power. Each of these skips one that is already as wanted.
  static void LoadWarpM3();
  static void StopWarpM3();
  // Stops both co-processors without touching the instance count, so the instances stay valid and
  // Resume can load the programs again.
  static void Suspend();
  static void Resume();

  void SetRegConfig_private(CIspHWRegConfigTq11* image, CISPLogicalDMAManagerTq11* dmaManager);
  void ConfigInputSource(std::uint8_t scaler, std::uint8_t source);
  std::uint32_t GetBesProcCompDmaDstLumaTileOffset() const;
  std::uint32_t GetBesProcCompDmaDstChromaTileOffset() const;

  int Reset() override;
  int Standby(bool) override;
  void SetInputDMASize(std::uint16_t width, std::uint16_t height, eDMAPixelFormat format, eBESProcDMA dma) override;
  void SetInputDMAAddress(std::uint64_t address, std::uint32_t stride, eBESProcDMA dma) override;
  void EnableDMAInput(bool on, eBESProcDMA dma) override;
  void SetDMATransferAddress(std::uint64_t luma, std::uint64_t chroma, std::uint32_t lumaStride,
                             std::uint32_t chromaStride, std::uint8_t scaler) override;
  void EnableDMAOutput(bool luma, bool chroma, std::uint8_t scaler) override;
  void EnableScaler(bool on, std::uint8_t scaler) override;
  void SetSrcSize(std::uint32_t width, std::uint32_t height, std::uint8_t scaler) override;
  void SetScalerCropStart(std::uint32_t x, std::uint32_t y, std::uint8_t scaler) override;
  void SetDDAStep(std::uint32_t stepX, std::uint32_t stepY, std::uint8_t scaler) override;
  void SetOutputPictureSizeFormat(const sBESProcPicture& picture, std::uint8_t scaler) override;
  void SetScalerVertNumTap(std::uint32_t taps, std::uint8_t scaler) override;
  void ScalerCoeffYHorzAccess(std::int16_t* data, std::uint8_t scaler, bool write) override;
  void ScalerCoeffYVertAccess(std::int16_t* data, std::uint8_t scaler, bool write) override;
  void ScalerCoeffCHHorzAccess(std::int16_t* data, std::uint8_t scaler, bool write) override;
  void ScalerCoeffCHVertAccess(std::int16_t* data, std::uint8_t scaler, bool write) override;
  void SetAuxSclPyrConfig(bool on, bool halfStep, std::uint32_t levels) override;
  void SetBesProcTileConfig(std::uint8_t scaler, bool a, bool b, std::uint32_t value) override;
  void SetWarpConfig(std::uint32_t word) override;
  std::uint32_t GetWarpConfig() override;
  void SetAuxSclConfig(std::uint32_t word) override;
  std::uint32_t GetAuxSclConfig() override;
  void SetupWarpConfig(const sBESProcWarpConfig& config, std::uint8_t scaler) override;
  void EnableGDC(bool on, std::uint8_t) override;
  void SetWarpOverrideMode(std::uint32_t mode) override;
  void SetGDCOpticalCenter(int, int, std::uint8_t) override;
  void GDCLUTAccess(std::int16_t*, std::uint8_t, bool) override;

  void SetGDCM3Buffer(std::int32_t* buffer, std::uint32_t capacity, std::uint32_t* words, int centreX, int centreY,
                      std::uint8_t radiusShift, const std::int16_t* table, sBTRect crop, std::uint32_t width,
                      std::uint32_t height) override;
  void SetGDCCpuBuffer(GDCHeader* header, const GDCTable* table, const sGdcMetaInfo* geometry, std::int32_t* buffer,
                       std::uint32_t capacity, std::uint32_t* words, eGdcPassId pass) override;
  void SetWarperM3DmaBuffer(const sBESProcWarpStrips& strips, std::int32_t* buffer, std::uint32_t capacity,
                            std::uint32_t* words) override;
  void SetWarperGDCM3DmaBuffer(const sBESProcWarpStrips& strips, GDCHeader* header, const GDCTable* table,
                               std::int32_t* buffer, std::uint32_t capacity, std::uint32_t* words) override;

  // The sensor, crop, input, region and output fields of the geometry must be set beforehand. With
  // two passes the output is split at a multiple of four and each part gets 32 more columns: an
  // output 1924 wide gives 960 and 964, so the passes write 996 and 992 in some order, the first
  // pass being the narrower. The header's secondPassCentreX is set only for two passes.
  void GetM3GDCParamters(const sGdcCfg* lens, sGdcMetaInfo* geometry, GDCHeader* header, GDCTable* table,
                         std::uint32_t passes) override;
  // Needs centreInX and centreY's counterpart centreInY, which GetM3GDCParamters computes before
  // it calls this. The same margin is taken from both sides and is at most half the output, so the
  // valid size cannot fall below zero.
  void CalculateBesOutValidRect(const sGdcCfg* lens, sGdcMetaInfo* geometry) override;
  // Both arrays need GDCTable::kEntries elements. The input radii are evenly spaced by a whole
  // number of output pixels, rounded up so that the table spans the farthest corner.
  void GetGDCTable(const sGdcCfg* lens, const sGdcMetaInfo* geometry, float* outputRadii, float* inputRadii) override;
  // Depends on the crop alone: 0.75 up to a width of 2304, and above that 0.5 or 0.6 by aspect. A
  // crop of 3840x2160 (1.78) gets 0.5, one of 4032x3024 (1.33) gets 0.6.
  void GetMaxGDCStrength(const sGdcCfg*, const sGdcMetaInfo* geometry, float* strength) override;
  std::uint32_t CalcMaxInputTileLines(std::uint32_t width, std::uint32_t height, const sGdcCfg* lens) override;

 private:
  static constexpr std::uint8_t kScalers = 2;

  // Which filters a scaler's registers hold; -1 for none. The vertical luma filter is always written.
  struct CoefficientSets {
    std::int8_t horizontal = -1;
    std::int8_t chromaVertical = -1;
    bool chromaIsShort = false;
  };

  static void CoprocessorsRetain();
  static void CoprocessorsRelease();
  CISPLogicalDMA& Dma(eBESProcDMA slot);
  void FiltersUpdate(const sBESProcPicture& picture, std::uint8_t scaler);
  void ObsoleteLog() const;

  BlockRegisters regs_;
  CoefficientSets loadedSets_[kScalers];
  // 0 uses the divisors of the strips' matrices, 1 and 2 select the test modes. Only the two
  // strip-based streams look at it.
  std::uint32_t warpOverrideMode_ = 0;
};

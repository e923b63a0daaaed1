/*
 * Declares the register driver of a noise block with three groups of controls: colour conversion
 * with gamma, a temporal filter and two-stage spatial filtering. The declared setters and getters
 * share one register view, regs_, while the larger table calls take a write flag and use the same
 * array for both directions. Spatial filtering is split: NFProcess leaves its results in the
 * private arrays and NFApply takes them from there, so NFProcess has to run first. Those arrays
 * belong to the object, so one instance holds the result of one NFProcess call at a time.
 */
#pragma once

#include <array>

#include "camfirm/IspEngine/driver/CISPNOIProcDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

// The noise block of generation 11. Construction resets it.
class CISPNOIProcDrvTq11 final : public CISPNOIProcDrv {
 public:
  // The default member initialisers run before the constructor body, so the reset already finds
  // zeroed noise tables, strengths and summary.
  CISPNOIProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image);

  using CISPNOIProcDrv::NFYCoeffAccess;
  int Reset() override;
  int Standby(bool) override;
  void SetSrcSize(std::uint32_t width, std::uint32_t height) override;
  void IOConfig(const sNOIProcIOConfig* config) override;

  // The colour conversions and gamma stages.
  void CSCBypass(eCNoiClrProcComponent component, bool bypass) override;
  void CSCCoefficientsSet(eCNoiClrProcComponent component, const std::int16_t matrix[9]) override;
  void CSCCoefficientsGet(eCNoiClrProcComponent component, std::int16_t matrix[9]) override;
  void CSCOffsetSet(eCNoiClrProcComponent component, const std::int32_t before[3],
                    const std::int32_t after[3]) override;
  void CSCOffsetGet(eCNoiClrProcComponent component, std::int32_t before[3], std::int32_t after[3]) override;
  // The low limits are signed and the high limits unsigned, so a lower bound may be negative while
  // an upper bound may not.
  void CSCClipSet(eCNoiClrProcComponent component, const std::int32_t low[3], const std::uint32_t high[3]) override;
  void CSCClipGet(eCNoiClrProcComponent component, std::int32_t low[3], std::uint32_t high[3]) override;
  void CSCClipCountGet(eCNoiClrProcComponent component, std::uint32_t low[3], std::uint32_t high[3]) override;
  void GammaBypass(eCNoiClrProcComponent component, bool bypass) override;
  int GammaMemAccess(eCNoiClrProcComponent component, std::uint16_t* data, std::uint16_t, std::uint16_t channel,
                     std::uint16_t count, bool write) override;

  // The temporal filter.
  void CTFBypass(bool bypass) override;
  bool IsCTFBypass() override;
  void CTFRegionGet(sBTRect* region) override;
  void CTFdTotCoeffSet(const std::uint8_t weights[3]) override;
  void CTFRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void CTFConfig(std::uint16_t a, std::uint16_t b, bool c, bool d, eNoiProcMLUTMode mode) override;
  void CTFConfig(std::uint16_t, std::uint16_t b, bool c, bool, eNoiProcMLUTMode, std::uint32_t e, std::uint32_t f,
                 std::uint32_t g, std::uint32_t h) override;
  int CTFMotionMemAccess(std::uint16_t* data, std::uint16_t, std::uint16_t count, bool write) override;
  // The shift and scale are references, so a caller must pass real variables even when writing,
  // and may find them changed after the call.
  int CTFMotionMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, std::uint16_t& shift,
                         std::uint16_t& scale, bool write) override;
  void CTFChromaCoeffInOutSet(const std::int8_t in[3], const std::int8_t out[5]) override;
  void CTFDataFormatConfig(std::uint8_t format, std::uint8_t pack, bool c, bool d, bool e, bool f) override;
  void CTFProcess(const sCTFProcessInput& input, float levelStd[5], float* weight) override;
  void CTFStatProcess() override;

  // The spatial filters.
  void NFBypass(bool bypass) override;
  void EnableCNF(bool on) override;
  void CNFFiltCoeffSet(const std::uint16_t coefficients[5]) override;
  void CNFHorzFiltCoeffSet(std::uint16_t coefficient) override;
  int NFCbLUTAccess(std::uint16_t data[17][17], bool write) override;
  int NFCrLUTAccess(std::uint16_t data[17][17], bool write) override;
  int NFstdYLUTAccess(std::uint16_t data[33], std::uint8_t shift, bool write) override;
  int NFVertFiltLUTAccess(std::uint16_t data[65], std::uint8_t shift, bool write) override;
  void NFYCoeffAccess(std::uint8_t coefficients[25], bool signs[25], bool write) override;
  void ConfigNF(const sNFConfiguration* configuration) override;
  void ConfigCNF(const sCNFConfiguration* configuration) override;
  void NFBlockInit() override;
  void NFProcess(const sNFProcessInput& input) override;
  // Called before any NFProcess, this has just the initial zero tables to work from.
  int NFApply() override;

 private:
  // The view itself is const, but its setters still change the register image, so constness here
  // does not mean read-only hardware state.
  const BlockRegisters regs_;
  // What NFProcess leaves for NFApply.
  std::uint16_t lumaStd_[33] = {};
  // Same 17 by 17 shape as the array of NFCbLUTAccess, and crStd_ matches NFCrLUTAccess; change
  // the sizes together.
  std::uint16_t cbStd_[17][17] = {};
  std::uint16_t crStd_[17][17] = {};
  std::array<std::uint8_t, 5> strengths_ = {};

  // Six 16-bit values that start at zero and live as long as the driver, apart from the NFProcess
  // results above.
  std::array<std::uint16_t, 6> statSummary_ = {};
};

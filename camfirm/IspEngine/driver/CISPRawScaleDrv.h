#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/bases/PDAF/PDP.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/common/misc/Rectangles.h"

struct sRawProcDPCTq8Config;
struct sRawProcDPCTq8Settings;
namespace PDAF::ISP {
struct PDC;
}

struct sRawProcIOConfig {
  std::uint16_t width;
  std::uint16_t height;
  eFEFirstPixelType firstPixel;
};

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// One of the two raw scalers, through which a raw frame enters the pipeline.
class CISPRawScaleDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  virtual int Standby(bool on) = 0;
  virtual void BlockInit() = 0;
  virtual void IOConfig(const sRawProcIOConfig* in, const sRawProcIOConfig* out) = 0;
  // Where this scaler's part lies when both scalers make one frame.
  virtual void MergeConfig(bool on, std::uint32_t x0, std::uint32_t y0, std::uint32_t x1, std::uint32_t y1) = 0;

  // Linearisation (SLIN) and fixed-pattern noise.
  virtual void SLINBypass(bool bypass) = 0;
  virtual void SlinEnable(bool on) = 0;
  virtual int SLinMemAccess(eColorChannel channel, std::uint32_t* data, std::uint32_t start, std::uint32_t count,
                            bool write) = 0;
  virtual void SLinOffsetInSet(eColorChannel channel, std::int32_t offset) = 0;
  virtual void FPNRBypass(bool bypass) = 0;
  virtual void ZeroBiasSet(std::uint16_t bias) = 0;
  virtual void CheckProcessingStart() {}

  // Correction of defective pixels (DPC) and of focus pixels (FPC), which share one stage (PDC).
  virtual void PDCBypass(bool bypass) = 0;
  virtual bool IsFPCEnabled() = 0;
  virtual bool IsPDCBypass() = 0;
  virtual bool IsDPCEnabled() = 0;
  virtual void DPCDisable() = 0;
  virtual void DPCRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {}
  virtual void DPCRegionGet(sBTRect* region) {}
  virtual void DPCInputStaticTableConfig(std::uint32_t bytes) = 0;  // 0: there is no list of known defects
  virtual void DPCOutputConfig(std::uint32_t bytes) = 0;            // 0: the defects that are found are not listed
  virtual void DynamicDPCOutputConfig(bool on, std::uint32_t bytes) = 0;
  virtual void DPCDefectivePixelCountGet(std::uint32_t* a, std::uint32_t* b, std::uint32_t* c, std::uint32_t* d) = 0;
  virtual void DPCConfigSettings(const sRawProcDPCTq8Settings* settings) = 0;
  virtual void DPCConfig(const sRawProcDPCTq8Config* config) = 0;
  virtual void PDCSetFP(const PDAF::ISP::PDC& params) = 0;
  virtual void PDCSetConfigFP(const PDAF::ISP::PDC& params) = 0;  // the control words only

  virtual void PDPBypass(bool bypass) = 0;
  virtual bool IsPDPBypass() = 0;
  virtual void PDPSet(const PDAF::Sensor& sensor,
                      const PDAF::ISP::PDP::Input& input) = 0;  // generates the parameters, then sets them
  virtual void PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) = 0;
  virtual void PDPSetBlackLevel(std::int16_t level) = 0;

  // The horizontal scaler.
  virtual void FHSBypass(bool bypass) = 0;
  virtual void FHSConfig(std::uint16_t inputWidth, std::uint16_t outputWidth) = 0;
};

#pragma GCC diagnostic pop

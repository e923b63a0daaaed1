#pragma once

#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/drivers/NVMParser/BuildInfo.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The root of the parsers of monolithic images, whose layout has one version for the whole image. Queries mean what
// they mean for CNVMParserBase. The image must outlive the parser.
//
// UNBUILT: locating and decoding the sections of its own layout, and the dumps. Every image is treated as one of an
// older format, which has none of these sections.
class CNVMParserV1 : public CObject, public Nvm::BuildInfo {
 public:
  CNVMParserV1(const char* name, CObject* parent, Nvm::Bytes image);

  virtual void ParseDistCalData() {}
  virtual void ParseExtBaseCalData() {}
  virtual void ParseDistChartData(sDistortionChartC3*, int) {}
  virtual std::uint8_t GetRevision() const;
  std::uint32_t BuildValueGet(Nvm::BuildValue) const override { return 0; }

  virtual int GetABSColorCal(std::uint16_t*, std::uint16_t*, std::uint16_t*, std::uint16_t*) const { return 1; }
  virtual int GetAFLimits(std::uint16_t*, std::uint16_t*) const { return 1; }
  virtual int GetAFPeakLimits(std::uint16_t*, std::uint16_t*) const { return 1; }
  virtual int GetDualColorReCalData(sDualColorReCalData* data) const;  // zeros
  virtual int GetLSC(std::uint8_t*) const { return 0; }
  virtual Nvm::Bytes GetFocusPixelGainMap() const { return {}; }
  virtual Nvm::Bytes GetFocusPixelXtalk() const { return {}; }
  virtual std::uint16_t GetFocusPixelXtalkAddress() const;
  virtual int GetOISCalData(sOisCalData*) const { return 1; }
  virtual int GetAPSCalData(sApsCalData*) const { return 1; }
  virtual int GetDistortionCalData(sDistortionCalData* data) const;  // zeros if there is none
  virtual int GetExtBaseCalData(sExtBaseCalData*) const { return 1; }
  virtual int GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const;  // zeros

 protected:
  const Nvm::Bytes pNVM;
  sDistortionCalData distortion_ = {};
  sExtBaseCalData extrinsic_ = {};
};

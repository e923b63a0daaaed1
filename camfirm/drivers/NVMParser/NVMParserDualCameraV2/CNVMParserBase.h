#pragma once

#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/drivers/NVMParser/BuildInfo.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// What sensor drivers ask of a module's memory that is made of sections. The defaults are those of an empty memory.
//
// A query returns 0, or 1 when the memory lacks the data, unless its comment says otherwise. It writes only the fields
// that the memory has. Images are not copied, so they must outlive the parser.
class CNVMParserBase : public CObject, public Nvm::BuildInfo {
 public:
  static constexpr std::size_t kHermitListBytes = 19;

  using CObject::Info;
  int Info() const override;

  std::uint32_t BuildValueGet(Nvm::BuildValue value) const override { return 0; }

  // Colour ratios have 14 fraction bits, and focus limits and peaks are the actuator's codes.
  virtual int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const {
    return 1;
  }
  // Returns 1 if it has written ratios that replace the module's own.
  virtual int GetColorCalOverride(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                  std::uint16_t* rgD50) const {
    return 0;
  }
  virtual int GetDualColorReCalData(sDualColorReCalData* data) const { return 1; }
  virtual int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const { return 1; }
  virtual int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro, std::uint16_t* third) const { return 1; }

  // The module chooses the size of its shading table, so compare GetLSCSize() with the buffer's first. GetLSC returns 1
  // for a table with the right checksum, but also when there is none, whose size is 0.
  virtual std::size_t GetLSCSize() const { return 0; }
  virtual int GetLSC(std::uint8_t* table) const { return 1; }
  virtual int GetLSCRevision(std::uint8_t* revision) const { return 1; }

  virtual Nvm::Bytes GetFocusPixelGainMap() const { return {}; }
  virtual Nvm::Bytes GetFocusPixelXtalk() const { return {}; }
  virtual std::uint16_t GetFocusPixelXtalkAddress() const { return 0; }
  // Fills the outputs that are given, and returns 1 unless all are.
  virtual int GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const;

  virtual int GetOISCalData(sOisCalData* data) const { return 1; }
  virtual int GetAPSCalData(sApsCalData* data, eLensApsCalibrationSource source) const { return 1; }
  virtual int GetDistortionCalData(sDistortionCalData* data) const { return 1; }
  virtual int GetExtBaseCalData(sExtBaseCalData* data) const { return 1; }

  // Isolated defects, found under D50 light and in the dark. A list has kHermitListBytes.
  virtual std::uint32_t GetD50HermitDefectCount() const { return 0; }
  virtual std::uint32_t GetDarkHermitDefectCount() const { return 0; }
  virtual int GetD50HermitDefecList(std::uint8_t* list) const = 0;
  virtual int GetDarkHermitDefecList(std::uint8_t* list) const = 0;

  // The module's own image, and images from the host that add or replace sections. Known mistakes in a header are
  // corrected in the image. They return 0.
  virtual int ParseNVMData(std::span<std::uint8_t> image) = 0;
  virtual int ParseSyscfgData(std::span<std::uint8_t> image) = 0;
  virtual int ParseFdrData(std::span<std::uint8_t> image) = 0;

  void CStyleByteMapDump(Nvm::Bytes bytes, const char* name) const;

  const Nvm::Bytes pNVM;  // the module's own image

 protected:
  CNVMParserBase(const char* name, CObject* parent, Nvm::Bytes image) : CObject(name, parent), pNVM(image) {}
};

#pragma GCC diagnostic pop

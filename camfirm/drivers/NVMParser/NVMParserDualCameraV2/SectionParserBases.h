#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserBase.h"

// The interface of each kind of section. A query means what the query of that name means for CNVMParserBase.

// The start of the path that the parsers' errors show.
#define NVM_SECTION_SOURCE(className) "drivers/NVMParser/NVMParserDualCameraV2/" className

// The parser of one section, whose first byte tells its revision. It is a child of the container, asks that for the
// module's build information, and decodes the section anew for every query. It is created only for a section that is
// there.
class CNVMSectionParser : public CObject {
 public:
  struct Origin {
    const char* name;
    CNVMParserBase* container;
    Nvm::Bytes section;
  };

  virtual bool Valid() const { return true; }  // whether it may replace an earlier section of its kind

 protected:
  explicit CNVMSectionParser(const Origin& origin)
      : CObject(origin.name, origin.container), pNVM(origin.section), container_(*origin.container) {}

  // Prints an empty line, and then the address and the first byte without its lowest `shift` bits.
  int AddressInfo(const char* format, int shift = 0) const;
  void UnsupportedProjectLog(const char* logSource, const char* operation, std::uint32_t project,
                             int line = __builtin_LINE()) const;
  // Serves the help of the debug commands. Returns whether the arguments ask for the calibration data.
  bool AsksForData(std::uint64_t param, std::uint64_t first, std::uint64_t second, std::uint64_t third) const;

  const Nvm::Bytes pNVM;
  const CNVMParserBase& container_;
};

class CNVMParserBuildInfoBase : public CNVMSectionParser, public Nvm::BuildInfo {
 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserColorAFCalBase : public CNVMSectionParser {
 public:
  virtual int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                             std::uint16_t* rgD50) const = 0;
  virtual int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const = 0;
  virtual int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro, std::uint16_t* third) const = 0;
  virtual int GetAPSCalFromColorAFCal(sApsCalData* aps) const = 0;  // The record must hold the charts already.
  virtual void GetOISCalFromColorAFCal(sOisCalData* ois) const = 0;

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserColorReCalBase : public CNVMSectionParser {
 public:
  virtual int GetDualColorReCalData(sDualColorReCalData* data) const = 0;

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserColorShadingBase : public CNVMSectionParser {
 public:
  virtual std::size_t GetLSCSize() const = 0;
  virtual int GetLSC(std::uint8_t* table) const = 0;
  virtual int GetLSCRevision(std::uint8_t* revision) const = 0;

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserOverrideCalBase : public CNVMSectionParser {
 public:
  virtual int GetColorCalOverride(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                  std::uint16_t* rgD50) const = 0;

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserAPSComCalBase : public CNVMSectionParser {
 public:
  virtual int GetAPSCalData(sApsCalData* aps) const = 0;

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserDistCalBase : public CNVMSectionParser {
 public:
  virtual void ParseDistCalData(sDistortionCalData* record) const = 0;
  virtual void ParseDistChartData(sDistortionChartC3* chart, int index) const = 0;
  virtual int GetAPSCalData(sApsCalData* aps) const = 0;

  std::uint8_t modelNumber = 0;  // the extrinsic section's coordinate model, set by the container

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserDualBuildInfoBase : public CNVMSectionParser {
 public:
  virtual int ParseDistCalData(sDistortionCalData* record) const = 0;  // only the posture

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserExtCalBase : public CNVMSectionParser {
 public:
  virtual void ParseExtBaseCalData(sExtBaseCalData* record) const = 0;
  virtual int GetAPSCalData(sApsCalData* aps) const = 0;
  virtual std::uint8_t GetCoordinateModel() const { return 0; }
  virtual void PrintData() {}
  virtual std::size_t GetSectionLength() const { return 0; }

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserWexolCalBase;

class CNVMParserWexolReCalBase : public CNVMSectionParser {
 public:
  // `calibration`, which may be null, knows how the hall sensors lie.
  virtual int GetOISCalData(sOisCalData* ois, const CNVMParserWexolCalBase* calibration) const = 0;
  virtual int GetAPSCalData(sApsCalData* aps) const = 0;
  virtual float GetFudgeFactor() const = 0;  // or CNVMParserWexolCalBase::kOwnFudgeFactor

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserFPDCBase : public CNVMSectionParser {
 public:
  virtual int GetCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const = 0;

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

class CNVMParserMultiDPCTaggingBase : public CNVMSectionParser {
 public:
  virtual std::uint32_t GetD50HermitDefectCount() const = 0;
  virtual std::uint32_t GetDarkHermitDefectCount() const = 0;
  virtual int GetD50HermitDefecList(std::uint8_t* list) const = 0;
  virtual int GetDarkHermitDefecList(std::uint8_t* list) const = 0;

 protected:
  using CNVMSectionParser::CNVMSectionParser;
};

#pragma once

#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/drivers/NVMParser/BuildInfo.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The root of the parsers of monolithic images. Each later version derives from the one before and has sections of its
// own, which are set only for the revisions of its layout; without them it answers as the version below does. Queries
// mean what they mean for CNVMParserBase, and those for a record return 1 if no version has its section.
//
// The image must outlive the parser, and be writable: the constructor corrects one revision byte.
class CNVMParserV1 : public CObject, public Nvm::BuildInfo {
 public:
  CNVMParserV1(const char* name, CObject* parent, Nvm::Bytes image);

  virtual void ParseDistCalData();
  virtual void ParseExtBaseCalData();
  virtual void ParseDistChartData(sDistortionChartC3* chart, int index);
  virtual std::uint8_t GetRevision() const;
  std::uint32_t BuildValueGet(Nvm::BuildValue value) const override;

  virtual int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const;
  virtual int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const;
  virtual int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro) const;
  virtual int GetDualColorReCalData(sDualColorReCalData* data) const;  // zeros
  virtual int GetLSC(std::uint8_t* table) const;                       // 660 bytes; 1 if they are valid
  virtual Nvm::Bytes GetFocusPixelGainMap() const { return pFPCGainTable; }
  virtual Nvm::Bytes GetFocusPixelXtalk() const { return pFPCXTalkMap; }
  virtual std::uint16_t GetFocusPixelXtalkAddress() const;
  virtual int GetOISCalData(sOisCalData* ois) const;
  virtual int GetAPSCalData(sApsCalData* aps) const;
  virtual int GetDistortionCalData(sDistortionCalData* data) const;  // zeros if there is none
  virtual int GetExtBaseCalData(sExtBaseCalData* data) const;
  virtual int GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const;  // zeros

  using CObject::Info;
  int Info() const override;
  // (0, Nvm::DumpCommand, 0 or Nvm::kDumpGuard) prints a record.
  std::uint64_t SpecialFn(std::uint64_t param, std::uint64_t command, std::uint64_t guard, std::uint64_t) override;

 protected:
  // Where the header keeps the offsets of the sections.
  enum HeaderEntry : std::size_t {
    kBuildInfoEntry = 6,
    kColorAFEntry = 8,
    kOverrideEntry = 10,
    kShadingEntry = 12,
    kDefectMapEntry = 16,
    kGainTableEntry = 18,
    kCrosstalkEntry = 20,
    kWexolEntry = 22,
    kApsEntry = 24,
    kDualHeaderEntry = 26,
    kFpdcEntry = 28,
  };
  // The same for the dual header.
  enum DualEntry : std::size_t {
    kDualCameraEntry = 2,
    kColorReCalEntry = 6,
    kColorBlockEntry = 8,
    kWexolReCalEntry = 10,
    kExtrinsicEntry = 12,
    kDistortionEntry = 14,
    // Where layout 1 has these three.
    kFirstWexolReCalEntry = 6,
    kFirstExtrinsicEntry = 8,
    kFirstDistortionEntry = 10,
  };
  static constexpr std::size_t kFixedDualHeader = 1008;

  // The sections that a version lists in its dump.
  struct Listing {
    Nvm::Bytes buildInfo, colorAF, wexol, aps, dualHeader, colorReCal, wexolReCal, distortion;
  };

  Nvm::Bytes Section(HeaderEntry entry) const { return Section(header_, entry); }
  Nvm::Bytes Section(Nvm::Bytes header, std::size_t entry) const;  // empty without that header
  // The section if the bits `mask` of its first byte are one of the revisions, else nothing.
  static Nvm::Bytes OfRevision(Nvm::Bytes section, std::initializer_list<std::uint32_t> revisions,
                               std::uint8_t mask = 0xFF);

  bool CodesAreSigned() const;
  static int LimitsDecode(Nvm::Bytes colorAF, bool codesAreSigned, std::uint16_t* infinity, std::uint16_t* macro);
  static int PeaksDecode(Nvm::Bytes colorAF, bool codesAreSigned, std::uint16_t* infinity, std::uint16_t* macro);
  int ProjectPeaksDecode(Nvm::Bytes colorAF, std::uint16_t* infinity, std::uint16_t* macro) const;
  void PostureTake();
  void NoDistortionPrint() const;

  void BuildPrint(Nvm::Bytes buildInfo) const;
  void OffsetsPrint(const char* overrideLabel = "ColorCalSpec") const;
  void OffsetPrint(const char* label, Nvm::Bytes header, std::size_t entry) const;
  void SectionsPrint(int layout, const Listing& sections) const;

  const Nvm::Bytes pNVM;
  const Nvm::Bytes header_;  // empty for an image of an older format
  Nvm::Bytes pBuildInfo, pColorAFCal, pOverrideColorAFCal, pColorShading, pDefectMap, pFPCGainTable, pFPCXTalkMap;
  Nvm::Bytes pWexolCal, pAPSWideCal, pAPSTeleCal, pFPDC;
  Nvm::Bytes pDualHeader, pDualCamera, pWexolReCal, pDualColorReCal, pExtCal, pDistCal;
  sDistortionCalData distortion_ = {};
  sExtBaseCalData extrinsic_ = {};

 private:
  void DualSectionsLocate();
  void DualSectionsParse();
  void DistortionApsDecode(sApsCalData* aps) const;
};

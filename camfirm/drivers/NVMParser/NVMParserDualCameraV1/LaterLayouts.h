#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV1.h"

// The parsers of the layouts 2 to 7. A member hides that of the same name in the versions below.

class CNVMParserV2 : public CNVMParserV1 {
 public:
  CNVMParserV2(const char* name, CObject* parent, Nvm::Bytes image);

  void ParseDistCalData() override;
  void ParseExtBaseCalData() override;
  void ParseDistChartData(sDistortionChartC3* chart, int index) override;  // 0 to 3
  int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const override;
  int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const override;
  int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro) const override;
  int GetDualColorReCalData(sDualColorReCalData* data) const override;
  int GetOISCalData(sOisCalData* ois) const override;
  int GetAPSCalData(sApsCalData* aps) const override;
  using CObject::Info;
  int Info() const override;

 protected:
  bool IsBuild(std::uint8_t build) const { return pBuildInfo && GetBuildInfoCameraBuild() == build; }
  void ExtrinsicApsDecode(float temperatureScale, sApsCalData* aps) const;  // for tele cameras
  void SagDerive(int farthestPosition, sApsCalData* aps) const;

  Nvm::Bytes pBuildInfo, pDualHeader, pColorAFCal, pWexolCal, pAPSCommonCal, pWexolReCal, pDualColorReCal, pDistCal;

 private:
  void DualSectionsParse();
};

class CNVMParserV3 : public CNVMParserV2 {
 public:
  CNVMParserV3(const char* name, CObject* parent, Nvm::Bytes image);

  void ParseDistCalData() override;
  void ParseDistChartData(sDistortionChartC3* chart, int index) override;
  int GetOISCalData(sOisCalData* ois) const override;
  int GetAPSCalData(sApsCalData* aps) const override;
  virtual void GetAPSCalFromColorAFCal(sApsCalData* aps) const;
  using CObject::Info;
  int Info() const override;

 protected:
  void DistortionTake(Nvm::Bytes dualHeader, std::initializer_list<std::uint32_t> revisions);
  void DistortionApsDecode(sApsCalData* aps) const;
  void ApsFinish(bool takesExtrinsic, sApsCalData* aps) const;  // the steps that end all decoders from here on
  void HeadPrint(const char* className) const;
  void DualOffsetsPrint(Nvm::Bytes dualHeader) const;

  Nvm::Bytes pAPSCommonCal, pWexolReCal, pDistCalV5;
};

class CNVMParserV4 : public CNVMParserV3 {
 public:
  CNVMParserV4(const char* name, CObject* parent, Nvm::Bytes image);

  int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const override;
  int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const override;
  int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro) const override;
  int GetDualColorReCalData(sDualColorReCalData* data) const override;
  int GetOISCalData(sOisCalData* ois) const override;
  int GetAPSCalData(sApsCalData* aps) const override;
  void GetAPSCalFromColorAFCal(sApsCalData* aps) const override;
  using CObject::Info;
  int Info() const override;

 protected:
  struct CorrectionFactors {
    float correctionFactorARG = 1, correctionFactorABG = 1, correctionFactorD50RG = 1, correctionFactorD50BG = 1;
  };

  // Returns the factors that it has applied.
  CorrectionFactors CorrectedColorDecode(Nvm::Bytes colorAF, std::uint16_t* bgA, std::uint16_t* bgD50,
                                         std::uint16_t* rgA, std::uint16_t* rgD50) const;
  void ReCalSectionsLocate(Nvm::Bytes dualHeader);
  Listing ListingGet() const;

  Nvm::Bytes pColorAFCal, pWexolCal, pAPSCommonCal, pDualColorReCal, pWexolReCal;

 private:
  mutable CorrectionFactors factors_;  // of the latest query
};

// The dual header may name colour ratios that were measured in the finished device.
class CNVMParserV5 : public CNVMParserV4 {
 public:
  using CNVMParserV4::CNVMParserV4;

  int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const override;
  using CObject::Info;
  int Info() const override;

 protected:
  Nvm::Bytes ColorBlockOf(Nvm::Bytes dualHeader) const;  // empty unless it has values
  void ColorReCalPrint() const;

 private:
  mutable bool overrideColorCal = false;  // in the latest query
};

class CNVMParserV6 : public CNVMParserV5 {
 public:
  CNVMParserV6(const char* name, CObject* parent, Nvm::Bytes image);

  int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const override;
  int GetAPSCalData(sApsCalData* aps) const override;
  using CObject::Info;
  int Info() const override;

 protected:
  void ApsSectionDecode(Nvm::Bytes section, Nvm::Bytes wexol, bool earlyBuild, sApsCalData* aps) const;

  Nvm::Bytes pAPSCommonCal, pDualHeader;

 private:
  mutable bool overrideColorCal = false;
};

class CNVMParserV7 : public CNVMParserV6 {
 public:
  CNVMParserV7(const char* name, CObject* parent, Nvm::Bytes image);

  int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const override;
  int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const override;
  int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro) const override;
  int GetOISCalData(sOisCalData* ois) const override;
  int GetAPSCalData(sApsCalData* aps) const override;
  void GetAPSCalFromColorAFCal(sApsCalData* aps) const override;
  int GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const override;
  using CObject::Info;
  int Info() const override;

 private:
  Nvm::Bytes pColorAFCal, pWexolCal, pDualHeader, pAPSCommonCal;
};

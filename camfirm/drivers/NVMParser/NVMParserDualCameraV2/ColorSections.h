#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"

// The absolute colour calibration and the ends of the focus range. The two generations differ in the places of the
// focus values, and in the projects whose actuators count their codes from the middle.
class CNVMParserColorAFCal : public CNVMParserColorAFCalBase {
 public:
  int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const override;
  int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const override;
  void GetOISCalFromColorAFCal(sOisCalData* ois) const override;
  int Info() const override { return AddressInfo("  pColorAFCal         %p / %3d\n"); }

 protected:
  struct Focus;

  CNVMParserColorAFCal(const Origin& origin, const char* className, std::size_t focusOffset);
  Focus FocusRead() const;
  virtual bool CodesAreSigned() const = 0;

 private:
  const std::size_t focusOffset_;
};

struct CNVMParserColorAFCalV3 : CNVMParserColorAFCal {
  explicit CNVMParserColorAFCalV3(const Origin& origin);
  int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro, std::uint16_t* third) const override;
  int GetAPSCalFromColorAFCal(sApsCalData* aps) const override;
  bool CodesAreSigned() const override;
};
struct CNVMParserColorAFCalV4 : CNVMParserColorAFCalV3 {
  explicit CNVMParserColorAFCalV4(const Origin& origin);
};
struct CNVMParserColorAFCalV5 : CNVMParserColorAFCalV4 {
  explicit CNVMParserColorAFCalV5(const Origin& origin);
};

struct CNVMParserColorAFCal_H2V1 : CNVMParserColorAFCal {
  explicit CNVMParserColorAFCal_H2V1(const Origin& origin);
  int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro, std::uint16_t* third) const override;
  int GetAPSCalFromColorAFCal(sApsCalData* aps) const override;
  bool CodesAreSigned() const override;
};
struct CNVMParserColorAFCal_H2V2 : CNVMParserColorAFCal_H2V1 {
  explicit CNVMParserColorAFCal_H2V2(const Origin& origin);
  int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const override { return *infinity = *macro = 0; }
};

// Ratios that replace the absolute colour calibration.
struct CNVMParserOverrideCal : CNVMParserOverrideCalBase {
  CNVMParserOverrideCal(const Origin& origin, const char* className);
  int GetColorCalOverride(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                          std::uint16_t* rgD50) const override;
  int Info() const override { return AddressInfo("  pOverrideCal         %p / %3d\n"); }
};
struct CNVMParserOverrideCalV2 : CNVMParserOverrideCal {
  explicit CNVMParserOverrideCalV2(const Origin& origin) : CNVMParserOverrideCal(origin, "CNVMParserOverrideCalV2") {}
};
struct CNVMParserOverrideCal_H2V1 : CNVMParserOverrideCal {
  explicit CNVMParserOverrideCal_H2V1(const Origin& origin)
      : CNVMParserOverrideCal(origin, "CNVMParserOverrideCal_H2V1") {}
};

// The colour and the sensitivity of a module, measured again as one of an assembly.
class CNVMParserColorReCal : public CNVMParserColorReCalBase {
 public:
  CNVMParserColorReCal(const Origin& origin, const char* className, Nvm::AeRatioOffset aeRatio);
  int GetDualColorReCalData(sDualColorReCalData* data) const override;
  int Info() const override;

 private:
  const Nvm::AeRatioOffset aeRatio_;
};
struct CNVMParserColorReCalV3 : CNVMParserColorReCal {
  explicit CNVMParserColorReCalV3(const Origin& origin)
      : CNVMParserColorReCal(origin, "CNVMParserColorReCalV3", Nvm::kAeRatioFirstGeneration) {}
};
struct CNVMParserColorReCal_H2V1 : CNVMParserColorReCal {
  explicit CNVMParserColorReCal_H2V1(const Origin& origin)
      : CNVMParserColorReCal(origin, "CNVMParserColorReCal_H2V1", Nvm::kAeRatioSecondGeneration) {}
};

// The lens-shading table. It is copied even if its checksum is wrong or missing.
class CNVMParserColorShading : public CNVMParserColorShadingBase {
 public:
  static constexpr std::size_t kPlanes = 4;

  int GetLSC(std::uint8_t* table) const override;
  int GetLSCRevision(std::uint8_t* revision) const override;
  int Info() const override { return AddressInfo("  pColorShading       %p / %3d\n", 2); }

 protected:
  using CNVMParserColorShadingBase::CNVMParserColorShadingBase;
  virtual std::size_t CheckedBytesAfterTable() const { return 0; }
};

struct CNVMParserColorShadingV1 : CNVMParserColorShading {
  explicit CNVMParserColorShadingV1(const Origin& origin);
  std::size_t GetLSCSize() const override { return kPlanes * 15 * 11; }
};
struct CNVMParserColorShadingV2 : CNVMParserColorShading {
  explicit CNVMParserColorShadingV2(const Origin& origin);
  std::size_t GetLSCSize() const override { return kPlanes * 17 * 13; }
};

// In the second generation a section tells the size of its grid, except for the first revision.
struct CNVMParserColorShading_H2 : CNVMParserColorShading {
  CNVMParserColorShading_H2(const Origin& origin, const char* className);
  std::size_t GetLSCSize() const override;
  int GetLSCRevision(std::uint8_t* revision) const override;
};
struct CNVMParserColorShading_H2V1 : CNVMParserColorShading_H2 {
  explicit CNVMParserColorShading_H2V1(const Origin& origin)
      : CNVMParserColorShading_H2(origin, "CNVMParserColorShading_H2V1") {}
  std::size_t GetLSCSize() const override { return kPlanes * 15 * 11; }
};
struct CNVMParserColorShading_H2V2 : CNVMParserColorShading_H2 {
  explicit CNVMParserColorShading_H2V2(const Origin& origin)
      : CNVMParserColorShading_H2(origin, "CNVMParserColorShading_H2V2") {}
};
struct CNVMParserColorShading_H2V3 : CNVMParserColorShading_H2 {
  explicit CNVMParserColorShading_H2V3(const Origin& origin)
      : CNVMParserColorShading_H2(origin, "CNVMParserColorShading_H2V3") {}
  std::size_t CheckedBytesAfterTable() const override;
};

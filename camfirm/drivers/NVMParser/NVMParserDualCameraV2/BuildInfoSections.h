/*
 * Declares the parsers of build information, for one module and for an assembly of cameras. In
 * both families a base class does the reading, and the types for the revisions supply a name with
 * either a layout or an offset. A new revision with known fields therefore needs a new constructor
 * call, not new decoding.
 */
#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"

// The build information of one module.
class CNVMParserBuildInfo : public CNVMParserBuildInfoBase {
 public:
  // The argument is a pointer to a member of BuildLayout, so one function serves all values: for
  // the plant it selects layout_.plant, and that field then extracts its bits from the section.
  std::uint32_t BuildValueGet(Nvm::BuildValue value) const override { return (layout_.*value).In(pNVM); }
  int Info() const override;

 protected:
  CNVMParserBuildInfo(const Origin& origin, const char* className, const Nvm::BuildLayout& layout);

 private:
  // Held by reference, so the layout must live at least as long as the parser.
  const Nvm::BuildLayout& layout_;
};

struct CNVMParserBuildInfoV2 : CNVMParserBuildInfo {
  explicit CNVMParserBuildInfoV2(const Origin& origin);
};
struct CNVMParserBuildInfo_H2V1 : CNVMParserBuildInfo {
  explicit CNVMParserBuildInfo_H2V1(const Origin& origin);
};
struct CNVMParserBuildInfo_H2V2 : CNVMParserBuildInfo {
  explicit CNVMParserBuildInfo_H2V2(const Origin& origin);
};

// That of an assembly of cameras: its configuration, and the posture in which it was calibrated.
class CNVMParserAssemblyInfo : public CNVMParserDualBuildInfoBase {
 public:
  // Sets the posture alone; the record's other fields come from the distortion section.
  int ParseDistCalData(sDistortionCalData* record) const override;

 protected:
  CNVMParserAssemblyInfo(const Origin& origin, std::size_t postureOffset)
      : CNVMParserDualBuildInfoBase(origin), postureOffset_(postureOffset) {}

 private:
  const std::size_t postureOffset_;
};

struct CNVMParserDualBuildInfoV1 : CNVMParserAssemblyInfo {
  explicit CNVMParserDualBuildInfoV1(const Origin& origin);
  int Info() const override;
};

struct CNVMParserMultiBuildInfo : CNVMParserAssemblyInfo {
  CNVMParserMultiBuildInfo(const Origin& origin, const char* className, std::size_t postureOffset);
  int Info() const override;
};
struct CNVMParserMultiBuildInfo_H2V1 : CNVMParserMultiBuildInfo {
  // The posture follows no pattern from revision to revision (37, 26, 48, 15), so it can't be
  // derived from the revision number.
  static constexpr std::size_t kPosture = 37;
  explicit CNVMParserMultiBuildInfo_H2V1(const Origin& origin)
      : CNVMParserMultiBuildInfo(origin, "CNVMParserMultiBuildInfo_H2V1", kPosture) {}
};
struct CNVMParserMultiBuildInfo_H2V2 : CNVMParserMultiBuildInfo {
  static constexpr std::size_t kPosture = 26;
  explicit CNVMParserMultiBuildInfo_H2V2(const Origin& origin)
      : CNVMParserMultiBuildInfo(origin, "CNVMParserMultiBuildInfo_H2V2", kPosture) {}
};
struct CNVMParserMultiBuildInfo_H2V3 : CNVMParserMultiBuildInfo {
  static constexpr std::size_t kPosture = 48;
  explicit CNVMParserMultiBuildInfo_H2V3(const Origin& origin)
      : CNVMParserMultiBuildInfo(origin, "CNVMParserMultiBuildInfo_H2V3", kPosture) {}
};
struct CNVMParserMultiBuildInfo_H2V4 : CNVMParserMultiBuildInfo {
  static constexpr std::size_t kPosture = 15;
  explicit CNVMParserMultiBuildInfo_H2V4(const Origin& origin)
      : CNVMParserMultiBuildInfo(origin, "CNVMParserMultiBuildInfo_H2V4", kPosture) {}
};

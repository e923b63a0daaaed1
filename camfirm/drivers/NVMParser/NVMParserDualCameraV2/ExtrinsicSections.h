#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"

// The first generation: one pose with the errors of its fit, and the thermal drift of both cameras.
class CNVMParserExtCalV2 : public CNVMParserExtCalBase {
 public:
  explicit CNVMParserExtCalV2(const Origin& origin);

  void ParseExtBaseCalData(sExtBaseCalData* record) const override;
  int GetAPSCalData(sApsCalData* aps) const override;
  int Info() const override { return AddressInfo("  pExtCal             %p / %3d\n"); }
};

// The second generation: the poses of up to two pairs of cameras, and the thermal drift of this camera.
class CNVMParserExtCal_H2 : public CNVMParserExtCalBase {
 public:
  void ParseExtBaseCalData(sExtBaseCalData* record) const override;
  int GetAPSCalData(sApsCalData* aps) const override;
  std::uint8_t GetCoordinateModel() const override { return pNVM[Nvm::ExtrinsicLayout::kModel]; }
  int Info() const override { return AddressInfo("  pExtCal             %p / %3d\n"); }
  std::uint64_t SpecialFn(std::uint64_t param, std::uint64_t first, std::uint64_t second, std::uint64_t third) override;

 protected:
  CNVMParserExtCal_H2(const Origin& origin, const char* className, const Nvm::ExtrinsicLayout& layout);

 private:
  const Nvm::ExtrinsicLayout& layout_;
};

struct CNVMParserExtCal_H2V2 : CNVMParserExtCal_H2 {
  explicit CNVMParserExtCal_H2V2(const Origin& origin);
};
struct CNVMParserExtCal_H2V3 : CNVMParserExtCal_H2 {
  // Without a class name the creation isn't logged.
  explicit CNVMParserExtCal_H2V3(const Origin& origin, const char* className = "CNVMParserExtCal_H2V3");
  void PrintData() override { SpecialFn(0, 0, 0, 1); }
  std::size_t GetSectionLength() const override { return Nvm::kExtrinsicBothPairs.bytes; }
};
struct CNVMParserExtCal_H2V4 : CNVMParserExtCal_H2 {
  explicit CNVMParserExtCal_H2V4(const Origin& origin);
};
struct CNVMParserExtCal_H2V5 : CNVMParserExtCal_H2 {
  explicit CNVMParserExtCal_H2V5(const Origin& origin, const char* className = "CNVMParserExtCal_H2V5");
};
struct CNVMParserExtCal_H2V6 : CNVMParserExtCal_H2V5 {
  explicit CNVMParserExtCal_H2V6(const Origin& origin) : CNVMParserExtCal_H2V5(origin, "CNVMParserExtCal_H2V6") {}
};

// Revision 3 with the serial number of the module that was measured. A section of another module replaces none, but is
// used with a warning if it is the first.
class CNVMParserExtCal_H2V7 : public CNVMParserExtCal_H2V3 {
 public:
  explicit CNVMParserExtCal_H2V7(const Origin& origin);

  bool Valid() const override;
  void ParseExtBaseCalData(sExtBaseCalData* record) const override;
  int GetAPSCalData(sApsCalData* aps) const override;
  std::size_t GetSectionLength() const override;
  std::uint64_t SpecialFn(std::uint64_t param, std::uint64_t first, std::uint64_t second, std::uint64_t third) override;

 private:
  void ValidityCheck(const char* operation) const;
};

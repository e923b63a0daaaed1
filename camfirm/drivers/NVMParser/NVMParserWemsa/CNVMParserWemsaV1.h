#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV1.h"

// An old image without a header: build information, one extrinsic value and the distortion lie at fixed offsets. All of
// it is decoded on construction. The queries for anything else succeed without writing.
class CNVMParserWemsaV1 : public CNVMParserV1 {
 public:
  static bool Recognises(Nvm::Bytes image);

  CNVMParserWemsaV1(const char* name, CObject* owner, Nvm::Bytes image);

  void ParseDistCalData() override;
  void ParseExtBaseCalData() override;  // The record is only printed; GetExtBaseCalData does not give it.
  void ParseDistChartData(sDistortionChartC3* chart, int index) override;  // 0 to 4
  std::uint8_t GetRevision() const override { return pNVM[0]; }
  std::uint32_t BuildValueGet(Nvm::BuildValue value) const override;

  int GetABSColorCal(std::uint16_t*, std::uint16_t*, std::uint16_t*, std::uint16_t*) const override { return 0; }
  int GetAFLimits(std::uint16_t*, std::uint16_t*) const override { return 0; }
  int GetAFPeakLimits(std::uint16_t*, std::uint16_t*) const override { return 0; }
  int GetLSC(std::uint8_t*) const override { return 0; }
  int GetOISCalData(sOisCalData*) const override { return 0; }
  int GetAPSCalData(sApsCalData*) const override { return 0; }

  using CObject::Info;
  int Info() const override;
  // (0, Nvm::DumpCommand, 0 or Nvm::kDumpGuard) prints a record.
  std::uint64_t SpecialFn(std::uint64_t param, std::uint64_t command, std::uint64_t guard, std::uint64_t) override;

 private:
  enum Revision : std::uint8_t { kTele = 20, kWide = 243 };

  bool IsWide() const { return GetRevision() == kWide; }
  float NominalFocalLength() const { return IsWide() ? 4.0f : 6.6f; }  // mm; focal lengths are stored relative to it
  void ShowExtBaseData() const;
  void ShowDistortionData() const;
  void ShowDistortionData(const sDistortionChartC3& chart, int distance) const;
};

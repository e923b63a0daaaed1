#pragma once

#include <memory>

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/NVMSectionRegistry.h"

namespace Nvm {

// The header of an image of sections holds the 16-bit offset of each section; 0 stands for none.
inline constexpr std::size_t kHeaderGeneration = 2;
// The place of a kind's offset in a header of generation 1 to 4, or 0 if that has none.
std::size_t HeaderField(SectionKind kind, int generation);
// The same for the dual header, through which generation 1 names the sections of a pair of cameras.
std::size_t DualHeaderField(SectionKind kind);

// Whether an image starts with such a header; older ones do not.
inline bool HasHeader(Bytes image) { return image[0] >= 0xFE && image[1] == 0; }

}  // namespace Nvm

// The container of a module's memory that consists of a header and independent sections, any of which may be missing.
// It creates a parser for each section from the registries, and forwards the queries to them. A section that starts
// outside its image counts as missing, and one that is cut off reads zeros.
class CNVMParserDualCamera : public CNVMParserBase {
 public:
  // Returns a new parser that has parsed the image, or null if this sensor's modules have no such memory. The part of
  // the name from "SensorNVM" on becomes "NVM".
  static CNVMParserDualCamera* IsSupported(const char* name, CObject* parent, std::span<std::uint8_t> image,
                                           std::uint32_t sensorId);

  CNVMParserDualCamera(const char* name, CObject* parent, Nvm::Bytes image) : CNVMParserBase(name, parent, image) {}

  int ParseNVMData(std::span<std::uint8_t> image) override;
  int ParseSyscfgData(std::span<std::uint8_t> image) override;
  int ParseFdrData(std::span<std::uint8_t> image) override { return ParseSyscfgData(image); }
  int ParseData(std::span<std::uint8_t> image);

  std::uint32_t BuildValueGet(Nvm::BuildValue value) const override;
  int GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA, std::uint16_t* rgD50) const override;
  int GetColorCalOverride(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                          std::uint16_t* rgD50) const override;
  int GetDualColorReCalData(sDualColorReCalData* data) const override;
  int GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const override;
  int GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro, std::uint16_t* third) const override;
  std::size_t GetLSCSize() const override;
  int GetLSC(std::uint8_t* table) const override;
  int GetLSCRevision(std::uint8_t* revision) const override;
  Nvm::Bytes GetFocusPixelGainMap() const override { return sections_[Nvm::kFPCGainTable]; }
  Nvm::Bytes GetFocusPixelXtalk() const override { return sections_[Nvm::kFPCXTalkMap]; }
  std::uint16_t GetFocusPixelXtalkAddress() const override;  // only for header generation 1
  int GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const override;
  int GetOISCalData(sOisCalData* data) const override;  // always 0
  // Without the actuator's own section the result is 1, but other sections still write their fields.
  int GetAPSCalData(sApsCalData* data, eLensApsCalibrationSource source) const override;
  // A section of an unknown revision gives a record of version 0.
  int GetDistortionCalData(sDistortionCalData* data) const override;
  int GetExtBaseCalData(sExtBaseCalData* data) const override;
  std::uint32_t GetD50HermitDefectCount() const override;
  std::uint32_t GetDarkHermitDefectCount() const override;
  int GetD50HermitDefecList(std::uint8_t* list) const override;
  int GetDarkHermitDefecList(std::uint8_t* list) const override;

  using CNVMParserBase::Info;
  int Info() const override;
  // (0, Nvm::DumpCommand, 0 or Nvm::kDumpGuard) prints a record.
  std::uint64_t SpecialFn(std::uint64_t param, std::uint64_t command, std::uint64_t guard, std::uint64_t) override;

 private:
  class Walk;

  template <typename Base>
  Base* Parser(Nvm::SectionKind kind) const {
    return static_cast<Base*>(parsers_[kind].get());
  }
  const CNVMParserAPSComCalBase* ApsParserChoose(eLensApsCalibrationSource source) const;
  bool IsWide() const { return Nvm::IsWideProject(GetBuildInfoCameraProject()); }
  void HeaderInfo() const;

  Nvm::Bytes headers_[Nvm::kHeaderGenerations];  // Only that of the module's own generation is set.
  Nvm::Bytes sections_[Nvm::kSectionKinds];
  std::unique_ptr<CNVMSectionParser> parsers_[Nvm::kParsedKinds];
  sDistortionCalData distortion_ = {};
  sExtBaseCalData extrinsic_ = {};
};

// What the container prints for bring-up and for the factory.

#include "camfirm/drivers/NVMParser/ChartDumps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

// Only a module of header generation 1 fills headers_[0], so for others the first table is skipped
// while the pointer line and the dual table still appear.
void CNVMParserDualCamera::HeaderInfo() const {
  constexpr std::size_t kColorCalSpecField = 10;
  const Bytes header = headers_[0];
  CLogger::Print("pHeadr_V1 = %p \n", header.Address());
  if (header) {
    // Unary plus makes a plain integer of the field, as the variadic %04x needs. The offsets are
    // printed raw, so 0000 means that the header names no such section.
    const auto offset = [&](SectionKind kind) { return +header.As<U16>(HeaderField(kind, 1)); };
    outputter_("  NVM offsets\n");
    outputter_("  BuildInfo           %04x\n", offset(kBuildInfo));
    outputter_("  ColorAFCal          %04x\n", offset(kColorAFCal));
    outputter_("  ColorCalSpec        %04x\n", +header.As<U16>(kColorCalSpecField));
    outputter_("  ColorShading        %04x\n", offset(kColorShading));
    outputter_("  DefectMap           %04x\n", offset(kDefectMap));
    outputter_("  FPCGainTable        %04x\n", offset(kFPCGainTable));
    outputter_("  FPCXTalkMap         %04x\n", offset(kFPCXTalkMap));
    outputter_("  WexolCal           %04x\n", offset(kWexolCal));
    outputter_("  APSWideCal          %04x\n", offset(kAPSComCal));
    outputter_("  APSTeleCal          %04x\n", offset(kAPSComCal));
    outputter_("  DualHeader          %04x\n", offset(kDualHeader));
    outputter_("  FPDC                %04x\n", offset(kFPDC));
  }
  const Bytes dual = sections_[kDualHeader];
  // Without a dual header the offset is -1, which %04x prints as ffffffff because 4 is only a
  // minimum width. It thus differs from 0000, where the dual header exists but holds no offset for
  // the section.
  const auto dualOffset = [&](SectionKind kind) { return dual ? +dual.As<U16>(DualHeaderField(kind)) : -1; };
  outputter_("  DualBuildInfo       %04x\n", dualOffset(kDualBuildInfo));
  outputter_("  DualOvrdColor       %04x\n", dualOffset(kOverrideCal));
  outputter_("  WexolReCal         %04x\n", dualOffset(kWexolReCal));
  outputter_("  Distortion          %04x\n", dualOffset(kDistCal));
  outputter_("  Extrinsic           %04x\n", dualOffset(kExtCal));
  outputter_("  Override            %04x\n", dualOffset(kOverrideCal));
}

int CNVMParserDualCamera::Info() const {
  CNVMParserBase::Info();
  outputter_("\n");
  outputter_("CNVMParserDualCamera\n");
  outputter_("\n");
  HeaderInfo();
  outputter_("\n");
  outputter_("  NVM pointer         addresses / Revision\n");
  // A kind without a parser is skipped silently, so its absence from the output is the only sign
  // of it.
  for (const SectionKind kind : {kBuildInfo, kColorAFCal, kColorShading, kAPSComCal, kAPSSingleCal, kWexolCal,
                                 kDualBuildInfo, kWexolReCal, kDistCal, kExtCal, kOverrideCal, kFPDC}) {
    if (parsers_[kind]) parsers_[kind]->Info(outputter_);
  }
  const Bytes dual = sections_[kDualHeader];
  outputter_("\n");
  outputter_("  pFPCGainTable       %p\n", sections_[kFPCGainTable].Address());
  outputter_("\n");
  outputter_("  pFPCXTalkMap        %p\n", sections_[kFPCXTalkMap].Address());
  outputter_("\n");
  // The first byte serves as the revision. The test keeps an empty section from being indexed and
  // shows -1 instead.
  outputter_("  pDualHeader         %p / %3d\n", dual.Address(), dual ? dual[0] : -1);
  outputter_("\n");
  return 0;
}

// The layouts of the second generation are printed by their sections' parsers.
std::uint64_t CNVMParserDualCamera::SpecialFn(std::uint64_t param, std::uint64_t command, std::uint64_t guard,
                                              std::uint64_t) {
  if (param != 0) return 0;
  if (command == kDumpExtrinsic) {
    // The version of the stored record decides who prints. For camera pairs the section's parser
    // does, its result is returned and the guard is not passed on. Any other version, including
    // the 0 of an unknown revision, is dumped from the record, along with whether the section
    // exists at all.
    if (extrinsic_.version == sExtBaseCalData::kCameraPairsVersion && parsers_[kExtCal])
      return parsers_[kExtCal]->SpecialFn(0, 0, 0, 1);
    SingleSetDump(outputter_, extrinsic_, bool{sections_[kExtCal]}, IsWide(), guard);
  } else if (command == kDumpDistortion) {
    const std::uint32_t version = distortion_.version;
    if (version == sDistortionCalData::kPolynomialVersion && parsers_[kDistCal])
      return parsers_[kDistCal]->SpecialFn(0, 0, 0, 1);
    ChartLayoutDump(outputter_, distortion_, IsWide(), IsTeleProject(GetBuildInfoCameraProject()), guard);
  }
  return 0;
}

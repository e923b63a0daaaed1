// What the monolithic parsers print for bring-up and for the factory. Each version prints the dump of the one below
// first.

#include <cstring>
#include <utility>

#include "camfirm/drivers/NVMParser/ChartDumps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"

using namespace Nvm;

namespace {

// The stabiliser's lines are one column short.
int LabelWidth(const char* label) { return std::strstr(label, "Wexol") ? 18 : 19; }

}  // namespace

// Prints nothing for an empty section, so callers need no check of their own. Versions 1 to 7 all
// read the four fields through kFirstBuildLayout, so a change to that layout changes the dump of
// every version.
void CNVMParserV1::BuildPrint(Bytes buildInfo) const {
  if (!buildInfo) return;
  outputter_("  Camera Project                          0x%02X\n", kFirstBuildLayout.project.In(buildInfo));
  outputter_("  Camera Version                          0x%02X\n", kFirstBuildLayout.version.In(buildInfo));
  outputter_("  Camera Build                            0x%02X\n", kFirstBuildLayout.build.In(buildInfo));
  outputter_("  Camera Config                           0x%02X\n", kFirstBuildLayout.config.In(buildInfo));
}

// A missing header shows as ffffffff, because %x prints the -1 as unsigned, while a stored offset
// of 0x0120 shows as 0120. The unary plus turns the stored U16 into a plain number that can share
// a type with -1 and pass through the variadic call.
void CNVMParserV1::OffsetPrint(const char* label, Bytes header, std::size_t entry) const {
  outputter_("  %-*s %04x\n", LabelWidth(label), label, header ? +header.As<U16>(entry) : -1);
}

// Version 2 passes its own label for the override entry and the other versions take the default.
// The entries are looked up in the image header, not in the dual header.
void CNVMParserV1::OffsetsPrint(const char* overrideLabel) const {
  // Both APS labels read the same header entry, so their two lines show the same offset.
  const std::pair<const char*, HeaderEntry> entries[] = {
      {"BuildInfo", kBuildInfoEntry},   {"ColorAFCal", kColorAFEntry},  {overrideLabel, kOverrideEntry},
      {"ColorShading", kShadingEntry},  {"DefectMap", kDefectMapEntry}, {"FPCGainTable", kGainTableEntry},
      {"FPCXTalkMap", kCrosstalkEntry}, {"WexolCal", kWexolEntry},      {"APSWideCal", kApsEntry},
      {"APSTeleCal", kApsEntry}};
  outputter_("\n");
  outputter_("  NVM offsets\n");
  for (const auto& [label, entry] : entries) OffsetPrint(label, pNVM, entry);
}

// The listing carries the sections that each version names for itself, such as pDistCal up to
// version 2 and pDistCalV5 after it. The remaining sections are read from this object. The layout
// number decides which lines appear and whether a revision is printed with the address.
void CNVMParserV1::SectionsPrint(int layout, const Listing& sections) const {
  // The revision is the section's first byte, shifted where it shares that byte with other bits:
  // with a shift of 4, 0x35 gives 3. An empty section gives -1 and is not read.
  const auto print = [this](const char* label, Bytes section, int revisionShift = 0) {
    outputter_("  %-*s %p / %3d\n", LabelWidth(label), label, section.Address(),
               section ? section[0] >> revisionShift : -1);
  };
  outputter_("\n");
  outputter_("  NVM pointer         addresses / Revision\n");
  print("pBuildInfo", sections.buildInfo);
  print("pColorAFCal", sections.colorAF);
  if (layout == 1) outputter_("  pOverrideColorAFCal %p\n", pOverrideColorAFCal.Address());
  print("pColorShading", pColorShading, 2);
  print("pDefectMap", pDefectMap);
  // Only the address is printed here, as for the override section and, after layout 1, the
  // crosstalk map. No revision is taken from their first byte.
  outputter_("  pFPCGainTable       %p\n", pFPCGainTable.Address());
  if (layout == 1)
    print("pFPCXTalkMap", pFPCXTalkMap);
  else
    outputter_("  pFPCXTalkMap        %p\n", pFPCXTalkMap.Address());
  print("pWexolCal", sections.wexol);
  print("pAPSWideCal", pAPSWideCal);
  print("pAPSTeleCal", pAPSTeleCal);
  if (layout > 1) print("pAPSCommonCal", sections.aps);
  if (layout < 7) print("pDualCamera", pDualCamera);
  print("pDualHeader", sections.dualHeader);
  print("pDualColorReCal", sections.colorReCal);
  print("pWexolReCal", sections.wexolReCal, 4);
  if (layout == 1) print("pExtCal", pExtCal);
  print(layout < 3 ? "pDistCal" : "pDistCalV5", sections.distortion);
  if (layout == 1 || layout == 7) print("pFPDC", pFPDC);
  outputter_("\n");
}

// The first three bytes are printed only when there is an image, but the other lines follow in
// either case and show -1 or ffffffff for what is absent. The result is 0 either way.
int CNVMParserV1::Info() const {
  outputter_("CNVMParserV1\n");
  if (pNVM) {
    outputter_("  FlagECC                                 0x%02X\n", pNVM[0]);
    outputter_("  NVM Type                                0x%02X\n", pNVM[1]);
    outputter_("  Revision                                0x%02X\n", pNVM[2]);
  }
  BuildPrint(OfRevision(pBuildInfo, {1}));
  OffsetsPrint();
  OffsetPrint("DualHeader", pNVM, kDualHeaderEntry);
  // These two offsets are stored in the dual header, whereas the offset of the dual header itself
  // comes from the image header.
  OffsetPrint("Distortion", pDualHeader, kFirstDistortionEntry);
  OffsetPrint("WexolReCal", pDualHeader, kFirstWexolReCalEntry);
  SectionsPrint(1, {pBuildInfo, pColorAFCal, pWexolCal, {}, pDualHeader, pDualColorReCal, pWexolReCal, pDistCal});
  return 0;
}

// Does nothing unless the first parameter is 0, and returns 0 whatever was printed. The command
// selects one of two dumps, and the guard goes on to that dump unchanged. An unknown command
// prints nothing.
std::uint64_t CNVMParserV1::SpecialFn(std::uint64_t param, std::uint64_t command, std::uint64_t guard, std::uint64_t) {
  if (param != 0) return 0;
  const bool wide = IsOneOf(GetBuildInfoCameraProject(), {kWide23, kWide25, kWideXKQ});
  if (command == kDumpExtrinsic) SingleSetDump(outputter_, extrinsic_, bool{pExtCal}, wide, guard);
  if (command == kDumpDistortion) ChartLayoutDump(outputter_, distortion_, wide, !wide && pDualCamera, guard);
  return 0;
}

int CNVMParserV2::Info() const {
  // The qualified name is needed: a plain Info() would call this method again without end. The
  // later versions chain in the same way, so version 7 prints seven blocks, oldest first.
  CNVMParserV1::Info();
  outputter_("CNVMParserV2\n");
  BuildPrint(OfRevision(pBuildInfo, {2}));
  OffsetsPrint("OverrideColorAFCal");
  OffsetPrint("DualHeader", pDualHeader, kDualCameraEntry);
  SectionsPrint(
      2, {pBuildInfo, pColorAFCal, pWexolCal, pAPSCommonCal, pDualHeader, pDualColorReCal, pWexolReCal, pDistCal});
  return 0;
}

// The head that versions 3 to 7 share. From version 5 on the class name comes with a leading line
// break, which sets the block apart.
void CNVMParserV3::HeadPrint(const char* className) const {
  outputter_("%s\n", className);
  BuildPrint(pBuildInfo);
  OffsetsPrint();
  OffsetPrint("DualHeader", pNVM, kDualHeaderEntry);
}

void CNVMParserV3::DualOffsetsPrint(Bytes dualHeader) const {
  OffsetPrint("Distortion", dualHeader, kDistortionEntry);
  OffsetPrint("WexolReCal", dualHeader, kWexolReCalEntry);
}

int CNVMParserV3::Info() const {
  CNVMParserV2::Info();
  HeadPrint("CNVMParserV3");
  DualOffsetsPrint(pDualHeader);
  SectionsPrint(
      3, {pBuildInfo, pColorAFCal, pWexolCal, pAPSCommonCal, pDualHeader, pDualColorReCal, pWexolReCal, pDistCalV5});
  return 0;
}

// The names are looked up in this class. If a derived class declared a pointer of the same name,
// this listing would still show the one visible here. Versions 4 and 5 use it, while 6 and 7 spell
// out their own lists.
CNVMParserV1::Listing CNVMParserV4::ListingGet() const {
  return {pBuildInfo, pColorAFCal, pWexolCal, pAPSCommonCal, pDualHeader, pDualColorReCal, pWexolReCal, pDistCalV5};
}

int CNVMParserV4::Info() const {
  CNVMParserV3::Info();
  HeadPrint("CNVMParserV4");
  DualOffsetsPrint(pDualHeader);
  SectionsPrint(4, ListingGet());
  outputter_("    A R/G correctionFactor        %f\n", double{factors_.correctionFactorARG});
  outputter_("    A B/G correctionFactor        %f\n", double{factors_.correctionFactorABG});
  outputter_("  D50 R/G correctionFactor        %f\n", double{factors_.correctionFactorD50RG});
  outputter_("  D50 B/G correctionFactor        %f\n", double{factors_.correctionFactorD50BG});
  return 0;
}

// Leaves just an empty line when there is no section. Mode and AE ratio come from the decoded
// record, but revision and colour ratios are taken from the stored head, so the dump shows the
// ratios as they lie in memory.
void CNVMParserV5::ColorReCalPrint() const {
  // The stored ratios are fixed-point numbers with 2048 for 1, so a stored 1536 prints as 0.75. As
  // a double it also keeps the division from dropping the fraction.
  constexpr double kOne = 2048;
  outputter_("\n");
  if (!pDualColorReCal) return;
  const auto head = pDualColorReCal.As<ColorReCalHead>();
  const sDualColorReCalData record = ColorReCalDecode(pDualColorReCal, kAeRatioFirstGeneration);
  outputter_("    Dual Color ReCal Data\n");
  outputter_("        Revision      %d\n", head.revision);
  outputter_("        Mode          %d\n", record.Mode);
  outputter_("        D50_R_G       %f\n", head.rg.stored / kOne);
  outputter_("        D50_B_G       %f\n", head.bg.stored / kOne);
  outputter_("        D50_AE_ratio  %f\n", double{record.D50_AE_ratio});
  outputter_("\n");
}

int CNVMParserV5::Info() const {
  CNVMParserV4::Info();
  HeadPrint("\nCNVMParserV5");
  DualOffsetsPrint(pDualHeader);
  SectionsPrint(5, ListingGet());
  outputter_("    Override Color Cal                    %d\n", overrideColorCal);
  ColorReCalPrint();
  return 0;
}

int CNVMParserV6::Info() const {
  CNVMParserV5::Info();
  HeadPrint("\nCNVMParserV6");
  DualOffsetsPrint(pDualHeader);
  SectionsPrint(
      6, {pBuildInfo, pColorAFCal, pWexolCal, pAPSCommonCal, pDualHeader, pDualColorReCal, pWexolReCal, pDistCalV5});
  outputter_("    Override Color Cal                      %d\n", overrideColorCal);
  ColorReCalPrint();
  return 0;
}

int CNVMParserV7::Info() const {
  constexpr int kOverrideColorCal = 0;  // This layout has no colour block.
  CNVMParserV6::Info();
  HeadPrint("\nCNVMParserV7");
  OffsetPrint("FPDC", pNVM, kFpdcEntry);
  // Of the dual header's entries only the distortion is printed here, so this version does not use
  // DualOffsetsPrint, which would add the line for WexolReCal.
  OffsetPrint("Distortion", pDualHeader, kDistortionEntry);
  SectionsPrint(
      7, {pBuildInfo, pColorAFCal, pWexolCal, pAPSCommonCal, pDualHeader, pDualColorReCal, pWexolReCal, pDistCalV5});
  outputter_("    Override Color Cal                      %d\n", kOverrideColorCal);
  ColorReCalPrint();
  return 0;
}

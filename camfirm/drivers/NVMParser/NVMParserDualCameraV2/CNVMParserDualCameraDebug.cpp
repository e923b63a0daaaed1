// What the container prints for bring-up and for the factory.

#include <cstdio>

#include "camfirm/drivers/NVMParser/CalDumps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

namespace {

constexpr int kBaseIndent = 7;

}  // namespace

void CNVMParserDualCamera::HeaderInfo() const {
  constexpr std::size_t kColorCalSpecField = 10;
  const Bytes header = headers_[0];
  CLogger::Print("pHeadr_V1 = %p \n", header.Address());
  if (header) {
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
  outputter_("  pDualHeader         %p / %3d\n", dual.Address(), dual ? dual[0] : -1);
  outputter_("\n");
  return 0;
}

void CNVMParserDualCamera::ShowExtBaseData() const {
  if (!sections_[kExtCal]) {
    outputter_("No extrinsic calibration data.\n");
    return;
  }
  outputter_("Extrinsic calibration data(ver %04x):\n", extrinsic_.version);
  FieldPrinter print(outputter_, Bytes::Of(extrinsic_));
  print.At(offsetof(sExtBaseCalData, singleSet)).Pose().Fit();
  print.Series("wideThermCoefOrder%d", 0, 4).Series("teleThermCoefOrder%d", 0, 3).TeleThermal();
  print.At(offsetof(sExtBaseCalData, singleSet.refTemp)).Fields({"refTemp"});
  print.At(offsetof(sExtBaseCalData, singleSet.wide)).WideThermal();
  print.At(offsetof(sExtBaseCalData, singleSet.wideAPSEFL));
  print.Fields({"wideAPSEFL", "wideAPSOffset", "teleAPSEFL", "teleAPSOffset"});
}

void CNVMParserDualCamera::ShowDistortionData() const {
  const char* prefix = IsWide() ? "wide_" : "tele_";
  if (IsTeleProject(GetBuildInfoCameraProject()))
    outputter_("       %sdual_info_CalibrationPosture = 0x%02x\n", prefix, distortion_.dual_info_CalibrationPosture);
  FieldPrinter print(outputter_, Bytes::Of(distortion_), prefix, kBaseIndent);
  print.DistortionCentres().DistortionApproximations(14);
  if (distortion_.version != sDistortionCalData::kLastChartVersion) return;
  print.Fields({"apsOpticalOffset", "lensTempEFLTempCo_um_degC", "lensTempEFLTempCo_mA_ohm", "lensTempEFLTempCo_um_ohm",
                "lensTempT1EFLmm", "lensTempT1Bz_mA", "lensTempT1AFRESohm", "lensTempT1ze_um", "lensTempT1degC",
                "lensTempChangeEFLmm", "lensTempChangeBz_mA", "lensTempChangeAFRESohm", "lensTempChangeze_um",
                "lensTempChangedegC", "pixSize_um"});
}

void CNVMParserDualCamera::ShowDistortionData(const sDistortionChartC3& chart, int distance) const {
  char prefix[32];
  std::snprintf(prefix, sizeof prefix, "%schart%d_", IsWide() ? "wide_" : "tele_", distance);
  FieldPrinter print(outputter_, Bytes::Of(chart), prefix);
  print.Fields({"mag_oc_x", "mag_oc_y"}).Series("focus%d_pfl", 1, 5);
  print.At(offsetof(sDistortionChartC3, focus_pfl_zestimate[2])).Fields({"focus3_pfl_zestimate"});
  print.At(offsetof(sDistortionChartC3, focus_sensor_temp[2])).Fields({"focus3_sensor_temp"});
  print.At(offsetof(sDistortionChartC3, focus_dac)).Series("focus%dDAC", 1, 5);
}

// The layouts of the second generation are printed by their sections' parsers.
std::uint64_t CNVMParserDualCamera::SpecialFn(std::uint64_t param, std::uint64_t command, std::uint64_t guard,
                                              std::uint64_t) {
  if (param != 0) return 0;
  if (command == kDumpExtrinsic) {
    if (extrinsic_.version == sExtBaseCalData::kCameraPairsVersion && parsers_[kExtCal])
      return parsers_[kExtCal]->SpecialFn(0, 0, 0, 1);
    ShowExtBaseData();
    if (guard == kDumpGuard) ExtrinsicArrayDump(outputter_, extrinsic_, sizeof extrinsic_.singleSet, IsWide());
  } else if (command == kDumpDistortion) {
    const std::uint32_t version = distortion_.version;
    if (version == sDistortionCalData::kPolynomialVersion && parsers_[kDistCal])
      return parsers_[kDistCal]->SpecialFn(0, 0, 0, 1);
    const int layout = version == sDistortionCalData::kLastChartVersion  ? 3
                       : version == sDistortionCalData::kDrumkaV2Version ? 2
                                                                         : 1;
    outputter_("Drumka V%d - %s Distortion Calibrateion Data:\n", layout, IsWide() ? "Wide" : "Tele");
    ShowDistortionData();
    for (std::size_t i = 0; i < std::size(kChartDistances); ++i)
      ShowDistortionData(distortion_.charts.chart[i], kChartDistances[i]);
    if (guard == kDumpGuard) DistortionArraysDump(outputter_, distortion_, IsWide());
  }
  return 0;
}

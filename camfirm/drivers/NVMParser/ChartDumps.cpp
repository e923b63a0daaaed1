#include "camfirm/drivers/NVMParser/ChartDumps.h"

#include <cstdio>

namespace Nvm {
namespace {

void ShowExtBaseData(CObject::Outputter out, const sExtBaseCalData& record) {
  out("Extrinsic calibration data(ver %04x):\n", record.version);
  FieldPrinter print(out, Bytes::Of(record));
  print.At(offsetof(sExtBaseCalData, singleSet)).Pose().Fit();
  print.Series("wideThermCoefOrder%d", 0, 4).Series("teleThermCoefOrder%d", 0, 3).TeleThermal();
  print.At(offsetof(sExtBaseCalData, singleSet.refTemp)).Fields({"refTemp"});
  print.At(offsetof(sExtBaseCalData, singleSet.wide)).WideThermal();
  print.At(offsetof(sExtBaseCalData, singleSet.wideAPSEFL));
  print.Fields({"wideAPSEFL", "wideAPSOffset", "teleAPSEFL", "teleAPSOffset"});
}

void ShowDistortionData(CObject::Outputter out, const sDistortionCalData& record, bool wide, bool withPosture) {
  constexpr int kBaseIndent = 7;
  const char* prefix = wide ? "wide_" : "tele_";
  if (withPosture) out("       %sdual_info_CalibrationPosture = 0x%02x\n", prefix, record.dual_info_CalibrationPosture);
  FieldPrinter print(out, Bytes::Of(record), prefix, kBaseIndent);
  print.DistortionCentres().DistortionApproximations(14).DistortionLensModel();
  if (record.version != sDistortionCalData::kLastChartVersion) return;
  print.Fields({"apsOpticalOffset", "lensTempEFLTempCo_um_degC", "lensTempEFLTempCo_mA_ohm", "lensTempEFLTempCo_um_ohm",
                "lensTempT1EFLmm", "lensTempT1Bz_mA", "lensTempT1AFRESohm", "lensTempT1ze_um", "lensTempT1degC",
                "lensTempChangeEFLmm", "lensTempChangeBz_mA", "lensTempChangeAFRESohm", "lensTempChangeze_um",
                "lensTempChangedegC", "pixSize_um"});
}

void ShowDistortionData(CObject::Outputter out, const sDistortionChartC3& chart, bool wide, int distance) {
  char prefix[32];
  std::snprintf(prefix, sizeof prefix, "%schart%d_", wide ? "wide_" : "tele_", distance);
  FieldPrinter print(out, Bytes::Of(chart), prefix);
  print.Fields({"mag_oc_x", "mag_oc_y"}).Series("focus%d_pfl", 1, 5);
  print.At(offsetof(sDistortionChartC3, focus_pfl_zestimate[2])).Fields({"focus3_pfl_zestimate"});
  print.At(offsetof(sDistortionChartC3, focus_sensor_temp[2])).Fields({"focus3_sensor_temp"});
  print.At(offsetof(sDistortionChartC3, focus_dac)).Series("focus%dDAC", 1, 5);
}

}  // namespace

void SingleSetDump(CObject::Outputter out, const sExtBaseCalData& record, bool isPresent, bool wide,
                   std::uint64_t guard) {
  if (isPresent)
    ShowExtBaseData(out, record);
  else
    out("No extrinsic calibration data.\n");
  if (guard == kDumpGuard) ExtrinsicArrayDump(out, record, sizeof record.singleSet, wide);
}

void ChartLayoutDump(CObject::Outputter out, const sDistortionCalData& record, bool wide, bool withPosture,
                     std::uint64_t guard) {
  const std::uint32_t version = record.version;
  const int layout = version == sDistortionCalData::kLastChartVersion  ? 3
                     : version == sDistortionCalData::kDrumkaV2Version ? 2
                                                                       : 1;
  out("Drumka V%d - %s Distortion Calibrateion Data:\n", layout, wide ? "Wide" : "Tele");
  ShowDistortionData(out, record, wide, withPosture);
  for (std::size_t i = 0; i < std::size(kChartDistances); ++i)
    ShowDistortionData(out, record.charts.chart[i], wide, kChartDistances[i]);
  if (guard == kDumpGuard) DistortionArraysDump(out, record, wide);
}

}  // namespace Nvm

#include "camfirm/drivers/NVMParser/ChartSection.h"

namespace Nvm {

void ChartsDecode(Bytes section, sDistortionCalData* record) {
  constexpr int kSlotOfChart[] = {0, 1, 2, 4};  // There is no chart at 1500 mm.
  const auto stored = section.As<ChartSection>();
  record->version = sDistortionCalData::kDrumkaV2Version;
  sDistortionCalData::ChartLayout& out = record->charts;
  ChartsHeadStore(stored, &out);
  for (int chart = 0; chart < ChartSection::kCharts; ++chart)
    ChartDecode(section, &out.chart[kSlotOfChart[chart]], chart);
  record->calSensorTemp = out.chart[2].focus_sensor_temp[ChartSection::kInFocus];
}

void LensTemperatureDecode(Bytes section, sDistortionCalData* record) {
  const auto stored = section.As<ChartSection>();
  record->version = sDistortionCalData::kLastChartVersion;
  sDistortionCalData::ChartLayout& out = record->charts;
  out.apsOpticalOffset = stored.apsOpticalOffset;
  out.lensTempEFLTempCo_um_degC = stored.tempCo_um_degC;
  out.lensTempEFLTempCo_mA_ohm = stored.tempCo_mA_ohm;
  out.lensTempEFLTempCo_um_ohm = stored.tempCo_um_ohm;
  out.lensTempT1EFLmm = stored.first.efl;
  out.lensTempT1Bz_mA = stored.first.current;
  out.lensTempT1AFRESohm = stored.first.resistance;
  out.lensTempT1ze_um = stored.first.position;
  out.lensTempT1degC = stored.first.temperature;
  out.lensTempChangeEFLmm = stored.change.efl;
  out.lensTempChangeBz_mA = stored.change.current;
  out.lensTempChangeAFRESohm = stored.change.resistance;
  out.lensTempChangeze_um = stored.change.position;
  out.lensTempChangedegC = stored.change.temperature;
  out.pixSize_um = stored.pixelSize;
  record->pixSize_nm = out.pixSize_um * 1000;
}

void ChartDecode(Bytes section, sDistortionChartC3* chart, int index) {
  const auto stored = section.As<ChartSection>();
  chart->mag_oc_x = stored.magnificationCentre[index][0];
  chart->mag_oc_y = stored.magnificationCentre[index][1];
  for (int position = 0; position < ChartSection::kPositions; ++position) {
    chart->focus_pfl[position] = stored.pfl[index][position];
    chart->focus_dac[position] = stored.dac[index][position];
    chart->focus_pfl_zestimate[position] =
        section.As<F16>(offsetof(ChartSection, zEstimate) + (position * ChartSection::kCharts + index) * sizeof(F16));
  }
  chart->focus_sensor_temp[ChartSection::kInFocus] = stored.zEstimate[3][index];
  chart->wexol_b1 = stored.coilTerms[index][0];
  chart->wexol_b2 = stored.coilTerms[index][1];
}

void ChartFocusDecode(Bytes section, sApsCalData* aps) {
  const auto stored = section.As<ChartSection>();
  aps->dynamicDistortionFactor_m = stored.apsModelLinearM;
  aps->dynamicDistortionFactor_b = stored.apsModelLinearB;
  aps->EFL = ToQ16(stored.efl);
  aps->pflZEstimate = stored.zEstimate[0][2];
  for (std::size_t i = 0; i < std::size(kChartOfEntry); ++i)
    aps->chartFocusDAC[i] = stored.dac[kChartOfEntry[i]][ChartSection::kInFocus];
}

void ChartApsDecode(Bytes section, sApsCalData* aps) {
  const auto stored = section.As<ChartSection>();
  ChartFocusDecode(section, aps);
  aps->apsOpticalOffset = stored.apsOpticalOffset;
  for (std::size_t i = 0; i < std::size(kChartOfEntry); ++i)
    aps->chartZEstimate[i] = stored.zEstimate[0][kChartOfEntry[i]];
}

}  // namespace Nvm

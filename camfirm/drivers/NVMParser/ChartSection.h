#pragma once

#include "camfirm/drivers/NVMParser/SharedSections.h"

namespace Nvm {

// The distortion section of the first header generation, and of the monolithic images since layout 2. Arrays of four
// are by chart.
struct ChartSection {
  static constexpr int kCharts = 4, kPositions = 5, kInFocus = 2;

  U8 revision, unused0;
  F16 errorMean, errorMax;
  F32 efl;
  F24 radius, dis_oc_x, dis_oc_y, oc_x, oc_y;
  Coefficients<7> base, dynamic, baseInverse, dynamicInverse;
  F24 magnificationCentre[kCharts][2];
  F32 pfl[kCharts][kPositions];
  S16 dac[kCharts][kPositions];
  U8 unused1[16];
  F16 zEstimate[kPositions - 1][kCharts];  // The fifth position's are read from the coil terms behind them.
  S16 coilTerms[kCharts][2];
  F32 apsModelLinearM, apsModelLinearB, apsOpticalOffset;
  F24 tempCo_um_degC, tempCo_mA_ohm, tempCo_um_ohm;
  struct TemperaturePoint {
    F32 efl;
    F16 current, resistance;
    F24 position;
    F16 temperature;
  } first, change;
  F16 pixelSize;
};
static_assert(offsetof(ChartSection, zEstimate) == 345 && sizeof(ChartSection) == 442);

// What is not by chart. The section of layout 1 has it under the same names.
template <typename Section>
void ChartsHeadStore(const Section& stored, sDistortionCalData::ChartLayout* out) {
  constexpr int kOrders = 7;
  out->error_reprojection_mean = stored.errorMean;
  out->error_reprojection_max = stored.errorMax;
  out->efl = stored.efl;
  out->radius = stored.radius;
  out->dis_oc_x = stored.dis_oc_x;
  out->dis_oc_y = stored.dis_oc_y;
  out->oc_x = stored.oc_x;
  out->oc_y = stored.oc_y;
  for (int i = 0; i < kOrders; ++i) {
    out->base_approx_coef[i] = stored.base[i];
    out->dynamic_approx_coef[i] = stored.dynamic[i];
    out->base_approx_inverse_coef[i] = stored.baseInverse[i];
    out->dynamic_approx_inverse_coef[i] = stored.dynamicInverse[i];
  }
  out->aps_model_linear_m = stored.apsModelLinearM;
  out->aps_model_linear_b = stored.apsModelLinearB;
}

// Revision 2 ends before the optical offset. The second function takes the rest, and raises the record's version.
void ChartsDecode(Bytes section, sDistortionCalData* record);
void LensTemperatureDecode(Bytes section, sDistortionCalData* record);
void ChartDecode(Bytes section, sDistortionChartC3* chart, int index);

void ChartFocusDecode(Bytes section, sApsCalData* aps);  // the focal length, its model and the charts' focus codes
void ChartApsDecode(Bytes section, sApsCalData* aps);    // those, the charts' positions and the optical offset

}  // namespace Nvm

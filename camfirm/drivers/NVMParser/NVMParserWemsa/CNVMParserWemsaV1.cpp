#include "camfirm/drivers/NVMParser/NVMParserWemsa/CNVMParserWemsaV1.h"

#include <cstdio>
#include <limits>
#include <type_traits>

#include "camfirm/drivers/NVMParser/CalDumps.h"

using namespace Nvm;

namespace {

constexpr std::size_t kTeleExtrinsicBlock = 1056, kDistortionBlock = 1440;

constexpr BuildLayout kBuildLayout = {
    .project = {1},
    .version = {2},
    .plant = {.offset = 3, .shift = 3},
    .build = {4},
    .config = {5},
    .ircf = {6},
    .substrate = {6},
    .sensor = {8},
    .actuator = {.offset = 9, .shift = 5},
    .lens = {.offset = 10, .shift = 5},
    .driver = {11},
    .wexolSensor = {12},
    .aps = {13},
    .flex = {14},
    .stiffener = {15},
    .pppyww = {.offset = 19, .bytes = 4, .order = std::endian::big},
    .dssss = {.offset = 23, .bytes = 3, .order = std::endian::big},
    .eeeerx = {.offset = 26, .bytes = 4, .order = std::endian::big},
};

// The layout's own fixed point, big-endian: a sign that is set for positive numbers, the magnitude of the whole number
// below the value, and one more than the fraction. Up to four bytes are computed in single precision.
template <int kWholeBits, int kFractionBits>
struct Split {
  using Real = std::conditional_t<(kFractionBits > 31), double, float>;

  operator Real() const {
    constexpr std::int64_t kOne = std::int64_t{1} << kFractionBits;
    const std::int64_t whole = (bits >> kFractionBits) % (1 << kWholeBits);
    const bool positive = bits >> (kWholeBits + kFractionBits);
    return static_cast<Real>(bits % kOne - 1) / kOne + static_cast<Real>(positive ? whole : -whole);
  }

  Integer<std::int64_t, (1 + kWholeBits + kFractionBits) / 8, std::endian::big> bits;
};

// The coefficients of the even orders from 2 to 14.
struct Series {
  static constexpr int kCount = 7;

  double operator[](int i) const {
    const double values[kCount] = {order2, order4, order6, order8, order10, order12, order14};
    return values[i];
  }

  Split<8, 23> order2;
  Split<7, 24> order4;
  Split<6, 25> order6;
  Split<5, 26> order8;
  Split<2, 29> order10;
  Split<1, 46> order12, order14;
};

struct Approximation {
  double operator[](int i) const { return i < Series::kCount ? series[i] : order16; }

  Series series;
  Split<7, 24> order16;
};

struct DistortionBlock {
  static constexpr int kCharts = 5, kPositions = 5, kInFocus = 2;

  Split<7, 24> errorMean, errorMax;
  Split<1, 30> efl;
  Split<1, 14> radius, oc_x, oc_y, dis_oc_x, dis_oc_y;
  Series baseInverse, dynamicInverse, base, dynamic;
  Split<1, 14> magnificationCentre[kCharts][2];
  Split<1, 30> pfl[kCharts][kPositions];
  U8 unused[50];
  Split<15, 16> zEstimate[kCharts];
  BeS16 sensorTemp[kCharts];  // 8.8
  Approximation baseInverseApprox, dynamicInverseApprox, baseApprox, dynamicApprox;
  BeS16 apsModelSlope;      // 2.14, of 256 times the slope
  BeS16 apsModelIntercept;  // 4.12
};
static_assert(offsetof(DistortionBlock, zEstimate) == 320 && sizeof(DistortionBlock) == 498);

}  // namespace

bool CNVMParserWemsaV1::Recognises(Bytes image) {
  return IsOneOf(image[0], {kTele, kWide}) && kBuildLayout.build.In(image) == 'P';
}

CNVMParserWemsaV1::CNVMParserWemsaV1(const char* name, CObject* owner, Bytes image) : CNVMParserV1(name, owner, image) {
  ParseExtBaseCalData();
  ParseDistCalData();
}

std::uint32_t CNVMParserWemsaV1::BuildValueGet(BuildValue value) const { return (kBuildLayout.*value).In(pNVM); }

void CNVMParserWemsaV1::ParseExtBaseCalData() {
  extrinsic_.version = sExtBaseCalData::kWideAndTeleVersion;
  if (GetRevision() == kTele) extrinsic_.wideAndTele.pose.transX = pNVM.As<Split<7, 24>>(kTeleExtrinsicBlock);
}

void CNVMParserWemsaV1::ParseDistCalData() {
  constexpr float kNominalRadius = 2.8f;  // mm
  const auto stored = pNVM.As<DistortionBlock>(kDistortionBlock);
  distortion_.version = sDistortionCalData::kWemsaVersion;
  sDistortionCalData::ChartLayout& out = distortion_.charts;
  out.error_reprojection_mean = stored.errorMean;
  out.error_reprojection_max = stored.errorMax;
  out.efl = stored.efl + NominalFocalLength();
  out.radius = stored.radius + kNominalRadius;
  out.oc_x = stored.oc_x;
  out.oc_y = stored.oc_y;
  out.dis_oc_x = stored.dis_oc_x;
  out.dis_oc_y = stored.dis_oc_y;
  for (int i = 0; i < Series::kCount; ++i) {
    out.base_inverse[i] = stored.baseInverse[i];
    out.dynamic_inverse[i] = stored.dynamicInverse[i];
    out.base[i] = stored.base[i];
    out.dynamic[i] = stored.dynamic[i];
  }
  for (int i = 0; i <= Series::kCount; ++i) {
    out.base_approx_inverse_coef[i] = stored.baseInverseApprox[i];
    out.dynamic_approx_inverse_coef[i] = stored.dynamicInverseApprox[i];
    out.base_approx_coef[i] = stored.baseApprox[i];
    out.dynamic_approx_coef[i] = stored.dynamicApprox[i];
  }
  out.aps_model_linear_m = stored.apsModelSlope / 16384.0 / 256;
  out.aps_model_linear_b = stored.apsModelIntercept / 4096.0;
  for (int chart = 0; chart < DistortionBlock::kCharts; ++chart) ParseDistChartData(&out.chart[chart], chart);
  distortion_.calSensorTemp = out.chart[2].focus_sensor_temp[DistortionBlock::kInFocus];
}

void CNVMParserWemsaV1::ParseDistChartData(sDistortionChartC3* chart, int index) {
  constexpr double kNotMeasured = std::numeric_limits<double>::quiet_NaN();
  const auto stored = pNVM.As<DistortionBlock>(kDistortionBlock);
  chart->mag_oc_x = stored.magnificationCentre[index][0];
  chart->mag_oc_y = stored.magnificationCentre[index][1];
  for (int position = 0; position < DistortionBlock::kPositions; ++position) {
    chart->focus_pfl[position] = stored.pfl[index][position] + NominalFocalLength();
    chart->focus_dac[position] = kNotMeasured;
  }
  chart->focus_pfl_zestimate[DistortionBlock::kInFocus] = stored.zEstimate[index];
  chart->focus_sensor_temp[DistortionBlock::kInFocus] = Fixed8_8ToFloat32(stored.sensorTemp[index]);
  if (IsWide()) chart->wexol_h1 = chart->wexol_h2 = chart->wexol_b1 = chart->wexol_b2 = kNotMeasured;
}

int CNVMParserWemsaV1::Info() const {
  outputter_("CNVMParserWemsaV1\n");
  outputter_("Camera Project                          0x%02X\n", GetBuildInfoCameraProject());
  outputter_("Camera Version                          0x%02X\n", GetBuildInfoProjectVersion());
  outputter_("Camera Build                            0x%02X\n", GetBuildInfoCameraBuild());
  outputter_("Camera Config                           0x%02X\n", GetBuildInfoConfigNumber());
  return 0;
}

void CNVMParserWemsaV1::ShowExtBaseData() const {
  FieldPrinter print(outputter_, Bytes::Of(extrinsic_));
  if (GetRevision() == kTele) {
    outputter_("Tele ExtBase:\n");
    print.At(offsetof(sExtBaseCalData, wideAndTele)).Pose().Fields({"colRotX", "colRotY", "colRotZ"}).Fit();
    print.Series("wideThermCoefOrder%d", 0, 8).Series("teleThermCoefOrder%d", 0, 8).TeleThermal();
    print.At(offsetof(sExtBaseCalData, wideAndTele.refTemp)).Fields({"refTemp"});
  } else if (IsWide()) {
    outputter_("Wide ExtBase:\n");
    print.At(offsetof(sExtBaseCalData, wideAndTele.wide)).WideThermal();
  }
}

void CNVMParserWemsaV1::ShowDistortionData() const {
  FieldPrinter print(outputter_, Bytes::Of(distortion_));
  print.DistortionCentres();
  for (const char* pattern : {"base_inverse_order_%d", "dynamic_inverse_order_%d", "base_order_%d", "dynamic_order_%d"})
    print.Series(pattern, 2, 14, 2);
  print.DistortionApproximations(16).DistortionLensModel();
}

void CNVMParserWemsaV1::ShowDistortionData(const sDistortionChartC3& chart, int distance) const {
  char prefix[24];
  std::snprintf(prefix, sizeof prefix, "chart%d_", distance);
  FieldPrinter print(outputter_, Bytes::Of(chart), prefix);
  print.Fields({"mag_oc_x", "mag_oc_y"});
  for (const char* pattern : {"focus%d_pfl", "focus%d_dac", "focus%d_pfl_zestimate", "focus%d_sensor_temp"})
    print.Series(pattern, 1, DistortionBlock::kPositions);
  if (IsWide()) print.Fields({"wexol_h1", "wexol_h2", "wexol_b1", "wexol_b2"});
}

std::uint64_t CNVMParserWemsaV1::SpecialFn(std::uint64_t param, std::uint64_t command, std::uint64_t guard,
                                           std::uint64_t) {
  if (param != 0) return 0;
  if (command == kDumpExtrinsic) {
    ShowExtBaseData();
    if (guard == kDumpGuard) ExtrinsicArrayDump(outputter_, extrinsic_, sizeof extrinsic_.wideAndTele, IsWide());
  } else if (command == kDumpDistortion) {
    outputter_("WemsaV1 - %s Distortion Calibrateion Data:\n", IsWide() ? "Wide" : "Tele");
    ShowDistortionData();
    for (int i = 0; i < DistortionBlock::kCharts; ++i)
      ShowDistortionData(distortion_.charts.chart[i], kChartDistances[i]);
    if (guard == kDumpGuard) DistortionArraysDump(outputter_, distortion_, IsWide());
  }
  return 0;
}

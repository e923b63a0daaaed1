#include "camfirm/drivers/NVMParser/SharedSections.h"

#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/Pose.h"

namespace Nvm {

std::int32_t ToQ8(float value) { return Saturate<std::int32_t>(value * 256); }
std::int32_t ToQ16(float value) { return Saturate<std::int32_t>(value * 65536); }
std::uint16_t WholeDegrees(float temperature) {
  return static_cast<std::uint16_t>(Saturate<std::int32_t>(temperature));
}

void ColorRatiosDecode(Bytes section, std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                       std::uint16_t* rgD50) {
  const auto head = section.As<ColorHead>();
  *bgA = head.bgA;
  *bgD50 = head.bgD50;
  *rgA = head.rgA;
  *rgD50 = head.rgD50;
}

void FocusValues::ResonancesStoreIn(sOisCalData* ois) const {
  ois->apsXResFreq = xResFreq;
  ois->apsXResQ = xResQ;
  ois->apsYResFreq = yResFreq;
  ois->apsYResQ = yResQ;
}

float StereoSag(const sApsCalData& aps, int codeWithoutCurrent, int farthestPosition) {
  constexpr int kFarthestCode = 4;
  float sumX = 0, sumY = 0, sumXX = 0, sumXY = 0;
  for (const int chart : {0, 1, 2, kFarthestCode}) {
    const auto x = static_cast<float>(aps.chartFocusDAC[chart] - codeWithoutCurrent);
    const float y = aps.chartZEstimate[chart == kFarthestCode ? farthestPosition : chart];
    sumX += x;
    sumY += y;
    sumXX += x * x;
    sumXY += x * y;
  }
  const float intercept = (sumXX * sumY - sumXY * sumX) / (4 * sumXX - sumX * sumX);
  return 2 * (intercept - aps.pAps_B_zPos);
}

float SagOfCharts(float stereoSag) { return std::isfinite(stereoSag) ? stereoSag : 0; }

bool IsSagUnmeasured(std::uint32_t project, const sApsCalData& aps) {
  constexpr std::uint8_t kSagMeasured = 0x04;  // in the sensor type
  return project == kTele26 && !(aps.apsSensorType & kSagMeasured);
}

void SagDecode(const FocusValues& focus, std::uint32_t project, sApsCalData* aps) {
  aps->vcmSagUmStereo = StereoSag(*aps, project == kTele26 ? kMiddleCode : 0);
  aps->vcmSagUm = IsSagUnmeasured(project, *aps) ? SagOfCharts(aps->vcmSagUmStereo) : focus.sag;
}

sDualColorReCalData ColorReCalDecode(Bytes section, AeRatioOffset aeRatio) {
  const auto head = section.As<ColorReCalHead>();
  return {.Mode = 1, .D50_R_G = head.rg, .D50_B_G = head.bg, .D50_AE_ratio = section.As<F16>(aeRatio)};
}

std::uint8_t ShadingCrc(Bytes section, std::size_t bytes) {
  const Bytes checked = section.First(sizeof(ShadingHead) + bytes).From(offsetof(ShadingHead, columns));
  return ComputeCRC8(checked.Data(), checked.Size());
}

int FpdcDecode(Bytes section, std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) {
  const auto stored = section.As<FpdcSection>();
  if (revision) *revision = stored.revision;
  if (crcValid) *crcValid = section && stored.crc == stored.ExpectedCrc();
  if (coeffs) std::ranges::transform(stored.values, coeffs->words, &F32::bits);
  return revision && coeffs && crcValid ? 0 : 1;
}

void SingleSetDecode(Bytes section, sExtBaseCalData* record) {
  const auto stored = section.As<SingleSetSection>();
  record->version = sExtBaseCalData::kSingleSetVersion2;
  sExtBaseCalData::SingleSet& out = record->singleSet;
  out.pose = {stored.translation[0], stored.translation[1], stored.translation[2],
              stored.rotation[0],    stored.rotation[1],    stored.rotation[2]};
  out.fit = {stored.chartDistance[0], stored.chartDistance[1], stored.chartDistance[2], out.fit.disChart1500,
             stored.chartDistance[3], stored.meanError[0],     stored.meanError[1],     stored.meanError[2],
             stored.largestError[0],  stored.largestError[1],  stored.largestError[2]};
  out.wide = {stored.wideDEFLdt, stored.wideEFL, stored.wideTemp};
  out.tele = {stored.teleDEFLdt, stored.teleEFL, stored.teleTemp};
  out.refTemp = stored.refTemp;
  out.wideAPSEFL = stored.wideAPSEFL;
  out.teleAPSEFL = stored.teleAPSEFL;
  out.wideAPSOffset = stored.wideAPSOffset;
  out.teleAPSOffset = stored.teleAPSOffset;
}

void CameraPairsDecode(Bytes section, const ExtrinsicLayout& layout, sExtBaseCalData* record) {
  struct StoredPose {
    F24 translation[3], rotation[3];
  };
  record->version = sExtBaseCalData::kCameraPairsVersion;
  sExtBaseCalData::CameraPairs& pairs = record->cameraPairs;
  for (int pair = 0; pair < 2; ++pair) {
    pairs.setPresent[pair] = layout.poses[pair] != 0;
    if (!pairs.setPresent[pair]) continue;
    const auto [t, r] = section.As<StoredPose>(layout.poses[pair]);
    Coordinate3D translation{t[0], t[1], t[2]}, rotation{r[0], r[1], r[2]};
    pairs.coordinateModel = CoordinateConvertByModel(section[ExtrinsicLayout::kModel], translation, rotation);
    pairs.pose.transX[pair] = translation.x;
    pairs.pose.transY[pair] = translation.y;
    pairs.pose.transZ[pair] = translation.z;
    pairs.pose.rotX[pair] = rotation.x;
    pairs.pose.rotY[pair] = rotation.y;
    pairs.pose.rotZ[pair] = rotation.z;
  }
  const auto thermal = section.As<ExtrinsicThermal>(layout.thermal);
  pairs.thermal = {thermal.DEFLdt, thermal.tempCorrectedEFL, thermal.tempCorrectedTemp};
  pairs.refTemp = section.As<F16>(layout.refTemp);
}

void PolynomialDecode(Bytes section, std::uint8_t model, sDistortionCalData* record) {
  const auto stored = section.As<PolynomialSection>();
  const double signX = model == kModelMirroredX ? -1 : 1;
  record->version = sDistortionCalData::kPolynomialVersion;
  sDistortionCalData::PolynomialLayout& out = record->polynomial;
  out.efl = stored.efl;
  out.radius = stored.radius;
  out.oc_X = signX * stored.oc_X;
  out.oc_Y = stored.oc_Y;
  out.dis_oc_x = signX * stored.dis_oc_x;
  out.dis_oc_y = stored.dis_oc_y;
  for (std::size_t i = 0; i < std::size(stored.baseOrder); ++i) {
    out.baseCoef[i] = stored.base[i];
    out.dynCoef[i] = stored.dynamic[i];
    out.baseInverseCoef[i] = stored.baseInverse[i];
    out.dynInverseCoef[i] = stored.dynamicInverse[i];
    out.basePolynomialOrder[i] = stored.baseOrder[i];
    out.dynPolynomialOrder[i] = stored.dynamicOrder[i];
  }
  for (std::size_t chart = 0; chart < std::size(stored.chartSensorTemp); ++chart) {
    out.chartPflZEstimate[chart] = stored.chartPflZEstimate[chart];
    out.chartSensorTemp[chart] = stored.chartSensorTemp[chart];
  }
  out.apsModelLinearM = stored.apsModelLinearM;
  out.apsModelLinearB = stored.apsModelLinearB;
  out.apsOpticalOffset = stored.apsOpticalOffset;
  out.focusPFLChartMin = stored.focusPFLChartMin;
  out.focusPFLChartMax = stored.focusPFLChartMax;
  record->calSensorTemp = stored.chartSensorTemp[2];
}

void PolynomialApsDecode(Bytes section, sApsCalData* aps) {
  const auto stored = section.As<PolynomialSection>();
  aps->dynamicDistortionFactor_m = stored.apsModelLinearM;
  aps->dynamicDistortionFactor_b = stored.apsModelLinearB;
  aps->EFL = ToQ16(stored.efl);
  aps->pflZEstimate = stored.chartPflZEstimate[2];
  for (std::size_t i = 0; i < std::size(kChartOfEntry); ++i)
    aps->chartZEstimate[i] = stored.chartPflZEstimate[kChartOfEntry[i]];
  aps->apsOpticalOffset = stored.apsOpticalOffset;
}

void OutputWindows::StoreIn(sDistortionCalData* record) const {
  for (int mode = 0; mode < 2; ++mode) {
    record->outputWindowWidth[mode] = width[mode];
    record->outputWindowHeight4x3[mode] = height4x3[mode];
    record->outputWindowHeightWide[mode] = heightWide[mode];
  }
}

}  // namespace Nvm

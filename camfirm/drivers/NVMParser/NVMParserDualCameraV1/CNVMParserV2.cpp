// Layout 2 is the first to have the colours measured again in the assembly, under two illuminants.

#include "camfirm/drivers/NVMParser/ChartSection.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicAps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicOis.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

namespace {

constexpr char kLogSource[] = "drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV2";

// The stages of a build count down.
constexpr std::uint32_t kEarlyStage = 0x40;
bool IsEarlyStage(std::uint32_t build) { return (build & 0xF0) == kEarlyStage; }

}  // namespace

// One build of project 25 has the dual header where the early stages have it, and one plant gave its stabiliser's
// section a wrong revision.
CNVMParserV2::CNVMParserV2(const char* name, CObject* parent, Bytes image) : CNVMParserV1(name, parent, image) {
  constexpr std::size_t kFixedWexolReCal = 1104;
  const std::uint32_t build = GetBuildInfoCameraBuild();
  const bool isOddBuild = GetBuildInfoCameraProject() == kWide25 && GetBuildInfoProjectVersion() == 14 && build == 4;
  pBuildInfo = OfRevision(Section(kBuildInfoEntry), {2, 3});
  pDualHeader = OfRevision(
      build >= kEarlyStage || isOddBuild ? header_.From(kFixedDualHeader) : Section(kDualHeaderEntry), {1, 2});
  pColorAFCal = OfRevision(Section(kColorAFEntry), {2});
  pAPSCommonCal = OfRevision(Section(kApsEntry), {3, 4});
  pWexolCal = isOddBuild && GetBuildInfoIntegratorPlantCode() == 2 ? Section(kWexolEntry)
                                                                   : OfRevision(Section(kWexolEntry), {3});
  pWexolReCal = OfRevision(header_.From(kFixedWexolReCal), {0x20}, 0xE0);
  if (!pDualHeader) return;

  pDualColorReCal = OfRevision(Section(pDualHeader, kColorReCalEntry), {2});
  pDualCamera = Section(pDualHeader, kDualCameraEntry);
  if (pBuildInfo && build != 'B') DualSectionsParse();
}

void CNVMParserV2::DualSectionsParse() {
  pExtCal = OfRevision(pExtCal, {2});
  if (pExtCal) ParseExtBaseCalData();
  const Bytes section = Section(pDualHeader, kDistortionEntry);
  pDistCal = IsEarlyStage(GetBuildInfoCameraBuild()) ? OfRevision(section, {1, 2}) : OfRevision(section, {2});
  if (pDistCal) ParseDistCalData();
}

void CNVMParserV2::ParseDistCalData() {
  if (!pBuildInfo) return CNVMParserV1::ParseDistCalData();
  if (!pDistCal) {
    if (LogsErrors()) CLogger::Error("ERR: ", kLogSource, 1267, "Distortion Calibration Data parse failed.\n");
    return;
  }
  ChartsDecode(pDistCal, &distortion_);
  PostureTake();
}

void CNVMParserV2::ParseDistChartData(sDistortionChartC3* chart, int index) {
  if (!pBuildInfo) return CNVMParserV1::ParseDistChartData(chart, index);
  ChartDecode(pDistCal, chart, index);
}

void CNVMParserV2::ParseExtBaseCalData() {
  if (!pBuildInfo) return CNVMParserV1::ParseExtBaseCalData();
  if (pExtCal) SingleSetDecode(pExtCal, &extrinsic_);
}

int CNVMParserV2::GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                 std::uint16_t* rgD50) const {
  if (!pColorAFCal) return CNVMParserV1::GetABSColorCal(bgA, bgD50, rgA, rgD50);
  ColorRatiosDecode(pColorAFCal, bgA, bgD50, rgA, rgD50);
  return 0;
}

int CNVMParserV2::GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  return pColorAFCal ? LimitsDecode(pColorAFCal, CodesAreSigned(), infinity, macro)
                     : CNVMParserV1::GetAFLimits(infinity, macro);
}

int CNVMParserV2::GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  return pColorAFCal ? ProjectPeaksDecode(pColorAFCal, infinity, macro)
                     : CNVMParserV1::GetAFPeakLimits(infinity, macro);
}

int CNVMParserV2::GetDualColorReCalData(sDualColorReCalData* data) const {
  struct Stored {
    U8 revision, unused;
    struct {
      Ratio rg, bg;
      F16 aeRatio;
    } a, d50;
  };
  if (!pDualColorReCal) return CNVMParserV1::GetDualColorReCalData(data);
  const auto stored = pDualColorReCal.As<Stored>();
  *data = {.Mode = 2,
           .D50_R_G = stored.d50.rg,
           .D50_B_G = stored.d50.bg,
           .A_R_G = stored.a.rg,
           .A_B_G = stored.a.bg,
           .D50_AE_ratio = stored.d50.aeRatio,
           .A_AE_ratio = stored.a.aeRatio};
  return 0;
}

int CNVMParserV2::GetOISCalData(sOisCalData* ois) const {
  if (!pWexolCal) return CNVMParserV1::GetOISCalData(ois);
  Monolithic::OisDecode({.layout = 2, .section = pWexolCal, .reCal = pWexolReCal}, *this, ois);
  return 0;
}

int CNVMParserV2::GetAPSCalData(sApsCalData* aps) const {
  if (!pAPSCommonCal) return CNVMParserV1::GetAPSCalData(aps);
  Aps::BuildInfoCopy(*this, aps);
  Monolithic::RegistersDecode(pAPSCommonCal, pWexolCal, {kWide23, kTele24, kWide25}, aps);
  Monolithic::SecondApsDecode(pAPSCommonCal, aps);
  if (pDistCal) {
    const auto stored = pDistCal.As<ChartSection>();
    ChartFocusDecode(pDistCal, aps);
    std::ranges::copy(stored.zEstimate[0], aps->chartZEstimate);
  } else {
    NoDistortionPrint();
  }
  std::ranges::copy(std::initializer_list<float>{400, 700, 1000, 2000}, aps->chartDistance);
  if (IsOneOf(aps->cameraModule, {kTele24, kTele26})) ExtrinsicApsDecode(1, aps);
  GetAFPeakLimits(&aps->infdPeak, &aps->mcupPeak);
  aps->afCalChartDistance = Monolithic::FocusChartDistance(aps->cameraModule);
  SagDerive(ChartSection::kCharts - 1, aps);
  Monolithic::PeakDistancesDecode(pAPSCommonCal, aps);
  Monolithic::PeakTemperaturesDecode(pAPSCommonCal, aps);
  return 0;
}

void CNVMParserV2::ExtrinsicApsDecode(float temperatureScale, sApsCalData* aps) const {
  if (!pExtCal) return;
  const auto stored = pExtCal.As<SingleSetSection>();
  std::ranges::copy(stored.chartDistance, aps->chartDistance);
  aps->aps_EFL_Model_T = aps->EFL_Temp_Delta = stored.teleTemp;
  aps->EFL_Model_Temp_COE = stored.teleDEFLdt * temperatureScale;
}

// The main variant of the early stage, and the stages before it, have no measurement.
void CNVMParserV2::SagDerive(int farthestPosition, sApsCalData* aps) const {
  constexpr std::size_t kSagInImage = 1978;
  const std::uint32_t build = GetBuildInfoCameraBuild();
  const bool isMeasured = build < kEarlyStage || (IsEarlyStage(build) && !Aps::IsMainVariant(build));
  if (IsSagUnmeasured(GetBuildInfoCameraProject(), *aps))
    aps->vcmSagUm = SagOfCharts(StereoSag(*aps, kMiddleCode, farthestPosition));
  else
    aps->vcmSagUm = isMeasured ? float{pNVM.As<F16>(kSagInImage)} : 0;
}

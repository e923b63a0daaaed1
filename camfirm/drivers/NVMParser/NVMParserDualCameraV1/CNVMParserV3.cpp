// Layout 3 adds to the distortion how the lens changes with its temperature.

#include "camfirm/drivers/NVMParser/ChartSection.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicAps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicOis.h"
#include "camfirm/drivers/NVMParser/WexolLayout.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

namespace {
constexpr char kLogSource[] = "drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV3";
}

CNVMParserV3::CNVMParserV3(const char* name, CObject* parent, Bytes image) : CNVMParserV2(name, parent, image) {
  pAPSCommonCal = IsBuild('B') ? OfRevision(Section(kApsEntry), {4, 5}) : OfRevision(Section(kApsEntry), {5});
  if (!pDualHeader) return;
  pWexolReCal = OfRevision(Section(pDualHeader, kWexolReCalEntry), {0x30}, 0xF0);
  pExtCal = pDualHeader.As<U16>(kExtrinsicEntry) ? Section(pDualHeader, kExtrinsicEntry) : Bytes();
  if (pExtCal[0] == 2)
    CNVMParserV2::ParseExtBaseCalData();
  else if (pBuildInfo)
    pExtCal = {};
  DistortionTake(pDualHeader, {5});
}

void CNVMParserV3::DistortionTake(Bytes dualHeader, std::initializer_list<std::uint32_t> revisions) {
  pDistCalV5 = OfRevision(Section(dualHeader, kDistortionEntry), revisions);
  if (pDistCalV5) ParseDistCalData();
}

void CNVMParserV3::ParseDistCalData() {
  constexpr std::uint8_t kRevisionWithoutPosture = 6;
  if (!pDistCalV5) {
    if (LogsErrors()) CLogger::Error("ERR: ", kLogSource, 833, "Distortion Calibration Data parse failed.\n");
    return;
  }
  ChartsDecode(pDistCalV5, &distortion_);
  LensTemperatureDecode(pDistCalV5, &distortion_);
  if (pDistCalV5[0] != kRevisionWithoutPosture) PostureTake();
}

void CNVMParserV3::ParseDistChartData(sDistortionChartC3* chart, int index) { ChartDecode(pDistCalV5, chart, index); }

int CNVMParserV3::GetOISCalData(sOisCalData* ois) const {
  constexpr std::size_t kPreciseInReCal = 12;
  if (!pWexolCal) return CNVMParserV2::GetOISCalData(ois);
  const bool isPrecise = pWexolReCal[0] & Wexol::ReCalSection::kHasNeutral && IsBuild('B');
  Monolithic::OisDecode({.layout = 3,
                         .section = pWexolCal,
                         .reCal = pWexolReCal,
                         .precise = isPrecise ? pWexolReCal.From(kPreciseInReCal) : Bytes()},
                        *this, ois);
  return 0;
}

int CNVMParserV3::GetAPSCalData(sApsCalData* aps) const {
  if (!pAPSCommonCal) return CNVMParserV2::GetAPSCalData(aps);
  Aps::BuildInfoCopy(*this, aps);
  Monolithic::RegistersDecode(pAPSCommonCal, pWexolCal, {kWide23, kTele24, kWide25}, aps);
  Monolithic::ThirdApsDecode(pAPSCommonCal, aps);
  DistortionApsDecode(aps);
  aps->afCalChartDistance = Monolithic::FocusChartDistance(aps->cameraModule);
  ApsFinish(IsOneOf(aps->cameraModule, {kTele24, kTele26}), aps);
  return 0;
}

void CNVMParserV3::DistortionApsDecode(sApsCalData* aps) const {
  if (pDistCalV5)
    ChartApsDecode(pDistCalV5, aps);
  else
    NoDistortionPrint();
}

void CNVMParserV3::ApsFinish(bool takesExtrinsic, sApsCalData* aps) const {
  constexpr float kMicronsPerMillimetre = 1000;
  if (takesExtrinsic) ExtrinsicApsDecode(kMicronsPerMillimetre, aps);
  GetAFPeakLimits(&aps->infdPeak, &aps->mcupPeak);
  GetAPSCalFromColorAFCal(aps);
}

void CNVMParserV3::GetAPSCalFromColorAFCal(sApsCalData* aps) const {
  constexpr std::size_t kInfinityTemperature = 32, kMacroTemperature = 34;
  SagDerive(std::size(aps->chartZEstimate) - 1, aps);
  aps->APS_sensor_infinity_temp = Fixed8_8ToFloat32(pColorAFCal.As<S16>(kInfinityTemperature));
  aps->APS_sensor_macro_temp = Fixed8_8ToFloat32(pColorAFCal.As<S16>(kMacroTemperature));
  if (pAPSCommonCal) Monolithic::PeakDistancesDecode(pAPSCommonCal, aps);
}

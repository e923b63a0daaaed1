// Layouts 5 to 7 decode their sections nearly as layout 4 does. In the first two, colour ratios that were measured in
// the finished device may replace the module's own.

#include "camfirm/drivers/NVMParser/ChartSection.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicAps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicOis.h"
#include "camfirm/drivers/NVMParser/WexolLayout.h"

using namespace Nvm;

namespace {
constexpr std::initializer_list<std::uint32_t> kTeleProjects = {kTele24, kTele26, kTele36};
}

Bytes CNVMParserV5::ColorBlockOf(Bytes dualHeader) const {
  constexpr std::uint8_t kHasValues = 0x02;
  if (!pColorAFCal || dualHeader.As<U16>(kColorBlockEntry) == 0) return {};
  return OfRevision(Section(dualHeader, kColorBlockEntry), {kHasValues}, kHasValues);
}

int CNVMParserV5::GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                 std::uint16_t* rgD50) const {
  const Bytes block = ColorBlockOf(pDualHeader);
  overrideColorCal = block && IsOneOf(GetBuildInfoCameraProject(), {kWide25, kTele26});
  if (!overrideColorCal) return CNVMParserV4::GetABSColorCal(bgA, bgD50, rgA, rgD50);
  ColorRatiosDecode(block, bgA, bgD50, rgA, rgD50);
  return 0;
}

CNVMParserV6::CNVMParserV6(const char* name, CObject* parent, Bytes image) : CNVMParserV5(name, parent, image) {
  pAPSCommonCal = OfRevision(Section(kApsEntry), {7});
  pDualHeader = OfRevision(Section(kDualHeaderEntry), {3});
  if (!pDualHeader) return;
  pDualCamera = Section(pDualHeader, kDualCameraEntry);  // before the distortion, which takes its posture
  pExtCal = OfRevision(Section(pDualHeader, kExtrinsicEntry), {2});
  if (pExtCal) CNVMParserV2::ParseExtBaseCalData();
  DistortionTake(pDualHeader, {5});
  ReCalSectionsLocate(pDualHeader);
}

int CNVMParserV6::GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                 std::uint16_t* rgD50) const {
  const Bytes block = ColorBlockOf(pDualHeader);
  overrideColorCal = bool{block};
  if (!block) return CNVMParserV5::GetABSColorCal(bgA, bgD50, rgA, rgD50);
  ColorRatiosDecode(block, bgA, bgD50, rgA, rgD50);
  return 0;
}

// One build of project 25 has its two sets of interaction coefficients exchanged.
void CNVMParserV6::ApsSectionDecode(Bytes section, Bytes wexol, bool earlyBuild, sApsCalData* aps) const {
  Aps::BuildInfoCopy(*this, aps);
  const std::uint32_t project = aps->cameraModule;
  const bool setsExchanged = project == kWide25 && aps->cameraBuild == '1' && aps->cameraVersion == 14;
  Monolithic::RegistersDecode(section, wexol, {kWide23, kTele24, kWide25, kTele36}, aps);
  Aps::FirstMeasurementsDecode(section, pNVM, earlyBuild && project == kWide25, aps, {kWide23, kTele24, kTele36});
  Monolithic::CrossCouplingDecode(section, aps);
  if (Aps::ControllerOf(project) != Aps::kNoController) {
    Aps::InteractionDecode(section, Aps::kFirstLayout,
                           IsTeleProject(project) || setsExchanged ? Aps::kTele : Aps::kWide, aps);
    aps->controllerVersion = Aps::ControllerOf(project);
  }
  aps->afCalChartDistance = Monolithic::FocusChartDistance(project == kTele36 ? kTele24 : project);
}

int CNVMParserV6::GetAPSCalData(sApsCalData* aps) const {
  if (!pAPSCommonCal) return CNVMParserV5::GetAPSCalData(aps);
  ApsSectionDecode(pAPSCommonCal, pWexolCal, IsBuild('0'), aps);
  if (pDistCalV5 && aps->cameraModule == kWide25 && aps->cameraVersion == 14)
    aps->EFL_Model_Temp_COE = pDistCalV5.As<ChartSection>().tempCo_um_degC;
  DistortionApsDecode(aps);
  ApsFinish(IsOneOf(aps->cameraModule, kTeleProjects), aps);
  return 0;
}

CNVMParserV7::CNVMParserV7(const char* name, CObject* parent, Bytes image) : CNVMParserV6(name, parent, image) {
  pColorAFCal = OfRevision(Section(kColorAFEntry), {6});
  pWexolCal = OfRevision(Section(kWexolEntry), {7}, Wexol::Section::kRevisionMask);
  pAPSCommonCal = OfRevision(Section(kApsEntry), {17});
  pDualHeader = OfRevision(Section(kDualHeaderEntry), {4});
  if (pDualHeader) DistortionTake(pDualHeader, {5, 6});
}

int CNVMParserV7::GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                 std::uint16_t* rgD50) const {
  if (!pColorAFCal) return CNVMParserV6::GetABSColorCal(bgA, bgD50, rgA, rgD50);
  CorrectedColorDecode(pColorAFCal, bgA, bgD50, rgA, rgD50);
  return 0;
}

int CNVMParserV7::GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  if (!pColorAFCal) return CNVMParserV4::GetAFLimits(infinity, macro);
  return LimitsDecode(pColorAFCal, GetBuildInfoCameraProject() == kWide25, infinity, macro);
}

int CNVMParserV7::GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  if (!pColorAFCal) return CNVMParserV4::GetAFPeakLimits(infinity, macro);
  return PeaksDecode(GetBuildInfoCameraProject() == kWide25 ? pColorAFCal : Bytes(), true, infinity, macro);
}

int CNVMParserV7::GetOISCalData(sOisCalData* ois) const {
  if (!pWexolCal) return CNVMParserV4::GetOISCalData(ois);
  Monolithic::OisDecode({.layout = 7, .section = pWexolCal, .reCal = pWexolReCal, .colorAF = pColorAFCal}, *this, ois);
  return 0;
}

int CNVMParserV7::GetAPSCalData(sApsCalData* aps) const {
  constexpr float kOffsetLimit = 20;
  if (!pAPSCommonCal) return CNVMParserV6::GetAPSCalData(aps);
  const std::uint32_t version = GetBuildInfoProjectVersion();
  Aps::DefaultsSet(aps);
  aps->apsModeFlagB = 0;
  ApsSectionDecode(pAPSCommonCal, pWexolCal, IsBuild('0') && IsOneOf(version, {14, 15}), aps);
  aps->apsAuxParam = kOffsetLimit;
  if (!pDistCalV5)
    NoDistortionPrint();
  else if (aps->cameraModule == kWide25 && IsOneOf(version, {14, 17}))
    aps->EFL_Model_Temp_COE = pDistCalV5.As<ChartSection>().tempCo_um_degC;
  ApsFinish(IsOneOf(aps->cameraModule, kTeleProjects), aps);
  return 0;
}

void CNVMParserV7::GetAPSCalFromColorAFCal(sApsCalData* aps) const {
  if (!pColorAFCal) return CNVMParserV4::GetAPSCalFromColorAFCal(aps);
  SagDecode(FocusOf(pColorAFCal), GetBuildInfoCameraProject(), aps);
}

int CNVMParserV7::GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const {
  return FpdcDecode(pFPDC, revision, coeffs, crcValid);
}

// Layout 4 stores the measured sag of the lens with the focus limits. In the assembly the colours are measured under
// one illuminant only.

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicAps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicOis.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/drivers/NVMParser/WexolLayout.h"

using namespace Nvm;

CNVMParserV4::CNVMParserV4(const char* name, CObject* parent, Bytes image) : CNVMParserV3(name, parent, image) {
  pColorAFCal = OfRevision(Section(kColorAFEntry), {3});
  pWexolCal = OfRevision(Section(kWexolEntry), {4}, Wexol::Section::kRevisionMask);
  pAPSCommonCal = OfRevision(Section(kApsEntry), {6});
  ReCalSectionsLocate(pDualHeader);
}

void CNVMParserV4::ReCalSectionsLocate(Bytes dualHeader) {
  pDualColorReCal = OfRevision(Section(dualHeader, kColorReCalEntry), {3});
  pWexolReCal = OfRevision(Section(dualHeader, kWexolReCalEntry), {0x40}, 0xF0);
}

// One plant's station was off for one build.
CNVMParserV4::CorrectionFactors CNVMParserV4::CorrectedColorDecode(Bytes colorAF, std::uint16_t* bgA,
                                                                   std::uint16_t* bgD50, std::uint16_t* rgA,
                                                                   std::uint16_t* rgD50) const {
  CorrectionFactors factors;
  if (GetBuildInfoCameraProject() == kWide25 && GetBuildInfoProjectVersion() == 14 &&
      GetBuildInfoCameraBuild() == '0' && GetBuildInfoIntegratorPlantCode() == 1)
    factors = {1.0168f, 0.99943f, 1.0156f, 0.99881f};
  const auto corrected = [](std::uint16_t ratio, float factor) {
    return Saturate<std::uint16_t>(factor * ratio + 0.5f);
  };
  const auto stored = colorAF.As<ColorHead>();
  *bgA = corrected(stored.bgA, factors.correctionFactorABG);
  *bgD50 = corrected(stored.bgD50, factors.correctionFactorD50BG);
  *rgA = corrected(stored.rgA, factors.correctionFactorARG);
  *rgD50 = corrected(stored.rgD50, factors.correctionFactorD50RG);
  return factors;
}

int CNVMParserV4::GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                 std::uint16_t* rgD50) const {
  if (!pColorAFCal) return CNVMParserV2::GetABSColorCal(bgA, bgD50, rgA, rgD50);
  factors_ = CorrectedColorDecode(pColorAFCal, bgA, bgD50, rgA, rgD50);
  return 0;
}

int CNVMParserV4::GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  return pColorAFCal ? LimitsDecode(pColorAFCal, CodesAreSigned(), infinity, macro)
                     : CNVMParserV2::GetAFLimits(infinity, macro);
}

int CNVMParserV4::GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  return pColorAFCal ? ProjectPeaksDecode(pColorAFCal, infinity, macro)
                     : CNVMParserV2::GetAFPeakLimits(infinity, macro);
}

int CNVMParserV4::GetDualColorReCalData(sDualColorReCalData* data) const {
  if (!pDualColorReCal) return CNVMParserV2::GetDualColorReCalData(data);
  *data = ColorReCalDecode(pDualColorReCal, kAeRatioFirstGeneration);
  return 0;
}

int CNVMParserV4::GetOISCalData(sOisCalData* ois) const {
  if (!pWexolCal) return CNVMParserV3::GetOISCalData(ois);
  const Bytes precise =
      pWexolCal[0] & Wexol::Section::kHasPrecise ? pWexolCal.From(offsetof(Wexol::Section, precise)) : Bytes();
  Monolithic::OisDecode(
      {.layout = 4, .section = pWexolCal, .reCal = pWexolReCal, .precise = precise, .colorAF = pColorAFCal}, *this,
      ois);
  return 0;
}

int CNVMParserV4::GetAPSCalData(sApsCalData* aps) const {
  if (!pAPSCommonCal) return CNVMParserV3::GetAPSCalData(aps);
  Aps::BuildInfoCopy(*this, aps);
  const std::uint32_t project = aps->cameraModule;
  const std::uint32_t like = project == kWideXKQ ? kWide23 : project;
  const bool earlyBuild = (project == kWide25 && IsBuild('0')) || (project == kWideXKQ && IsBuild('P'));
  Monolithic::RegistersDecode(pAPSCommonCal, pWexolCal, {kWide23, kTele24, kWide25, kWideXKQ}, aps);
  Aps::FirstMeasurementsDecode(pAPSCommonCal, pNVM, earlyBuild, aps);
  Monolithic::CrossCouplingDecode(pAPSCommonCal, aps);
  if (IsOneOf(like, {kWide23, kTele24, kWide25, kTele26})) {
    Aps::InteractionDecode(pAPSCommonCal, Aps::kFirstLayout, IsWideProject(like) ? Aps::kWide : Aps::kTele, aps);
    aps->controllerVersion = Aps::ControllerOf(like);
  }
  DistortionApsDecode(aps);
  aps->afCalChartDistance = Monolithic::FocusChartDistance(like);
  ApsFinish(IsOneOf(project, {kTele24, kTele26}), aps);
  return 0;
}

void CNVMParserV4::GetAPSCalFromColorAFCal(sApsCalData* aps) const {
  if (!pColorAFCal) return CNVMParserV3::GetAPSCalFromColorAFCal(aps);
  SagDecode(FocusOf(pColorAFCal), GetBuildInfoCameraProject(), aps);
}

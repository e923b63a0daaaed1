#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV1.h"

#include "camfirm/drivers/NVMParser/CalDumps.h"
#include "camfirm/drivers/NVMParser/ChartSection.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicAps.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/MonolithicOis.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

namespace {

constexpr char kLogSource[] = "drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV1";

// Flags in the first byte of the override section.
constexpr std::uint8_t kOverridesColor = 0x01, kOverridesLimits = 0x02;

// Arrays of five are by chart.
struct DistortionSection {
  static constexpr int kCharts = 5, kPositions = 5, kOrders = 7;
  static constexpr int kMetreChart = 2, kInFocus = 2;

  U8 revision, unused;
  F16 errorMean, errorMax;
  F32 efl;
  F24 radius, dis_oc_x, dis_oc_y, oc_x, oc_y;
  F64 base[kOrders], dynamic[kOrders], baseInverse[kOrders], dynamicInverse[kOrders];
  F24 magnificationCentre[kCharts][2];
  F32 pfl[kCharts][kPositions];
  F24 zEstimate[kCharts], sensorTemp[kCharts];
  F32 apsModelLinearM, apsModelLinearB;
};
static_assert(offsetof(DistortionSection, zEstimate) == 379 && sizeof(DistortionSection) == 417);

}  // namespace

CNVMParserV1::CNVMParserV1(const char* name, CObject* parent, Bytes image)
    : CObject(name, parent), pNVM(image), header_(HasHeader(image) ? image : Bytes()) {
  if (!header_) {
    CLogger::Print("%s:  NVM is old format\n", "CNVMParserV1");
    return;
  }
  pBuildInfo = Section(kBuildInfoEntry);
  pColorAFCal = Section(kColorAFEntry);
  pOverrideColorAFCal = pNVM.Section(kOverrideEntry);  // At offset 0 the image's first byte would pass for its flags.
  pColorShading = Section(kShadingEntry);
  pDefectMap = Section(kDefectMapEntry);
  pFPCGainTable = Section(kGainTableEntry);
  pFPCXTalkMap = Section(kCrosstalkEntry);
  pWexolCal = Section(kWexolEntry);
  pAPSWideCal = pAPSTeleCal = Section(kApsEntry);
  pFPDC = OfRevision(Section(kFpdcEntry), {1});
  DualSectionsLocate();
  DualSectionsParse();
}

Bytes CNVMParserV1::Section(Bytes header, std::size_t entry) const {
  return header ? pNVM.From(header.As<U16>(entry)) : Bytes();
}

Bytes CNVMParserV1::OfRevision(Bytes section, std::initializer_list<std::uint32_t> revisions, std::uint8_t mask) {
  return IsOneOf(section[0] & mask, revisions) ? section : Bytes();
}

void CNVMParserV1::DualSectionsLocate() {
  constexpr std::size_t kFixedExtrinsic = 1116;
  const std::uint32_t build = GetBuildInfoCameraBuild();
  pDualHeader = pNVM.From(kFixedDualHeader);
  pDualCamera = Section(pDualHeader, kDualCameraEntry);
  pWexolReCal = pNVM.Section(kFixedDualHeader + kFirstWexolReCalEntry);
  if (!IsOneOf(build, {'B', '1'})) {
    pDistCal = pNVM.Section(kFixedDualHeader + kFirstDistortionEntry);
    if (!pDistCal) outputter_("Distortion Calibration Data not available.\n");
  }

  if (build == '@') {  // Its extrinsic section has no entry, and is of revision 2 though it says 1.
    pExtCal = OfRevision(pNVM.From(kFixedExtrinsic), {1});
    if (pExtCal) *const_cast<std::uint8_t*>(pExtCal.Data()) = 2;
  } else if (build != 'B') {
    pExtCal = pNVM.Section(kFixedDualHeader + kFirstExtrinsicEntry);
  }
}

// A section of another revision stays for a later version, unless the image is of this layout.
void CNVMParserV1::DualSectionsParse() {
  const bool isOwnLayout = pBuildInfo[0] == 1;
  const auto offsetOf = [this](Bytes section) { return static_cast<unsigned>(section.Data() - pNVM.Data()); };
  if (pExtCal[0] == 1) {
    ParseExtBaseCalData();
  } else if (pExtCal && isOwnLayout) {
    if (LogsErrors())
      CLogger::Error("ERR: ", kLogSource, 163, "Extrinsic data revision not match V1! %d(%x)", pExtCal[0],
                     offsetOf(pExtCal));
    pExtCal = {};
  }
  if (pDistCal[0] == 1) {
    ParseDistCalData();
  } else if (pDistCal && isOwnLayout) {
    if (LogsErrors())
      CLogger::Error("ERR: ", kLogSource, 175, "Distortion data revision not match V1! %d(%x)", pDistCal[0],
                     offsetOf(pDistCal));
    pDistCal = {};
  }
}

void CNVMParserV1::ParseExtBaseCalData() {
  constexpr std::size_t kTranslationX = 2;
  if (!pExtCal) return;
  extrinsic_.version = sExtBaseCalData::kSingleSetVersion1;
  extrinsic_.singleSet.pose.transX = pExtCal.As<F24>(kTranslationX);
}

void CNVMParserV1::ParseDistCalData() {
  constexpr std::uint32_t kVersion = 0xC303;
  if (!pDistCal) {
    if (LogsErrors()) CLogger::Error("ERR: ", kLogSource, 1229, "Distortion Calibration Data parse failed.");
    return;
  }
  const auto stored = pDistCal.As<DistortionSection>();
  distortion_.version = kVersion;
  sDistortionCalData::ChartLayout& out = distortion_.charts;
  ChartsHeadStore(stored, &out);
  for (int chart = 0; chart < stored.kCharts; ++chart) ParseDistChartData(&out.chart[chart], chart);
  distortion_.calSensorTemp = stored.sensorTemp[stored.kMetreChart];
  PostureTake();
}

void CNVMParserV1::ParseDistChartData(sDistortionChartC3* chart, int index) {
  const auto stored = pDistCal.As<DistortionSection>();
  chart->mag_oc_x = stored.magnificationCentre[index][0];
  chart->mag_oc_y = stored.magnificationCentre[index][1];
  for (int position = 0; position < stored.kPositions; ++position)
    chart->focus_pfl[position] = stored.pfl[index][position];
  chart->focus_pfl_zestimate[stored.kInFocus] = stored.zEstimate[index];
  chart->focus_sensor_temp[stored.kInFocus] = stored.sensorTemp[index];
}

void CNVMParserV1::PostureTake() {
  constexpr std::size_t kPosture = 25;
  if (pDualCamera) distortion_.dual_info_CalibrationPosture = pDualCamera[kPosture];
}

std::uint8_t CNVMParserV1::GetRevision() const { return pNVM[kHeaderGeneration]; }

// The later layouts have the same build information under other revisions.
std::uint32_t CNVMParserV1::BuildValueGet(BuildValue value) const {
  return value == &BuildLayout::sensor ? GetRevision() : (kFirstBuildLayout.*value).In(pBuildInfo);
}

int CNVMParserV1::GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                 std::uint16_t* rgD50) const {
  const Bytes section = pOverrideColorAFCal[0] & kOverridesColor ? pOverrideColorAFCal : pColorAFCal;
  ColorRatiosDecode(section, bgA, bgD50, rgA, rgD50);
  return section ? 0 : 1;
}

bool CNVMParserV1::CodesAreSigned() const {
  return IsOneOf(GetBuildInfoCameraProject(), {kWide23, kTele24, kWide25, kWideXKQ, kTele36});
}

int CNVMParserV1::LimitsDecode(Bytes colorAF, bool codesAreSigned, std::uint16_t* infinity, std::uint16_t* macro) {
  const int offset = colorAF && codesAreSigned ? kMiddleCode : 0;
  *infinity = static_cast<std::uint16_t>(FocusOf(colorAF).infinityLimit + offset);
  *macro = static_cast<std::uint16_t>(FocusOf(colorAF).macroLimit + offset);
  return colorAF ? 0 : 1;
}

int CNVMParserV1::PeaksDecode(Bytes colorAF, bool codesAreSigned, std::uint16_t* infinity, std::uint16_t* macro) {
  const int offset = colorAF && codesAreSigned ? kMiddleCode : 0;
  *infinity = static_cast<std::uint16_t>(FocusOf(colorAF).infinityPeak + offset);
  *macro = static_cast<std::uint16_t>(FocusOf(colorAF).macroPeak + offset);
  return colorAF ? 0 : 1;
}

int CNVMParserV1::ProjectPeaksDecode(Bytes colorAF, std::uint16_t* infinity, std::uint16_t* macro) const {
  const bool hasPeaks = CodesAreSigned() || GetBuildInfoCameraProject() == kTele26;
  return PeaksDecode(hasPeaks ? colorAF : Bytes(), CodesAreSigned(), infinity, macro);
}

int CNVMParserV1::GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  if (!(pOverrideColorAFCal[0] & kOverridesLimits)) return LimitsDecode(pColorAFCal, CodesAreSigned(), infinity, macro);
  const FocusValues stored = FocusOf(pOverrideColorAFCal);
  CLogger::Print("override af limits %4x %4x\n", +stored.infinityLimit, +stored.macroLimit);
  return LimitsDecode(pOverrideColorAFCal, CodesAreSigned(), infinity, macro);
}

int CNVMParserV1::GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  return ProjectPeaksDecode(pColorAFCal, infinity, macro);
}

int CNVMParserV1::GetDualColorReCalData(sDualColorReCalData* data) const {
  *data = {};
  return 0;
}

int CNVMParserV1::GetLSC(std::uint8_t* table) const {
  constexpr std::size_t kTableBytes = 660;
  const auto head = pColorShading.As<ShadingHead>();
  pColorShading.From(sizeof head).CopyTo(table, kTableBytes);
  return head.Flags() != 0 && head.crc == ShadingCrc(pColorShading, kTableBytes);
}

std::uint16_t CNVMParserV1::GetFocusPixelXtalkAddress() const { return pNVM.As<U16>(kCrosstalkEntry); }

int CNVMParserV1::GetOISCalData(sOisCalData* ois) const {
  if (!pWexolCal) return 1;
  Monolithic::OisDecode({.layout = 1, .section = pWexolCal, .reCal = pWexolReCal}, *this, ois);
  return 0;
}

int CNVMParserV1::GetAPSCalData(sApsCalData* aps) const {
  if (!pAPSWideCal) return 1;
  const std::uint8_t config = aps->cameraConfig;  // This layout does not give it.
  Aps::BuildInfoCopy(*this, aps);
  aps->cameraConfig = config;
  Monolithic::FirstApsDecode(aps->cameraModule == kTele24 ? pAPSTeleCal : pAPSWideCal, pWexolCal, aps);
  if (pDistCal)
    DistortionApsDecode(aps);
  else
    NoDistortionPrint();
  std::ranges::copy(kChartDistances, aps->chartDistance);
  GetAFPeakLimits(&aps->infdPeak, &aps->mcupPeak);
  aps->afCalChartDistance = Monolithic::FocusChartDistance(aps->cameraModule);
  return 0;
}

void CNVMParserV1::DistortionApsDecode(sApsCalData* aps) const {
  const auto stored = pDistCal.As<DistortionSection>();
  aps->EFL = ToQ16(stored.efl);
  aps->singleModulePFL = stored.pfl[stored.kMetreChart][stored.kInFocus];
  aps->dynamicDistortionFactor_m = stored.apsModelLinearM;
  aps->dynamicDistortionFactor_b = stored.apsModelLinearB;
  aps->pflZEstimate = stored.zEstimate[stored.kMetreChart];
  aps->PFL_Temp_Delta = stored.sensorTemp[stored.kMetreChart];
  std::ranges::copy(stored.zEstimate, aps->chartZEstimate);
}

void CNVMParserV1::NoDistortionPrint() const {
  outputter_("Some APS data not updated due to distortion calibration data not available.\n");
}

int CNVMParserV1::GetDistortionCalData(sDistortionCalData* data) const {
  if (!data) return 1;
  *data = distortion_;
  return 0;
}

int CNVMParserV1::GetExtBaseCalData(sExtBaseCalData* data) const {
  if (!data || !pExtCal) return 1;
  *data = extrinsic_;
  return 0;
}

int CNVMParserV1::GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const {
  return FpdcDecode({}, revision, coeffs, crcValid);
}

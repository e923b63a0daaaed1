#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ColorSections.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

struct CNVMParserColorAFCal::Focus : FocusValues {};

namespace {

void RenameLog(const char* className, Bytes section, int revision, int base) {
  CLogger::Print("%s pColorAFCal = %p version = 0x%x, NOTE only name change to version 0x%x\n", className,
                 section.Address(), revision, base);
}

void ShadingLog(const char* className, Bytes section, int revision) {
  CLogger::Print("%s pColorShading = %p version = 0x%x\n", className, section.Address(), revision);
}

}  // namespace

CNVMParserColorAFCal::CNVMParserColorAFCal(const Origin& origin, const char* className, std::size_t focusOffset)
    : CNVMParserColorAFCalBase(origin), focusOffset_(focusOffset) {
  static_assert(Focus::kFirstGeneration + offsetof(Focus, sag) == 60);
  CLogger::Print("%s pColorAFCal = %p version = 0x%x\n", className, pNVM.Address(), pNVM[0]);
}

CNVMParserColorAFCal::Focus CNVMParserColorAFCal::FocusRead() const { return pNVM.As<Focus>(focusOffset_); }

int CNVMParserColorAFCal::GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                         std::uint16_t* rgD50) const {
  if (!container_.GetColorCalOverride(bgA, bgD50, rgA, rgD50)) ColorRatiosDecode(pNVM, bgA, bgD50, rgA, rgD50);
  return 0;
}

int CNVMParserColorAFCal::GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  const Focus focus = FocusRead();
  const int offset = CodesAreSigned() ? kMiddleCode : 0;
  *infinity = static_cast<std::uint16_t>(focus.infinityLimit + offset);
  *macro = static_cast<std::uint16_t>(focus.macroLimit + offset);
  return 0;
}

void CNVMParserColorAFCal::GetOISCalFromColorAFCal(sOisCalData* ois) const { FocusRead().ResonancesStoreIn(ois); }

CNVMParserColorAFCalV3::CNVMParserColorAFCalV3(const Origin& origin)
    : CNVMParserColorAFCal(origin, "CNVMParserColorAFCalV3", Focus::kFirstGeneration) {}

bool CNVMParserColorAFCalV3::CodesAreSigned() const {
  return IsOneOf(container_.GetBuildInfoCameraProject(), {kWide23, kTele24, kWide25, kWideXKQ, kTele36, kWideKJQ});
}

int CNVMParserColorAFCalV3::GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro, std::uint16_t* third) const {
  *infinity = *macro = *third = 0;
  if (!CodesAreSigned() && container_.GetBuildInfoCameraProject() != kTele26) return 1;
  const Focus focus = FocusRead();
  const int offset = CodesAreSigned() ? kMiddleCode : 0;
  *infinity = static_cast<std::uint16_t>(focus.infinityPeak + offset);
  *macro = static_cast<std::uint16_t>(focus.macroPeak + offset);
  return 0;
}

int CNVMParserColorAFCalV3::GetAPSCalFromColorAFCal(sApsCalData* aps) const {
  SagDecode(FocusRead(), container_.GetBuildInfoCameraProject(), aps);
  return GetAFPeakLimits(&aps->infdPeak, &aps->mcupPeak, &aps->peak3);
}

CNVMParserColorAFCalV4::CNVMParserColorAFCalV4(const Origin& origin) : CNVMParserColorAFCalV3(origin) {
  constexpr const char* kClass = "CNVMParserColorAFCalV4";
  const auto head = pNVM.As<ColorHead>();
  const bool mislabelled = head.revision == 1 && head.marker == '#';
  if (mislabelled && IsMislabelledXKQ(container_))
    CLogger::Print("%s Pellan XKQ-R R8814 revision is written incorrectly as 0x%x, changing to 0x4\n", kClass, 1);
  else if (mislabelled)
    CLogger::Print("Unexpected build info for ColorAFCal\n");
  RenameLog(kClass, pNVM, mislabelled ? 4 : head.revision, 3);
}

CNVMParserColorAFCalV5::CNVMParserColorAFCalV5(const Origin& origin) : CNVMParserColorAFCalV4(origin) {
  RenameLog("CNVMParserColorAFCalV5", pNVM, pNVM[0], 4);
}

CNVMParserColorAFCal_H2V1::CNVMParserColorAFCal_H2V1(const Origin& origin)
    : CNVMParserColorAFCal(origin, "CNVMParserColorAFCal_H2V1", Focus::kSecondGeneration) {}

bool CNVMParserColorAFCal_H2V1::CodesAreSigned() const {
  return IsOneOf(container_.GetBuildInfoCameraProject(), {kWideKJQ, kTele54});
}

int CNVMParserColorAFCal_H2V1::GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro,
                                               std::uint16_t* third) const {
  *infinity = *macro = *third = 0;
  if (!CodesAreSigned()) return 1;
  const Focus focus = FocusRead();
  *infinity = static_cast<std::uint16_t>(focus.infinityPeak + kMiddleCode);
  *macro = static_cast<std::uint16_t>(focus.macroPeak + kMiddleCode);
  *third = static_cast<std::uint16_t>(focus.thirdPeak + kMiddleCode);
  return 0;
}

int CNVMParserColorAFCal_H2V1::GetAPSCalFromColorAFCal(sApsCalData* aps) const {
  aps->vcmSagUmStereo = StereoSag(*aps, 0);
  aps->vcmSagUm = FocusRead().sag;
  return GetAFPeakLimits(&aps->infdPeak, &aps->mcupPeak, &aps->peak3);
}

CNVMParserColorAFCal_H2V2::CNVMParserColorAFCal_H2V2(const Origin& origin) : CNVMParserColorAFCal_H2V1(origin) {
  CLogger::Print("%s pColorAFCal = %p version = 0x%x, NOTE based on version 0x%x\n", "CNVMParserColorAFCal_H2V2",
                 pNVM.Address(), pNVM[0], 1);
}

CNVMParserOverrideCal::CNVMParserOverrideCal(const Origin& origin, const char* className)
    : CNVMParserOverrideCalBase(origin) {
  CLogger::Print("%s pOverrideCal = %p version = 0x%x\n", className, pNVM.Address(), pNVM[0] >> 2);
}

int CNVMParserOverrideCal::GetColorCalOverride(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                               std::uint16_t* rgD50) const {
  constexpr std::uint8_t kDisabled = 0x01;
  if (pNVM[0] & kDisabled) return 0;
  ColorRatiosDecode(pNVM, bgA, bgD50, rgA, rgD50);
  CLogger::Print("%s line %d Overriding color cal\n", __func__, 59);
  return 1;
}

CNVMParserColorReCal::CNVMParserColorReCal(const Origin& origin, const char* className, AeRatioOffset aeRatio)
    : CNVMParserColorReCalBase(origin), aeRatio_(aeRatio) {
  CLogger::Print("%s pDualColorReCal = %p version = 0x%x\n", className, pNVM.Address(), pNVM[0]);
}

int CNVMParserColorReCal::GetDualColorReCalData(sDualColorReCalData* data) const {
  *data = ColorReCalDecode(pNVM, aeRatio_);
  return 0;
}

int CNVMParserColorReCal::Info() const {
  const sDualColorReCalData data = ColorReCalDecode(pNVM, aeRatio_);
  const auto head = pNVM.As<ColorReCalHead>();
  AddressInfo("  pDualColorReCal     %p / %3d\n");
  outputter_("\n");
  outputter_("    Dual Color ReCal Data\n");
  outputter_("        Revision      %d\n", head.revision);
  outputter_("        Mode          %d\n", data.Mode);
  outputter_("        D50_R_G       %f\n", head.rg.stored / 2048.0);
  outputter_("        D50_B_G       %f\n", head.bg.stored / 2048.0);
  outputter_("        D50_AE_ratio  %f\n", data.D50_AE_ratio);
  return 0;
}

int CNVMParserColorShading::GetLSC(std::uint8_t* table) const {
  const auto head = pNVM.As<ShadingHead>();
  pNVM.From(sizeof head).CopyTo(table, GetLSCSize());
  const std::size_t checked = GetLSCSize() + CheckedBytesAfterTable();
  return head.Flags() != 0 && sizeof head + checked <= pNVM.Size() && ShadingCrc(pNVM, checked) == head.crc;
}

int CNVMParserColorShading::GetLSCRevision(std::uint8_t* revision) const {
  *revision = pNVM[0] >> 2;
  return 0;
}

CNVMParserColorShadingV1::CNVMParserColorShadingV1(const Origin& origin) : CNVMParserColorShading(origin) {
  ShadingLog("CNVMParserColorShadingV1", pNVM, pNVM[0] >> 2);
}

CNVMParserColorShadingV2::CNVMParserColorShadingV2(const Origin& origin) : CNVMParserColorShading(origin) {
  CLogger::Print("CNVMParserColorShadingV2::%s pColorShading = %p version = 0x%x\n", __func__, pNVM.Address(),
                 pNVM[0] >> 2);
}

CNVMParserColorShading_H2::CNVMParserColorShading_H2(const Origin& origin, const char* className)
    : CNVMParserColorShading(origin) {
  ShadingLog(className, pNVM, pNVM.As<ShadingHead>().Revision());
}

std::size_t CNVMParserColorShading_H2::GetLSCSize() const {
  const auto head = pNVM.As<ShadingHead>();
  return kPlanes * head.columns * head.rows;
}

int CNVMParserColorShading_H2::GetLSCRevision(std::uint8_t* revision) const {
  *revision = pNVM.As<ShadingHead>().Revision();
  CLogger::Print("%d,%s, 0x%x\n", __LINE__, __func__, *revision);
  return 0;
}

std::size_t CNVMParserColorShading_H2V3::CheckedBytesAfterTable() const {
  return container_.GetBuildInfoCameraProject() == kProject53 && container_.GetBuildInfoCameraBuild() == 'P' ? 640 : 0;
}

// Modes, register lists and read-out windows of the IMX343.

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

using Lists = CImageSensorIMX343::RegisterLists;

// The lists of all kinds of module have the same lengths.
constexpr Lists kFirstRevisionLists = {.modes = 9, .modePairs = 98, .commonPairs = 556};
constexpr Lists kLists = {.modes = 9, .modePairs = 274, .commonPairs = 403};

// Versions have a byte each for the major, minor and patch number.
constexpr std::uint32_t ZLV_VERSION = 0x00'09'09, QFX_VERSION = 0x00'09'09;
constexpr std::uint32_t ZLVE_VERSION = 0x02'07'00, ZLVE_198_VERSION = 0x02'07'02;
constexpr std::uint32_t ZLVE_VERSION_P3 = 0x03'02'00, ZLVE_198_VERSION_P3 = 0x03'02'02;
constexpr std::uint32_t ZLVF_VERSION = 0x02'07'00, ZLVF_198_VERSION = 0x02'07'02;
constexpr std::uint32_t ZLVF_VERSION_P3 = 0x03'02'00, ZLVF_198_VERSION_P3 = 0x03'02'02;
constexpr std::uint32_t QFX_ES2_VERSION = 0x02'07'00, QFX_ES2_198_VERSION = 0x02'07'02;
constexpr std::uint32_t QFX_ES2_VERSION_P3 = 0x03'04'00, QFX_ES2_198_VERSION_P3 = 0x03'04'02;

// Modules from build step P3 on get a patch after the mode's list.
constexpr std::uint16_t kPatchRegisters[] = {0x4905, 0x448A, 0x48CB, 0x448E, 0x4915, 0x44A2, 0x48DB, 0x44A6,
                                             0x4925, 0x492D, 0x44BA, 0x44C6, 0x48EB, 0x44BE, 0x44CA, 0xD945};
constexpr std::uint8_t kPatchZLVE[] = {0x3B, 0x0D, 0x1C, 0x0F, 0x39, 0x0C, 0x1E, 0x10,
                                       0x46, 0x46, 0x0B, 0x0B, 0x1D, 0x13, 0x13};
constexpr std::uint8_t kPatchZLVF[] = {0x3C, 0x0F, 0x1D, 0x0A, 0x3A, 0x0E, 0x1E, 0x0D,
                                       0x4A, 0x4A, 0x0E, 0x0E, 0x1D, 0x0F, 0x0F};
constexpr std::uint8_t kPatchQFX[] = {0x3D, 0x0E, 0x1D, 0x0B, 0x3C, 0x0C, 0x1F, 0x0D,
                                      0x47, 0x47, 0x0B, 0x09, 0x1B, 0x08, 0x08, 0x40};

struct ModuleKind {
  const char* name;
  std::uint32_t versions[2][2];  // before and from P3; for pixel-clock choice 1 and for the others
  std::uint8_t firstPatchedStep;
  std::span<const std::uint8_t> patch;
};
constexpr ModuleKind kZLVE = {
    "ZLVE ES2 Sensor", {{ZLVE_VERSION, ZLVE_198_VERSION}, {ZLVE_VERSION_P3, ZLVE_198_VERSION_P3}}, 42, kPatchZLVE};
constexpr ModuleKind kZLVF = {
    "ZLVF ES2 Sensor", {{ZLVF_VERSION, ZLVF_198_VERSION}, {ZLVF_VERSION_P3, ZLVF_198_VERSION_P3}}, 46, kPatchZLVF};
constexpr ModuleKind kQFX = {"QFX ES2 Sensor",
                             {{QFX_ES2_VERSION, QFX_ES2_198_VERSION}, {QFX_ES2_VERSION_P3, QFX_ES2_198_VERSION_P3}},
                             40,
                             kPatchQFX};

bool IsPatched(const ModuleKind& kind, std::uint8_t step, std::uint8_t build) {
  constexpr std::uint8_t kLastPatchedBuild = 0x2F;
  return (step >= kind.firstPatchedStep || (&kind == &kZLVE && (step == 36 || step == 37))) &&
         build <= kLastPatchedBuild;
}

}  // namespace

CImageSensorIMX343::ModeTable CImageSensorIMX343::ModesOf(std::uint64_t choice) const {
  return IsFirstRevision() ? chip_.firstRevisionModes : choice == 1 ? chip_.model.modes : chip_.modes198;
}

std::uint64_t CImageSensorIMX343::PixFreqGet(std::uint64_t choice) const {
  return std::uint64_t{kClocksPerPixel} * ModesOf(choice)[configIndex_].pixelClock;
}

void CImageSensorIMX343::ConfigUpdate(std::uint64_t config) {
  if (!ModeTake(config)) return;
  programmedRows_.start = kNoConfig;
  sifrSkipRatio_ = sifrOn_ = IsSifrOnGet(config);
  const Integration integration = IntegrationOf(configIndex_);
  integrationMargin_ = integration.margin;
  integrationMask_ = integration.mask;
}

CImageSensorIMX343::Integration CImageSensorIMX343::IntegrationOf(std::uint32_t config) const {
  const sCImageSensorConfig& mode = *ConfigGet(config);
  return mode.binH && mode.binV ? Integration{24, kBinnedIntegrationMask} : Integration{14, kIntegrationMask};
}

int CImageSensorIMX343::ConfigSet(std::uint64_t config) {
  ConfigUpdate(config);
  if (config >= Modes().size()) return 1;
  InitSettingsSet(Mode().regListIndex);
  OutputConfigure();
  ImageStreamEnable();
  ThumbnailSet(thumbnailDecimation_[0], thumbnailDecimation_[1]);
  RegistersQueue({{kThumbnail, 0}, {kSecondThumbnail, 0}});
  FlashHiPeriod1Line();
  MultiDeviceSyncConfig();
  return 0;
}

void CImageSensorIMX343::OutputConfigure() { OutputSizeSet(Mode().outputWidth, Mode().outputHeight); }

std::uint32_t CImageSensorIMX343::ListModeOf(std::uint32_t regListIndex) const {
  return IsFirstRevision() && regListIndex == 8 ? 3 : regListIndex;
}

void CImageSensorIMX343::ModeListSend(const RegisterLists& lists, std::uint32_t regListIndex) {
  if (regListIndex < lists.modes)
    MadeListSend(ModeListMake(ListModeOf(regListIndex), kClocksPerPixel), lists.modePairs);
}

int CImageSensorIMX343::InitSettingsSet(std::uint32_t regListIndex) {
  constexpr std::uint8_t kVersionZLVE = 14;
  Reset();
  const bool zlv = LegacyProject() == Nvm::kWide25;
  const ModuleKind& kind = !zlv ? kQFX : Build(kVersion) == kVersionZLVE ? kZLVE : kZLVF;
  const bool patched = !IsFirstRevision() && IsPatched(kind, Build(kBuildStep), Build(kBuild));
  if (IsFirstRevision()) {
    RegisterSetPrint(zlv ? "ZLV ES1 Sensor" : "QFX ES1 Sensor", ConfigurationCode(), zlv ? ZLV_VERSION : QFX_VERSION,
                     regListIndex);
    if (zlv) CLogger::Print("Send ZLV ES1 cfg: 0x%x\n", regListIndex);
  } else {
    RegisterSetPrint(kind.name, ConfigurationCode(), kind.versions[patched][Uses198()], regListIndex);
  }

  const Lists& lists = IsFirstRevision() ? kFirstRevisionLists : kLists;
  MakerListSend(lists.commonPairs);
  linkParameters_ = {.steps = 0x0210};
  linkUpdate_ = linkSleeps_ = 1;
  ModeListSend(lists, regListIndex);
  for (std::size_t i = 0; patched && i < kind.patch.size(); ++i) RegOneByteUpdate(kPatchRegisters[i], kind.patch[i]);

  MipiFreqConfigSet(mipiFreqIndex_);
  RegOneWordUpdate(kLinkRate, linkRates_[mipiFreqIndex_]);
  TimingReadBack();
  SetHSOutputReg(driveLevel_);
  RegistersUpdate({{0x300F, 0x15}, {0x5204, 0}});
  return 0;
}

void CImageSensorIMX343::GetRegisterValues(RegisterValues* out) const { RegisterValuesFill(out, 0x0B); }

void CImageSensorIMX343::RegisterValuesFill(RegisterValues* out, std::uint8_t defaultEndRowHigh) const {
  for (std::uint32_t config = 0; config < Modes().size(); ++config)
    out[config] = RegisterValuesOf(ModeListMake(ListModeOf(config), kClocksPerPixel), defaultEndRowHigh);
}

// The sensor reads whole groups of four rows.
void CImageSensorIMX343::ReadOutSizeSet(bool window, std::uint16_t, std::uint16_t, std::uint16_t yStart,
                                        std::uint16_t yEnd, bool) {
  constexpr std::uint32_t kAlignment = 4;
  const sCImageSensorConfig& mode = Mode();
  if (window && (mode.binH || mode.binV)) return;
  std::uint16_t cropX, cropY;
  SensorDigitalCropGet(&cropX, &cropY);
  const std::uint32_t image = mode.outputHeight >> IsSifrOnGet(configIndex_);
  const std::uint32_t first = window ? yStart : mode.cropY;
  const std::uint32_t read = window ? yEnd - yStart + 1 : image << mode.binV;
  const Rows rows = {RoundDown(first, kAlignment), RoundUp(first + read, kAlignment) - 1};
  if (!window) readOutHeight_ = rows.end - rows.start + 1;
  // A caller's window begins with the rows that the digital crop drops.
  if (RowsProgram(rows, window ? read - std::min<std::uint32_t>(read, cropY) : image, !window)) quietTimeStale_ = true;
}

bool CImageSensorIMX343::RowsProgram(const Rows& rows, std::uint32_t height, bool alsoRead) {
  if (rows == programmedRows_) return false;
  std::uint8_t burst[10];
  OneWordUpdateQueue(kOutputHeight, static_cast<std::uint16_t>(height));
  RowsQueue(rows.start, rows.end, alsoRead, burst);
  if (TriggerInBlanking() != BUS_OK) return false;
  readOutHeight_ = rows.end - rows.start + 1;
  programmedRows_ = rows;
  return true;
}

std::uint32_t CImageSensorIMX343::FrameSizeQuery(std::uint32_t lines, bool roundUp) const {
  return roundUp ? RoundUp(lines, 2) : lines & kLinesMask;
}

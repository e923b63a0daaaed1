#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamProcKelbo1State.h"
#include "camfirm/service/CROIService.h"

using namespace DIDuv;

namespace {

enum eProperty : std::uint32_t {
  kMode = 0x1b01,
  kDebugOptions = 0x1b02,
  kPrivateDebug = 0x1b03,
  kDrawFaces = 0x1b04,
  kSaveInputCount = 0x1b05,
  kUnitTestInput = 0x1b06,
  kBitPerfect = 0x1b07,
  kAttributeTest = CAICamProcKelbo1::kPropertyAttributeTest,
  kProfileClear = 0x1b0a,
  kFrameDecimation = 0x1b0b,
  kEnable = 0x1b0c,
  kAttributeBatches = 0x1b0d,
  kTrackerBatches = 0x1b0e,
  kNotifyTimeout = 0x1b0f,
  kOfflineEvaluation = 0x1b10,
  kSaveIntermediate = 0x1b11,
  kOriginalWidth = 0x1b12,
  kOriginalHeight = 0x1b13,
  kAttributesOn = 0x1b14,
  kTracking = 0x1b15,
  kAssociationOnly = 0x1b16,
  kSkipRestore = 0x1b17,
  kExternalInput = 0x1b20,
  kCornerFaces = 0x1b40,
  kOneShotTest = 0x1b50,
  kDisplayOptions = 0x1b60,
};

constexpr bool Bit(std::uint32_t value, int bit) { return value >> bit & 1; }

void FacesDraw(int logLevel) {
  CROIService* service = CROIService::instance;
  if (!service) return;
  service->displayControl.enable = 1 << ROI_FACES;
  service->displayControl.secondRect = true;
  service->DbgLevelSet(logLevel);
}

void DisplayOptionsSet(std::uint32_t value) {
  if (!CROIService::instance) return;
  sROIDisplayControl& display = CROIService::instance->displayControl;
  display.saliency = Bit(value, 0);
  display.saliencyHalfScale = value >> 4 & 0xf;
  display.saliencyMargin = value >> 8 & 0xfff;
  display.saliencyCorner = static_cast<sROIDisplayControl::eCorner>(value >> 20 & 3);
  display.saliencyAspect = static_cast<std::int8_t>(value >> 24);
}

}  // namespace

int CAICamProcKelbo1::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  if (code == kCmdPropertyWrite) CmdPropertyWrite(PropertyOf(data));
  if (code == kCmdPropertyWrite || code == kCmdReserved) return 0;
  CLogger::Print("DIDuv unrecognized cmd %zu\n", static_cast<std::size_t>(code));
  return kFailed;
}

void CAICamProcKelbo1::CmdPropertyWrite(const PropertyRecord& record) {
  static constexpr struct {
    eProperty id;
    bool ControlBlock::*flag;
    const char* name;
  } kSwitches[] = {
      {kUnitTestInput, &ControlBlock::unitTestInput, "unitTestInput"},
      {kBitPerfect, &ControlBlock::testBitPerfect, "testBitPerfect"},
      {kOfflineEvaluation, &ControlBlock::offlineEvalMode, "offlineEvalMode"},
      {kSaveIntermediate, &ControlBlock::saveIntermediateOutput, "saveIntermediateOutput"},
      {kTracking, &ControlBlock::enableTrk, "enableTrk"},
      {kAssociationOnly, &ControlBlock::enableDaOnly, "enableDaOnly"},
      {kSkipRestore, &ControlBlock::skipTrkRestoreExtState, "skipTrkRestoreExtState"},
      {kExternalInput, &ControlBlock::loadExternalArgb, "loadExternalArgb"},
      {kCornerFaces, &ControlBlock::appendCornerFaces, "appendCornerFaces"},
  };
  if (record.channel >= resource_->channelCount) return;
  ControlBlock& control = resource_->channels[record.channel].control;
  const std::uint32_t value = record.value;
  for (const auto& [id, flag, name] : kSwitches)
    if (id == record.id) CLogger::Print("%s = %d\n", name, control.*flag = value != 0);

  switch (record.id) {
    case kMode:
      control.mode1 = value == 1;
      control.bypass = value == 2;
      break;
    case kDebugOptions:
      DebugOptionsSet(control, value);
      break;
    case kPrivateDebug:
      if (Bit(value, 0)) DbgLevelsSet(kDbgVerbose);
      CLogger::Print("\t Priv Debug %d\n", control.profileSummary = Bit(value, 1));
      break;
    case kDrawFaces:
      if (value != 0) FacesDraw(static_cast<int>(value));
      break;
    case kSaveInputCount:
      CLogger::Print("saveInputCount = %d\n", control.saveInputCount = value);
      break;
    case kAttributeTest:
      control.enableAttrOfflineTest = Bit(value, 2);
      if (control.enableAttrOfflineTest) control.enableAttr = Bit(value, 1);
      CLogger::Print("\t enableAttrOfflineTest attrEn %d\n", control.enableAttrOfflineTest);
      CLogger::Print("\t enableAttr %d\n", control.enableAttr);
      break;
    case kProfileClear:
      resource_->profile.clear();
      resource_->profile.summary(255);
      break;
    case kFrameDecimation:
      CLogger::Print("frameDecimation = %d\n", control.frameDecimation = static_cast<std::uint8_t>(value));
      break;
    case kEnable:
      if (!enabled_) Enable();
      break;
    case kAttributeBatches:
    case kTrackerBatches:
      CLogger::Print("\t KelboAttr MpEn %x\n",
                     (record.id == kTrackerBatches ? control.trkBatchMask : control.attrBatchMask) =
                         static_cast<std::uint16_t>(value));
      break;
    case kNotifyTimeout:
      control.notifyTimeout = value != 0;
      break;
    case kOriginalWidth:
      CLogger::Print("NOT SUPPORTED: originalImageWidth \n");
      break;
    case kOriginalHeight:
      CLogger::Print("NOT SUPPORTED: originalImageHeight \n");
      break;
    case kAttributesOn:
      if (control.enableAttrOfflineTest) {
        CLogger::Print("CISP_CMD_CH_FACE_DETECTION_CONFIG_SET enableAttr ignored during offline testing");
      } else {
        CLogger::Print("CISP_CMD_CH_FACE_DETECTION_CONFIG_SET enableAttr = %d\n", control.enableAttr = value != 0);
      }
      break;
    case kOneShotTest:
      CLogger::Print("Trigger kelbo one shot bitperfect test\n");
      break;
    case kDisplayOptions:
      DisplayOptionsSet(value);
      break;
  }
}

void CAICamProcKelbo1::DebugOptionsSet(ControlBlock& control, std::uint32_t value) {
  enum { kDraw = 0, kDetails = 1, kBypass = 2, kReplay = 3, kDebug = 4, kAssociate = 5, kTrack = 6, kRestart = 9 };
  if (Bit(value, kDraw)) FacesDraw(1);
  if (Bit(value, kDetails)) DbgLevelsSet(kDbgDetails);
  for (const int mode : {kTrack, kAssociate, kRestart}) {
    if (!Bit(value, mode)) continue;
    control.enableTrk = true;
    control.enableDaOnly = mode != kTrack;
    control.restart |= mode == kRestart;
    CLogger::Print("\t enableTrk %d DaOnly %d Restart %d\n", control.enableTrk, control.enableDaOnly, control.restart);
  }
  control.bypass = Bit(value, kBypass);
  control.metaEnableDebug = Bit(value, kDebug);
  control.metaEnableReplay = resource_->channels[0].control.metaEnableReplay =
      Bit(value, kReplay) || control.metaEnableDebug;
  CLogger::Print("\t Draw Face %d\n", Bit(value, kDraw));
  CLogger::Print("\t Bypass DiDuv %d\n", control.bypass);
  CLogger::Print("\t metaEnableReplay %d\n", control.metaEnableReplay);
  CLogger::Print("\t metaEnableDebug %d\n", control.metaEnableDebug);
}

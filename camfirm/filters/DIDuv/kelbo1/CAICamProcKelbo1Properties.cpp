// The filter's properties. Most serve tests: they choose what the networks get, which of them run, and what is drawn or
// saved.

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamProcKelbo1State.h"
#include "camfirm/filters/DIDuv/kelbo1/DIDuvProperties.h"
#include "camfirm/service/CROIService.h"

using namespace DIDuv;

namespace {

// The shift binds tighter than the mask, so this picks one bit: for value 6, bit 1 gives true and
// bit 0 gives false.
constexpr bool Bit(std::uint32_t value, int bit) { return value >> bit & 1; }

// Does nothing until the region-of-interest service exists. The enable mask is assigned, not
// merged, so drawing faces turns off whatever other layers were selected there.
void FacesDraw(int logLevel) {
  CROIService* service = CROIService::instance;
  if (!service) return;
  service->displayControl.enable = 1 << ROI_FACES;
  service->displayControl.secondRect = true;
  service->DbgLevelSet(logLevel);
}

// Unpacks one word into five display fields: bit 0, bits 4 to 7, bits 8 to 19, bits 20 to 21, and
// a signed top byte. For 0xFF201031 they are on, 3, 16, corner 2 and aspect -1.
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
  const CChannelCmd command(data);
  if (code == DIDuvCmd::PropertyWrite::kCode)
    CmdPropertyWrite(command.Channel(), command.Get<DIDuvCmd::PropertyWrite>());
  // The sender gets 0 for a property write even if its channel is out of range or its id is
  // unknown, because CmdPropertyWrite returns nothing.
  if (code == DIDuvCmd::PropertyWrite::kCode || code == DIDuvCmd::Reserved::kCode) return 0;
  CLogger::Print("DIDuv unrecognized cmd %zu\n", static_cast<std::size_t>(code));
  return kFailed;
}

void CAICamProcKelbo1::CmdPropertyWrite(std::uint64_t channel, DIDuvCmd::PropertyWrite property) {
  // Plain on/off properties need only a row here: the member pointer tells which flag to set, and
  // any nonzero value sets it. The switch below handles the ids that need more than that.
  static constexpr struct {
    eDIDuvProperty id;
    bool ControlBlock::*flag;
    const char* name;
  } kSwitches[] = {
      {DIDUV_PROPERTY_UNIT_TEST_INPUT, &ControlBlock::unitTestInput, "unitTestInput"},
      {DIDUV_PROPERTY_BIT_PERFECT, &ControlBlock::testBitPerfect, "testBitPerfect"},
      {DIDUV_PROPERTY_OFFLINE_EVALUATION, &ControlBlock::offlineEvalMode, "offlineEvalMode"},
      {DIDUV_PROPERTY_SAVE_INTERMEDIATE, &ControlBlock::saveIntermediateOutput, "saveIntermediateOutput"},
      {DIDUV_PROPERTY_TRACKING, &ControlBlock::enableTrk, "enableTrk"},
      {DIDUV_PROPERTY_ASSOCIATION_ONLY, &ControlBlock::enableDaOnly, "enableDaOnly"},
      {DIDUV_PROPERTY_SKIP_RESTORE, &ControlBlock::skipTrkRestoreExtState, "skipTrkRestoreExtState"},
      {DIDUV_PROPERTY_EXTERNAL_INPUT, &ControlBlock::loadExternalArgb, "loadExternalArgb"},
      {DIDUV_PROPERTY_CORNER_FACES, &ControlBlock::appendCornerFaces, "appendCornerFaces"},
  };
  // The channel comes from the command, so it must be checked before it indexes the array. Out of
  // range, the write is dropped silently.
  if (channel >= resource_->channelCount) return;
  ControlBlock& control = resource_->channels[channel].control;
  const auto [id, value] = property;
  // The assignment sits inside the print call, so the line both stores the flag and logs the
  // stored value. Removing the log would remove the setting too.
  for (const auto& row : kSwitches)
    if (row.id == id) CLogger::Print("%s = %d\n", row.name, control.*row.flag = value != 0);

  switch (id) {
    case DIDUV_PROPERTY_MODE:
      // Only mode 2 bypasses the filter; any other value ends the bypass.
      control.bypass = value == 2;
      break;
    case DIDUV_PROPERTY_DEBUG_OPTIONS:
      DebugOptionsSet(control, value);
      break;
    case DIDUV_PROPERTY_PRIVATE_DEBUG:
      // Bit 0 can only raise the debug levels, and clearing it does not lower them. Bit 1 switches
      // the profile summary both on and off.
      if (Bit(value, 0)) DbgLevelsSet(kDbgVerbose);
      CLogger::Print("\t Priv Debug %d\n", control.profileSummary = Bit(value, 1));
      break;
    case DIDUV_PROPERTY_DRAW_FACES:
      // The value doubles as the service's log level. Zero leaves the drawing as it is.
      if (value != 0) FacesDraw(static_cast<int>(value));
      break;
    case DIDUV_PROPERTY_SAVE_INPUT_COUNT:
      // This is a budget, not a switch: PreProcessor counts it down by one for each input it
      // saves.
      CLogger::Print("saveInputCount = %d\n", control.saveInputCount = value);
      break;
    case DIDUV_PROPERTY_ATTRIBUTE_TEST:
      control.enableAttrOfflineTest = Bit(value, 2);
      // Bit 1 counts only while bit 2 holds the test on. So 6 tests with attributes on, 4 tests
      // with them off, and 2 ends the test and leaves enableAttr as it was.
      if (control.enableAttrOfflineTest) control.enableAttr = Bit(value, 1);
      CLogger::Print("\t enableAttrOfflineTest attrEn %d\n", control.enableAttrOfflineTest);
      CLogger::Print("\t enableAttr %d\n", control.enableAttr);
      break;
    case DIDUV_PROPERTY_PROFILE_CLEAR:
      // The profile belongs to the shared resource, so this clears the timings of all channels,
      // whichever one the command names.
      resource_->profile.clear();
      resource_->profile.summary(255);
      break;
    case DIDUV_PROPERTY_FRAME_DECIMATION:
      CLogger::Print("frameDecimation = %d\n", control.frameDecimation = static_cast<std::uint8_t>(value));
      break;
    case DIDUV_PROPERTY_ENABLE:
      if (!enabled_) Enable();
      break;
    case DIDUV_PROPERTY_ATTRIBUTE_BATCHES:
    case DIDUV_PROPERTY_TRACKER_BATCHES:
      // The conditional picks which mask is assigned, so both properties share one log line. Only
      // the low 16 bits of the value are kept.
      CLogger::Print("\t KelboAttr MpEn %x\n",
                     (id == DIDUV_PROPERTY_TRACKER_BATCHES ? control.trkBatchMask : control.attrBatchMask) =
                         static_cast<std::uint16_t>(value));
      break;
    case DIDUV_PROPERTY_NOTIFY_TIMEOUT:
      control.notifyTimeout = value != 0;
      break;
    case DIDUV_PROPERTY_ORIGINAL_WIDTH:
      CLogger::Print("NOT SUPPORTED: originalImageWidth \n");
      break;
    case DIDUV_PROPERTY_ORIGINAL_HEIGHT:
      CLogger::Print("NOT SUPPORTED: originalImageHeight \n");
      break;
    case DIDUV_PROPERTY_ATTRIBUTES_ON:
      // While the offline test runs, its own choice of enableAttr must hold, so the ordinary
      // setting is ignored rather than stored for later.
      if (control.enableAttrOfflineTest) {
        CLogger::Print("CISP_CMD_CH_FACE_DETECTION_CONFIG_SET enableAttr ignored during offline testing");
      } else {
        CLogger::Print("CISP_CMD_CH_FACE_DETECTION_CONFIG_SET enableAttr = %d\n", control.enableAttr = value != 0);
      }
      break;
    case DIDUV_PROPERTY_ONE_SHOT_TEST:
      CLogger::Print("Trigger kelbo one shot bitperfect test\n");
      break;
    case DIDUV_PROPERTY_DISPLAY_OPTIONS:
      DisplayOptionsSet(value);
      break;
  }
}

void CAICamProcKelbo1::DebugOptionsSet(ControlBlock& control, std::uint32_t value) {
  enum { kDraw = 0, kDetails = 1, kBypass = 2, kReplay = 3, kDebug = 4, kAssociate = 5, kTrack = 6, kRestart = 9 };
  if (Bit(value, kDraw)) FacesDraw(1);
  if (Bit(value, kDetails)) DbgLevelsSet(kDbgDetails);
  // The order matters, since later modes overwrite enableDaOnly: with bits 5 and 6 both set,
  // association only wins. Bit 9 also selects association only. With none of these bits set,
  // tracking keeps its earlier state.
  for (const int mode : {kTrack, kAssociate, kRestart}) {
    if (!Bit(value, mode)) continue;
    control.enableTrk = true;
    control.enableDaOnly = mode != kTrack;
    // The flag is merged, so a later word without bit 9 does not withdraw a restart.
    control.restart |= mode == kRestart;
    CLogger::Print("\t enableTrk %d DaOnly %d Restart %d\n", control.enableTrk, control.enableDaOnly, control.restart);
  }
  // From here on the flags are assigned outright, so a word that lacks a bit turns its option off.
  control.bypass = Bit(value, kBypass);
  control.metaEnableDebug = Bit(value, kDebug);
  // Debug metadata implies replay metadata: 0x10 turns both on, while 8 turns on replay alone.
  // Channel 0 gets the same replay flag, whichever channel was addressed.
  control.metaEnableReplay = resource_->channels[0].control.metaEnableReplay =
      Bit(value, kReplay) || control.metaEnableDebug;
  CLogger::Print("\t Draw Face %d\n", Bit(value, kDraw));
  CLogger::Print("\t Bypass DiDuv %d\n", control.bypass);
  CLogger::Print("\t metaEnableReplay %d\n", control.metaEnableReplay);
  CLogger::Print("\t metaEnableDebug %d\n", control.metaEnableDebug);
}

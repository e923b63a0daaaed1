// The properties of a channel, most of which are switches for debugging. An unknown one is accepted without effect.

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "camfirm/drivers/VIS/CVisCtrlDrv.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

using namespace algoctl;

namespace {

// A property is looked up first in a table of plain flags, which reading and writing share, and
// then among the few that need more than a flag. Writing can also reach drivers, the trace mask
// and the stepping of multi-step frames. Stepping rests on manualStep and stepGoCount: StepGo
// turns it on and hands out steps, and kPropertyManualStepOff ends it and releases a channel that
// is held between steps.
constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControlCmd";

// Returns the flag that the property reads and writes, or null.
bool* FlagOf(sAlgoControlChDescr& ch, std::uint32_t id) {
  // The table points into this channel's own fields. A property listed here can be read and
  // written without any further code, and needs a case below only for additional effects.
  const std::pair<Property, bool*> flags[] = {
      {kPropertyDepth, &ch.vision.pdeEnPreview},
      {kPropertyDepthMap, &ch.vision.dpmEnable},
      {kPropertyVisionFlag, &ch.vision.visionControl},
      {kPropertyRawBlockDebug, &ch.raw.rawBlockDebug},
      {kPropertyStaticClut, &ch.colour.staticClutEnable},
      {kPropertyDepthFromScaler, &ch.vision.visMasterChannel},
      {kPropertyLtmMetaData, &ch.ltm.ltmMetaDataEnable},
      {kPropertyLtmStatsSuppress, &ch.ltm.ltmStatsSuppress},
      {kPropertyDepthGdcDynamic, &ch.vision.pdeGdcDynamic},
      {kPropertyRawResize, &ch.vision.rawResize},
      {kPropertyKeyPoints, &ch.vision.keyPointEnable},
  };
  for (const auto& [property, flag] : flags)
    if (property == id) return flag;
  return nullptr;
}

// Between two steps the channel is ready only while it waits for the host.
bool IsStepWaiting(sAlgoControlChDescr& ch) {
  return ch.msInfo.mode != MULTI_STEP_NONE && ch.State() == kReady && ch.PassEntry(ch.frame.stillInProgress);
}

// The low four bits of the value name a topic, and any of the next four switches it on.
void TraceControl(std::uint32_t& traceMask, std::uint32_t value) {
  constexpr std::uint32_t kHelp = 101;
  if (value != kHelp) {
    // The low digit picks the bit and the high digit its state: 0x13 sets bit 3 and 0x03 clears
    // it. The help value 101 is 0x65, so that spelling cannot switch bit 5 on, but 0x15 can.
    const std::uint32_t topic = 1u << (value & 0x0F);
    traceMask = value & 0xF0 ? traceMask | topic : traceMask & ~topic;
    return;
  }
  for (const char* line : {"debugging tracing control property value for different use cases:\n", "  0x10: stillCap\n",
                           "  0x11: multiPass\n", "  0x12: cmd\n", "  0x13: io\n", "  0x14: gdc\n", "  0x15: depth\n",
                           "  0x16: awbreflow\n", "  0x17: negStats\n", "  0x18: hdrScore\n"})
    CLogger::Print("%s", line);
}

}  // namespace

int CAlgoControl::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return Execute(Code::PropertyWrite, channel, [&](Channel& ch) { CmdPropertyWrite(ch, id, value); });
}

int CAlgoControl::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  return Execute(Code::PropertyRead, channel, [&](Channel& ch) {
    // An unknown property leaves the caller's value as it was, so the caller should set it
    // beforehand.
    if (const bool* flag = FlagOf(ch, id)) *value = *flag;
    if (id == kPropertyStabilisation) *value = ch.out.besVisOn;
    if (id == kPropertyWarpOverride) *value = ch.out.besVisEffective;
  });
}

void CAlgoControl::CmdPropertyWrite(Channel& ch, std::uint32_t id, std::uint32_t value) {
  constexpr std::uint32_t kUnchanged = ~0u;
  const bool on = value != 0;
  // The switch still runs after a flag was found. Depth relies on this, since the table sets its
  // preview flag and the case below its still flag, while a read returns the preview flag alone.
  if (bool* flag = FlagOf(ch, id)) *flag = on;
  switch (id) {
    case kPropertyDepth:
      ch.vision.pdeEnStill = on;
      break;
    case kPropertyFixedCropOrigin:
      // The window call takes origin and size together, so the all-ones word fills the place of
      // the one this property does not set.
      if (distDrv) distDrv->DbgFixedCropWindow(value, kUnchanged);
      break;
    case kPropertyFixedCropSize:
      if (distDrv) distDrv->DbgFixedCropWindow(kUnchanged, value);
      break;
    case kPropertySqrtToneCurve:
      ch.colour.sqrtToneCurveEnable = on;
      break;
    case kPropertyRawResizeSensorMode:
      ch.vision.rawResizeSensorMode = value;
      break;
    case kPropertyStepGo:
      StepGo(ch, value);
      break;
    case kPropertyManualStepOff:
      ch.stepGoCount = 0;
      // The start is posted only if stepping was on and the channel is held between steps.
      // Otherwise a step could be started that nobody was holding back.
      if (std::exchange(ch.manualStep, false) && IsStepWaiting(ch)) ch.Post(kStartOfStep);
      break;
    case kPropertyReprocessAsStill:
      stillForReprocessType_ = on;
      break;
    case kPropertyTrace:
      TraceControl(traceMask_, value);
      break;
    case kPropertyRawOutputSuppressed:
      ch.defects.rawOutputSuppressed = on;
      break;
    case kPropertyStabilisation:
      ch.out.besVisOn = value;
      ch.visCtrlDrv->SwitchesSet(value & kVisEnable, value & kVisApply);
      break;
    case kPropertyWarpOverride:
      // The value is kept even without a driver, so PropertyRead can return it.
      ch.out.besVisEffective = value;
      if (ch.drv.besProcDrv) ch.drv.besProcDrv->SetWarpOverrideMode(value);
      break;
  }
}

// The first call makes the steps of a frame wait. Each later one lets `steps` of them run.
void CAlgoControl::StepGo(Channel& ch, std::uint32_t steps) {
  // The exchange turns stepping on and tells whether it was on already. The first call just stores
  // the count and posts nothing.
  if (!std::exchange(ch.manualStep, true)) {
    ch.stepGoCount = steps;
  } else if (ch.msInfo.mode == MULTI_STEP_NONE) {
    ALGO_ERROR("Not in multi-step processing mode!");
  } else if (ch.State() == kWaitingForGo) {
    ch.stepGoCount = 0;
  } else if (IsStepWaiting(ch)) {
    // The event posted next starts one step itself, so the count holds the rest: 3 steps leave 2.
    ch.stepGoCount = steps - 1;
    ch.Post(kStartOfStep);
  }
}

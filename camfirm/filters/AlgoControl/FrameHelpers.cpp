// Small calculations that the intake and several block setups share.

#include <cmath>

#include "camfirm/bases/StatMessages.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/MultiScaleLayout.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"
#include "camfirm/service/CPipelineDecimationService.h"

using namespace algoctl;

// Without the decimation service nothing is thinned out and each slot counts as due. The ratio,
// index and group that the service call takes are dropped here.
bool algoctl::IsSlotDue(std::uint32_t slot, const sMetaData& meta, float step) {
  CPipelineDecimationService* decimation = CPipelineDecimationService::instance;
  float ratio;
  int index = -1, group = -1;
  return !decimation ||
         decimation->IsSlotReadyToRun(slot, 0, meta.frameNumber, ratio, index, step, group, meta.chIndex);
}

// Does nothing without the service. The setting passed for depth is 2 while pdeEnPreview is set
// and 1 otherwise, so this has to run again after that switch changes.
void algoctl::DepthDecimationSet(const sAlgoControlChDescr& ch) {
  CPipelineDecimationService* decimation = CPipelineDecimationService::instance;
  int index = -1, group = 0;
  if (decimation)
    decimation->AddOrModifyOneConfig(CPipelineDecimationService::kDepth, ch.channel, 1, ch.vision.pdeEnPreview ? 2 : 1,
                                     index, group);
}

bool algoctl::IsFrontPairInSync(const sAlgoControlChDescr& ch) {
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  // Other channels get false whatever the configurator says, and so does the pair itself while
  // there is no configurator.
  return (ch.channel == kFrontChannel || ch.channel == kInfraredChannel) && system && system->FrontPairSyncGet();
}

void CAlgoControl::GenerateLuxAdaptiveParams(Channel& ch, const sMetaData& meta) {
  CLuxAdaptiveController& lux = *ch.luxController;
  // The level goes to the controller before the check for suspension, so it stays current while
  // adaptation is suspended. cnfKnob then keeps its last value.
  lux.SetLuxLevel(meta.ae.luxMean);
  if (ch.noise.luxAdaptationSuspended[LA_TABLE_CNF]) return;
  const sLAMode& mode = lux.laMode[LA_TABLE_CNF];
  // Any mode other than kAuto takes the manual level, and the measured light has no effect.
  ch.noise.cnfKnob = mode.mode == sLAMode::kAuto ? lux.CalculateKnobFromCurrentLux(LA_TABLE_CNF) : mode.manualLevel;
}

void CAlgoControl::MapColorRange(eCIspVOutputColorRangeModes mode, sCLRProcColorRangeSetting* setting) {
  constexpr std::uint32_t kLimitedBlack = 0x1000;
  *setting = {};
  // The first row sums to 4096 for full range and to 3518 for the two video ranges. The other two
  // rows sum to 0, so a grey input gives no colour. A changed coefficient must keep these sums.
  if (mode == BT709_VIDEO_RANGE)
    setting->coefficient = {748, 2516, 254, -412, -1387, 1799, 1799, -1634, -165};
  else if (mode == BT601_VIDEO_RANGE)
    setting->coefficient = {1052, 2065, 401, -607, -1192, 1799, 1799, -1506, -293};
  else
    setting->coefficient = {1225, 2404, 467, -691, -1357, 2048, 2048, -1715, -333};
  // Full range keeps the offset from the reset above.
  if (mode == BT601_VIDEO_RANGE || mode == BT709_VIDEO_RANGE) setting->outOffset[0] = kLimitedBlack;
}

// Returns how often to halve the image, from 0 to 3, and not a divisor. A result of 2 means a
// quarter of the width and height.
std::uint32_t CAlgoControl::GetKeySubsampleFactor(const sBTRect& rect, const Channel& ch) const {
  constexpr std::uint32_t kHalvingsMax = 3;
  const std::uint32_t targetWidth = ch.vision.keyPointConfig.targetWidth,
                      targetHeight = ch.vision.keyPointConfig.targetHeight;
  // An unset target side means no subsampling. If just one side of the image exceeds the target,
  // the search below still runs.
  if (!targetWidth || !targetHeight || (rect.width <= targetWidth && rect.height <= targetHeight)) return 0;

  const auto distance = [&](std::uint32_t halvings) {
    const float dx = static_cast<float>(rect.width >> halvings) - targetWidth;
    const float dy = static_cast<float>(rect.height >> halvings) - targetHeight;
    return std::sqrt(dx * dx + dy * dy);
  };
  std::uint32_t halvings = 0;
  // Walks down while the halved size gets closer to the target. For 1920x1080 and a target of
  // 640x360 the distances are about 1469, 367, 184 and 459, so the result is 2. The shifts in the
  // condition end the search before a side becomes 0.
  for (std::uint32_t next = 1; next <= kHalvingsMax && rect.width >> next && rect.height >> next; ++next) {
    // A tie also ends the search, which keeps the larger image.
    if (distance(next) >= distance(halvings)) break;
    halvings = next;
  }
  return halvings;
}

// Stills run at the top clock, unless the host has fixed the clock.
void CAlgoControl::ISPPowerControl() {
  constexpr std::uint64_t kFixedClockArgument = 5;
  // Starts at 0, so that the clock counts as not fixed when there is no environment to ask.
  std::uint32_t fixedClock = 0;
  if (CEnvironment::instance) CEnvironment::instance->BootArg(kFixedClockArgument, &fixedClock);
  CSystemConfigurator* system = CSystemConfigurator::instance;
  if (fixedClock || !system || system->SysConfigGet()->keepsClock) return;
  // ProcInputFrame counts a new still before it calls this, so the clock request for a still is
  // made before that still enters the queue.
  if (stillFramesInFlight_)
    system->PMPFrequencyRequest(ISP_CLOCK_HIGH);
  else
    system->PMPFrequencyRequestDefault();
}

void CAlgoControl::FODDataProcess(Channel&, Bytes data) {
  const auto result = RecordFrom<sFODResult>(data);
  // There is one result for all channels, and the score is cut to 16 bits. The channel that
  // delivered the data is ignored; channels under msControl just get a flag that a result is
  // waiting.
  fod_ = {static_cast<std::uint16_t>(result.score), result.probability, result.valid};
  for (Channel& ch : Channels())
    if (ch.pair.msControl) ch.pair.fodResultPending = true;
}

// The two margin flags are added up, so the layout depends on how many are set and not on which.
// The return value repeats the first stride of the layout in info.
std::uint32_t CAlgoControl::ComputeMsMbnrM$Config(std::uint32_t width, std::uint32_t height, bool extraFilter,
                                                  bool firstMargin, bool secondMargin, sMsMbnrM$ConfigInfo* info,
                                                  std::uint32_t levels) const {
  *info = MultiScaleLayout({width, height}, levels, extraFilter, firstMargin + secondMargin);
  return info->strides[0];
}

void CAlgoControl::ComputerFrameCmpnM$Config(std::uint32_t size, sFrameCompanionM$ConfigInfo& info,
                                             eFlowBaseFrameCompanionGroupID group, std::uint32_t shift) const {
  constexpr std::uint32_t kStatisticsLines = 7;
  // Statistics depend on shift and ignore size, while images do the reverse: a size of 10 gives 3
  // lines, as the quotient is rounded up. Any other group leaves info as it was.
  if (group == FRAME_COMPANION_STATISTICS) info.lines = ShiftLeft(kStatisticsLines, shift);
  if (group != FRAME_COMPANION_IMAGE) return;
  info.lines = QuotientUp(size, 4);
}

int CAlgoControl::CompareAddr2(const void* a, const void* b) {
  // Sorts by row and then by column. Both fields have 13 bits, so the combined key stays below
  // 2^29 and the subtraction at the end cannot overflow. Bits above 25 are ignored, so entries
  // that differ only there compare as equal.
  constexpr RegisterField kColumn = FieldBits(0, 12), kRow = FieldBits(13, 25);
  const auto key = [&](const void* entry) {
    const std::uint32_t word = *static_cast<const std::uint32_t*>(entry);
    return static_cast<int>(kRow.Get(word) << 16 | kColumn.Get(word));
  };
  return key(a) - key(b);
}
